/*
 * Copies a text and reports the outcome as a toast; a failed write does not reject.
 */
import { toast } from '../../kit/toaster.js';

export async function copyToClipboard(text: string, label?: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(text);
    toast.success(label ? `${label} copied` : 'Copied');
  } catch {
    toast.error('Could not copy');
  }
}

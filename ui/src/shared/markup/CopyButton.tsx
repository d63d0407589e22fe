import { useEffect, useState } from 'react';
import { Check, Copy } from 'lucide-react';
import { IconButton } from '../../kit/icon-button.js';

const COPIED_MS = 1200;

/** Shows in its own place that it has copied, so that no toast is needed. */
export function CopyButton({ label, text }: { label: string; text: string }) {
  const [copied, setCopied] = useState(false);
  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(false), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copied]);
  const copy = () =>
    navigator.clipboard.writeText(text).then(
      () => setCopied(true),
      () => setCopied(false),
    );
  return <IconButton size="sm" label={copied ? 'Copied' : label} icon={copied ? <Check /> : <Copy />} onClick={copy} />;
}

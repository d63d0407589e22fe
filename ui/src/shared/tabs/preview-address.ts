// The preview shows what runs on this machine, and nothing else.
import { readStoredJson, writeStoredJson } from '../../stores/local-storage.js';

const LOCAL_PREVIEW_HOSTS = ['localhost', '127.0.0.1', '[::1]'];
const DEFAULT_PREVIEW_URL = 'http://localhost:5173/';
const LAST_URL_KEY = 'qv.preview.lastUrl';

/** The address in its full form, or null when the preview must not load it. */
export function localPreviewUrl(value: string): string | null {
  const text = value.trim();
  const url = URL.parse(/^[a-z][a-z0-9+.-]*:\/\//i.test(text) ? text : `http://${text}`);
  const local = url && ['http:', 'https:'].includes(url.protocol) && LOCAL_PREVIEW_HOSTS.includes(url.hostname) && !url.username;
  return local && !url.password ? url.href : null;
}

const stored = () => Object(readStoredJson(LAST_URL_KEY)) as Record<string, unknown>;

/** The last address that was previewed for a project; the empty key stands for no project. */
export function lastPreviewUrl(projectKey = ''): string {
  const last = stored()[projectKey];
  return (typeof last === 'string' && localPreviewUrl(last)) || DEFAULT_PREVIEW_URL;
}

export const rememberPreviewUrl = (projectKey = '', url: string): void =>
  writeStoredJson(LAST_URL_KEY, { ...stored(), [projectKey]: url });

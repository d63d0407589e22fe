// The preview only shows what runs on this computer.
import { isLocalPreviewUrl } from '#contract/browser.js';
import { recordOf } from '#contract/values.js';
import { readStoredJson, writeStoredJson } from '../../stores/stored-values.js';

export const DEFAULT_PREVIEW_URL = 'http://localhost:5173/';
const LAST_URL_KEY = 'qv.preview.lastUrl';

/** The full address, or null when the preview must not load it. */
export function localPreviewUrl(value: string): string | null {
  const text = value.trim();
  const whole = /^[a-z][a-z0-9+.-]*:\/\//i.test(text) ? text : `http://${text}`;
  return isLocalPreviewUrl(whole) ? new URL(whole).href : null;
}

const stored = () => recordOf(readStoredJson(LAST_URL_KEY));

/** The last address that was previewed for a project, or without a project. */
export function lastPreviewUrl(projectKey = ''): string {
  const last = stored()[projectKey];
  return (typeof last === 'string' && localPreviewUrl(last)) || DEFAULT_PREVIEW_URL;
}

export const rememberPreviewUrl = (projectKey = '', url: string): void =>
  writeStoredJson(LAST_URL_KEY, { ...stored(), [projectKey]: url });

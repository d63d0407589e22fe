import { flag, message, push, request, text } from './channel.js';

export interface FolderSize {
  path: string;
  bytes: number;
  /** The folder was too large to measure completely, so there is more. */
  partial: boolean;
}
export interface FolderUsage extends FolderSize {
  /** What lies directly in the folder, largest first. */
  breakdown: { name: string; bytes: number }[];
}

/** A disk, named by a folder on it; all sizes in bytes. */
export interface VolumeInfo {
  path: string;
  total: number;
  free: number;
  /** The space that is left for the user. */
  available: number;
}

export interface DockerType {
  type: string;
  count: number;
  active: number;
  /** As Docker writes it; the bytes are null when that is no size. */
  size: string;
  sizeBytes: number | null;
  reclaimable: string;
  reclaimableBytes: number | null;
}
/** This reason means that there is no Docker at all. */
export const DOCKER_MISSING = 'Docker is not installed.';
export type DockerUsage = { available: true; types: DockerType[] } | { available: false; reason: string };

export interface StorageUsage {
  /** Milliseconds since 1970. */
  scannedAt: number;
  app: {
    userData: FolderUsage;
    install: FolderSize;
    /** Null when the log folder lies in the data folder. */
    logs: FolderSize | null;
    partial: boolean;
  };
  system: VolumeInfo[];
  docker: DockerUsage;
}

/** The prompt that an agent gets to look for space that can be freed. */
export interface TemplateInfo {
  /** The one in effect. */
  template: string;
  /** The user's own; empty without one. */
  stored: string;
  defaultTemplate: string;
  maxLength: number;
  /** Must be in the template. */
  placeholder: string;
}

export const TEMPLATE_MAX_LENGTH = 8000;
export const REPORT_PLACEHOLDER = '{{REPORT_PATH}}';
export const OS_PLACEHOLDER = '{{OS}}';

/** Why a text cannot be the template, or null. A blank one stands for the built-in template. */
export function templateError(text: string): string | null {
  if (!text.trim()) return null;
  if (text.length > TEMPLATE_MAX_LENGTH) return `The template is too long (${text.length} of ${TEMPLATE_MAX_LENGTH} characters).`;
  if (text.includes(REPORT_PLACEHOLDER)) return null;
  return `The template must contain ${REPORT_PLACEHOLDER} so the agent knows where to write its report.`;
}

export type CleanupRisk = 'low' | 'medium' | 'high';

export interface CleanupItem {
  title: string;
  location: string;
  bytes: number;
  /** To show and copy, never to run. */
  command: string;
  risk: CleanupRisk;
  note: string;
}

/** What the agent has found. */
export interface CleanupReport {
  exists: boolean;
  /** As the agent says, in ISO 8601. */
  generatedAt: string | null;
  /** Milliseconds since 1970. */
  mtime: number | null;
  /** Largest first. */
  items: CleanupItem[];
  totalBytes: number;
  /** Why the report cannot be shown. */
  error: string | null;
}

/** What the page keeps from one start to the next, by key. Null removes a value. */
export type ValueChanges = Record<string, string | null>;

/** Is among the page's values after each sign-in, until the page knows who has signed in. */
export const NEW_SIGN_IN_KEY = 'qv.signed-in-anew';

export const storage = {
  usage: request('storage:usage', flag).as<(force?: boolean) => StorageUsage>(),
  cleanupPrompt: request('storage:cleanup-prompt').as<() => { prompt: string; reportPath: string }>(),
  report: request('storage:report').as<() => CleanupReport>(),
  getTemplate: request('storage:get-template').as<() => TemplateInfo>(),
  /** The empty text brings back the built-in template. */
  setTemplate: request('storage:set-template', text).as<(text: string) => TemplateInfo>(),
  /** Saves the changes of one step of the page. They are stored as a whole or not at all. */
  save: message('storage:save').as<(changes: ValueChanges) => void>(),
  /** The last moment to send changes. */
  onQuitting: push('storage:quitting').of<undefined>(),
  /** Why the settings or the page's values cannot be saved, as a sentence; null once they are. */
  onUnsaved: push('storage:unsaved').of<string | null>(),
};

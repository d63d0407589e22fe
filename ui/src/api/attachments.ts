import { attachmentProblem } from '#contract/data.js';
import { toBase64 } from './base64.js';
import { list } from './readers.js';
import type { Source } from './source.js';
import { readTaskFile, type TaskFile } from './task-detail.js';

/** Returns the first page of the task's files, with the new one. The main process and the server check the file again. */
export async function uploadTaskAttachment(
  { taskId, source }: { taskId: number; source: Source },
  file: Blob,
  name: string,
): Promise<TaskFile[]> {
  const problem = attachmentProblem(await window.qv.taskFileLimits(source), name, file.size);
  if (problem) throw new Error(problem);
  const base64 = toBase64(new Uint8Array(await file.arrayBuffer()));
  const { items } = await window.qv.uploadTaskFile({ taskId, source, name, base64, ...(file.type && { mime: file.type }) });
  return list(readTaskFile)(items);
}

/** Returns, for example, "preview-screenshot-2026-05-10T08-30-00.png", in UTC. */
export const screenshotFileName = (prefix: string): string =>
  `${prefix}-screenshot-${new Date().toISOString().replace(/[:.]/g, '-').slice(0, 19)}.png`;

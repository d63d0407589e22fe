// Dialogs in windows of our own, for desktops that have none.
import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import type { DialogAnswer, DialogQuestion, FolderListing } from '../../contract/dialog.js';
import { compareNames } from '../../contract/text.js';
import type { AppWindow, PageBridge, Channels, WindowOptions } from '../platform.js';
import type { MessageBox, PathQuestion } from './desktop.js';

const BRIDGE: PageBridge = {
  name: 'qvDialog',
  members: {
    list: { kind: 'invoke', channel: 'dialog:list', args: ['text'] },
    answer: { kind: 'invoke', channel: 'dialog:answer', args: ['text', 'asGiven'] },
  },
};

async function listFolder(folder: string): Promise<FolderListing> {
  const path = resolve(homedir(), folder);
  const found = await readdir(path, { withFileTypes: true }).catch(() => {
    throw new Error(`${path} can't be read.`);
  });
  const isFolder = (name: string) =>
    stat(join(path, name)).then(
      stats => stats.isDirectory(),
      () => false, // a link that leads nowhere
    );
  const entries = await Promise.all(
    found.map(async e => ({ name: e.name, folder: e.isSymbolicLink() ? await isFolder(e.name) : e.isDirectory() })),
  );
  entries.sort((a, b) => Number(b.folder) - Number(a.folder) || compareNames(a.name, b.name));
  const parent = dirname(path);
  return { path, parent: parent === path ? null : parent, entries };
}

export class DialogWindows {
  #answers = new Map<string, (answer: DialogAnswer) => void>();
  #lastId = 0;

  constructor(
    channels: Channels,
    private readonly open: (options: WindowOptions) => Promise<AppWindow>,
  ) {
    channels.handle('dialog:list', (_, folder) => listFolder(String(folder)));
    channels.handle('dialog:answer', (_, id, answer) => this.#answers.get(String(id))?.(answer as DialogAnswer));
  }

  /** `hidden` closes the box. */
  async message(box: MessageBox, parent: AppWindow | undefined, { signal }: AbortController): Promise<number> {
    const { title, message, detail = '', buttons, defaultId, cancelId } = box;
    if (signal.aborted) return cancelId;
    const question = { what: 'message', title, message, detail, buttons, defaultId } as const;
    const answer = await this.#ask(question, { width: 460, height: 120 }, parent, signal);
    return typeof answer === 'number' ? answer : cancelId;
  }

  async choosePaths(
    { what, title, start = '', name = '', showHidden = false }: PathQuestion,
    parent?: AppWindow,
  ): Promise<string[]> {
    const answer = await this.#ask({ what, title, folder: start, name, showHidden }, { width: 620, height: 520 }, parent);
    return answer && typeof answer === 'object' ? answer.names.map(chosen => resolve(answer.folder, chosen)) : [];
  }

  async #ask(
    question: DialogQuestion,
    size: { width: number; height: number },
    parent?: AppWindow,
    signal?: AbortSignal,
  ): Promise<DialogAnswer> {
    const id = String(++this.#lastId);
    const answered = new Promise<DialogAnswer>(resolve => this.#answers.set(id, resolve));
    signal?.addEventListener('abort', () => this.#answers.get(id)?.(null));
    const window = await this.open({
      page: `/dialog.html?${new URLSearchParams({ id, question: JSON.stringify(question) }).toString()}`,
      bridge: BRIDGE,
      bounds: size,
      ...(parent && { parent }),
    });
    window.onClosed(() => this.#answers.get(id)?.(null));
    const answer = window.closed ? null : await answered;
    this.#answers.delete(id);
    await window.destroy();
    return answer;
  }
}

// Shows a dialog that the desktop does not have: a question with buttons, or a choice of a folder or of where to save a file.
import { sentenceOf } from '../contract/channel.js';
import type { DialogAnswer, DialogQuestion, QvDialog } from '../contract/dialog.js';

declare global {
  interface Window {
    qvDialog: QvDialog;
  }
}
const asked = new URLSearchParams(location.search);
const question = JSON.parse(asked.get('question')!) as DialogQuestion;
const element = <E extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as E;
const answer = (value: DialogAnswer) => void window.qvDialog.answer(asked.get('id')!, value);

function addButton(text: string, press: () => void, isDefault: boolean): HTMLButtonElement {
  const button = document.createElement('button');
  button.textContent = text;
  button.classList.toggle('primary', isDefault);
  button.addEventListener('click', e => e.detail < 2 && press()); // a double click on "Save" must not press "Replace" as well
  element('buttons').append(button);
  return button;
}

function showMessage(q: DialogQuestion & { what: 'message' }): void {
  const box = element('message');
  box.hidden = false;
  box.querySelector('h1')!.textContent = q.message;
  box.querySelector('p')!.textContent = q.detail;
  // The first button, which carries out the action, is at the right end.
  for (const [i, text] of [...q.buttons.entries()].toReversed()) {
    const button = addButton(text, () => answer(i), i === q.defaultId);
    if (i === q.defaultId) button.focus();
  }
  const room = element('title').offsetHeight + box.scrollHeight + element('buttons').offsetHeight;
  resizeTo(outerWidth, outerHeight - innerHeight + room);
}

async function showChooser(q: Exclude<DialogQuestion, { what: 'message' }>): Promise<void> {
  const [folder, name] = [element<HTMLInputElement>('folder'), element<HTMLInputElement>('name')];
  const entries = element<HTMLSelectElement>('entries');
  element('chooser').hidden = false;
  name.hidden = q.what !== 'save';
  name.value = q.name;
  let path = '';
  let parent: string | null = null;

  const isFolder = (option: HTMLOptionElement) => option.dataset['kind'] === 'folder';
  const chosen = () => [...entries.selectedOptions];
  const within = (inner: string) => `${path.replace(/[\\/]$/, '')}/${inner}`;

  const go = async (to: string) => {
    try {
      const listing = await window.qvDialog.list(to);
      ({ path, parent } = listing);
      folder.value = path;
      entries.replaceChildren(
        ...listing.entries
          .filter(e => e.folder || q.what !== 'folder')
          .map(e => {
            const option = new Option(e.folder ? `${e.name}/` : e.name, e.name);
            option.dataset['kind'] = e.folder ? 'folder' : 'file';
            option.hidden = !q.showHidden && e.name.startsWith('.'); // it is still known that the file exists
            return option;
          }),
      );
      element('problem').textContent = '';
    } catch (e) {
      element('problem').textContent = sentenceOf(e);
    }
    label();
  };
  const open = async () => {
    const [first] = chosen();
    if (first && isFolder(first)) await go(within(first.value));
    else press();
  };
  /** A folder that was only typed is opened first, even as a part of the name. Otherwise a file in it would be replaced unseen. */
  const choose = () => {
    const [, inner, file = ''] = /^(.*\/)?(.*)$/.exec(name.value.trim())!;
    if (inner) [folder.value, name.value] = [inner.startsWith('/') ? inner : within(inner), file];
    if (folder.value !== path) return void go(folder.value);
    const names = chosen().map(o => o.value);
    if (q.what === 'folder') answer({ folder: path, names: names.length ? names : ['.'] });
    else answer({ folder: path, names: [name.value.trim()] });
  };

  addButton('Cancel', () => answer(null), false);
  const done = addButton(q.what === 'save' ? 'Save' : 'Choose', choose, true);
  const isTaken = () => q.what === 'save' && [...entries.options].some(o => o.value === name.value.trim());
  /** Enter and a double click replace no file. They lead to the button that does. */
  const press = () => (isTaken() ? done.focus() : done.click());
  const label = () => {
    if (q.what !== 'save') return;
    done.textContent = isTaken() ? 'Replace' : 'Save';
    done.disabled = !name.value.trim();
  };
  entries.addEventListener('change', () => {
    const [first] = chosen();
    if (q.what === 'save' && first && !isFolder(first)) name.value = first.value;
    label();
  });
  entries.addEventListener('dblclick', () => void open());
  entries.addEventListener('keydown', e => e.key === 'Enter' && void open());
  name.addEventListener('input', label);
  name.addEventListener('keydown', e => e.key === 'Enter' && press());
  folder.addEventListener('keydown', e => e.key === 'Enter' && void go(folder.value));
  element('up').addEventListener('click', () => parent && void go(parent));

  await go(q.folder);
  (q.what === 'save' ? name : entries).focus();
}

/** Enter may lead to a button, which it must not press as well: neither at once nor while it is held. */
function keepEnterInPlace(event: KeyboardEvent): void {
  if (event.key !== 'Enter') return;
  if (event.repeat) event.stopPropagation();
  if (event.repeat || !(event.target instanceof HTMLButtonElement)) event.preventDefault();
}

addEventListener('keydown', keepEnterInPlace, true);
addEventListener('keydown', e => e.key === 'Escape' && answer(null));
element('title').textContent = document.title = question.title;
if (question.what === 'message') showMessage(question);
else void showChooser(question);

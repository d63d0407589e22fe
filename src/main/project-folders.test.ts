/*
 * Checks how a project gets, keeps and loses its code folder, and how tasks get names for folders
 * and sessions. The tests use real folders and git repositories, since the code under test decides
 * by what is on the disk. Before each test, a new folder is made for the settings, the data and
 * the repositories, so no link or name carries over. The folder dialog is a fake that records its
 * options in `shown` and answers with `picked`, which `link` sets before it runs the real choice.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { newFolder } from '../../dev/test-folder.js';
import type { Dialogs } from '../platform/platform.js';
import { taskGitState } from './git/task/state.js';
import { createProjectFolders, folderHandlers, type ProjectFolders } from './project-folders.js';
import { openSettings, type Settings } from './settings.js';

let folder: string;
let settings: Settings;
let folders: ProjectFolders;
let shown: Parameters<Dialogs['openFolder']>[0][];
/**
 * Not reset between tests. It is read when the dialog opens, so it has to be set before that; null
 * stands for a cancelled dialog.
 */
let picked: string | null;

beforeEach(() => {
  folder = newFolder();
  shown = [];
  settings = openSettings(join(folder, 'settings.json'));
  folders = createProjectFolders({
    settings,
    dataDir: join(folder, 'data'),
    // Without a window, the dialog's options get no `parent`, so the expected ones below have just
    // a title and a start.
    getWindow: () => null,
    dialogs: { openFolder: o => (shown.push(o), Promise.resolve(picked)) },
  });
});

function repositoryAt(...path: string[]): string {
  const at = join(folder, ...path);
  mkdirSync(at, { recursive: true });
  execFileSync('git', ['init', '-q'], { cwd: at });
  return at;
}
function link(projectKey: string, path: string | null): Promise<string | null> {
  picked = path;
  return folders.chooseProjectFolder(projectKey);
}

test('the picker starts where the project is and changes nothing when cancelled', async () => {
  expect(await link('p1', folder)).toBe(folder);
  expect(await link('p1', null)).toBeNull();
  // An empty project key still returns the chosen folder, but stores no link.
  expect(await link('', folder)).toBe(folder);
  expect(folders.projectFolders()).toEqual({ p1: folder });
  expect(shown).toEqual([
    { title: 'Choose the code folder for this project', start: homedir() },
    { title: 'Choose the code folder for this project', start: folder },
    { title: 'Choose a working folder', start: homedir() },
  ]);
});

test.each([
  [{ p1: '', p2: 7, p3: '/code' }, { p3: '/code' }],
  ['/code', {}],
])('from the hand-edited setting %j, only the paths are used', (projectFolders, links) => {
  // Written past `link`, as an edit of the file would be. Empty text and the number 7 are dropped,
  // and a value that is no record counts as having no links.
  settings.set({ projectFolders });
  expect(folders.projectFolders()).toEqual(links);
});

test('a folder that no longer exists is listed until its link is removed', async () => {
  const gone = repositoryAt('gone');
  await link('p1', gone);
  await link('p2', folder);
  // The list does not look at the disk, so the link stays. Resolving it does, and fails with a
  // message, while a project without a link gets null.
  rmSync(gone, { recursive: true });
  expect(folders.projectFolders()).toEqual({ p1: gone, p2: folder });
  const getFolder = folderHandlers(folders)['folder:get'];
  await expect(getFolder('p1')).rejects.toThrow(`The project's code folder ${gone} is not there.`);
  expect(await getFolder('never linked')).toBeNull();
  folders.removeProjectFolder('p1');
  folders.removeProjectFolder('never linked');
  expect(folders.projectFolders()).toEqual({ p2: folder });
  // Every plain object inherits this name, so a lookup that did not ask for own keys would find a
  // function here.
  expect(folders.projectFolder('constructor')).toBeNull();
});

test('a folder that contained a repository and is empty now counts as missing, until it is linked again', async () => {
  const disk = repositoryAt('disk');
  await link('p1', disk);
  const getFolder = folderHandlers(folders)['folder:get'];
  // This call also records that the folder held a repository. Without that record, the emptied
  // folder would pass as an ordinary one.
  expect(await getFolder('p1')).toBe(disk);
  rmSync(join(disk, '.git'), { recursive: true });
  const isEmpty = `The project's code folder ${disk} is empty, though it held a repository.`;
  await expect(getFolder('p1')).rejects.toThrow(isEmpty);
  mkdirSync(join(disk, '.quorvel')); // an agent has been started there
  await expect(getFolder('p1')).rejects.toThrow(isEmpty);
  // Linking takes the folder off the list of known repositories, so its being empty no longer
  // counts as a loss.
  await link('p1', disk);
  expect(await getFolder('p1')).toBe(disk);
});

test('a linked folder is replaced by the one repository in it; if there are several, the user chooses', async () => {
  const parent = join(folder, 'code');
  const shop = repositoryAt('code', 'shop');
  await link('p1', parent);
  expect(await folders.resolveProjectFolder('p1')).toEqual({ folder: shop, detectedFrom: parent });
  // The first call stored `shop` as the link, so now the linked folder is itself the repository
  // and nothing is detected.
  expect(await folders.resolveProjectFolder('p1')).toEqual({ folder: shop });

  const tools = repositoryAt('code', 'tools');
  await link('p2', parent);
  const { candidates, ...rest } = await folders.resolveProjectFolder('p2');
  // Sorted, so that the order in which the repositories are found does not matter.
  expect([rest, candidates?.sort()]).toEqual([{ folder: parent }, [shop, tools]]);
  // The third case names a real repository but no project. None of the four may reach `link`, as
  // the unchanged link of p2 shows afterwards.
  for (const [key, path] of [
    ['p2', folder],
    ['p2', ''],
    ['', tools],
    ['p2', join(folder, 'gone')],
  ] as const)
    await expect(folders.useProjectRepository(key, path)).rejects.toThrow('That folder is not a git repository.');
  expect(folders.projectFolders()['p2']).toBe(parent);
  expect(await folders.useProjectRepository('p2', tools)).toBe(tools);
  expect(folders.projectFolders()).toEqual({ p1: shop, p2: tools });
});

test('a repository that git cannot read keeps its link, even if it contains another one', async () => {
  const shop = repositoryAt('shop');
  repositoryAt('shop', 'library');
  await link('p1', shop);
  // Git now fails on `shop`. Were that taken for "no repository", the search below it would find
  // `library` and the link would move there.
  writeFileSync(join(shop, '.git/config'), 'broken [');
  expect(await folders.resolveProjectFolder('p1')).toEqual({ folder: shop });
  expect(folders.projectFolders()).toEqual({ p1: shop });
  await expect(taskGitState(shop, { taskUniqId: 'u', caseNo: 1, title: '' })).rejects.toThrow('bad config line 1');
});

// Other characters become hyphens, then hyphens at both ends go, then the name is cut to 60. So
// '../../a b/c' turns into '------a-b-c' and then 'a-b-c'. The last key has 62 characters, and
// since the cut comes after the trimming, its hyphen at position 60 stays.
test.each([
  ['ALP-12', 'ALP-12'],
  ['#12', '12'],
  ['../../a b/c', 'a-b-c'],
  ['', 'task'],
  ['---', 'task'],
  ['x'.repeat(59) + '-yz', `${'x'.repeat(59)}-`],
])('the working folder of task %j is %s', (key, name) => {
  const path = folders.taskFolder(key, 't1');
  expect([basename(path), existsSync(path)]).toEqual([name, true]);
  expect(path).toBe(join(folder, 'data/agent-tasks', name));
});

test('two tasks with the same number never share a folder or a session', () => {
  const folderOf = (taskUniqId: string) => basename(folders.taskFolder('task-4', taskUniqId));
  // `a` asks first and owns the plain name, so `b` gets its id added. Asking again gives the same
  // answers, because the owner is stored in the settings.
  expect(['a', 'b', 'a', 'b'].map(folderOf)).toEqual(['task-4', 'task-4-b', 'task-4', 'task-4-b']);
  // Here `b` comes first and owns the name: the order of asking decides, not the id.
  expect(['b', 'a', 'b'].map(id => folders.taskName('qv-4', id))).toEqual(['qv-4', 'qv-4-a', 'qv-4']);
});

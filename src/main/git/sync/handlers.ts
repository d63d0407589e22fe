// Git Sync shows the state of the linked clones. It may fetch first, and changes nothing else in them.
import { sentenceOf } from '../../../contract/channel.js';
import type { Handlers } from '../../../contract/channels.js';
import type { LinkedRepo, RepoOverview } from '../../../contract/reposync.js';
import type { RepositoryFacts } from '../../../contract/taskgit.js';
import { numberOf, recordOf } from '../../../contract/values.js';
import type { Settings } from '../../settings.js';
import { fetchFailure } from '../fetch.js';
import { githubState, pullRequestOf } from '../github/overview.js';
import { originRef, refExists } from '../refs.js';
import { repository, repositoryProblem } from '../repository.js';
import { currentState, defaultBranchState, localBranches, remoteOnlyBranches } from './local.js';
import { buildSuggestions, type OverviewFacts } from './suggestions.js';

/** The setting for the time of each repository's last overview, by its root. */
const SEEN_SETTING = 'repoSyncSeen';
/**
 * Past this number markSeen drops the repositories with the oldest times. A dropped one then
 * counts as last seen at 0.
 */
const MAX_SEEN_REPOS = 50;

interface RepoSyncOptions {
  settings: Settings;
  folders: {
    projectFolders(): Record<string, string>;
    resolveProjectFolder(projectKey: string): Promise<{ folder: string | null; missing?: string }>;
  };
  now: () => number;
}

/** Includes a repository that git cannot read, so that its overview can say why. */
async function linkedRepository(folder: string): Promise<Pick<RepositoryFacts, 'root' | 'mainRoot' | 'github'> | null> {
  const repo = await repository(folder);
  if (repo) return repo;
  // Git cannot name the roots here, so the linked folder stands in for both. A folder without a
  // problem to report is simply no repository, and gives null.
  return (await repositoryProblem(folder)) ? { root: folder, mainRoot: folder, github: null } : null;
}

export function repoSyncHandlers({ settings, folders, now }: RepoSyncOptions): Handlers<'reposync'> {
  const overviews = new Map<string, RepoOverview>();
  const seenTimes = () => recordOf(settings.get(SEEN_SETTING));

  // Puts the new time over the old one, sorts newest first and cuts the list. With 50 roots
  // stored, a 51st pushes out the one that was seen longest ago.
  function markSeen(root: string, at: number): void {
    const times = Object.entries({ ...seenTimes(), [root]: at }).sort(([, a], [, b]) => Number(b) - Number(a));
    settings.set({ [SEEN_SETTING]: Object.fromEntries(times.slice(0, MAX_SEEN_REPOS)) });
  }

  // Fetches first, since the counts against origin are only as new as the clone's copy of it. The
  // stored time must be read before markSeen replaces it at the end, or nothing would be new.
  async function buildOverview(known: RepositoryFacts): Promise<RepoOverview> {
    const { root } = known;
    const askedAt = now(); // what is merged during the fetch is new the next time
    const onGithub = githubState(known, numberOf(seenTimes()[root]) ?? 0, askedAt); // this can run during the fetch
    const fetchError = await fetchFailure(known);
    const repo = (await repository(root)) ?? known; // origin's default branch may have been renamed
    // The overview is shown without mainRoot, which only the list of repositories needs here.
    const { mainRoot: _, ...shownRepo } = repo;
    const fetchedAt = fetchError ? null : now();

    const defaultRef = originRef(repo.defaultBranch);
    const clone = { root, defaultRef: (await refExists(root, defaultRef)) ? defaultRef : null };
    // A failure to list the branches becomes branchesError, so the other parts of the overview are
    // still shown.
    const [current, defaultBranch, { rows, branchesError }, { github, pulls }] = await Promise.all([
      currentState(clone),
      defaultBranchState(clone, repo.defaultBranch),
      localBranches(clone).then(
        found => ({ rows: found, branchesError: null }),
        (error: unknown) => ({ rows: [], branchesError: sentenceOf(error) }),
      ),
      onGithub,
    ]);
    // Whether the current branch's upstream is gone comes from its row, as currentState does not
    // tell. After a branchesError git is not asked for remote-only branches.
    const facts: OverviewFacts = {
      repo: shownRepo,
      fetchedAt,
      fetchError,
      current: { ...current, gone: rows.some(row => row.gone && row.name === current.branch) },
      defaultBranch,
      branches: rows.map(row => ({ ...row, pr: pullRequestOf(row.name, pulls) })),
      branchesError,
      remoteOnly: branchesError ? { names: [], total: 0 } : await remoteOnlyBranches(root),
      github,
      builtAt: now(),
    };
    // Stores the time of the start, not of the end. If a build runs from 10:00:00 to 10:00:10, a
    // merge at 10:00:05 is later than the stored time. A build that fails leaves the old time.
    markSeen(root, askedAt);
    return { ...facts, suggestions: buildSuggestions(facts) };
  }

  return {
    async 'reposync:repos'() {
      const links = Object.entries(folders.projectFolders());
      const found = await Promise.all(
        links.map(async ([projectKey, folder]) => ({ projectKey, repo: await linkedRepository(folder) })),
      );
      // Worktrees of one repository share their mainRoot. The first link wins, because Promise.all
      // keeps the order of the links.
      const byMainRoot = new Map<string, LinkedRepo>();
      for (const { projectKey, repo } of found)
        if (repo && !byMainRoot.has(repo.mainRoot))
          byMainRoot.set(repo.mainRoot, { projectKey, root: repo.root, github: repo.github });
      return [...byMainRoot.values()];
    },

    async 'reposync:overview'(projectKey, fetch) {
      const { folder, missing } = await folders.resolveProjectFolder(projectKey);
      if (!folder) throw new Error(missing ?? 'This project has no linked code folder. Link one in Settings, Folders.');
      const repo = await repository(folder);
      if (!repo) throw new Error((await repositoryProblem(folder)) ?? 'The linked folder is not a git repository.');
      const cached = overviews.get(repo.root);
      // Without `fetch` a kept overview is returned however old it is. If there is none yet, one
      // is built, and that does fetch.
      if (cached && !fetch) return cached;
      const overview = await buildOverview(repo);
      overviews.set(repo.root, overview);
      return overview;
    },
  };
}

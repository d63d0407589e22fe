/*
 * Tells why a project has no repository to work with, and lets the user pick another folder. A
 * candidate's button links that folder at once, while the last button asks the bridge to let the
 * user choose one. Both go through `run` under the name 'folder', and the candidates are disabled
 * while any action is running.
 */
import { FolderGit2, FolderOpen } from 'lucide-react';
import type { TaskLocalAnswer } from '#contract/taskgit.js';
import { Button } from '../../../kit/button.js';
import { ExactText } from '../../../kit/exact-text.js';
import type { TaskGit } from './use-task-git.js';

interface FolderChoiceProps {
  git: TaskGit;
  /**
   * Narrows the answer to its variant without a repository, so no `repo` has to be checked here.
   */
  state: Extract<TaskLocalAnswer, { repo: null }>;
}

// This function of the bridge only looks like a hook.
// oxlint-disable-next-line react/rules-of-hooks
const linkFolder = (projectKey: string, folder: string) => window.qv.useProjectFolder(projectKey, folder);

/**
 * The order matters: `missing` wins over the rest, and the last two texts can name the folder
 * because its absence is handled before them.
 */
function explanation({ folder, missing, candidates }: FolderChoiceProps['state']): string {
  if (missing) return missing;
  if (!folder) return "Link this project's code folder to create branches and pull requests for its tasks.";
  if (candidates.length === 0) return `${folder} is not a git repository.`;
  return `${folder} is not a git repository, but has ${candidates.length} inside. Pick the one for this project:`;
}

/** For a project whose code folder is missing or not a repository. */
export function FolderChoice({ git, state }: FolderChoiceProps) {
  const { projectKey, run, running } = git;
  return (
    <div className="flex flex-col items-start gap-2">
      <p className="wrap-anywhere text-muted-foreground">{explanation(state)}</p>
      {state.candidates.map(candidate => (
        <Button
          key={candidate}
          size="sm"
          className="max-w-full"
          icon={<FolderGit2 />}
          disabled={running !== null}
          onClick={() => void run('folder', () => linkFolder(projectKey, candidate))}
        >
          <ExactText keepEnd className="block">
            {candidate}
          </ExactText>
        </Button>
      ))}
      <Button
        size="sm"
        icon={<FolderOpen />}
        {...git.buttonFor('folder')}
        onClick={() => void run('folder', () => window.qv.chooseProjectFolder(projectKey))}
      >
        {state.folder ? 'Change folder' : 'Link code folder'}
      </Button>
    </div>
  );
}

/*
 * Offers a repository's branches in a select, while the caller holds the choice.
 */
import type { TaskRepositoryState } from '#contract/taskgit.js';
import { withVisibleControls } from '#contract/text.js';
import { Select } from '../../kit/select.js';

interface BranchSelectProps {
  state: TaskRepositoryState;
  value: string;
  onChange: (branch: string) => void;
}

/** Lists the default branch, then origin's branches, then the local ones. */
export function BranchSelect({ state: { repo, branches }, value, onChange }: BranchSelectProps) {
  // The set keeps a name's first place: main, then main and dev, then dev and x gives main, dev,
  // x.
  const names = new Set([repo.defaultBranch, ...branches.remote, ...branches.local]);
  return (
    <Select
      className="w-full"
      options={[...names].map(name => ({ value: name, label: withVisibleControls(name) }))}
      value={value}
      onChange={onChange}
    />
  );
}

import { useEffect } from 'react';
import { GitBranch } from 'lucide-react';
import type { GitSummary } from '#contract/taskgit.js';
import { isolated } from '#contract/text.js';
import { useAnswer } from '../../api/answer.js';
import { onPageEvent } from '../../api/page-events.js';
import { Badge } from '../../kit/badge.js';
import { ExactText } from '../../kit/exact-text.js';
import { SectionCard } from '../../kit/section-card.js';
import { Skeleton } from '../../kit/skeleton.js';

const GIT_FILES_SHOWN = 8;
const GIT_POLL_MS = 10_000;

function Repository({ summary }: { summary: Extract<GitSummary, { repo: true }> }) {
  const { branch, ahead, behind, changedCount, files, lastCommit } = summary;
  return (
    <div className="flex flex-col gap-2 text-sm">
      <p className="flex flex-wrap items-center gap-x-2 gap-y-1 text-muted-foreground tabular-nums">
        {branch && (
          <Badge className="max-w-full font-mono">
            <ExactText>{branch}</ExactText>
          </Badge>
        )}
        {Boolean(ahead) && <span>{ahead} ahead</span>}
        {Boolean(behind) && <span>{behind} behind</span>}
        <span>{changedCount === null ? 'changes unknown' : `${changedCount} changed`}</span>
      </p>
      {files.length > 0 && (
        <ul className="flex flex-col gap-1">
          {files.slice(0, GIT_FILES_SHOWN).map(({ status, path }) => (
            <li key={`${status} ${path}`} className="flex font-mono">
              <span className="w-6 flex-none text-muted-foreground">{status}</span>
              <ExactText>{path}</ExactText>
            </li>
          ))}
          {files.length > GIT_FILES_SHOWN && (
            <li className="pl-6 text-muted-foreground">+{files.length - GIT_FILES_SHOWN} more</li>
          )}
        </ul>
      )}
      {lastCommit && (
        <p title={`${isolated(lastCommit.subject)} (${lastCommit.when})`} className="truncate text-muted-foreground">
          <span className="font-mono">{lastCommit.hash}</span> <bdi>{lastCommit.subject}</bdi> ({lastCommit.when})
        </p>
      )}
    </div>
  );
}

/** The state of the repository around a terminal's folder. After a failure, the last state stays. */
export function FolderGitStatus({ cwd }: { cwd: string | undefined }) {
  const { value: summary, reload } = useAnswer(cwd ? () => window.qv.git(cwd) : null, [cwd], { every: cwd ? GIT_POLL_MS : null });
  useEffect(() => onPageEvent('qv:worktree-changed', reload), [reload]);
  return (
    <SectionCard title="Git" icon={<GitBranch />}>
      {!cwd && <p className="text-muted-foreground">No working folder.</p>}
      {cwd && !summary && <Skeleton className="h-10" />}
      {summary?.repo === false && (
        <p className="text-muted-foreground [overflow-wrap:anywhere]">{summary.problem ?? `${cwd} is not a git repository.`}</p>
      )}
      {summary?.repo && <Repository summary={summary} />}
    </SectionCard>
  );
}

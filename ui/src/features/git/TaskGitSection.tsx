import { useState } from 'react';
import { FolderOpen, GitBranch } from 'lucide-react';
import { useAnswer } from '../../api/answer.js';
import { sentenceOf } from '../../api/sentence.js';
import type { TaskDetail } from '../../api/tasks.js';
import { Button } from '../../kit/button.js';
import { InlineError } from '../../kit/inline-error.js';
import { SectionCard } from '../../kit/section-card.js';
import { Skeleton } from '../../kit/skeleton.js';
import { RefreshButton } from '../../kit/refresh-button.js';

/** The branch of a task, in the code folder that its project is linked to. */
export function TaskGitSection({ task }: { task: TaskDetail; compact?: boolean }) {
  const key = task.project.uniq_id;
  const { value: folder, error, loading, reload } = useAnswer(() => window.qv.projectFolder(key), [key]);
  const [choosing, setChoosing] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);
  async function choose() {
    setChoosing(true);
    setProblem(null);
    try {
      if (await window.qv.chooseProjectFolder(key)) reload();
    } catch (e) {
      setProblem(sentenceOf(e));
    } finally {
      setChoosing(false);
    }
  }
  const message = problem ?? error;
  return (
    <SectionCard title="Git" icon={<GitBranch />} actions={<RefreshButton name="Refresh" loading={loading} onRefresh={reload} />}>
      {folder === undefined && !error && <Skeleton className="h-5 w-2/3" />}
      {folder !== undefined && (
        <>
          <p className="text-muted-foreground">
            {folder
              ? 'This version cannot show the branch, the changes and the pull request of a task yet.'
              : "Link this project's code folder to create branches and pull requests for its tasks."}
          </p>
          <div className="mt-2 flex items-center gap-2">
            <Button size="sm" icon={<FolderOpen />} busy={choosing} onClick={() => void choose()}>
              {folder ? 'Change folder' : 'Link code folder'}
            </Button>
            {folder && <span className="min-w-0 truncate font-mono text-sm text-muted-foreground">{folder}</span>}
          </div>
        </>
      )}
      {message && <InlineError message={message} className="mt-2" />}
    </SectionCard>
  );
}

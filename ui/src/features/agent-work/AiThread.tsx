import { Bot } from 'lucide-react';
import { isV4 } from '../../api/source.js';
import type { TaskDetail } from '../../api/tasks.js';
import { SectionCard } from '../../kit/section-card.js';

/** What agents did on a task. */
export const AiThread = ({ task }: { task: TaskDetail; compact?: boolean }) => (
  <SectionCard title="AI work" icon={<Bot />}>
    <p className="text-muted-foreground">
      {isV4(task)
        ? 'Agent activity for v4 tasks arrives with the Agent Board link to v4.'
        : 'The sessions of agents that worked on this task will be listed here in a later version.'}
    </p>
  </SectionCard>
);

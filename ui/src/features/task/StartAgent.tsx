/*
 * Offers the ways to start an agent on a task. When useAgentStarts finds an agent of the task's
 * own, a split button starts it directly and a chevron opens the list of the others; without one,
 * the whole button opens the list. Both forms share one popover and one busy state.
 */
import { useState } from 'react';
import { ChevronDown, Play } from 'lucide-react';
import { useAnswer } from '../../api/answer.js';
import { loadTools } from '../../api/tools.js';
import { Button } from '../../kit/button.js';
import { Popover, PopoverContent, PopoverTrigger } from '../../kit/popover.js';
import { Tooltip } from '../../kit/tooltip.js';
import { CommandSections } from '../../shared/search/CommandSections.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { taskStartKey, useIsStarting } from '../agent-work/index.js';
import { useAgentStarts } from './use-agent-starts.js';

/** Starts the task's own agent with one click, or another agent from a list. */
export function StartAgent({ task }: { task: TaskDetail }) {
  // The popover is controlled, so that a request to open it can be refused while a start is under
  // way. The chevron has only aria-disabled, which does not stop clicks by itself; the check in
  // onOpenChange does. Closing is possible at any time.
  const [open, setOpen] = useState(false);
  const { own, sections } = useAgentStarts(task);
  const isStarting = useIsStarting(taskStartKey(task));
  // Passes false instead of a loader while the list is closed, so the tools are asked for when it
  // opens. Only error and loading are used here, for the text of an empty list; the entries come
  // from sections.
  const { error, loading } = useAnswer(open && (() => loadTools()), [open]);
  return (
    <Popover open={open} onOpenChange={next => setOpen(next && !isStarting)}>
      {own ? (
        <span className="flex">
          <Tooltip label={`Start ${own.profile.name} on this task`}>
            <Button kind="primary" icon={<Play />} busy={isStarting} onClick={own.start} className="rounded-r-none">
              Start agent
            </Button>
          </Tooltip>
          <PopoverTrigger asChild>
            <Button
              kind="primary"
              aria-label="More agents"
              aria-disabled={isStarting}
              icon={<ChevronDown />}
              className="ml-px w-7 rounded-l-none px-0"
            />
          </PopoverTrigger>
        </span>
      ) : (
        <PopoverTrigger asChild>
          <Button kind="primary" icon={<Play />} trailing={<ChevronDown />} busy={isStarting}>
            Start agent
          </Button>
        </PopoverTrigger>
      )}
      <PopoverContent align="end" aria-label="Start an agent">
        <CommandSections
          sections={sections}
          onChosen={() => setOpen(false)}
          placeholder="Start an agent on this task..."
          emptyText={error ?? (loading ? 'Looking for agents...' : 'Nothing found.')}
        />
      </PopoverContent>
    </Popover>
  );
}

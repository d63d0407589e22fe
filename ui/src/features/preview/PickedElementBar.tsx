/*
 * Renders the toolbar for one picked element, which can go to the chat, into a comment on the
 * preview's task or into a new task. The comment and task buttons appear only when `task` or
 * `project` is given. Clicks on these buttons go through `run`, which reports success with
 * `onDone` and failure with a toast. The current `view` is read at the click, so the screenshot
 * comes from the view mounted then.
 */
import { useState, type RefObject } from 'react';
import { Bug, MessageSquarePlus, Send, X } from 'lucide-react';
import type { ViewElement } from '#contract/view.js';
import { sentenceOf } from '../../api/sentence.js';
import { Button } from '../../kit/button.js';
import { IconButton } from '../../kit/icon-button.js';
import { toast } from '../../kit/toaster.js';
import { Toolbar } from '../../kit/view.js';
import type { PreviewTask } from '../../shared/tabs/open-preview.js';
import { commentOnTask, reportAsTask, sendToChat, type IssueProject } from './picked-element-actions.js';
import type { PickedElement } from './picked-element.js';

export interface PickedElementBarProps {
  element: PickedElement;
  view: RefObject<ViewElement | null>;
  task: PreviewTask | undefined;
  /** The project for a new task. */
  project: IssueProject | undefined;
  /** Called when the element was used or dismissed. */
  onDone: (element: PickedElement) => void;
}

export function PickedElementBar({ element, view, task, project, onDone }: PickedElementBarProps) {
  // Name of the running action, or null when none runs. With 'comment', that button is busy, and
  // the other two are disabled, so two actions cannot overlap.
  const [busy, setBusy] = useState<string | null>(null);

  /** After a failure, the element stays, so that the user can try again. */
  async function run(name: string, action: () => unknown): Promise<void> {
    setBusy(name);
    try {
      // Inside the `try`, so a synchronous throw from `sendToChat` is caught like a rejected
      // request.
      await action();
      // Passes the element along, so that the receiver can tell it from one picked meanwhile, as
      // `dismiss` in use-element-picker.ts does.
      onDone(element);
    } catch (error) {
      toast.error(sentenceOf(error));
    }
    setBusy(null);
  }
  const doing = (name: string, action: () => unknown) => ({
    busy: busy === name,
    disabled: busy !== null && busy !== name,
    onClick: () => void run(name, action),
  });

  return (
    <Toolbar aria-label="Picked element" className="bg-well pr-2!">
      <p title={element.selector} className="min-w-32 flex-1 truncate font-mono text-sm">
        {`<${element.tag}>`} <code className="text-muted-foreground">{element.selector}</code>
      </p>
      <div className="flex min-w-0 flex-wrap items-center gap-1.5 @max-[600px]:order-last @max-[600px]:basis-full">
        <Button size="sm" icon={<Send />} {...doing('chat', () => sendToChat(element))}>
          Send to chat
        </Button>
        {task && (
          <Button size="sm" icon={<MessageSquarePlus />} {...doing('comment', () => commentOnTask(element, view.current, task))}>
            Add to {task.taskKey} as comment
          </Button>
        )}
        {project && (
          <Button size="sm" icon={<Bug />} {...doing('task', () => reportAsTask(element, view.current, project))}>
            Create task
          </Button>
        )}
      </div>
      <IconButton size="sm" label="Dismiss picked element" icon={<X />} onClick={() => onDone(element)} />
    </Toolbar>
  );
}

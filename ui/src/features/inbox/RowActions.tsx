import { Archive, Forward, Mail, MailOpen, Play } from 'lucide-react';
import type { AgentTool } from '#contract/tools.js';
import { useTools } from '../../api/tools.js';
import { Menu } from '../../kit/menu.js';
import { AgentIcon } from '../../shared/agents/AgentIcon.js';
import { TabIcon } from '../../shared/tabs/TabIcon.js';
import { useInbox, type InboxItem, type InboxTask } from '../../stores/inbox.js';
import { startToolOnTask, taskStartKey, useIsStarting } from '../agent-work/index.js';
import { startAgentFromInboxItem, taskStartKeyOf } from '../handoff/index.js';
import { openAgent, openInboxTask } from './open-inbox-item.js';
import { taskName } from './task-name.js';

const { markRead } = useInbox.getState();

function StartAgentMenu({ itemId, task }: { itemId: string; task: InboxTask }) {
  const agents = useTools()?.agents.filter(({ installed }) => installed) ?? [];
  const ref = { id: task.taskId, source: task.source };
  const isStarting = useIsStarting(taskStartKey(ref));

  function start(tool: AgentTool): void {
    markRead(itemId);
    void startToolOnTask(tool, ref);
  }

  return (
    <Menu.Sub>
      <Menu.SubTrigger icon={<Play />} disabled={agents.length === 0 || isStarting}>
        Start agent on task
      </Menu.SubTrigger>
      <Menu.SubContent>
        {agents.map(tool => (
          <Menu.Item key={tool.id} icon={<AgentIcon id={tool.id} />} onSelect={() => start(tool)}>
            {tool.name}
          </Menu.Item>
        ))}
      </Menu.SubContent>
    </Menu.Sub>
  );
}

/** The entries of a row's menu. */
export function RowActions({ item, onArchive }: { item: InboxItem; onArchive: () => void }) {
  const { id, task, handoff, resume, read, archived } = item;
  const isStarting = useIsStarting(id, taskStartKeyOf(item));
  const readAnd = (act: () => unknown) => () => {
    markRead(id);
    act();
  };
  return (
    <>
      {task && (
        <Menu.Label>
          <span className="block truncate">{taskName(task)}</span>
        </Menu.Label>
      )}
      {handoff && (
        <Menu.Item icon={<Forward />} disabled={isStarting} onSelect={readAnd(() => startAgentFromInboxItem(item))}>
          {handoff.merged ? 'Start deploy agent' : 'Pick up with agent'}
        </Menu.Item>
      )}
      {resume && (
        <Menu.Item icon={<TabIcon kind="agents" />} onSelect={readAnd(() => openAgent(item))}>
          Open on Agent Board
        </Menu.Item>
      )}
      {task && (
        <>
          <Menu.Item icon={<TabIcon kind="task" />} onSelect={readAnd(() => openInboxTask(task))}>
            Open task
          </Menu.Item>
          <StartAgentMenu itemId={id} task={task} />
        </>
      )}
      {(task || handoff || resume) && <Menu.Separator />}
      <Menu.Item icon={read ? <Mail /> : <MailOpen />} onSelect={() => markRead(id, !read)}>
        {read ? 'Mark as unread' : 'Mark as read'}
      </Menu.Item>
      {!archived && (
        <Menu.Item icon={<Archive />} onSelect={onArchive}>
          Archive
        </Menu.Item>
      )}
    </>
  );
}

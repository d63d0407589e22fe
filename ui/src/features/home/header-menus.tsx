/*
 * Two menus for the header: one acts on the open thread, the other adds widgets to the layout.
 * Neither keeps state of its own. The thread menu calls the chat store or its parent, and the
 * widget menu hands a whole new layout to `onCommit`, whose result comes back as the `layout`
 * prop.
 */
import { Ellipsis, LayoutGrid, MessagesSquare } from 'lucide-react';
import { agentName } from '#contract/agent-tools.js';
import { useTools } from '../../api/tools.js';
import { Button } from '../../kit/button.js';
import { IconButton } from '../../kit/icon-button.js';
import { Menu } from '../../kit/menu.js';
import { toast } from '../../kit/toaster.js';
import { AgentIcon } from '../../shared/agents/AgentIcon.js';
import { useHomeChat } from '../../stores/chat/home-chat.js';
import { type HomeChat } from '../../stores/chat/records.js';
import { WIDGETS, WIDGET_KINDS, newWidget, type HomeLayout } from './widgets/home-layout.js';

interface ThreadMenuProps {
  chat: Pick<HomeChat, 'id' | 'cli' | 'running'>;
  sideOpen: boolean;
  onOpenSide: () => void;
}

export function ThreadMenu({ chat, sideOpen, onOpenSide }: ThreadMenuProps) {
  // A Codex thread is offered Claude, and a thread of any other agent is offered Codex.
  const other = chat.cli === 'codex' ? 'claude' : 'codex';
  // Compared with false, so that the item stays enabled while the tools are not yet loaded or the
  // agent is not listed.
  const isMissing = useTools()?.agents.find(({ id }) => id === other)?.installed === false;
  function handOver() {
    // `handoff` returns a text only when it refuses, and that text is shown to the user as it is.
    const refusal = useHomeChat.getState().handoff(chat.id, other);
    if (refusal) toast.error(refusal);
  }
  return (
    <Menu.Root modal={false}>
      <Menu.Trigger asChild>
        <IconButton label="Thread actions" icon={<Ellipsis />} />
      </Menu.Trigger>
      <Menu.Content align="end">
        <Menu.Item icon={<MessagesSquare />} disabled={sideOpen} onSelect={onOpenSide}>
          Side chat
        </Menu.Item>
        <Menu.Separator />
        <Menu.Item icon={<AgentIcon id={other} className="size-3.5!" />} disabled={chat.running || isMissing} onSelect={handOver}>
          Continue in {agentName(other)}
        </Menu.Item>
      </Menu.Content>
    </Menu.Root>
  );
}

export function AddWidgetMenu({ layout, onCommit }: { layout: HomeLayout; onCommit: (layout: HomeLayout) => void }) {
  // Each kind can be added once. When none is left, the trigger is disabled, so an empty menu
  // cannot open.
  const missing = WIDGET_KINDS.filter(kind => !layout.some(widget => widget.kind === kind));
  return (
    <Menu.Root>
      <Menu.Trigger asChild disabled={missing.length === 0}>
        <Button kind="quiet" aria-label="Add widget" icon={<LayoutGrid />} className="@max-[320px]:[&>span]:hidden">
          Add widget
        </Button>
      </Menu.Trigger>
      <Menu.Content align="end">
        {missing.map(kind => {
          const { title, Icon } = WIDGETS[kind];
          // The new widget goes to the end of a copy, and the `layout` prop is left unchanged.
          return (
            <Menu.Item key={kind} icon={<Icon />} onSelect={() => onCommit([...layout, newWidget(kind)])}>
              {title}
            </Menu.Item>
          );
        })}
      </Menu.Content>
    </Menu.Root>
  );
}

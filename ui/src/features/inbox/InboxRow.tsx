import { memo } from 'react';
import { Ellipsis, FlaskConical, Forward, MessageSquare, Zap, type LucideIcon } from 'lucide-react';
import { cx } from '../../kit/cx.js';
import { IconButton } from '../../kit/icon-button.js';
import { ListRow } from '../../kit/list.js';
import { Menu } from '../../kit/menu.js';
import { TAB_ICONS } from '../../shared/tabs/TabIcon.js';
import { useInbox, type InboxItem } from '../../stores/inbox.js';
import { openInboxItem } from './open-inbox-item.js';
import { RowActions } from './RowActions.js';

const SOURCES: Record<InboxItem['source'], { label: string; Icon: LucideIcon }> = {
  chat: { label: 'Home chat', Icon: MessageSquare },
  agent: { label: 'Agent session', Icon: TAB_ICONS.agents },
  activity: { label: 'Agent activity', Icon: Zap },
  qa: { label: 'QA', Icon: FlaskConical },
  task: { label: 'Task', Icon: TAB_ICONS.task },
  automation: { label: 'Automation', Icon: TAB_ICONS.automations },
  wiki: { label: 'Wiki page', Icon: TAB_ICONS.wiki },
  handoff: { label: 'Handoff', Icon: Forward },
};

export const InboxRow = memo(function InboxRow({ item, age }: { item: InboxItem; age: string }) {
  // A stored row may come from another version, with an unknown source.
  const { label, Icon } = SOURCES[item.source] ?? SOURCES.activity;

  return (
    <ListRow
      role="listitem"
      className={cx(item.archived && 'opacity-70')}
      unread={!item.read}
      mark={<Icon role="img" aria-label={label} className={cx(item.attention && 'text-destructive')} />}
      title={item.title}
      detail={item.body}
      time={<span className="min-w-13 text-right">{age}</span>}
      onOpen={() => openInboxItem(item)}
      actions={
        <Menu.Root>
          <Menu.Trigger asChild>
            <IconButton label="Row actions" size="sm" icon={<Ellipsis />} />
          </Menu.Trigger>
          <Menu.Content align="end" className="max-w-72">
            <RowActions item={item} onArchive={() => useInbox.getState().archive(item.id)} />
          </Menu.Content>
        </Menu.Root>
      }
    />
  );
});

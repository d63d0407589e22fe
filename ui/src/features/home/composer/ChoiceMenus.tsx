// The menus for the effort, the access and the account of the next message.
import { memo, type ReactNode } from 'react';
import { Brain, ChevronDown, Eye, LockOpen, ShieldQuestion, UserRound } from 'lucide-react';
import { agentHas, type AgentWith } from '#contract/agent-tools.js';
import { accessProblem } from '#contract/chat.js';
import { Button } from '../../../kit/button.js';
import { cx } from '../../../kit/cx.js';
import { afterFocusReturn } from '../../../kit/focus-return.js';
import { Menu } from '../../../kit/menu.js';
import { useAccountsOf } from '../../../stores/agent-accounts.js';
import { accountFor } from '../../../stores/chat/chat-store.js';
import { useHomeChat } from '../../../stores/chat/home-chat.js';
import { ACCESS_OPTIONS, DEFAULT_LOGIN_VALUE, EFFORT_OPTIONS } from '../chat-choices.js';
import { focusMessageBox } from './message-box.js';

/**
 * Has one icon for each access value, as the button looks its icon up by the current access.
 */
const ACCESS_ICONS = { full: <LockOpen />, ask: <ShieldQuestion />, read: <Eye /> };
/**
 * Stands in for a chosen account that is no longer among the saved ones.
 */
const REMOVED_LOGIN = { value: '', label: 'Removed login' };
const DEFAULT_LOGIN = { value: DEFAULT_LOGIN_VALUE, label: 'Default login' };
/** Labels up to this length are never cut, as nothing readable would be left. */
const SHORT_LABEL_CHARS = 6;

interface MenuSelectProps<Value> {
  title: string;
  icon: ReactNode;
  /**
   * The text of the current choice. It is also joined to the title for the accessible name and the
   * hover text, so the button stays understandable when a narrow composer hides the text.
   */
  label: string;
  /** There is a third menu beside this one, so its label is hidden earlier. */
  crowded?: boolean;
  value: Value;
  /**
   * The values must be unique, as they serve as React keys and tell the radio items apart.
   */
  options: readonly { value: Value; label: string; hint?: string }[];
  onChange: (value: Value) => void;
}

/** Includes the divider before it. In a narrow composer, only its icon is shown. */
const MenuSelect = <Value extends string>({
  title,
  icon,
  label,
  crowded = false,
  value,
  options,
  onChange,
}: MenuSelectProps<Value>) => (
  <Menu.Root>
    <span aria-hidden className="mx-0.5 h-3.5 w-px flex-none bg-border @max-[432px]:hidden" />
    <Menu.Trigger asChild>
      <Button
        kind="quiet"
        size="sm"
        aria-label={`${title}: ${label}`}
        title={`${title}: ${label}`}
        icon={icon}
        trailing={<ChevronDown className="size-3 @max-[425px]:hidden" />}
        className={cx(
          'max-w-44 min-w-8',
          crowded ? '@max-[530px]:[&>span]:hidden' : '@max-[395px]:[&>span]:hidden',
          label.length > SHORT_LABEL_CHARS && 'shrink!',
        )}
      >
        {label}
      </Button>
    </Menu.Trigger>
    <Menu.Content side="top" align="start" className="max-w-96">
      <Menu.Label>{title}</Menu.Label>
      <Menu.RadioGroup
        value={value}
        onValueChange={picked => {
          // The cast holds because the radio items take their values from the options.
          onChange(picked as Value);
          afterFocusReturn(focusMessageBox); // after the choice, the user usually writes
        }}
      >
        {options.map(option => (
          <Menu.RadioItem key={option.value} value={option.value} detail={option.hint}>
            {option.label}
          </Menu.RadioItem>
        ))}
      </Menu.RadioGroup>
    </Menu.Content>
  </Menu.Root>
);

/**
 * Offers the default login and then the accounts saved for this agent. The choice is read and
 * stored together with the agent, so the caller must pass the one that is currently picked.
 */
function AccountMenu({ agent }: { agent: AgentWith<'accountVariable'> }) {
  const saved = useAccountsOf(agent).map(({ id, label, dir }) => ({ value: id, label, hint: dir }));
  const chosenId = useHomeChat(state => accountFor(state, agent));
  const setAccount = useHomeChat(state => state.setAccount);
  // A chosen account keeps the menu visible even when no saved one is left, so that the user can
  // still go back to the default login.
  if (saved.length === 0 && !chosenId) return null;
  // A saved account with the chosen id comes first. With accounts a and b saved and c chosen, the
  // label is "Removed login"; with nothing chosen, it is "Default login".
  const { value, label } = saved.find(account => account.value === chosenId) ?? (chosenId ? REMOVED_LOGIN : DEFAULT_LOGIN);
  return (
    <MenuSelect
      title="Account"
      icon={<UserRound />}
      label={label}
      value={value}
      options={[DEFAULT_LOGIN, ...saved]}
      onChange={id => setAccount(agent, id)}
    />
  );
}

/**
 * It takes no props, so memo spares it the renders of the composer around it, which come with the
 * typing. It changes through its own store subscriptions.
 */
export const ChoiceMenus = memo(function ChoiceMenus() {
  const cli = useHomeChat(state => state.cli);
  // The effort and the access must each be in their option list: their labels are looked up there
  // without a fallback, and an unknown value would throw while rendering.
  const effort = useHomeChat(state => state.effort);
  // The label comes from the full list, but the menu offers just the modes that the agent accepts.
  // After a switch to Codex, "Ask before changes" can therefore still be on the button while it is
  // missing from the menu.
  const access = useHomeChat(state => state.access);
  const setEffort = useHomeChat(state => state.setEffort);
  const setAccess = useHomeChat(state => state.setAccess);
  // True when an account is saved for the picked agent, because the account menu then takes up
  // room as well and the other labels have to give way sooner.
  const crowded = useAccountsOf().some(({ kind }) => kind === cli);
  return (
    <>
      <MenuSelect
        title="Reasoning effort"
        icon={<Brain />}
        crowded={crowded}
        label={EFFORT_OPTIONS.find(({ value }) => value === effort)!.label}
        value={effort}
        options={EFFORT_OPTIONS}
        onChange={setEffort}
      />
      <MenuSelect
        title="Access"
        icon={ACCESS_ICONS[access]}
        crowded={crowded}
        label={ACCESS_OPTIONS.find(({ value }) => value === access)!.label}
        value={access}
        options={ACCESS_OPTIONS.filter(({ value }) => !accessProblem(cli, value))}
        onChange={setAccess}
      />
      {agentHas(cli, 'accountVariable') && <AccountMenu agent={cli} />}
    </>
  );
});

// The open model picker, with a column of agents and the models of the selected one.
import { useState, type KeyboardEvent, type ReactNode } from 'react';
import { Check, ChevronRight, Search, Star } from 'lucide-react';
import { counted } from '#contract/counted.js';
import { CHAT_CLIS, type ChatCli } from '#contract/chat.js';
import { searchFor } from '#contract/text.js';
import { cx } from '../../../kit/cx.js';
import { IconButton } from '../../../kit/icon-button.js';
import { KeyHint } from '../../../kit/key-hint.js';
import { List, ListRow } from '../../../kit/list.js';
import { AgentIcon } from '../../../shared/agents/AgentIcon.js';
import {
  FAVORITES_RAIL_ID,
  MODEL_HOTKEY_COUNT,
  modelFavoriteKey,
  useModelFavorites,
} from '../../../shared/agents/model-favorites.js';
import { MOD_KEY_LABEL } from '../../../shared/shortcuts/platform-keys.js';
import { isPlainEnter } from './keys.js';
import type { ChatAgents, ModelOption } from './model-options.js';
import { useDigitKeys } from './use-digit-keys.js';

/**
 * The trailing "!" marks these Tailwind classes as important, so they win over the alignment,
 * border and padding that the row brings itself.
 */
const rowLook = 'items-center! rounded-md border-b-0! px-2!';

interface AgentRailButtonProps {
  label: string;
  icon: ReactNode;
  active: boolean;
  /**
   * Passed on as aria-disabled together with an undefined click handler, so a press does nothing
   * while the button can still be hovered and focused.
   */
  disabled?: boolean;
  onClick: () => void;
}

/** A disabled button still shows its tooltip, which says why. */
const AgentRailButton = ({ label, icon, active, disabled = false, onClick }: AgentRailButtonProps) => (
  <div className={cx('relative flex px-2', disabled && 'opacity-40 grayscale')}>
    <IconButton
      label={label}
      side="left"
      icon={icon}
      aria-pressed={active}
      aria-disabled={disabled}
      onClick={disabled ? undefined : onClick}
    />
    {active && <span className="absolute inset-y-1 -right-px w-0.5 rounded-full bg-primary" />}
  </div>
);

interface ModelPanelProps {
  /**
   * Indexed by agent without a check, so it needs an entry for each member of CHAT_CLIS, including
   * agents that are not installed.
   */
  agents: ChatAgents;
  /**
   * Decides which row is marked as selected, which agent is shown first, and which agent a typed
   * model belongs to on the favorites list.
   */
  chosen: { cli: ChatCli; model: string };
  onPick: (option: ModelOption) => void;
}

/**
 * Narrows the models in two steps: the rail choice gives `candidates`, and the search text reduces
 * them to `found`. Rows, digit keys and Enter all work from `found`, so they have to keep using
 * the same list. Nothing is changed outside the panel until `onPick` is called, apart from the
 * stars.
 */
export function ModelPanel({ agents, chosen, onPick }: ModelPanelProps) {
  // The chosen agent is only the starting value. Browsing another agent changes the rail but not
  // the choice, and a later change of `chosen` does not move the rail.
  const [rail, setRail] = useState<ChatCli | typeof FAVORITES_RAIL_ID>(chosen.cli);
  const [typed, setTyped] = useState('');
  // One flag for the whole panel, so a legacy group opened for one agent is also open after
  // switching to another.
  const [legacyOpen, setLegacyOpen] = useState(false);
  const [favorites, toggleFavorite] = useModelFavorites();

  // Text made up only of spaces counts as no search, so the legacy group stays and no custom model
  // is offered.
  const search = typed.trim();
  const onFavorites = rail === FAVORITES_RAIL_ID;
  const isFavorite = (option: ModelOption) => favorites.includes(modelFavoriteKey(option));
  // Favorites follow the order of CHAT_CLIS and of each agent's options, not the order in which
  // they were starred. A starred model that its agent no longer lists does not appear.
  const candidates = onFavorites ? CHAT_CLIS.flatMap(cli => agents[cli].options).filter(isFavorite) : agents[rail].options;
  const found = candidates.filter(({ label, value }) => searchFor(search)(label, value));
  // Legacy models are set apart only in an agent's unsearched list. With five models of which two
  // are legacy, three rows and one group row are shown. Among favorites or search results this
  // list is empty, so legacy matches appear as ordinary rows and are not hidden in a closed group.
  const legacy = onFavorites || search ? [] : found.filter(option => option.legacy);
  // The favorites list belongs to no single agent, so a model typed there goes to the agent in
  // use.
  const typedFor = onFavorites ? chosen.cli : rail;
  // Lets the user name a model that is not listed. With "abc-1" in `found`, typing "abc" still
  // offers "abc" as a custom model, but typing "ABC-1" does not, since the values are compared
  // without regard to case. The typed case is kept in the value.
  const custom: ModelOption | null =
    search && !found.some(({ value }) => value.toLowerCase() === search.toLowerCase())
      ? { cli: typedFor, value: search, label: search }
      : null;
  // The custom model is not part of `found`, so it gets no digit and is picked by a click or by
  // Enter.
  useDigitKeys(() => found, onPick);

  function pickFirst(event: KeyboardEvent) {
    // A listed match goes before the typed text. The custom model is taken by Enter only if
    // nothing was found.
    const first = found[0] ?? custom;
    // Shift+Enter, an Enter that belongs to an input method, and Enter with nothing to pick are
    // left untouched and keep their default action.
    if (!first || !isPlainEnter(event)) return;
    event.preventDefault(); // otherwise the composer would also get the key
    onPick(first);
  }

  // Draws both the ordinary rows and the opened legacy rows. The option must be the same object as
  // in `found`, because its position is looked up by identity.
  function optionRow(option: ModelOption) {
    const key = modelFavoriteKey(option);
    // Counted in `found`, the list that the digit keys use, so that the hint shows the key that
    // works. If the second of three models is legacy, the third shows 3 although it is drawn as
    // the second row.
    const position = found.indexOf(option) + 1;
    // The agent is compared too, since two agents may offer a model with the same value.
    const selected = option.cli === chosen.cli && option.value === chosen.model;
    const favorite = isFavorite(option);
    return (
      <ListRow
        key={key}
        title={option.label}
        detail={
          <span className="flex items-center gap-1">
            <AgentIcon id={option.cli} className="size-3!" />
            {agents[option.cli].name}
          </span>
        }
        selected={selected}
        onOpen={() => onPick(option)}
        className={rowLook}
        trailing={
          <>
            {selected && <Check />}
            {position <= MODEL_HOTKEY_COUNT && (
              <KeyHint keys={`${MOD_KEY_LABEL}+${position}`} className="text-muted-foreground" />
            )}
            <IconButton
              size="sm"
              label={favorite ? `Remove ${option.label} from favorites` : `Add ${option.label} to favorites`}
              tooltip={favorite ? 'Remove from favorites' : 'Add to favorites'}
              side="right"
              icon={<Star className={cx(favorite && 'fill-warning text-warning')} />}
              onClick={() => toggleFavorite(key)}
            />
          </>
        }
      />
    );
  }

  // Home and End are stopped at the search field so that they move the cursor in the text and
  // reach no handler further up. Other keys go to `pickFirst`. The hint about starring models
  // appears only without a search, because an unsuccessful search offers the typed model instead.
  return (
    <div className="flex h-80 max-h-(--radix-popover-content-available-height) w-96 max-w-[calc(100vw-16px)]">
      <div role="group" aria-label="Agents" className="flex flex-col gap-1 border-r py-1.5">
        <AgentRailButton label="Favorites" icon={<Star />} active={onFavorites} onClick={() => setRail(FAVORITES_RAIL_ID)} />
        <hr className="mx-2 mt-px" />
        {CHAT_CLIS.map(cli => (
          <AgentRailButton
            key={cli}
            label={agents[cli].installed ? agents[cli].name : `${agents[cli].name} is not installed`}
            icon={<AgentIcon id={cli} />}
            active={rail === cli}
            disabled={!agents[cli].installed}
            onClick={() => setRail(cli)}
          />
        ))}
      </div>
      <List className="flex min-w-0 flex-1 flex-col">
        <label className="flex h-10 flex-none items-center gap-2 border-b px-3">
          <Search className="text-muted-foreground" />
          <input
            autoFocus
            data-list-row
            aria-label="Search models"
            placeholder="Search models..."
            spellCheck={false}
            value={typed}
            onChange={event => setTyped(event.target.value)}
            onKeyDown={event => (event.key === 'Home' || event.key === 'End' ? event.stopPropagation() : pickFirst(event))}
            className="min-w-0 flex-1 outline-none"
          />
        </label>
        <div className="min-h-0 flex-1 overflow-y-auto p-1">
          {found.filter(option => !legacy.includes(option)).map(optionRow)}
          {legacy.length > 0 && (
            <ListRow
              title="Legacy models"
              detail={counted(legacy.length, 'model')}
              time={<ChevronRight className={cx('pointer-events-none mr-1 transition-transform', legacyOpen && 'rotate-90')} />}
              buttonProps={{ 'aria-expanded': legacyOpen }}
              onOpen={() => setLegacyOpen(!legacyOpen)}
              className={rowLook}
            />
          )}
          {legacyOpen && legacy.map(optionRow)}
          {onFavorites && !search && found.length === 0 && (
            <p className="px-2 py-8 text-center text-muted-foreground">Star models to keep them here.</p>
          )}
          {custom && (
            <ListRow
              mark={<AgentIcon id={custom.cli} />}
              title={`Use model "${custom.value}" with ${agents[custom.cli].name}`}
              onOpen={() => onPick(custom)}
              className={rowLook}
            />
          )}
        </div>
      </List>
    </div>
  );
}

/*
 * Shows the agent and model in use on a button and opens a popover for choosing another. The chat
 * store holds the choice, while the parent holds whether the popover is open. A pick from the
 * panel or by a digit key takes the same path: it writes agent and model to the store and asks the
 * parent to close.
 */
import { memo } from 'react';
import { ChevronDown } from 'lucide-react';
import { Button } from '../../../kit/button.js';
import { focusIfLost } from '../../../kit/focus-return.js';
import { Popover, PopoverContent, PopoverTrigger } from '../../../kit/popover.js';
import { AgentIcon } from '../../../shared/agents/AgentIcon.js';
import { useHomeChat } from '../../../stores/chat/home-chat.js';
import { COMPOSER_MARK } from '../chat-choices.js';
import { useModelOptions, type ModelOption } from './model-options.js';
import { ModelPanel } from './ModelPanel.js';
import { useDigitKeys } from './use-digit-keys.js';

/** The composer stores `open`, since "/model" also opens the panel. */
export const ModelPicker = memo(function ModelPicker({
  open,
  onOpenChange,
}: {
  open: boolean;
  onOpenChange: (open: boolean) => void;
}) {
  const cli = useHomeChat(state => state.cli);
  const model = useHomeChat(state => state.model);
  const setAgent = useHomeChat(state => state.setAgent);
  const agents = useModelOptions();
  const { name, options } = agents[cli];
  // Without a model the agent's name is shown. A model missing from the options, such as one typed
  // by the user, is shown by its raw value.
  const label = model ? (options.find(({ value }) => value === model)?.label ?? model) : name;

  function pick(option: ModelOption) {
    // Agent and model are set in one call, since a pick among the favorites can change both.
    setAgent(option.cli, option.value);
    onOpenChange(false);
  }
  // While the panel is open this list is empty, because the panel then handles the digits for its
  // own filtered list. The focus is read inside the function, since moving it causes no render
  // here.
  useDigitKeys(() => (!open && document.activeElement?.hasAttribute(COMPOSER_MARK) ? options : []), pick);

  /** After choosing a model, the user usually writes. */
  function focusComposer(event: Event) {
    // Stops the popover from returning the focus to its trigger button, which it does by default
    // on closing.
    event.preventDefault();
    focusIfLost(document.querySelector<HTMLElement>(`[${COMPOSER_MARK}]`));
  }

  return (
    <Popover open={open} onOpenChange={onOpenChange}>
      <PopoverTrigger asChild>
        <Button
          kind="quiet"
          size="sm"
          aria-label={`Agent and model: ${name}, ${label}`}
          icon={<AgentIcon id={cli} className="size-3.5!" />}
          trailing={<ChevronDown className="size-3" />}
          className="max-w-48 min-w-12 shrink!"
        >
          {label}
        </Button>
      </PopoverTrigger>
      <PopoverContent side="top" aria-label="Agent and model" onCloseAutoFocus={focusComposer}>
        <ModelPanel agents={agents} chosen={{ cli, model }} onPick={pick} />
      </PopoverContent>
    </Popover>
  );
});

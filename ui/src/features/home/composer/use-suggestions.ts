/*
 * Turns the draft's text and caret into at most one menu, and the keys pressed in the box into
 * choices from it. Each render works out the matches again from the draft. State holds just the
 * highlighted key and whether the menu was dismissed. A pick goes back through `draft.replace`, or
 * to `runCommand` for a command that is ready to run. The box's key handler should ask `takesKey`
 * first and leave the key alone if it returns true.
 */
import { useState, type KeyboardEvent } from 'react';
import { useHomeChat } from '../../../stores/chat/home-chat.js';
import { slashCommandMatches, type CommandCall } from '../../../stores/chat/slash-commands.js';
import { COMMANDS_MENU_TITLE, MENTIONS_MENU_TITLE } from '../chat-choices.js';
import { isComposing, isPlainEnter } from './keys.js';
import { mentionQuery, useMentionSearch, type MentionScope } from './mentions.js';
import type { MenuItem } from './SuggestionMenu.js';
import type { MessageText } from './use-message-text.js';

/** The menu of commands or mentions for the draft; `menu` is null while there is none. */
export function useSuggestions(draft: MessageText, scope: MentionScope, runCommand: (call: CommandCall) => void) {
  const { text, caret } = draft;
  const agentCommands = useHomeChat(({ acpCommands, cli }) => acpCommands[cli]);
  // Both choices are valid only until the text changes. The item is stored by its key, as slow results are inserted above it.
  const [chosen, setChosen] = useState({ text, key: '', dismissed: false });
  // Setting state while rendering makes React render again at once, so a highlight for the old
  // text is not shown. The condition ends the loop.
  if (chosen.text !== text) setChosen({ text, key: '', dismissed: false });

  const commands = slashCommandMatches(text, agentCommands);
  // Commands win over mentions. The search hook below still runs with null, as hooks may not be
  // skipped.
  const mention = commands.length > 0 ? null : mentionQuery(text, caret);
  const mentions = useMentionSearch(mention?.query ?? null, scope);
  const shown = !chosen.dismissed && (commands.length > 0 || mention !== null);
  const items: readonly MenuItem[] = mention ? mentions.items : commands;
  // An unknown key gives -1, which becomes 0, so the first item is active until the user moves.
  const activeIndex = Math.max(
    0,
    items.findIndex(({ key }) => key === chosen.key),
  );

  function onPick(index: number) {
    if (mention) {
      const before = `${text.slice(0, mention.start)}${mentions.items[index]!.insert} `;
      return draft.replace(before + text.slice(caret), before.length);
    }
    const { command, arg } = commands[index]!;
    // A command that has options but no argument yet is only completed in the box, so that the
    // user can go on to the argument.
    if (command.options && !arg) draft.replace(`/${command.name} `);
    else runCommand({ command, arg });
  }

  /** Whether the menu has used the key. */
  function takesKey(event: KeyboardEvent): boolean {
    if (!shown || isComposing(event)) return false;
    // With three items, down from 2 gives 3 % 3 = 0, and up from 0 gives -1, which `at` reads as
    // the last. An empty list would fail here, so it is ruled out before any move.
    const move = (step: number) => setChosen({ ...chosen, key: items.at((activeIndex + step) % items.length)!.key });
    // Comes before the check for an empty list, so that Escape also closes a menu without items.
    if (event.key === 'Escape') setChosen({ ...chosen, dismissed: true });
    else if (items.length === 0) return false;
    else if (event.key === 'ArrowDown') move(1);
    else if (event.key === 'ArrowUp') move(-1);
    else if (event.key === 'Tab' || isPlainEnter(event)) onPick(activeIndex);
    else return false;
    return true;
  }

  const title = mention ? MENTIONS_MENU_TITLE : COMMANDS_MENU_TITLE;
  return { menu: shown ? { title, items, activeIndex, status: mentions.status, onPick } : null, takesKey };
}

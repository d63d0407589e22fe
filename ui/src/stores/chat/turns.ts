// Sends a message to an agent, and applies the events that come back.
import { accessProblem } from '#contract/chat.js';
import { sentenceOf } from '../../api/sentence.js';
import { toast } from '../../kit/toaster.js';
import { useAgentAccounts } from '../agent-accounts.js';
import { discardDraft } from '../drafts.js';
import { sourceOfProject, useWorkbench } from '../workbench.js';
import { applyChatEvent } from './apply-event.js';
import { accountFor, reportFailure, type ChatStore, type Refusal, type TurnActions } from './chat-store.js';
import { FREQUENT_EVENTS } from './gather-events.js';
import type { ChatPrefs, HomeChat } from './records.js';
import { textForAgent } from './slash-commands.js';
import { startTurn, type TurnInput } from './start-turn.js';
import { answerDraft } from './thread-drafts.js';

/** Replaces the current choices for a turn that the user did not start just now. */
type Overrides = { [Name in 'cli' | 'model' | 'effort' | 'access']?: ChatPrefs[Name] | undefined } & {
  /**
   * An empty string is a choice of its own here, since only undefined falls back to the current
   * account.
   */
  account?: string | undefined;
};

/** Does nothing while a turn of the chat is running. Returns the id of the chat, which is new if none was given. */
export type RunTurn = (existing: HomeChat | undefined, input: TurnInput, overrides?: Overrides) => string;

/** If the login was removed, another one must not get the conversation without asking. */
export function loginProblem(account: string): Refusal {
  // An id that is missing proves nothing while the list has not loaded or its loading has failed,
  // so then there is no refusal. An empty account is not looked up at all.
  const { accounts, loaded, error } = useAgentAccounts.getState();
  const isGone = account !== '' && loaded && !error && !accounts.some(({ id }) => id === account);
  return isGone ? 'The chosen login was removed. Choose another one in the Account menu.' : null;
}

function createRunTurn({ get, putFirst }: ChatStore): RunTurn {
  return (existing, input, overrides = {}) => {
    if (existing?.running) return existing.id;
    const prefs = get();
    // An override that is undefined counts as absent. The account comes after `cli` because its
    // default depends on it: if only `cli` is given, the account is the one for that agent, not
    // for the one in the preferences.
    const { cli = prefs.cli, model = prefs.model, effort = prefs.effort, access = prefs.access } = overrides;
    const { account = accountFor(prefs, cli) } = overrides;
    const source = existing?.projectSource ?? sourceOfProject(existing?.projectUniqId)(useWorkbench.getState());
    const known = existing && { ...existing, projectSource: source ?? null };
    const { chat, request } = startTurn(known, input, { cli, model, effort, access, account });
    // The chat must be in the store before the request goes out, since `apply` drops events of a
    // chat that it can't find.
    putFirst(chat);
    // Nobody waits for this call. If it fails, the failure becomes a `done` event with `ok:
    // false`, so it takes the same path as an agent's own events and `onDone` is not called.
    window.qv.chat
      .send({ ...request, text: textForAgent(input.text, prefs.acpCommands[cli]) })
      .catch((error: unknown) => get().apply({ chatId: chat.id, type: 'done', ok: false, error: sentenceOf(error) }));
    return chat.id;
  };
}

/** `onDone` is called after each successful turn. */
export function createTurns(store: ChatStore, onDone: (chatId: string) => void): { runTurn: RunTurn; actions: TurnActions } {
  const { get, set, saver, chatOf, change } = store;
  const runTurn = createRunTurn(store);
  const stopChat = (chatId: string) => void window.qv.chat.stop(chatId).catch(reportFailure);
  const actions: TurnActions = {
    send(text, project, images, context) {
      const { cli, access, activeId } = get();
      const problem = accessProblem(cli, access) ?? loginProblem(accountFor(get(), cli));
      // While the active chat is running, `runTurn` returns its id, so the active chat stays the
      // same.
      if (!problem) set({ activeId: runTurn(chatOf(activeId), { text, project, images, context }) });
      return problem;
    },
    sendTo(chatId, text) {
      const chat = chatOf(chatId);
      // The chat keeps its own agent, model and login, whatever is chosen now. Effort and access
      // are not given, so they come from the current preferences. The active chat does not change.
      if (chat) runTurn(chat, { text }, { cli: chat.cli, model: chat.model, account: chat.account });
    },
    stop() {
      const chat = chatOf(get().activeId);
      if (!chat) return;
      // The queue is paused before the stop is requested, so events that the stop causes find it
      // paused already. With an empty queue the flag becomes false.
      change(chat.id, ({ queue }) => ({ queuePaused: queue.length > 0 }));
      stopChat(chat.id);
    },
    stopChat,

    async answerPrompt(chatId, promptId, answer) {
      try {
        if (await window.qv.chat.answer(chatId, promptId, answer)) return;
        // The outcome `expired` makes `apply` keep the draft of the answer, so what the user wrote
        // is not lost.
        get().apply({ chatId, type: 'prompt-closed', promptId, outcome: 'expired' });
        toast.info('This request is no longer waiting for an answer.');
      } catch (error) {
        // After a failed call the prompt is not closed, since nothing tells whether it still
        // waits.
        reportFailure(error);
      }
    },

    apply({ chatId, ...event }) {
      const chat = chatOf(chatId);
      if (!chat) return;
      if (event.type === 'commands') {
        // Commands belong to the agent, not to the chat, so they are stored by `cli` and the chat
        // is neither changed nor saved.
        set(({ acpCommands }) => ({ acpCommands: { ...acpCommands, [event.cli]: event.commands } }));
        return;
      }
      // A missing or empty list leaves the models that are known already.
      if (event.type === 'session' && event.models?.length)
        set(({ acpModels }) => ({ acpModels: { ...acpModels, [chat.cli]: event.models } }));
      const isSettled = event.type === 'prompt-closed' && event.outcome !== 'expired';
      if (isSettled) discardDraft(answerDraft(chatId, event.promptId));
      // These are saved together with later ones.
      const save = FREQUENT_EVENTS.includes(event.type) ? saver.scheduleSaveChats : saver.saveChats;
      change(chatId, () => applyChatEvent(chat, event, new Date().toISOString()), save);
      // This comes after the change, so `onDone` finds the event applied to the chat.
      if (event.type === 'done' && event.ok) onDone(chatId);
    },
  };
  return { runTurn, actions };
}

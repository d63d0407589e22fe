// The message box of the Home chat. During a reply, it adds a follow-up to the queue instead of sending.
import { useEffect, useRef, useState, type ClipboardEvent, type DragEvent, type KeyboardEvent } from 'react';
import { accessProblem, CHAT_EFFORTS, MAX_PROMPT_CHARS, WRONG_PROMPT_LENGTH } from '#contract/chat.js';
import { cx } from '../../../kit/cx.js';
import { toast } from '../../../kit/toaster.js';
import { useContextChips } from '../../../stores/chat/context-chips.js';
import { useHomeChat } from '../../../stores/chat/home-chat.js';
import type { HomeChat } from '../../../stores/chat/records.js';
import {
  fillCommandTemplate,
  parseSlashCommand,
  type CommandAction,
  type CommandCall,
} from '../../../stores/chat/slash-commands.js';
import { wikiSourceOf } from '../../../stores/chat/wiki-source.js';
import { useWorkbench } from '../../../stores/workbench.js';
import { COMPOSER_MARK, FILE_DRAG_TYPE } from '../chat-choices.js';
import { DictationButton } from '../dictation/DictationButton.js';
import { AttachImagesButton, ContextChipList, ImageThumbnails } from './attachment-views.js';
import { checkContextChips, clipboardImages, toRequestImages, useAttachedImages } from './attachments.js';
import { ChoiceMenus } from './ChoiceMenus.js';
import { ContextMeter } from './ContextMeter.js';
import { FollowUpQueue } from './FollowUpQueue.js';
import { isPlainEnter } from './keys.js';
import { SendButton, StopButton, messageBox, messageText } from './message-box.js';
import { ModelPicker } from './ModelPicker.js';
import { COMPOSER_MENU_ID, SuggestionMenu, menuOptionId } from './SuggestionMenu.js';
import { useMessageText } from './use-message-text.js';
import { useSuggestions } from './use-suggestions.js';

/**
 * A running reply counts before the access, as the next message will then be queued in any case.
 */
function placeholderOf(running: boolean, readOnly: boolean): string {
  if (running) return 'Queue a follow-up for when this reply finishes';
  return readOnly ? 'Ask about your projects, tasks and sprints' : 'Ask, add tasks, plan a sprint, or log time';
}

/**
 * The handlers belong on the element that surrounds the whole box, so that a file can be dropped
 * on any part of it. While files are over it, "over" is true and the box gets an outline.
 */
function useFileDrop(onFiles: (files: File[]) => void) {
  const [over, setOver] = useState(false);
  // During a drag, browsers reveal just the types of the data and not the files, so the types
  // decide. Dragged text is left to the browser, which can drop it into the textarea.
  const carriesFiles = (event: DragEvent) => event.dataTransfer.types.includes(FILE_DRAG_TYPE);
  const handlers = {
    onDragOver(event: DragEvent) {
      if (!carriesFiles(event)) return;
      // Without this, the browser does not accept a drop here.
      event.preventDefault();
      setOver(true);
    },
    onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
      // The event also fires when the pointer moves onto a child of the box, and the outline would
      // flicker. Outside the window relatedTarget can be null, which contains() answers with
      // false, so the outline goes.
      if (!currentTarget.contains(relatedTarget as Node | null)) setOver(false);
    },
    onDrop(event: DragEvent) {
      if (!carriesFiles(event)) return;
      // Keeps the browser from opening the file in place of the app.
      event.preventDefault();
      setOver(false);
      onFiles([...event.dataTransfer.files]);
    },
  };
  return { over, handlers };
}

/** Without a chat, the first message starts one. The box takes the focus whenever it is shown for another chat. */
export function Composer({ chat }: { chat?: HomeChat }) {
  const box = useRef<HTMLTextAreaElement>(null);
  const [pickerOpen, setPickerOpen] = useState(false);
  const project = useWorkbench(state => state.project);
  const readOnly = useHomeChat(({ access }) => access === 'read');
  const stop = useHomeChat(state => state.stop);
  const [chips, setChips] = useContextChips();
  const draft = useMessageText(box, chat?.id);
  const attached = useAttachedImages(chat?.id);
  const drop = useFileDrop(attached.add);
  // The project of an open chat goes before the one picked in the workbench, so the suggestions
  // fit the conversation.
  const scope = { projectId: chat?.projectUniqId ?? project?.uniqId, source: useWorkbench(wikiSourceOf(chat)) };
  const { menu, takesKey } = useSuggestions(draft, scope, runCommand);
  useEffect(() => box.current?.focus({ preventScroll: true }), [chat?.id]);

  const running = chat?.running ?? false;
  // Spaces alone do not count, but a single image or context chip is enough to send.
  const hasContent = Boolean(draft.text.trim()) || attached.images.length > 0 || chips.length > 0;

  /** Returns why it was refused. */
  function act(action: CommandAction, arg: string): string | undefined {
    // Read at the moment of the call, so the values are current and the composer need not render
    // again when they change.
    const { cli, newChat, setEffort, setAccess } = useHomeChat.getState();
    if (action === 'new') newChat();
    else if (action === 'model') setPickerOpen(true);
    else if (action === 'effort') {
      // An empty or unknown level, such as "/effort fast", finds nothing and is refused.
      const effort = CHAT_EFFORTS.find(level => level === arg);
      if (!effort) return 'Use /effort low, medium or high.';
      setEffort(effort);
    } else {
      // The actions left over here are the access modes themselves, so the action is checked and
      // stored as the new access.
      const problem = accessProblem(cli, action);
      if (problem) return problem;
      setAccess(action);
    }
  }

  // A command with a template just fills the box, and the user can still change the text before
  // sending it. An action runs at once; if it is refused, the typed command stays in the box to be
  // corrected.
  function runCommand({ command, arg }: CommandCall) {
    if ('template' in command) return draft.replace(fillCommandTemplate(command, arg));
    const refusal = act(command.action, arg);
    if (refusal) toast.error(refusal);
    else draft.clear();
  }

  /** Returns why it was refused. */
  function sendOrQueue(): string | null {
    const { cli, access, send, enqueue } = useHomeChat.getState();
    // Measures the trimmed text, as that is what goes out.
    if (draft.text.trim().length > MAX_PROMPT_CHARS) return WRONG_PROMPT_LENGTH;
    if (attached.lost.length > 0) return 'Some images were not kept over the restart. Attach them again, or remove them.';
    const { problem, context } = checkContextChips(chips);
    // A follow-up goes to the agent of the running chat, even if another one is picked by now, so
    // that agent's rules count. With two problems, the access is reported before the chips.
    const refusal = accessProblem(chat?.running ? chat.cli : cli, access) ?? problem;
    if (refusal) return refusal;
    const images = toRequestImages(attached.images);
    if (running) return enqueue(draft.text.trim(), images, context);
    return send(draft.text.trim(), project, images, context);
  }

  // Commands go first, so they also run while images are being read. The text, images and chips
  // are cleared only after the message was accepted; a refusal returns earlier and leaves them as
  // they are.
  function submit() {
    const call = parseSlashCommand(draft.text);
    if (call) return runCommand(call);
    // Returns without a message: until the images are read, they could not be put into the
    // request.
    if (attached.reading || !hasContent) return;
    const refusal = sendOrQueue();
    if (refusal) return void toast.error(refusal);
    draft.replace('');
    attached.clear();
    setChips([]);
  }

  // An open suggestion menu gets the key first, so Enter picks an entry there instead of sending.
  // Keys that neither side takes, such as Shift+Enter, keep their normal effect in the textarea.
  function onKeyDown(event: KeyboardEvent) {
    if (takesKey(event)) event.preventDefault();
    else if (isPlainEnter(event)) {
      event.preventDefault();
      submit();
    }
  }

  function onPaste(event: ClipboardEvent) {
    const files = clipboardImages(event.clipboardData);
    // Without images in the clipboard, the browser pastes the text as usual.
    if (files.length === 0) return;
    event.preventDefault();
    attached.add(files);
  }

  function stopReply() {
    stop();
    box.current?.focus(); // the button is about to disappear
  }

  // Stays undefined for an empty menu, so that the textarea does not point screen readers to an
  // option that does not exist. The focus remains in the textarea while the active option changes.
  const activeOption = menu && menu.items.length > 0 ? menuOptionId(menu.activeIndex) : undefined;
  return (
    <div className="@container relative z-10">
      {chat && <FollowUpQueue key={chat.id} chat={chat} />}
      <div {...drop.handlers} className={cx(messageBox, drop.over && 'outline-2 outline-ring')}>
        {menu && <SuggestionMenu {...menu} />}
        <ContextChipList />
        <ImageThumbnails images={attached.images} lost={attached.lost} onRemove={attached.remove} />
        <textarea
          ref={box}
          {...{ [COMPOSER_MARK]: '' }}
          data-first-focus // gets the focus when its tab comes into sight
          dir="auto"
          aria-label="Message"
          aria-controls={activeOption && COMPOSER_MENU_ID}
          aria-activedescendant={activeOption}
          placeholder={placeholderOf(running, readOnly)}
          value={draft.text}
          onChange={draft.onChange}
          onSelect={draft.onSelect}
          onKeyDown={onKeyDown}
          onPaste={onPaste}
          className={cx(messageText, chat ? 'min-h-11' : 'min-h-16')}
        />
        <div className="flex items-center justify-end gap-1 p-1.5 @max-[310px]:flex-wrap">
          <div className="@container flex min-w-0 flex-1 items-center @max-[310px]:basis-full">
            <ModelPicker open={pickerOpen} onOpenChange={setPickerOpen} />
            {chat && <ContextMeter chat={chat} />}
            <ChoiceMenus />
          </div>
          <div className="flex">
            <AttachImagesButton onFiles={attached.add} />
            <DictationButton />
          </div>
          {running && <StopButton onClick={stopReply} />}
          {(!running || hasContent) && (
            <SendButton label={running ? 'Queue message' : 'Send'} disabled={!hasContent || attached.reading} onClick={submit} />
          )}
        </div>
      </div>
    </div>
  );
}

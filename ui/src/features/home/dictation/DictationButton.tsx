/*
 * Shows the state of one dictation and passes clicks and the shortcut to its `toggle`. The
 * dictation lives outside React's state, in its own store, and the button only subscribes to it.
 * Mounting starts the choice of a mode, and unmounting ends the dictation.
 */
import { memo, useEffect, useState } from 'react';
import { Mic } from 'lucide-react';
import { useStore } from 'zustand';
import { cx } from '../../../kit/cx.js';
import { IconButton } from '../../../kit/icon-button.js';
import { bindingText } from '../../../shared/shortcuts/binding.js';
import { onShortcut } from '../../../shared/shortcuts/dispatch.js';
import { useBindings } from '../../../shared/shortcuts/user-bindings.js';
import { HOME_TAB_ID } from '../../../stores/tabs.js';
import { useWorkbench } from '../../../stores/workbench.js';
import { createDictation } from './create-dictation.js';
import { VOICE_SHORTCUT } from './voice.js';

const LABELS = { idle: 'Dictate', listening: 'Stop dictation', transcribing: 'Transcribing' };

export const DictationButton = memo(function DictationButton() {
  // The function itself is passed, so React calls it only for the first render and later renders
  // keep the same dictation.
  const [dictation] = useState(createDictation);
  const { mode, phase } = useStore(dictation.store);
  const keys = bindingText(useBindings()[VOICE_SHORTCUT]);
  useEffect(() => {
    void dictation.chooseMode();
    // As the cleanup, this stops a recording that would otherwise go on without a button.
    return dictation.end;
  }, [dictation]);
  useEffect(
    () =>
      onShortcut(VOICE_SHORTCUT, () => {
        // The tab is read when the shortcut is pressed, so a change of tab needs no new
        // registration.
        if (useWorkbench.getState().activeTabId === HOME_TAB_ID) dictation.toggle();
      }),
    [dictation],
  );
  // Must stay below the hooks, which have to run in every render.
  if (mode === 'none') return null;
  const label = LABELS[phase];
  return (
    <IconButton
      label={label}
      tooltip={keys ? `${label} (${keys})` : label}
      side="top"
      icon={<Mic className={cx(phase === 'listening' && 'text-destructive')} />}
      aria-pressed={phase === 'listening'}
      busy={phase === 'transcribing'}
      disabled={phase === 'transcribing'}
      onClick={dictation.toggle}
    />
  );
});

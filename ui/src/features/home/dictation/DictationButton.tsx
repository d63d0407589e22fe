import { memo, useEffect, useState } from 'react';
import { Mic } from 'lucide-react';
import { useStore } from 'zustand';
import { useInSight } from '../../../api/poll.js';
import { IconButton } from '../../../kit/icon-button.js';
import { Spinner } from '../../../kit/spinner.js';
import { bindingText } from '../../../shared/shortcuts/binding.js';
import { onShortcut } from '../../../shared/shortcuts/dispatch.js';
import { useBindings } from '../../../shared/shortcuts/user-bindings.js';
import { useHomeChat } from '../../../stores/chat/home-chat.js';
import { HOME_TAB_ID } from '../../../stores/tabs.js';
import { useWorkbench } from '../../../stores/workbench.js';
import { createDictation } from './create-dictation.js';
import { VOICE_SHORTCUT } from './voice.js';

const LABELS = { idle: 'Dictate', listening: 'Stop dictation', transcribing: 'Cancel transcription' };

const ICONS = { idle: <Mic />, listening: <Mic className="text-destructive" />, transcribing: <Spinner /> };

export const DictationButton = memo(function DictationButton() {
  const [dictation] = useState(createDictation);
  const { mode, phase } = useStore(dictation.store);
  const keys = bindingText(useBindings()[VOICE_SHORTCUT]);
  const inSight = useInSight();
  const thread = useHomeChat(state => state.activeId);
  useEffect(() => void dictation.chooseMode(), [dictation]);
  useEffect(() => (inSight ? dictation.show() : undefined), [dictation, inSight, thread]);
  useEffect(
    () =>
      onShortcut(VOICE_SHORTCUT, () => {
        if (useWorkbench.getState().activeTabId === HOME_TAB_ID) dictation.toggle();
      }),
    [dictation],
  );
  if (mode === 'none') return null;
  const label = LABELS[phase];
  return (
    <IconButton
      label={label}
      tooltip={keys ? `${label} (${keys})` : label}
      side="top"
      icon={ICONS[phase]}
      aria-pressed={phase === 'listening'}
      aria-busy={phase === 'transcribing' || undefined}
      onClick={dictation.toggle}
    />
  );
});

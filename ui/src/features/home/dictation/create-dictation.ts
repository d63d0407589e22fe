// The dictation of one button, from the click to the text in the composer.
import { createStore } from 'zustand';
import { sentenceOf } from '../../../api/sentence.js';
import { toast } from '../../../kit/toaster.js';
import { useHomeChat } from '../../../stores/chat/home-chat.js';
import { insertIntoMessage } from '../composer/use-message-text.js';
import { recordAudio, type Recorder } from './record-audio.js';
import {
  SPEECH_BLOCKED_ERROR,
  SPEECH_FALLBACK_ERRORS,
  SPEECH_QUIET_ERRORS,
  speechRecognitionClass,
  type SpeechRecognition,
} from './voice.js';

interface DictationState {
  /** Also "none" as long as it is not known whether the main process can transcribe, if the browser has no recognition. */
  mode: 'speech' | 'record' | 'none';
  phase: 'idle' | 'listening' | 'transcribing';
}

export function createDictation() {
  const store = createStore<DictationState>(() => ({ mode: 'none', phase: 'idle' }));
  const set = store.setState;
  /** The main process may have to wait some seconds for the user's shell to find this out. */
  let canTranscribe = Promise.resolve(false);
  let recognizer: SpeechRecognition | null = null;
  let recorder: Recorder | null = null;
  /** The thread in which the recording was started. */
  let recordedFor: string | null = null;
  let openingMicrophone = false;
  let ended = false;

  const modeWithoutSpeech = async () => ((await canTranscribe) ? 'record' : 'none');

  function reportSpeechError(code: string) {
    if (SPEECH_QUIET_ERRORS.includes(code)) return;
    if (code === SPEECH_BLOCKED_ERROR)
      toast.error('The microphone is blocked for the app. Allow it in your system privacy settings.');
    else if (SPEECH_FALLBACK_ERRORS.includes(code)) void giveUpSpeech();
    else toast.error(`Voice dictation stopped: ${code}.`);
  }

  async function giveUpSpeech() {
    const mode = await modeWithoutSpeech();
    set({ mode });
    if (mode === 'record')
      toast.info('Online speech recognition is not available. Click the mic again to dictate with your local whisper install.');
    else
      toast.error(
        'Voice dictation needs a speech service or a local whisper install (whisper.cpp with a model, or the whisper CLI with ffmpeg).',
      );
  }

  function startRecognition() {
    const Recognition = speechRecognitionClass();
    if (!Recognition) return void giveUpSpeech();
    const started = Object.assign(new Recognition(), {
      lang: navigator.language || 'en-US',
      continuous: true,
      interimResults: false,
    });
    // A stopped recognition may end after the next one has begun.
    const end = () => {
      if (recognizer !== started) return;
      recognizer = null;
      set({ phase: 'idle' });
    };
    const thread = useHomeChat.getState().activeId;
    started.addEventListener('result', event => {
      const { results, resultIndex } = event as SpeechRecognitionEvent;
      for (const result of Array.from(results).slice(resultIndex))
        if (result.isFinal) insertIntoMessage(thread, result[0]?.transcript ?? '');
    });
    started.addEventListener('error', event => {
      end();
      reportSpeechError((event as SpeechRecognitionErrorEvent).error);
    });
    started.addEventListener('end', end);
    started.start();
    recognizer = started;
    set({ phase: 'listening' });
  }

  async function startRecording() {
    openingMicrophone = true;
    try {
      const opened = await recordAudio(() => void finishRecording());
      if (ended) return opened.cancel(); // nobody could see or stop the recording
      recorder = opened;
      recordedFor = useHomeChat.getState().activeId;
      set({ phase: 'listening' });
    } catch {
      toast.error('The microphone is not available. Check that one is connected and allowed for the app.');
    } finally {
      openingMicrophone = false;
    }
  }

  async function finishRecording() {
    const finished = recorder;
    if (!finished) return;
    const thread = recordedFor;
    recorder = null;
    set({ phase: 'transcribing' });
    try {
      insertIntoMessage(thread, await window.qv.voice.transcribe(await finished.stop()));
    } catch (error) {
      toast.error(sentenceOf(error));
    } finally {
      set({ phase: 'idle' });
    }
  }

  /** The text that was spoken so far is still used. */
  function stopListening() {
    if (!recognizer) return void finishRecording();
    recognizer.stop();
    set({ phase: 'idle' });
  }

  async function chooseMode() {
    canTranscribe = window.qv.voice.status().then(
      ({ engine }) => engine !== null,
      () => false,
    );
    set({ mode: speechRecognitionClass() ? 'speech' : await modeWithoutSpeech() });
  }

  return {
    store,
    chooseMode,
    toggle(): void {
      const { mode, phase } = store.getState();
      if (openingMicrophone) return;
      if (phase === 'listening') stopListening();
      else if (phase === 'transcribing') return;
      else if (mode === 'speech') startRecognition();
      else if (mode === 'record') void startRecording();
    },
    /** Call this when the button is removed. */
    end(): void {
      ended = true;
      if (store.getState().phase === 'listening') stopListening();
    },
  };
}

// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { VoiceStatus } from '#contract/voice.js';
import { fakeQv } from '../../../../../dev/fake-qv.js';
import { toast } from '../../../kit/toaster.js';
import { useHomeChat } from '../../../stores/chat/home-chat.js';
import { draftOf, useDrafts } from '../../../stores/drafts.js';
import { createDictation } from './create-dictation.js';

const infos = vi.spyOn(toast, 'info').mockReturnValue(0);
const errors = vi.spyOn(toast, 'error').mockReturnValue(0);
/**
 * `connect` returns its argument, as the real one does, because the recorder chains two calls.
 */
const node = () => ({ connect: (next: unknown) => next, disconnect() {}, onaudioprocess(_event: unknown) {} });
/**
 * The draft of a thread without an id, which is where text goes while `activeId` is null.
 */
const inserted = () => draftOf('message thread new')?.value;
let processor: ReturnType<typeof node>;
let recognizer: EventTarget;
let microphones: { open: () => void; stopped: boolean }[];
let recordings: Buffer[];

beforeEach(() => {
  [microphones, recordings] = [[], []];
  vi.clearAllMocks();
  useDrafts.setState({ drafts: {} });
  // The promise stays pending until the test calls `open`, so a test can act while the microphone
  // is still being opened.
  const getUserMedia = () =>
    new Promise(resolve => {
      const microphone = {
        stopped: false,
        open: () => resolve({ getTracks: () => [{ stop: () => (microphone.stopped = true) }] }),
      };
      microphones.push(microphone);
    });
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia } });
  vi.stubGlobal(
    'AudioContext',
    class {
      /**
       * Equal to the target rate, so the samples reach the WAV file without interpolation.
       */
      sampleRate = 16_000;
      createMediaStreamSource = node;
      createScriptProcessor = () => (processor = node());
      async close() {}
    },
  );
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

function offerSpeech() {
  // A plain function, since an arrow function cannot be called with `new`. The object it returns
  // becomes the instance, which the test keeps to send events to.
  vi.stubGlobal('SpeechRecognition', function () {
    return (recognizer = Object.assign(new EventTarget(), { start() {}, stop() {}, abort() {} }));
  });
}
const speechEvent = (type: string, fields: object) => recognizer.dispatchEvent(Object.assign(new Event(type), fields));

async function mounted(engine: VoiceStatus['engine'] | Promise<never>) {
  // An `engine` that never resolves keeps the status request open.
  fakeQv({
    'voice:status': async () => ({ engine: await engine }),
    'voice:transcribe': base64 => (recordings.push(Buffer.from(base64, 'base64')), 'Hello'),
  });
  const { store, toggle, chooseMode, end } = createDictation();
  void chooseMode();
  // Waits for a usable mode, since `toggle` does nothing in the mode "none".
  await expect.poll(() => store.getState().mode).not.toBe('none');
  return { state: store.getState, toggle, end };
}

test('a recording that nobody stops ends after two minutes and is transcribed', async () => {
  const { toggle, state } = await mounted('cpp');
  // Only after `mounted`, whose polling needs real timers.
  vi.useFakeTimers();
  toggle();
  microphones[0]!.open();
  // Lets the pending promises run, so that the recorder and its time limit exist before the next
  // steps.
  await vi.advanceTimersByTimeAsync(0);
  processor.onaudioprocess({ inputBuffer: { getChannelData: () => Float32Array.of(1.5, -1, 0.5) } });
  vi.advanceTimersByTime(120_000);
  await vi.advanceTimersByTimeAsync(0);
  // Samples start after the 44 header bytes and take two bytes each. 1.5 is clamped to 1 and gives
  // 32,767, -1 gives -32,768, and 0.5 * 32,767 = 16,383.5 loses its fraction.
  expect(recordings.map(wav => [44, 46, 48].map(at => wav.readInt16LE(at)))).toEqual([[32_767, -32_768, 16_383]]);
  expect([state().phase, microphones[0]!.stopped, inserted()]).toEqual(['idle', true, 'Hello']);
});

test('a microphone that is still being opened is requested once, and closed when its button is gone', async () => {
  const { toggle, end } = await mounted('cpp');
  toggle();
  toggle();
  // The phase is still "idle" here, so this only marks the dictation as ended. The microphone is
  // released once it opens.
  end();
  microphones[0]!.open();
  await expect.poll(() => microphones.map(({ stopped }) => stopped)).toEqual([true]);
  expect(recordings).toEqual([]);
});

test('a recording continues in another thread and ends with its button, and its text is added to the thread in which it began', async () => {
  const { toggle, end, state } = await mounted('cpp');
  toggle();
  microphones[0]!.open();
  await expect.poll(() => state().phase).toBe('listening');
  useHomeChat.setState({ activeId: 'other' });
  expect(microphones[0]!.stopped).toBe(false);
  end();
  await expect.poll(inserted).toBe('Hello');
  expect([microphones[0]!.stopped, draftOf('message thread other')]).toEqual([true, undefined]);
  // The store is shared by the tests and `beforeEach` does not reset it. Later tests expect their
  // text in the draft without a thread id.
  useHomeChat.setState({ activeId: null });
});

test('recognised phrases are inserted as they become final, also while the main process looks for an engine', async () => {
  offerSpeech();
  (await mounted(new Promise<never>(() => {}))).toggle();
  const result = (transcript: string, isFinal: boolean) => Object.assign([{ transcript }], { isFinal });
  // `resultIndex` 1 skips "old", the last result is not final, and " new " is trimmed on
  // insertion.
  speechEvent('result', { resultIndex: 1, results: [result('old', true), result(' new ', true), result('unsure', false)] });
  expect(inserted()).toBe('new');
});

test.each([
  ['cpp', 'record', infos],
  [null, 'none', errors],
] as const)('without the speech service and with the engine %s, the mode becomes %s', async (engine, mode, told) => {
  offerSpeech();
  const { toggle, state } = await mounted(engine);
  toggle();
  // "network" is one of the errors that lead away from the speech service. The next mode then
  // depends on the engine, which is awaited, hence the polling.
  speechEvent('error', { error: 'network' });
  await expect.poll(state).toEqual({ mode, phase: 'idle' });
  expect(told).toHaveBeenCalledOnce();
});

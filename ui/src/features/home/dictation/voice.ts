// Dictation by the browser's own recognition if it has one, else by a recording that the main process converts to text.

export const VOICE_SAMPLE_RATE = 16_000;
export const VOICE_BUFFER_FRAMES = 4096;
export const VOICE_MAX_MS = 120_000;
export const WAV_HEADER_BYTES = 44;
export const VOICE_SHORTCUT = 'chat.voice';

/** After these errors, the online service cannot be used, so the speech is recorded instead. */
export const SPEECH_FALLBACK_ERRORS: readonly string[] = ['network', 'service-not-allowed', 'language-not-supported'];
export const SPEECH_BLOCKED_ERROR = 'not-allowed';
/** The user need not know of these errors. */
export const SPEECH_QUIET_ERRORS: readonly string[] = ['no-speech', 'aborted'];

export interface SpeechRecognition extends EventTarget {
  lang: string;
  continuous: boolean;
  interimResults: boolean;
  start(): void;
  stop(): void;
  abort(): void;
}
type SpeechRecognitionClass = new () => SpeechRecognition;

export function speechRecognitionClass(): SpeechRecognitionClass | undefined {
  const page = window as { SpeechRecognition?: SpeechRecognitionClass; webkitSpeechRecognition?: SpeechRecognitionClass };
  return page.SpeechRecognition ?? page.webkitSpeechRecognition;
}

/** Joins the recorded blocks and converts their sample rate by linear interpolation. */
export function resampleTo16k(chunks: readonly Float32Array[], rate: number): Float32Array {
  const input = new Float32Array(chunks.reduce((length, chunk) => length + chunk.length, 0));
  let end = 0;
  for (const chunk of chunks) {
    input.set(chunk, end);
    end += chunk.length;
  }
  if (rate === VOICE_SAMPLE_RATE) return input;
  const ratio = rate / VOICE_SAMPLE_RATE;
  return Float32Array.from({ length: Math.floor(input.length / ratio) }, (_, i) => {
    const at = Math.floor(i * ratio);
    const before = input[at]!;
    const after = input[Math.min(at + 1, input.length - 1)]!;
    return before + (after - before) * (i * ratio - at);
  });
}

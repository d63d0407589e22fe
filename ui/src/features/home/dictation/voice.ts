// Dictation: the browser's own recognition where it has one, else a recording that the main process turns into text.

export const VOICE_SAMPLE_RATE = 16_000;
export const VOICE_BUFFER_FRAMES = 4096;
export const VOICE_MAX_MS = 120_000;
export const WAV_HEADER_BYTES = 44;
export const VOICE_SHORTCUT = 'chat.voice';

/** The online service cannot be had: record instead. */
export const SPEECH_FALLBACK_ERRORS: readonly string[] = ['network', 'service-not-allowed', 'language-not-supported'];
export const SPEECH_BLOCKED_ERROR = 'not-allowed';
/** Nothing to tell the user. */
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

/** Joins the recorded blocks; between two samples it takes the straight line. */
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

import { request, textAsGiven } from './channel.js';

export interface VoiceStatus {
  /** What converts speech to text on this machine: whisper.cpp with a model, the `whisper` program, or nothing. */
  engine: 'cpp' | 'openai' | null;
}

export const voice = {
  status: request('voice:status').as<() => VoiceStatus>(),
  /** Takes a WAV file as base64 and returns the text. */
  transcribe: request('voice:transcribe', textAsGiven).as<(base64: string) => string>(),
};

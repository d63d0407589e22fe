import { request, textAsGiven } from './channel.js';

export const voice = {
  status: request('voice:status').as<() => unknown>(),
  transcribe: request('voice:transcribe', textAsGiven).as<(base64: string) => unknown>(),
};

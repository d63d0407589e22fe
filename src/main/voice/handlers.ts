import type { Handlers } from '../../contract/channels.js';
import type { Voice } from './voice.js';

export const voiceHandlers = (voice: Voice): Handlers<'voice'> => ({
  'voice:status': voice.voiceStatus,
  'voice:transcribe': voice.transcribe,
});

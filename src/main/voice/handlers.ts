import type { Handlers } from '../../contract/channels.js';
import type { Detection } from '../agents/detection.js';
import type { Voice } from './voice.js';

export const voiceHandlers = (voice: Voice, { detectTools }: Pick<Detection, 'detectTools'>): Handlers<'voice'> => ({
  async 'voice:status'() {
    await detectTools(); // this also adds the search path of the user's shell, on which the engine may be
    return voice.voiceStatus();
  },
  'voice:transcribe': voice.transcribe,
});

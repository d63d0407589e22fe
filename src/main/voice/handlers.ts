import type { Handlers } from '../../contract/channels.js';
import type { Detection } from '../agents/detection.js';
import type { Voice } from './voice.js';

export const voiceHandlers = (voice: Voice, { detectTools }: Pick<Detection, 'detectTools'>): Handlers<'voice'> => ({
  async 'voice:status'() {
    await detectTools(); // it also asks the user's shell for the search path, which may lead to the engine
    return voice.voiceStatus();
  },
  'voice:transcribe': voice.transcribe,
});

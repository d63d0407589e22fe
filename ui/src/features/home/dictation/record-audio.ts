// Records the microphone to a WAV file for whisper: one channel, 16 bits, 16 kHz.
import { toBase64 } from '../../../api/base64.js';
import { VOICE_BUFFER_FRAMES, VOICE_MAX_MS, VOICE_SAMPLE_RATE, WAV_HEADER_BYTES, resampleTo16k } from './voice.js';

const BYTES_PER_SAMPLE = 2;

/** Returns the file as base64. */
function encodeWav(samples: Float32Array): string {
  const dataBytes = samples.length * BYTES_PER_SAMPLE;
  const bytes = new Uint8Array(WAV_HEADER_BYTES + dataBytes);
  const view = new DataView(bytes.buffer);
  const writeText = (at: number, text: string) => bytes.set(new TextEncoder().encode(text), at);
  writeText(0, 'RIFF');
  view.setUint32(4, bytes.length - 8, true);
  writeText(8, 'WAVEfmt ');
  view.setUint32(16, 16, true); // the length of the format's description
  view.setUint16(20, 1, true); // PCM
  view.setUint16(22, 1, true); // channels
  view.setUint32(24, VOICE_SAMPLE_RATE, true);
  view.setUint32(28, VOICE_SAMPLE_RATE * BYTES_PER_SAMPLE, true);
  view.setUint16(32, BYTES_PER_SAMPLE, true);
  view.setUint16(34, 8 * BYTES_PER_SAMPLE, true);
  writeText(36, 'data');
  view.setUint32(40, dataBytes, true);
  samples.forEach((sample, index) => {
    const clamped = Math.max(-1, Math.min(1, sample));
    view.setInt16(WAV_HEADER_BYTES + index * BYTES_PER_SAMPLE, clamped * (clamped < 0 ? 32_768 : 32_767), true);
  });
  return toBase64(bytes);
}

export interface Recorder {
  /** Resolves to the recording as base64. */
  stop(): Promise<string>;
  cancel(): void;
}

/** Fails if the microphone cannot be opened. The recording continues after `onTimeLimit` until it is stopped. */
export async function recordAudio(onTimeLimit: () => void): Promise<Recorder> {
  const stream = await navigator.mediaDevices.getUserMedia({
    audio: { channelCount: 1, echoCancellation: true, noiseSuppression: true },
  });
  const context = new AudioContext();
  const source = context.createMediaStreamSource(stream);
  const processor = context.createScriptProcessor(VOICE_BUFFER_FRAMES, 1, 1);
  const blocks: Float32Array[] = [];
  processor.onaudioprocess = ({ inputBuffer }) => void blocks.push(inputBuffer.getChannelData(0).slice());
  // The processor runs only if it is connected to an output, to which it sends silence.
  source.connect(processor).connect(context.destination);
  const timer = setTimeout(onTimeLimit, VOICE_MAX_MS);

  function release(): Promise<void> {
    clearTimeout(timer);
    processor.disconnect();
    source.disconnect();
    for (const track of stream.getTracks()) track.stop();
    return context.close();
  }

  return {
    async stop() {
      await release();
      return encodeWav(resampleTo16k(blocks, context.sampleRate));
    },
    cancel: () => void release(),
  };
}

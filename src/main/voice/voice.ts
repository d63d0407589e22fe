// Converts a dictated recording to text with an installed whisper. The recording never leaves this machine.
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { cut } from '../../contract/text.js';
import type { VoiceStatus } from '../../contract/voice.js';
import { onPath } from '../../system/on-path.js';
import { remembered } from '../../system/remembered.js';
import { run } from '../../system/run.js';
import { withTemporaryFolder } from '../../system/temporary-folder.js';
import { cppModel } from './cpp-model.js';

const TRANSCRIBE_TIMEOUT_MS = 120_000;
const OUTPUT_CAP_BYTES = 4 * 1024 * 1024;
const MAX_AUDIO_BYTES = 10 * 1024 * 1024;
const MAX_AUDIO_BASE64_CHARS = Math.ceil(MAX_AUDIO_BYTES / 3) * 4;
const MAX_TEXT_CHARS = 20_000;
const WAV_MAGIC = 'RIFF';
const WAV_FORMAT = 'WAVE';
const CPP_BINARIES = ['whisper-cli', 'whisper-cpp', 'whisper.cpp'];
const OPENAI_BINARY = 'whisper';
const OPENAI_MODEL = 'base';
const STATUS_CACHE_MS = 60_000;
/** The output of whisper.cpp for silence. */
const SILENCE = /\[BLANK_AUDIO\]/g;
const NO_ENGINE_MESSAGE = 'No local speech-to-text is installed.';

interface VoiceOptions {
  env: NodeJS.ProcessEnv;
  home: string;
  /** The system's temporary folder. */
  temp: string;
  now: () => number;
}

function readWav(base64: unknown): Buffer {
  if (typeof base64 !== 'string' || !base64 || base64.length > MAX_AUDIO_BASE64_CHARS)
    throw new Error('The recording is empty or too long.');
  const bytes = Buffer.from(base64, 'base64');
  const isWav = bytes.toString('latin1', 0, 4) === WAV_MAGIC && bytes.toString('latin1', 8, 12) === WAV_FORMAT;
  if (!isWav || bytes.length > MAX_AUDIO_BYTES) throw new Error('The recording is not a WAV file.');
  return bytes;
}

const failureOf = (errorOutput: string) => new Error(errorOutput.trim().split(/\r?\n/).at(-1) || 'Transcription failed.');

export function createVoice({ env, home, temp, now }: VoiceOptions) {
  async function engineOf(cppProgram: string | null): Promise<VoiceStatus['engine']> {
    if (cppProgram && (await cppModel(env, home))) return 'cpp';
    return (await onPath([OPENAI_BINARY], env)) && (await onPath(['ffmpeg'], env)) ? 'openai' : null;
  }

  async function look() {
    const cppProgram = await onPath(CPP_BINARIES, env);
    return { cppProgram, engine: await engineOf(cppProgram) };
  }
  const detect = remembered(STATUS_CACHE_MS, look, now);

  async function runTranscriber(program: string | null, args: string[], cwd: string) {
    if (!program) throw new Error(NO_ENGINE_MESSAGE);
    const limits = { timeLimit: TRANSCRIBE_TIMEOUT_MS, outputLimit: OUTPUT_CAP_BYTES };
    const result = await run(program, args, { cwd, wholeEnv: env, withChildren: true, ...limits });
    if (!result.ok) throw failureOf(result.stderr);
    return result;
  }

  async function withCpp(program: string | null, wav: string, folder: string): Promise<string> {
    const model = await cppModel(env, home);
    if (!model) throw new Error('The whisper.cpp model is no longer there.');
    return (await runTranscriber(program, ['-m', model, '-f', wav, '-nt', '-np'], folder)).stdout;
  }

  async function withOpenAi(wav: string, folder: string): Promise<string> {
    const args = [wav, '--model', OPENAI_MODEL, '--output_format', 'txt', '--output_dir', folder, '--fp16', 'False'];
    const { stderr } = await runTranscriber(await onPath([OPENAI_BINARY], env), args, folder);
    // If the program cannot read a file, it skips it and still exits with 0.
    return readFile(join(folder, 'speech.txt'), 'utf8').catch(() => Promise.reject(failureOf(stderr)));
  }

  return {
    voiceStatus: async (): Promise<VoiceStatus> => ({ engine: (await detect()).engine }),

    async transcribe(base64: string): Promise<string> {
      const { engine, cppProgram } = await detect();
      if (!engine) throw new Error(NO_ENGINE_MESSAGE);
      const bytes = readWav(base64);
      return withTemporaryFolder(temp, 'recording', async folder => {
        const wav = join(folder, 'speech.wav');
        await writeFile(wav, bytes, { mode: 0o600 });
        const said = await (engine === 'cpp' ? withCpp(cppProgram, wav, folder) : withOpenAi(wav, folder));
        return cut(said.replace(SILENCE, '').replace(/\s+/g, ' ').trim(), MAX_TEXT_CHARS);
      });
    },
  };
}

export type Voice = ReturnType<typeof createVoice>;

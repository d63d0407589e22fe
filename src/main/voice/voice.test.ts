import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createDetection } from '../agents/detection.js';
import { voiceHandlers } from './handlers.js';
import { createVoice } from './voice.js';

const WAV = Buffer.from('RIFF0000WAVEfmt ').toString('base64');
let home: string;
let time: number;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'quorvel-voice-test-'));
  mkdirSync(join(home, 'temp'));
  time = 0;
});
afterEach(() => rmSync(home, { recursive: true }));

function put(path: string, script = '') {
  mkdirSync(dirname(join(home, path)), { recursive: true });
  writeFileSync(join(home, path), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
}
const voiceWith = (env = {}) =>
  createVoice({ env: { PATH: join(home, 'bin'), ...env }, home, temp: join(home, 'temp'), now: () => time });
const leftOver = () => readdirSync(join(home, 'temp'));

test.each([
  [[], null],
  [['bin/whisper-cli'], null],
  [['bin/whisper'], null],
  [['bin/whisper-cli', 'bin/whisper', 'bin/ffmpeg'], 'openai'],
  [['bin/whisper.cpp', '.local/share/whisper/ggml-base.bin', 'bin/whisper', 'bin/ffmpeg'], 'cpp'],
  [['bin/whisper-cli/a-folder', '.cache/whisper/ggml-base.bin'], null],
])('with %j the engine is %s', async (files, engine) => {
  for (const file of files) put(file);
  expect(await voiceWith().voiceStatus()).toEqual({ engine });
});

test("right after the app's start, an engine is found that is only on the path of the user's shell", async () => {
  put('bin/whisper');
  put('bin/ffmpeg');
  writeFileSync(join(home, '.bash_profile'), `PATH="$PATH:${join(home, 'bin')}"`);
  const machine = { env: { HOME: home, SHELL: '/bin/bash', PATH: '/usr/bin:/bin' }, home, now: () => time };
  const voice = createVoice({ ...machine, temp: join(home, 'temp') });
  expect(await voiceHandlers(voice, createDetection(machine))['voice:status']()).toEqual({ engine: 'openai' });
});

test('an engine that is installed while the app runs is found after a minute', async () => {
  const voice = voiceWith();
  await voice.voiceStatus();
  put('bin/whisper');
  put('bin/ffmpeg');
  time = 59_999;
  await expect(voice.transcribe(WAV)).rejects.toThrow('No local speech-to-text is installed.');
  time = 60_000;
  expect(await voice.voiceStatus()).toEqual({ engine: 'openai' });
});

test('whisper.cpp gets the named model or else the first in the first folder, and its text is returned on one line', async () => {
  put('bin/whisper-cli', 'test -s "$4" && printf "\\n  %s \\n\\n%s  %s\\n" "${2##*/}" "${4##*/}" "$1 $3 $5 $6"');
  for (const model of [
    '.cache/whisper/ggml-small.bin',
    '.cache/whisper/ggml-base.en.bin',
    'whisper.cpp/models/ggml-a.bin',
    'own.bin',
  ])
    put(model);
  const saidWith = (model: string) => voiceWith({ WHISPER_MODEL: join(home, model) }).transcribe(WAV);
  expect(await saidWith('gone.bin')).toBe('ggml-base.en.bin speech.wav -m -f -nt -np');
  expect(await saidWith('own.bin')).toMatch(/^own\.bin /);
  expect(leftOver()).toEqual([]);
});

test('the whisper program writes its result to a file; its last line explains a failure, which leaves no recording', async () => {
  put('bin/ffmpeg');
  put('bin/whisper', 'echo "model $3" > "$7/speech.txt"; echo progress');
  const voice = voiceWith();
  expect(await voice.transcribe(WAV)).toBe('model base');
  put('bin/whisper', 'printf "Traceback\\nOut of memory\\n\\n" >&2; exit 1');
  await expect(voice.transcribe(WAV)).rejects.toThrow(/^Out of memory$/);
  put('bin/whisper');
  await expect(voice.transcribe(WAV)).rejects.toThrow('Transcription failed.');
  expect(leftOver()).toEqual([]);
});

test('silence gives an empty text', async () => {
  put('bin/ffmpeg');
  put('bin/whisper', 'printf "[BLANK_AUDIO] and then [BLANK_AUDIO]" > "$7/speech.txt"');
  expect(await voiceWith().transcribe(WAV)).toBe('and then');
});

test('only a WAV file up to a maximum size is accepted', async () => {
  put('bin/ffmpeg');
  put('bin/whisper');
  const { transcribe } = voiceWith();
  await expect(transcribe('')).rejects.toThrow('The recording is empty or too long.');
  await expect(transcribe(WAV.padEnd(13_981_017, 'A'))).rejects.toThrow('The recording is empty or too long.');
  await expect(transcribe(btoa('ID3 and some music'))).rejects.toThrow('The recording is not a WAV file.');
});

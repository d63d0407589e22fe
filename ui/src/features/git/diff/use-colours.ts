/*
 * Gets the syntax colours of a diff passage from a web worker and hands them to React components.
 * `useColours` returns a finished result from `known`, or else starts the work and stores its
 * promise in `asked`, so components that share a passage share one run. Both maps are keyed by the
 * array object, so callers have to pass the same array at each render.
 */
import { useEffect, useState } from 'react';
import { resolveLanguage, type CodeToken, type HighlightedLines } from '../../../shared/markup/highlight.js';
import type { DiffLine } from './parse-diff.js';

type Colours = ReadonlyMap<DiffLine, readonly CodeToken[]>;

let worker: Worker | undefined;
const asked = new WeakMap<DiffLine[], Promise<Colours>>();
const known = new WeakMap<DiffLine[], Colours>();

function highlightInWorker(code: string, language: string): Promise<HighlightedLines | null> {
  worker ??= new Worker(new URL('./colour-worker.ts', import.meta.url), { type: 'module' });
  const { port1, port2 } = new MessageChannel();
  worker.postMessage({ code, language }, [port2]);
  return new Promise(resolve => {
    port1.addEventListener('message', ({ data }: MessageEvent<HighlightedLines | null>) => {
      resolve(data);
      port1.close();
    });
    port1.start();
  });
}

/** The old and the new text are highlighted separately, since a mixture is not valid code. */
async function colour(passage: DiffLine[], language: string): Promise<Colours> {
  const colours = new Map<DiffLine, readonly CodeToken[]>();
  const hasDeletions = passage.some(line => line.type === 'delete');
  // The new text comes last, so an unchanged line, which is in both texts, keeps its colours from
  // there. Without deletions the new text alone covers the passage.
  for (const leftOut of hasDeletions ? ['insert', 'delete'] : ['delete']) {
    const side = passage.filter(line => line.type !== leftOut);
    const lines = await highlightInWorker(side.map(line => line.content).join('\n'), language);
    if (lines?.length === side.length) side.forEach((line, at) => colours.set(line, lines[at]!));
  }
  known.set(passage, colours);
  return colours;
}

/** The syntax colours of a passage's lines. Undefined until they are there, and for an unknown language. */
export function useColours(passage: DiffLine[], extension: string): Colours | undefined {
  // The value is never read: setting it causes the render that finds the result in `known`.
  const [, setArrived] = useState<Colours>();
  const colours = known.get(passage);
  useEffect(() => {
    if (colours || !resolveLanguage(extension)) return;
    if (!asked.has(passage)) asked.set(passage, colour(passage, extension));
    void asked.get(passage)!.then(setArrived);
  }, [passage, extension, colours]);
  return colours;
}

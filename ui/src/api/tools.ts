// Which shells, agents and workspace apps this machine has: looked up once for the whole page.
import { useEffect, useState } from 'react';
import type { ToolCatalogue } from '../../../src/contract/tools.js';

let known: ToolCatalogue | null = null;
let pending: Promise<ToolCatalogue> | null = null;

async function load(refresh: boolean): Promise<ToolCatalogue> {
  known = await window.qv.tools(refresh);
  return known;
}

/** `refresh` looks again, for what was installed since. */
export function loadTools(refresh = false): Promise<ToolCatalogue> {
  if (known && !refresh) return Promise.resolve(known);
  if (pending && !refresh) return pending;
  const own = load(refresh);
  pending = own;
  const done = () => void (pending === own && (pending = null)); // after a failure too, or nobody could ever ask again
  own.then(done, done);
  return own;
}

/** Null until it is known. It stays as it was when the component mounted, whatever is looked up later. */
export function useTools(): ToolCatalogue | null {
  const [tools, setTools] = useState(known);
  useEffect(() => {
    let late = false;
    loadTools().then(
      loaded => late || setTools(loaded),
      () => {},
    );
    return () => {
      late = true;
    };
  }, []);
  return tools;
}

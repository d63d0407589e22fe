import { useEffect, useEffectEvent } from 'react';

/** Calls `changed` whenever an agent has successfully used a tool whose name contains one of the words. */
export function useAgentToolUsed(words: readonly string[], changed: () => void): void {
  const used = useEffectEvent((tool: string) => {
    if (words.some(word => tool.includes(word))) changed();
  });
  useEffect(() => window.qv.onAgentActivity(({ ok, tool }) => ok && used(tool)), []);
}

// The part of the explorer's tree that has been loaded, and what is expanded and selected in it.
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useNewest } from '../../../api/answer.js';
import { thisMoment, type Moment } from '../../../api/known-changes.js';
import { useRenewal } from '../../../api/renewal.js';
import { sentenceOf } from '../../../api/sentence.js';
import type { Source } from '../../../api/source.js';
import type { WikiNode } from '../../../api/wiki-records.js';
import { wikiExplorerChildren, wikiExplorerPath, wikiExplorerRoots } from '../../../api/wiki.js';
import { toast } from '../../../kit/toaster.js';

/** The two servers may use the same keys. */
export const nodeKey = ({ source, key }: WikiNode): string => `${source}|${key}`;

/** A page opens in a tab; everything else opens in the explorer. */
export const isLeaf = ({ type }: WikiNode): boolean => type === 'page';

export interface RevealRequest {
  node: string | undefined;
  source: Source;
  /** Changes with every request, even for the same node. */
  at: number | undefined;
}

const without = <T>(known: ReadonlyMap<string, T>, key: string): ReadonlyMap<string, T> =>
  new Map([...known].filter(([other]) => other !== key));

type Levels = (readonly [nodeKey: string, children: WikiNode[]])[];

/** The children of each parent; a parent whose children cannot be loaded is left out. */
async function loadLevels(parents: readonly WikiNode[]): Promise<Levels> {
  const levels = await Promise.allSettled(
    parents.map(async parent => [nodeKey(parent), await wikiExplorerChildren(parent.key, parent.source)] as const),
  );
  return levels.filter(level => level.status === 'fulfilled').map(level => level.value);
}

async function findInTree(key: string, source: Source) {
  const ancestors = await wikiExplorerPath(key, source);
  const levels = await loadLevels(ancestors);
  const parent = ancestors.at(-1);
  const siblings = parent ? new Map(levels).get(nodeKey(parent)) : await wikiExplorerRoots(source).catch(() => []);
  const entry = siblings?.find(node => node.key === key);
  if (!entry) return { entry, chain: ancestors, levels };
  return { entry, chain: [...ancestors, entry], levels: [...levels, ...(await loadLevels([entry]))] };
}

export function useWikiTree({ node, source, at }: RevealRequest, onRevealed: () => void) {
  const [children, setChildren] = useState<ReadonlyMap<string, WikiNode[]>>(new Map());
  const [expanded, setExpanded] = useState<ReadonlyMap<string, WikiNode>>(new Map());
  const [selected, setSelected] = useState<WikiNode>();
  /** Why the children of an entry are missing. */
  const [failures, setFailures] = useState<ReadonlyMap<string, string>>(new Map());

  const asked = useRef<Moment>(null);
  const { begin } = useNewest();

  const keep = (levels: Levels) => setChildren(known => new Map([...known, ...levels]));
  const expandAll = (entries: WikiNode[]) =>
    setExpanded(known => new Map([...known, ...entries.map(entry => [nodeKey(entry), entry] as const)]));
  const collapse = (entry: WikiNode) => setExpanded(known => without(known, nodeKey(entry)));

  const show = useEffectEvent(({ entry, chain, levels }: Awaited<ReturnType<typeof findInTree>>) => {
    const loaded = new Map(levels);
    keep(levels);
    expandAll(chain.filter(node => loaded.has(nodeKey(node))));
    setSelected(entry);
    if (entry && !loaded.has(nodeKey(entry))) expand(entry);
    onRevealed();
  });
  useEffect(() => {
    if (!node) return;
    const isNewest = begin();
    findInTree(node, source).then(
      found => isNewest() && show(found),
      () => {}, // the explorer stays where it was
    );
  }, [node, source, at, begin]);

  function expand(entry: WikiNode): void {
    const key = nodeKey(entry);
    expandAll([entry]);
    if (children.has(key)) return;
    setFailures(known => without(known, key));
    asked.current ??= thisMoment();
    wikiExplorerChildren(entry.key, entry.source).then(
      loaded => keep([[key, loaded]]),
      (e: unknown) => {
        const failure = sentenceOf(e);
        toast.error(failure);
        setFailures(known => new Map([...known, [key, failure]]));
        collapse(entry); // the next click tries again
      },
    );
  }

  /** Loads the levels in sight again, and keeps showing them meanwhile. The others are loaded again when they are opened. */
  function refresh(): void {
    asked.current = thisMoment();
    const inSight = new Map(expanded);
    if (selected) inSight.set(nodeKey(selected), selected);
    setChildren(known => new Map([...known].filter(([key]) => inSight.has(key))));
    void loadLevels([...inSight.values()]).then(keep);
  }
  useRenewal({ asked, isAbout: ({ kind }) => kind === 'wiki', renew: refresh });

  const isExpanded = (entry: WikiNode) => expanded.has(nodeKey(entry));

  return {
    selected,
    /** Undefined until they are loaded. */
    childrenOf: (entry: WikiNode) => children.get(nodeKey(entry)),
    /** Why they are missing. */
    failureOf: (entry: WikiNode) => (children.has(nodeKey(entry)) ? undefined : failures.get(nodeKey(entry))),
    isExpanded,
    toggle(entry: WikiNode): void {
      if (isExpanded(entry)) collapse(entry);
      else expand(entry);
    },
    /** For when the user has turned to something else while an entry is still being looked for. */
    dropReveal: () => void begin(),
    /** Undefined selects the explorer's home. */
    select(entry: WikiNode | undefined): void {
      begin();
      setSelected(entry);
      if (entry) expand(entry);
    },
    refresh,
  };
}

export type WikiTreeState = ReturnType<typeof useWikiTree>;

// The app's only syntax highlighter. Its engine, themes and grammars are loaded when the first code is shown.
import type { GrammarState, HighlighterCore, LanguageInput } from 'shiki/core';

const HIGHLIGHT_MAX_CHARS = 30_000;
/** Longer lines are not coloured. */
const MAX_LINE_CHARS = 2000;
/** Some code takes seconds, so the page can do other work after about this many characters. */
const SLICE_CHARS = 1500;
const HIGHLIGHT_CACHE_SIZE = 80;

const GRAMMARS = {
  typescript: () => import('shiki/langs/typescript.mjs'),
  tsx: () => import('shiki/langs/tsx.mjs'),
  javascript: () => import('shiki/langs/javascript.mjs'),
  json: () => import('shiki/langs/json.mjs'),
  shellscript: () => import('shiki/langs/shellscript.mjs'),
  php: () => import('shiki/langs/php.mjs'),
  python: () => import('shiki/langs/python.mjs'),
  sql: () => import('shiki/langs/sql.mjs'),
  yaml: () => import('shiki/langs/yaml.mjs'),
  css: () => import('shiki/langs/css.mjs'),
  html: () => import('shiki/langs/html.mjs'),
  diff: () => import('shiki/langs/diff.mjs'),
  markdown: () => import('shiki/langs/markdown.mjs'),
} satisfies Record<string, LanguageInput>;
export type Language = keyof typeof GRAMMARS;

const ALIASES: Partial<Record<Language, readonly string[]>> = {
  typescript: ['ts', 'mts', 'cts'],
  javascript: ['js', 'jsx', 'mjs', 'cjs'],
  json: ['jsonc', 'json5'],
  shellscript: ['sh', 'bash', 'shell', 'zsh', 'console'],
  python: ['py'],
  yaml: ['yml'],
  html: ['htm', 'vue', 'xml'],
  diff: ['patch'],
  markdown: ['md'],
};

export interface CodeToken {
  content: string;
  /** CSS variables with the colours for both themes. The token's class picks one, so a change of theme costs nothing. */
  style: Record<string, string>;
}
export type HighlightedLines = readonly (readonly CodeToken[])[];

/** The grammar for a fence's language or a file's extension; null when there is none. */
export function resolveLanguage(name: string): Language | null {
  const wanted = name.trim().toLowerCase();
  const languages = Object.keys(GRAMMARS) as Language[];
  return languages.find(language => language === wanted || ALIASES[language]?.includes(wanted)) ?? null;
}

async function createHighlighter(): Promise<HighlighterCore> {
  const [{ createHighlighterCore }, { createJavaScriptRegexEngine }] = await Promise.all([
    import('shiki/core'),
    import('shiki/engine/javascript'),
  ]);
  return createHighlighterCore({
    themes: [import('shiki/themes/github-light.mjs'), import('shiki/themes/github-dark.mjs')],
    langs: [],
    engine: createJavaScriptRegexEngine(),
  });
}

let highlighter: Promise<HighlighterCore> | undefined;
/** A failed load is kept, so that it is not repeated. */
const grammarLoads = new Map<Language, Promise<void>>();
const cache = new Map<string, HighlightedLines>();

function* slicesOf(code: string): Generator<string[]> {
  let slice: string[] = [];
  let chars = 0;
  for (const line of code.split(/\r?\n/)) {
    if (chars >= SLICE_CHARS) {
      yield slice;
      slice = [];
      chars = 0;
    }
    slice.push(line);
    chars += line.length;
  }
  yield slice;
}

async function tokensOf(code: string, language: Language): Promise<HighlightedLines> {
  const loaded = await (highlighter ??= createHighlighter());
  if (!grammarLoads.has(language)) grammarLoads.set(language, loaded.loadLanguage(GRAMMARS[language]));
  await grammarLoads.get(language);
  const lines: CodeToken[][] = [];
  let grammarState: GrammarState | undefined;
  for (const slice of slicesOf(code)) {
    if (lines.length > 0) await new Promise(resolve => setTimeout(resolve));
    const result = loaded.codeToTokens(slice.join('\n'), {
      lang: language,
      themes: { light: 'github-light', dark: 'github-dark' },
      // The light theme's red, orange and green are too pale on the grey of a code block and on a changed line.
      colorReplacements: { 'github-light': { '#d73a49': '#c62f3e', '#e36209': '#b44c05', '#22863a': '#1b7431' } },
      defaultColor: false,
      // The first line also compiles the grammar. With a time limit, it would stay uncoloured on a busy computer.
      tokenizeTimeLimit: 0,
      tokenizeMaxLineLength: MAX_LINE_CHARS,
      ...(grammarState && { grammarState }),
    });
    grammarState = result.grammarState;
    for (const line of result.tokens) lines.push(line.map(({ content, htmlStyle }) => ({ content, style: htmlStyle ?? {} })));
  }
  return lines;
}

/** Never fails: null for an unknown language, for very long code, and when the highlighter cannot be loaded. */
export async function highlightCode(code: string, languageName: string): Promise<HighlightedLines | null> {
  const language = resolveLanguage(languageName);
  if (!language || code.length > HIGHLIGHT_MAX_CHARS) return null;
  const key = `${language}\0${code}`;
  const known = cache.get(key);
  if (known) return known;
  try {
    const lines = await tokensOf(code, language);
    if (cache.size >= HIGHLIGHT_CACHE_SIZE) cache.delete(cache.keys().next().value!);
    cache.set(key, lines);
    return lines;
  } catch {
    return null;
  }
}

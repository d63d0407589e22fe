// The terminal emulator, with the fonts, colours and add-ons that this app needs.
import '@fontsource-variable/cascadia-code/wght.css';
import '@xterm/xterm/css/xterm.css';
import './widget.css';
import { FitAddon } from '@xterm/addon-fit';
import { Unicode11Addon } from '@xterm/addon-unicode11';
import { WebLinksAddon } from '@xterm/addon-web-links';
import { Terminal } from '@xterm/xterm';
import { cleanPastes } from './clipboard.js';
import { sendText } from './input-method.js';
import { openLink, openProgramLink } from './links.js';
import { createTerminalSearch, type TerminalSearch } from './terminal-search.js';
import { subscribeTheme, terminalThemeColors } from '../../stores/theme.js';

/** The first one is bundled. Unlike the app's code font it has the characters that draw frames and blocks, and they join without gaps. */
const FONT_FAMILY = '"Cascadia Code Variable", "Cascadia Code", "JetBrains Mono", Consolas, monospace, "Terminal Symbols"';
/** One character of each of the font's files that a terminal is likely to need. */
const FONT_SAMPLE = 'aāЖΩ─⠁⎿⏸';
const FONT_SIZE = 13;
const SCROLLBACK_ROWS = 5000;
const TERMINAL_BASE_COLORS = { background: '#0a0a0a', foreground: '#e5e5e5', cursor: '#f47722', selectionBackground: '#3f3f46' };

// The widget measures each character once. If it measured it in a fallback font, the character would never fit its cell.
await document.fonts.load(`${FONT_SIZE}px ${FONT_FAMILY}`, FONT_SAMPLE).catch(() => {});

export interface Widget {
  terminal: Terminal;
  search: TerminalSearch;
  /** Takes as many columns and rows as the box has room for. */
  fit: () => void;
  dispose: () => void;
}

/** `frame` is the margin around the box, and gets the terminal's background. */
export function openWidget(box: HTMLElement, frame: HTMLElement): Widget {
  const terminal: Terminal = new Terminal({
    fontFamily: FONT_FAMILY,
    fontSize: FONT_SIZE,
    cursorBlink: true,
    scrollback: SCROLLBACK_ROWS,
    minimumContrastRatio: 4.5, // the standard blue cannot be read on black
    linkHandler: { activate: (event, url, range) => openProgramLink(event, url, range, terminal) },
    allowProposedApi: true, // for the newer character widths and the highlights of a search
  });
  const fitter = new FitAddon();
  for (const addon of [fitter, new Unicode11Addon(), new WebLinksAddon(openLink)]) terminal.loadAddon(addon);
  terminal.unicode.activeVersion = '11'; // without it, an emoji overlaps the letter after it

  function applyColors(): void {
    const theme = terminalThemeColors(TERMINAL_BASE_COLORS);
    terminal.options.theme = theme;
    frame.style.backgroundColor = theme.background;
  }
  applyColors();
  const stopColors = subscribeTheme(applyColors);
  terminal.open(box);
  // The library hides its rows from screen readers. Its own mode for them reads out every redraw, and drowns out an agent's
  // question.
  box.querySelector('.xterm-rows')?.removeAttribute('aria-hidden');
  if (terminal.textarea) terminal.textarea.ariaDescription = 'Ctrl+F6 leaves the terminal.'; // all other keys are its program's
  cleanPastes(terminal);
  sendText(terminal);
  fitter.fit();
  const search = createTerminalSearch(terminal);

  return {
    terminal,
    search,
    fit: () => fitter.fit(),
    dispose() {
      stopColors();
      search.clear();
      terminal.dispose();
    },
  };
}

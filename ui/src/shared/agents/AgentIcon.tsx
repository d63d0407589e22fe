import { createElement } from 'react';
import {
  siClaude,
  siCursor,
  siGithubcopilot,
  siGooglegemini,
  siMeta,
  siOpencode,
  siQwen,
  siX,
  type SimpleIcon,
} from 'simple-icons';
import type { ToolIconMap } from '#contract/tools.js';
import { useAnswer } from '../../api/answer.js';
import { sharedLoad } from '../../api/shared-load.js';
import { cx } from '../../kit/cx.js';
import { DARK_BRAND_COLOURS, MONOCHROME_ICON_IDS, fallbackIcon, iconIdOf } from './agent-icons.js';

const glyphs: Record<string, SimpleIcon> = {
  claude: siClaude,
  gemini: siGooglegemini,
  cursor: siCursor,
  copilot: siGithubcopilot,
  opencode: siOpencode,
  qwen: siQwen,
  muse: siMeta,
  grok: siX,
};

// The icons of the installed tools are loaded once, when the first one is drawn. Without them the built-in icons are used.
const images = sharedLoad(() => window.qv.toolIcons().catch((): ToolIconMap => ({})));

/** The icon of an agent, a shell or a tool, by any of its names. */
export function AgentIcon({ id, className }: { id: string; className?: string }) {
  const known = useAnswer(!images.known() && (() => images.load()), []).value ?? images.known() ?? {};
  const iconId = iconIdOf(id);
  const look = cx('flex-none', !className?.includes('size-') && 'size-4', className);
  const [image, darkImage] = [known[iconId], known[`${iconId}@dark`]];
  if (image)
    return (
      <>
        <img src={image} alt="" className={cx(look, darkImage && 'dark:hidden')} />
        {darkImage && <img src={darkImage} alt="" className={cx(look, 'hidden dark:block')} />}
      </>
    );
  const glyph = Object.hasOwn(glyphs, iconId) ? glyphs[iconId] : undefined;
  if (glyph) {
    const plain = MONOCHROME_ICON_IDS.includes(iconId) || DARK_BRAND_COLOURS.includes(glyph.hex.toLowerCase());
    return (
      <svg
        viewBox="0 0 24 24"
        role="img"
        aria-label={glyph.title}
        fill={plain ? 'currentColor' : `#${glyph.hex}`}
        className={look}
      >
        <path d={glyph.path} />
      </svg>
    );
  }
  const fallback = fallbackIcon(iconId);
  return createElement(fallback.icon, { className: cx(look, fallback.className) });
}

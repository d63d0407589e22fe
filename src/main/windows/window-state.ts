// Where the classic window and the workbench open: each where the other one was last.
import { isRecord, recordOf } from '../../contract/values.js';
import type { AppWindow, Rect, Windows } from '../../platform/platform.js';
import type { Settings } from '../settings.js';

export const MAIN_WINDOW_DEFAULT = { bounds: { width: 1360, height: 860 }, minSize: { width: 760, height: 480 } };

const WINDOW_STATE_SAVE_DEBOUNCE_MS = 400;

export interface WindowState {
  bounds?: Rect;
  maximized: boolean;
}

const isRect = (value: unknown): value is Rect =>
  isRecord(value) && ['x', 'y', 'width', 'height'].every(side => Number.isFinite(value[side]));

const contains = (area: Rect, r: Rect) =>
  r.x >= area.x && r.y >= area.y && r.x + r.width <= area.x + area.width && r.y + r.height <= area.y + area.height;

/** Leaves out bounds that do not fit on any display, since a monitor may be gone. */
export async function restoredWindowState(settings: Settings, windows: Windows): Promise<WindowState> {
  const { bounds, maximized } = recordOf(settings.get('windowState'));
  if (!isRect(bounds)) return { maximized: false };
  const visible = (await windows.workAreas()).some(area => contains(area, bounds));
  return { ...(visible && { bounds }), maximized: Boolean(maximized) };
}

export function trackWindowState(settings: Settings, window: AppWindow): void {
  let timer: NodeJS.Timeout | undefined;
  const save = async () => {
    const { bounds, maximized, minimized } = await window.state();
    if (!minimized) settings.set({ windowState: { bounds, maximized } });
  };
  const quietly = () => save().catch(() => {}); // the window has closed meanwhile
  window.onBoundsChanged(() => {
    clearTimeout(timer);
    timer = setTimeout(() => void quietly(), WINDOW_STATE_SAVE_DEBOUNCE_MS);
  });
  window.onClosing(async () => {
    clearTimeout(timer);
    await quietly();
    return true;
  });
  window.onClosed(() => clearTimeout(timer));
}

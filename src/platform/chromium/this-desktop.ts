import { linux } from './desktop-linux.js';
import { mac } from './desktop-mac.js';
import { windows } from './desktop-windows.js';
import type { Desktop } from './desktop.js';

const others: Partial<Record<NodeJS.Platform, Desktop>> = { darwin: mac, win32: windows };

/** The desktop that the app runs on. */
export const desktop: Desktop = others[process.platform] ?? linux;

import { linux } from './desktop-linux.js';
import { mac } from './desktop-mac.js';
import { windows } from './desktop-windows.js';
import type { Desktop } from './desktop.js';

/** The desktop that the app runs on. */
export const desktop: Desktop = process.platform === 'darwin' ? mac : process.platform === 'win32' ? windows : linux;

import type { Clock } from '../core/clock.js';
import type { World } from '../world.js';

/** More of everything, for people to look at. */
export function addSample(_world: World, _clock: Clock): void {}

/*
 * Draws the icon that `STATE_LOOKS` gives a state, animated only while working.
 */
import { cx } from '../../../kit/cx.js';
import { STATE_LOOKS, type BoardState } from './board-items.js';

export function StateIcon({ state }: { state: BoardState }) {
  const { Icon } = STATE_LOOKS[state];
  return <Icon className={cx(state === 'working' && 'animate-turns')} />;
}

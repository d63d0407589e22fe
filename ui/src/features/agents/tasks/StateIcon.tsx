import { cx } from '../../../kit/cx.js';
import { STATE_LOOKS, type BoardState } from './board-items.js';

export function StateIcon({ state, className }: { state: BoardState; className?: string }) {
  const { Icon } = STATE_LOOKS[state];
  return <Icon className={cx(state === 'working' && 'animate-turns', className)} />;
}

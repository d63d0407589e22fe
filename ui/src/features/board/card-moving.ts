// How cards get from column to column: with the pointer, or with Space and the arrow keys.
import {
  KeyboardSensor,
  PointerSensor,
  pointerWithin,
  rectIntersection,
  useSensor,
  useSensors,
  type Active,
  type CollisionDetection,
  type DndContextProps,
  type KeyboardCoordinateGetter,
  type Over,
} from '@dnd-kit/core';
import type { BacklogTask } from '../../api/backlog.js';
import type { TaskStatus } from '../../api/tasks.js';
import type { CardProps } from './BoardCard.js';

/** To the next column on that side, at the height where the card is. */
const toNextColumn: KeyboardCoordinateGetter = (event, { currentCoordinates, context }) => {
  event.stopPropagation(); // with a card in hand, no key opens another screen
  const side = { ArrowLeft: -1, ArrowRight: 1 }[event.code];
  if (!side) return;
  event.preventDefault();
  const { over, droppableRects } = context;
  const columns = [...droppableRects].sort(([, a], [, b]) => a.left - b.left);
  const next = columns[columns.findIndex(([id]) => id === over?.id) + side];
  return next && { x: next[1].left + 8, y: currentCoordinates.y };
};

export const useCardSensors = () =>
  useSensors(
    useSensor(PointerSensor, { activationConstraint: { distance: 4 } }), // a shorter movement is a click
    useSensor(KeyboardSensor, {
      coordinateGetter: toNextColumn,
      scrollBehavior: 'auto',
      keyboardCodes: { start: ['Space'], cancel: ['Escape', 'Tab'], end: ['Space', 'Enter'] }, // Enter opens a card
    }),
  );

/** The column to drop in. */
export const underCard: CollisionDetection = args => (args.pointerCoordinates ? pointerWithin(args) : rectIntersection(args));

/** The card that was just picked up. Later in a drag it may be gone from the board, and its data with it. */
export const cardOf = (active: Active) => (active.data.current as { card: CardProps }).card;

/** What a screen reader says; the library's own texts name cards and columns by their ids. */
export function movingTexts(
  statuses: readonly TaskStatus[],
  inHand: BacklogTask | undefined,
): NonNullable<DndContextProps['accessibility']> {
  const card = `#${inHand?.case_no}`;
  const column = (over: Over | null) => statuses.find(({ id }) => id === over?.id)?.name ?? 'no column';
  return {
    screenReaderInstructions: { draggable: 'Space picks the card up. The arrow keys then move it, and Space puts it down.' },
    announcements: {
      onDragStart: ({ active }) => `#${cardOf(active).task.case_no} is picked up.`,
      onDragOver: ({ over }) => `${card} is over ${column(over)}.`,
      onDragEnd: ({ over }) => `${card} is put down in ${column(over)}.`,
      onDragCancel: () => `${card} stays where it was.`,
    },
  };
}

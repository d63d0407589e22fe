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

/** To the next column on that side, at the height where the card is. */
const toNextColumn: KeyboardCoordinateGetter = (event, { currentCoordinates, context }) => {
  event.stopPropagation(); // with a card in hand, no key opens another screen
  const side = { ArrowLeft: -1, ArrowRight: 1 }[event.code];
  if (!side) return;
  event.preventDefault();
  const { over, droppableRects } = context;
  // A drop target above or below the columns is not one of them.
  const top = over && droppableRects.get(over.id)?.top;
  const columns = [...droppableRects].filter(([, rect]) => !over || rect.top === top).sort(([, a], [, b]) => a.left - b.left);
  const next = columns[columns.findIndex(([id]) => id === over?.id) + side];
  return next && { x: next[1].left + 8, y: currentCoordinates.y };
};

/** A movement of the pointer that is shorter than `distance` pixels is a click. */
export const useCardSensors = (distance: number) =>
  useSensors(
    useSensor(PointerSensor, { activationConstraint: { distance } }),
    useSensor(KeyboardSensor, {
      coordinateGetter: toNextColumn,
      scrollBehavior: 'auto',
      keyboardCodes: { start: ['Space'], cancel: ['Escape', 'Tab'], end: ['Space', 'Enter'] }, // Enter opens a card
    }),
  );

/** The column to drop in. */
export const underCard: CollisionDetection = args => (args.pointerCoordinates ? pointerWithin(args) : rectIntersection(args));

/** What a screen reader says; the library's own texts name cards and columns by their ids. */
export function movingTexts(
  nameOfCard: (active: Active) => string,
  nameOfColumn: (over: Over) => string | undefined,
): NonNullable<DndContextProps['accessibility']> {
  const column = (over: Over | null) => (over && nameOfColumn(over)) ?? 'no column';
  return {
    screenReaderInstructions: { draggable: 'Space picks the card up. The arrow keys then move it, and Space puts it down.' },
    announcements: {
      onDragStart: ({ active }) => `${nameOfCard(active)} is picked up.`,
      onDragOver: ({ active, over }) => `${nameOfCard(active)} is over ${column(over)}.`,
      onDragEnd: ({ active, over }) => `${nameOfCard(active)} is put down in ${column(over)}.`,
      onDragCancel: ({ active }) => `${nameOfCard(active)} stays where it was.`,
    },
  };
}

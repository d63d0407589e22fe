// How cards are moved between columns: with the pointer, or with Space and the arrow keys.
import { flushSync } from 'react-dom';
import {
  KeyboardSensor,
  PointerSensor,
  pointerWithin,
  rectIntersection,
  useSensor,
  useSensors,
  type Active,
  type ClientRect,
  type CollisionDetection,
  type DndContextProps,
  type KeyboardCoordinateGetter,
  type Over,
  type PointerSensorProps,
} from '@dnd-kit/core';

type Coordinates = Parameters<KeyboardCoordinateGetter>[1];

/** To the next column on that side, at the same height. */
function toNextColumn(side: number, { currentCoordinates, context }: Coordinates) {
  const { over, droppableRects } = context;
  // Drop targets above or below the columns are left out.
  const top = over && droppableRects.get(over.id)?.top;
  const columns = [...droppableRects].filter(([, rect]) => !over || rect.top === top).sort(([, a], [, b]) => a.left - b.left);
  const next = columns[columns.findIndex(([id]) => id === over?.id) + side];
  return next && { x: next[1].left + 8, y: currentCoordinates.y };
}

/** To a drop target above the columns, or from there to the column below the card. */
function toOtherRow(isUp: boolean, { currentCoordinates: { x }, context }: Coordinates) {
  const { over, droppableRects, collisionRect } = context;
  const here = over && droppableRects.get(over.id);
  if (!here || !collisionRect) return undefined;
  const isThere = (rect: ClientRect) => (isUp ? rect.bottom <= here.top : rect.top >= here.bottom);
  const [next] = [...droppableRects.values()].filter(isThere).sort((a, b) => Math.abs(a.left - x) - Math.abs(b.left - x));
  // The card is higher than the target above, so only its lower edge may lie on it.
  return next && { x: next.left + 8, y: isUp ? next.bottom - collisionRect.height : next.top + 8 };
}

const byArrowKey: KeyboardCoordinateGetter = (event, coordinates) => {
  event.stopPropagation(); // while a card is being moved, no key opens another screen
  if (!event.code.startsWith('Arrow')) return undefined;
  event.preventDefault();
  if (event.code === 'ArrowUp' || event.code === 'ArrowDown') return toOtherRow(event.code === 'ArrowUp', coordinates);
  return toNextColumn(event.code === 'ArrowLeft' ? -1 : 1, coordinates);
};

/**
 * The library takes a card's column from what was rendered last, but people drop a card sooner. So the place of the release is
 * rendered first: once to find its column, and once more to tell the library.
 */
class CardPointerSensor extends PointerSensor {
  constructor(props: PointerSensorProps) {
    function onEnd(): void {
      const { clientX: x, clientY: y } = window.event as PointerEvent;
      for (let i = 0; i < 2; i++) flushSync(() => props.onMove({ x, y }));
      props.onEnd();
    }
    super({ ...props, onEnd });
  }
}

/** A movement of the pointer that is shorter than `distance` pixels is a click. */
export const useCardSensors = (distance: number) =>
  useSensors(
    useSensor(CardPointerSensor, { activationConstraint: { distance } }),
    useSensor(KeyboardSensor, {
      coordinateGetter: byArrowKey,
      scrollBehavior: 'auto',
      keyboardCodes: { start: ['Space'], cancel: ['Escape', 'Tab'], end: ['Space', 'Enter'] }, // Enter opens a card
    }),
  );

/** The column into which the card would be dropped. */
export const underCard: CollisionDetection = args => (args.pointerCoordinates ? pointerWithin(args) : rectIntersection(args));

/** What a screen reader says. The library's own texts call cards and columns by their ids. */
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

// What the user may be about to click. Rows that change by themselves wait for it, or the click would hit another one.

/** A pointer that has moved this recently is on its way. */
const MOVING_MS = 1000;
/** Many people rest the pointer on a row before they click it. */
const RESTING_MS = 2500;
const ROW = 'li, tr, article, [data-row], [data-list-row], [role="option"]';
/** The pointer often stays in the details pane after a change there, and the list beside it has to show that change. */
const DETAILS = '[data-follows-tab]';

let last = { at: -Infinity, isOnRow: false };

/** The pointer's last move: a new object for each. */
export const lastMove = (): object => last;

let action = {};

/** The user's last click, or change of a text: a new object for each. */
export const lastAction = (): object => action;

export const isAiming = (): boolean => performance.now() - last.at < (last.isOnRow ? RESTING_MS : MOVING_MS);

function noteMove({ target }: Event): void {
  const isIn = (places: string) => target instanceof Element && target.closest(places) !== null;
  last = { at: performance.now(), isOnRow: isIn(ROW) && !isIn(DETAILS) };
}

/** What the user has asked for shows at once, wherever the pointer rests. But a click on a row may be half of a double click. */
function noteAction({ detail }: UIEvent): void {
  action = {};
  const isClickOnRow = detail > 0 && last.isOnRow;
  Object.assign(last, { at: isClickOnRow ? performance.now() : -Infinity, isOnRow: false });
}

// Some tests of requests have no page.
if (typeof window !== 'undefined') {
  window.addEventListener('pointermove', noteMove, true);
  window.addEventListener('click', noteAction, true);
  window.addEventListener('input', event => noteAction(event as UIEvent), true);
}

const BUTTON = 'button, [role=button]';

/**
 * Some buttons show only while the mouse is on their row, such as "Delete". A finger would press them before anybody has seen them.
 * So the first tap only shows such a button, by moving the focus to it.
 */
export function keepTapsFromUnseenButtons(): () => void {
  let unseen: readonly Element[] = [];
  let shown: Element | null = null;
  const onPress = ({ pointerType }: PointerEvent) => {
    if (pointerType !== 'touch') return;
    unseen = [...document.querySelectorAll(BUTTON)].filter(button => !button.checkVisibility({ opacityProperty: true }));
  };
  const onClick = (event: PointerEvent) => {
    const button = (event.target as Element).closest<HTMLElement>(BUTTON);
    if (event.pointerType !== 'touch' || !button) return;
    const isDoubleTap = event.detail > 1 && button === shown;
    shown = isDoubleTap || unseen.includes(button) ? button : null;
    if (!shown) return;
    event.preventDefault();
    event.stopPropagation();
    button.blur(); // the tap has given it the focus, but without showing it
    button.focus({ focusVisible: true });
    // The X of a tab never gets the focus. It shows in the tab that is in front.
    if (document.activeElement !== button) button.parentElement!.click();
  };
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  window.addEventListener('pointerdown', onPress, options);
  window.addEventListener('click', onClick, options);
  return () => listening.abort();
}

// The window has no title bar of its own. Its buttons lie over our page, at the end where the desktop puts them.
// The platform sets these properties; a page without them is being tested.

export const RoomForButtonsLeft = () => <span aria-hidden className="w-(--window-buttons-left,0px) flex-none" />;
export const RoomForButtonsRight = () => <span aria-hidden className="w-(--window-buttons-right,0px) flex-none" />;

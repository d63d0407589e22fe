// The window has no title bar of its own. Its buttons lie over the page, at the side where the desktop puts them. The platform
// sets these properties. They are missing only in tests.

export const RoomForButtonsLeft = () => <span aria-hidden className="w-(--window-buttons-left,0px) flex-none" />;
export const RoomForButtonsRight = () => <span aria-hidden className="w-(--window-buttons-right,0px) flex-none" />;

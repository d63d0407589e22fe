// The window has no title bar of its own. Its buttons lie over our page: at the left on macOS, elsewhere at the right.

export const RoomForButtonsLeft = () => <span aria-hidden className="hidden w-13 flex-none in-[.platform-darwin]:block" />;
export const RoomForButtonsRight = () => <span aria-hidden className="w-30 flex-none in-[.platform-darwin]:hidden" />;

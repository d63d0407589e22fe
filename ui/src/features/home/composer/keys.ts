import type { KeyboardEvent } from 'react';

/** While an input method is composing, Enter, Escape and the arrows belong to it. */
export const isComposing = (event: KeyboardEvent): boolean => event.nativeEvent.isComposing;

export const isPlainEnter = (event: KeyboardEvent): boolean => event.key === 'Enter' && !event.shiftKey && !isComposing(event);

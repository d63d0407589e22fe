import { renderHook } from '@testing-library/react';
import { createElement, type ReactNode } from 'react';
import { InSight } from '../../ui/src/api/poll.js';

/** A tab of which there is only the hook: the user sees and does what that returns. */
export function openTab<List>(useList: () => List) {
  let inSight = true;
  const wrapper = ({ children }: { children: ReactNode }) => createElement(InSight, { value: inSight }, children);
  const { result, rerender, unmount } = renderHook(useList, { wrapper });
  return {
    list: () => result.current,
    draw: () => rerender(),
    isShown: () => inSight,
    show(isShown: boolean): void {
      inSight = isShown;
      rerender();
    },
    close: unmount,
  };
}
export type Tab = Omit<ReturnType<typeof openTab>, 'list'>;

import { createElement, memo, useEffect, useState, type ComponentType, type FunctionComponent, type ReactNode } from 'react';
import { ViewSkeleton } from './ViewSkeleton.js';

/** A minimised window draws no frames. */
const NO_FRAME_MS = 250;
let firstFrame: Promise<void> | undefined;

/** Asking for code takes the page a moment for each file, which the workbench's first frame need not wait for. */
const afterFirstFrame = () =>
  (firstFrame ??= new Promise(resolve => {
    requestAnimationFrame(() => setTimeout(resolve));
    setTimeout(resolve, NO_FRAME_MS);
  }));

/**
 * A screen whose code loads when it is first shown. React's own `lazy` shows nothing new for 300 ms after a placeholder,
 * and never asks again for code that failed to load; here "Try again" does.
 * The screen is memoised, because its parent renders more often than its props change.
 */
export function lazyView<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  placeholder: ReactNode = <ViewSkeleton />,
): FunctionComponent<Props> & { prepare(): Promise<void> } {
  let view: ComponentType<Props> | undefined;
  const prepare = async () => {
    view = await load();
  };
  const LazyView = memo(function LazyView(props: Props) {
    const [failure, setFailure] = useState<{ error: unknown }>();
    // Not `view` itself: another tab's load may set that between this one's render and its effect.
    const [isLoaded, setLoaded] = useState(view !== undefined);
    useEffect(() => {
      if (isLoaded) return;
      afterFirstFrame()
        .then(prepare)
        .then(
          () => setLoaded(true),
          (error: unknown) => setFailure({ error }),
        );
    }, [isLoaded]);
    if (failure) throw failure.error;
    return view ? createElement(view, props) : placeholder;
  });
  return Object.assign(LazyView, { prepare });
}

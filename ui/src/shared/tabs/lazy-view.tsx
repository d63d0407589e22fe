import { createElement, memo, useEffect, useState, type ComponentType, type FunctionComponent, type ReactNode } from 'react';
import { ViewSkeleton } from './ViewSkeleton.js';

/** A minimised window renders no frames, so this limits the wait. */
const NO_FRAME_MS = 250;
let firstFrame: Promise<void> | undefined;

/** Starting to load code blocks the page for a moment per file, which must not delay the first frame of the workbench. */
const afterFirstFrame = () =>
  (firstFrame ??= new Promise(resolve => {
    requestAnimationFrame(() => setTimeout(resolve));
    setTimeout(resolve, NO_FRAME_MS);
  }));

/**
 * A screen whose code loads when it is first shown. React's own `lazy` shows nothing new for 300 ms after a placeholder, and
 * never loads code again that has failed to load; here "Try again" does.
 * The screen is memoised, as its parent renders more often than its props change.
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
    // Not `view` itself: another tab may set that between the render and the effect of this one.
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

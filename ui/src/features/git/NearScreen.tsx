import { useEffect, useLayoutEffect, useRef, useState, type ReactNode } from 'react';

/** How far outside the scrolled area content is drawn already, so that it is there when it comes into view. */
const WATCHED_AREA = { rootMargin: '600px 0px', scrollMargin: '600px 0px' };

const listeners = new WeakMap<Element, (entry: IntersectionObserverEntry) => void>();
let observer: IntersectionObserver | undefined;

interface NearScreenProps {
  /** In pixels: the room that is kept for the content until it has been drawn once. */
  estimate: number;
  /** It holds something that must not be lost, such as a field with typed text. */
  keep?: boolean;
  children: ReactNode;
}

/** Mounts its children only while they are on or near the screen or have the focus, and keeps their room otherwise. */
export function NearScreen({ estimate, keep = false, children }: NearScreenProps) {
  const box = useRef<HTMLDivElement>(null);
  const [near, setNear] = useState(false);
  // What the keyboard is on stays where it is while the user scrolls.
  const [hasFocus, setHasFocus] = useState(false);
  // A measured height holds only for the content that was measured, and the estimate changes with the content.
  const [measured, setMeasured] = useState<{ height: number; estimate: number }>();
  // The observer reports only after the next frame, in which the content would be missing.
  useLayoutEffect(() => {
    const { top, bottom } = box.current!.getBoundingClientRect();
    if (bottom >= 0 && top <= innerHeight) setNear(true);
  }, [estimate]);
  useEffect(() => {
    const element = box.current!;
    observer ??= new IntersectionObserver(
      entries => entries.forEach(entry => listeners.get(entry.target)?.(entry)),
      WATCHED_AREA,
    );
    listeners.set(element, ({ isIntersecting, boundingClientRect: { height } }) => {
      if (!isIntersecting && element.hasChildNodes()) setMeasured({ height, estimate });
      setNear(isIntersecting);
    });
    observer.observe(element);
    return () => observer?.unobserve(element);
  }, [estimate]);

  const drawn = near || keep || hasFocus;
  const height = measured?.estimate === estimate ? measured.height : estimate;
  // Contained, what was painted once is kept when a neighbour comes or goes.
  return (
    <div
      ref={box}
      onFocus={() => setHasFocus(true)}
      onBlur={event => setHasFocus(event.currentTarget.contains(event.relatedTarget ?? document.activeElement))}
      className="contain-paint"
      style={drawn ? undefined : { height }}
    >
      {drawn && children}
    </div>
  );
}

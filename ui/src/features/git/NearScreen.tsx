import { useEffect, useLayoutEffect, useRef, useState, type ReactNode } from 'react';

/** Content is drawn at this distance from the visible area, so that it is there when the user scrolls to it. */
const WATCHED_AREA = { rootMargin: '600px 0px', scrollMargin: '600px 0px' };

const listeners = new WeakMap<Element, (entry: IntersectionObserverEntry) => void>();
let observer: IntersectionObserver | undefined;

interface NearScreenProps {
  /** In pixels: the height that is reserved for the content until it has been drawn once. */
  estimate: number;
  /** The content must not be unmounted, for example because it has a field with typed text. */
  keep?: boolean;
  children: ReactNode;
}

/** Mounts its children only while they are near the screen or have the focus. Otherwise keeps their height free. */
export function NearScreen({ estimate, keep = false, children }: NearScreenProps) {
  const box = useRef<HTMLDivElement>(null);
  const [near, setNear] = useState(false);
  // An element with the focus stays mounted while the user scrolls.
  const [hasFocus, setHasFocus] = useState(false);
  // A measured height is valid only for the same content, whose estimate is the same.
  const [measured, setMeasured] = useState<{ height: number; estimate: number }>();
  // The observer would report only after the next frame, which would lack the content.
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
  // With `contain`, the browser need not paint the content again when something beside it changes.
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

/*
 * Catches what its children throw while rendering and shows a message in their place. A failure is
 * kept in the state until "Try again" or a new `about` clears it, and then the children are
 * mounted afresh. The boundary around the whole app offers only a reload.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { RotateCw, TriangleAlert } from 'lucide-react';
import { Button } from '../../kit/button.js';
import { cx } from '../../kit/cx.js';

interface Props {
  /** Set on the boundary around the whole app, which can only offer to reload. */
  scope?: 'app';
  /** The children are rendered again after a failure whenever this value changes. */
  about?: string;
  children: ReactNode;
}

interface State {
  /**
   * The value last seen, as `getDerivedStateFromProps` is not given the previous props.
   */
  about: string | undefined;
  /**
   * Wrapped in an object, so that a thrown null or undefined still counts as a failure.
   */
  failure: { error: unknown } | null;
}

/** When a screen fails, the rest of the window keeps working. */
export class ViewErrorBoundary extends Component<Props, State> {
  override state: State = { about: this.props.about, failure: null };

  static getDerivedStateFromProps({ about }: Props, state: State): State | null {
    // Runs before every render, also the one that shows the failure, so an unchanged `about` must
    // leave the state alone.
    return about === state.about ? null : { about, failure: null };
  }

  static getDerivedStateFromError(error: unknown) {
    // React merges this into the state, so `about` stays.
    return { failure: { error } };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error('View crashed', error, componentStack);
  }

  override render() {
    const { failure } = this.state;
    if (!failure) return this.props.children;
    const app = this.props.scope === 'app';
    const { error } = failure;
    return (
      <div
        role="alert"
        className={cx(
          'flex flex-col items-center justify-center gap-1 p-6 text-center [overflow-wrap:anywhere]',
          app ? 'h-screen' : 'h-full',
        )}
      >
        <TriangleAlert className="mb-2 size-5 text-warning" />
        <p className="font-medium">{app ? 'Quorvel ran into a problem.' : 'This view ran into a problem.'}</p>
        <p className="max-w-120 text-muted-foreground">{(error instanceof Error && error.message) || String(error)}</p>
        <div className="mt-3 flex gap-2">
          {!app && <Button onClick={() => this.setState({ failure: null })}>Try again</Button>}
          <Button icon={<RotateCw />} onClick={() => void window.qv.reload()}>
            Reload
          </Button>
        </div>
      </div>
    );
  }
}

// The card for an update of the app. A finished download is always shown. One that is running or has failed is shown only if the
// user has looked for updates in the menu.
import { useEffect, useState } from 'react';
import { X } from 'lucide-react';
import { counted } from '#contract/counted.js';
import type { RunningCounts, UpdateState } from '#contract/update.js';
import { useAnswer } from '../api/answer.js';
import { Button } from '../kit/button.js';
import { cx } from '../kit/cx.js';
import { Dialog, DialogContent } from '../kit/dialog.js';
import { IconButton } from '../kit/icon-button.js';
import { Progress } from '../kit/progress.js';
import { onAnchor } from '../kit/toaster.js';

/** What a restart would stop; empty until it is known. */
export function runningWorkSentence(running: RunningCounts | null | undefined): string {
  if (!running) return '';
  const { terminals, chats, unfinished } = running;
  const parts = [
    terminals > 0 && counted(terminals, 'running terminal'),
    chats > 0 && counted(chats, 'Home chat turn'),
    unfinished > 0 && counted(unfinished, 'commit, push or upload', 'commits, pushes or uploads'),
  ].filter(part => part !== false);
  if (parts.length === 0) return 'Nothing is running, so no work will be interrupted.';
  return `Updating stops ${new Intl.ListFormat('en-GB').format(parts)}.`;
}

/** The state that the card shows, or null if there is nothing to show. */
function useShownUpdate() {
  const { value: first } = useAnswer(() => window.qv.update.state(), []);
  const [pushed, setPushed] = useState<UpdateState>();
  const [dismissed, setDismissed] = useState<string>();
  const [revealed, setRevealed] = useState(false);
  useEffect(
    () =>
      window.qv.update.onState(next => {
        setPushed(next);
        if (!next.reveal) return;
        setDismissed(undefined);
        setRevealed(true);
      }),
    [],
  );
  const state = pushed ?? first;
  const key = state && `${state.status}:${state.version}`;
  const isShown = state && state.status !== 'idle' && key !== dismissed && (state.status === 'ready' || revealed);
  const dismiss = () => {
    setDismissed(key);
    setRevealed(false);
  };
  return { update: isShown ? state : null, dismiss };
}

const titles = { ready: 'Update Available', error: 'Update Failed', downloading: 'Downloading Update', idle: '' };

function Progressing({ version, percent }: UpdateState) {
  return (
    <>
      <p aria-live="off">
        Downloading Quorvel v{version}... {percent}%
      </p>
      <Progress label="Download" value={percent} className="mt-2" />
    </>
  );
}

function Ready({ version, running }: { version: string | null; running: RunningCounts | undefined }) {
  return (
    <>
      <p>Quorvel v{version} is ready.</p>
      <p className="min-h-5 text-muted-foreground">{runningWorkSentence(running)}</p>
    </>
  );
}

function UpdateButton() {
  const [installing, setInstalling] = useState(false);
  const install = () => {
    setInstalling(true);
    const free = () => setInstalling(false); // the installation has failed, or a page with unsaved text keeps the app open
    window.qv.update.install().then(free, free);
  };
  return (
    <Button kind="primary" size="sm" disabled={installing} onClick={install}>
      {installing ? 'Restarting...' : 'Update'}
    </Button>
  );
}

export function UpdateToast() {
  const { update, dismiss } = useShownUpdate();
  const [notesOpen, setNotesOpen] = useState(false);
  const ready = update?.status === 'ready';
  const { value: running, reload } = useAnswer(ready && window.qv.update.running, [ready]);
  const failed = update?.status === 'error';
  return (
    <>
      <div role="status" className={cx('fixed right-4 bottom-[calc(anchor(--under-toasts_top,8px)+8px)] z-30', onAnchor)}>
        {update && (
          <div
            // The card may have been open for hours, so the running work is counted again on hover.
            onPointerEnter={reload}
            onFocus={reload}
            className="w-89 animate-appear rounded-lg bg-raised p-3 pt-2 text-raised-foreground shadow-float [anchor-name:--under-toasts]"
          >
            <header className="flex items-center">
              <h2 className="flex-1 font-medium">{titles[update.status]}</h2>
              <IconButton label="Close" size="sm" icon={<X />} onClick={dismiss} className="-mr-1" />
            </header>
            {ready && <Ready version={update.version} running={running} />}
            {update.status === 'downloading' && <Progressing {...update} />}
            {failed && <p>{update.error || 'The update could not be downloaded.'}</p>}
            <footer className="mt-2 flex items-center justify-end gap-2 empty:hidden">
              {update.notes && !failed && (
                <Button kind="quiet" size="sm" onClick={() => setNotesOpen(true)} className="mr-auto -ml-2">
                  Release notes
                </Button>
              )}
              {failed && (
                <Button size="sm" onClick={() => void window.qv.update.check().catch(() => {})}>
                  Try again
                </Button>
              )}
              {ready && <UpdateButton />}
            </footer>
          </div>
        )}
      </div>
      <Dialog open={notesOpen && update !== null} onOpenChange={setNotesOpen}>
        <DialogContent title={`What's new in v${update?.version}`}>
          <p className="whitespace-pre-wrap">{update?.notes}</p>
        </DialogContent>
      </Dialog>
    </>
  );
}

import { useEffect, useState } from 'react';
import { TriangleAlert } from 'lucide-react';
import { sentenceOf } from '../api/sentence.js';
import { Button } from '../kit/button.js';
import { Callout } from '../kit/callout.js';
import { toast } from '../kit/toaster.js';
import { refreshProjects } from '../stores/use-project.js';

/** Between the tabs and the panes, when v4 production has ended the session. */
export function V4SessionBanner() {
  const [ended, setEnded] = useState(false);
  const [reconnecting, setReconnecting] = useState(false);
  useEffect(() => window.qv.onLiveSignedOut(() => setEnded(true)), []);
  if (!ended) return null;

  const reconnect = async () => {
    setReconnecting(true);
    try {
      if (await window.qv.liveSignIn()) {
        setEnded(false);
        void refreshProjects();
      }
    } catch (e) {
      toast.error(sentenceOf(e));
    }
    setReconnecting(false);
  };
  return (
    <Callout
      strip
      tone="warning"
      icon={<TriangleAlert />}
      action={
        <>
          <Button size="sm" disabled={reconnecting} onClick={() => void reconnect()}>
            {reconnecting ? 'Waiting for sign-in...' : 'Reconnect'}
          </Button>
          <Button size="sm" kind="quiet" onClick={() => setEnded(false)}>
            Dismiss
          </Button>
        </>
      }
    >
      Your v4 production session ended. v4 projects cannot load or save until you reconnect.
    </Callout>
  );
}

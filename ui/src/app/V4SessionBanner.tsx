import { useEffect, useState } from 'react';
import { TriangleAlert } from 'lucide-react';
import { sentenceOf } from '../api/sentence.js';
import { Button } from '../kit/button.js';
import { Callout } from '../kit/callout.js';
import { toast } from '../kit/toaster.js';
import { connectV4, useV4Session } from '../stores/v4-session.js';

/** Shown between the tabs and the panes when v4 production has ended the session. */
export function V4SessionBanner() {
  const { hasEnded } = useV4Session();
  const [reconnecting, setReconnecting] = useState(false);
  useEffect(() => window.qv.onLiveSignedOut(() => useV4Session.setState({ hasEnded: true })), []);
  if (!hasEnded) return null;

  const reconnect = async () => {
    setReconnecting(true);
    try {
      await connectV4();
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
          {/* Also brings the login window back to the front, which a click on the app hides. */}
          <Button size="sm" onClick={() => void reconnect()}>
            {reconnecting ? 'Waiting for sign-in...' : 'Reconnect'}
          </Button>
          <Button size="sm" kind="quiet" onClick={() => useV4Session.setState({ hasEnded: false })}>
            Dismiss
          </Button>
        </>
      }
    >
      Your v4 production session ended. v4 projects cannot load or save until you reconnect.
    </Callout>
  );
}

import { useState } from 'react';
import { History } from 'lucide-react';
import { useAnswer } from '../../../api/answer.js';
import type { Source } from '../../../api/source.js';
import type { WikiRevision } from '../../../api/wiki-records.js';
import { restoreWikiRevision, wikiRevisionContent, wikiRevisions } from '../../../api/wiki.js';
import { Badge } from '../../../kit/badge.js';
import { Button } from '../../../kit/button.js';
import { Dialog, DialogCancel, DialogContent } from '../../../kit/dialog.js';
import { List, ListRow } from '../../../kit/list.js';
import { Skeleton } from '../../../kit/skeleton.js';
import { toast } from '../../../kit/toaster.js';
import { ViewState } from '../../../kit/view-state.js';
import { useSaving } from '../../../shared/fields/use-saving.js';
import { formatWikiDate } from '../../../shared/format/format-time.js';
import { WikiContent } from '../content/WikiContent.js';
import { WikiTime } from '../WikiTime.js';
import { isEmptyWikiHtml } from './is-empty-wiki-html.js';
import { dotted, PanelNote, PanelPlaceholder } from './panel-parts.js';
import { usePanelList, type PanelPage } from './use-panel-list.js';

interface VersionDialogProps {
  version: WikiRevision;
  source: Source;
  now: number;
  canRestore: boolean;
  onRestored: () => void;
  onClose: () => void;
}

function VersionDialog({ version, source, now, canRestore, onRestored, onClose }: VersionDialogProps) {
  const { id, revision_no, title, author, note, created } = version;
  const saved = useAnswer(() => wikiRevisionContent(id, source), [id, source]);
  const [restoring, save] = useSaving();
  const restore = async () => {
    const isRestored = await save(async () => {
      await restoreWikiRevision(id, source);
      toast.success(`Restored version ${revision_no}.`);
      onRestored();
    });
    if (isRestored) onClose();
  };
  const footer = canRestore && (
    <>
      <DialogCancel>Close</DialogCancel>
      <Button kind="primary" disabled={restoring} onClick={() => void restore()}>
        {restoring ? 'Restoring...' : 'Restore this version'}
      </Button>
    </>
  );
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent
        className="[--width:760px]"
        title={
          <>
            <History className="mr-2 inline" />
            Version {revision_no}: {title}
          </>
        }
        description={dotted(author, note, formatWikiDate(created, now).full)}
        footer={footer}
      >
        <ViewState {...saved} placeholder={<Skeleton className="h-40" />}>
          {({ content }) =>
            isEmptyWikiHtml(content) ? (
              <p className="text-muted-foreground">This version is empty.</p>
            ) : (
              <WikiContent html={content} source={source} />
            )
          }
        </ViewState>
      </DialogContent>
    </Dialog>
  );
}

interface WikiHistoryPanelProps extends PanelPage {
  canEdit: boolean;
  now: number;
  /** Loads the page again, and its versions with it. */
  onRestored: () => void;
}

export function WikiHistoryPanel({ docId, source, reloads, canEdit, now, onRestored }: WikiHistoryPanelProps) {
  const versions = usePanelList(wikiRevisions, { docId, source, reloads });
  const [shown, setShown] = useState<WikiRevision>();
  const currentId = versions.value?.[0]?.id;
  return (
    <ViewState
      {...versions}
      placeholder={<PanelPlaceholder />}
      empty={versions.value?.length === 0 && <PanelNote>No saved versions yet.</PanelNote>}
    >
      <List role="list">
        {versions.value?.map(version => (
          <ListRow
            key={version.id}
            role="listitem"
            title={`Version ${version.revision_no}`}
            detail={dotted(version.author, version.note)}
            trailing={version.id === currentId && <Badge>Current</Badge>}
            time={<WikiTime at={version.created} now={now} className="relative" />}
            onOpen={() => setShown(version)}
          />
        ))}
      </List>
      {shown && (
        <VersionDialog
          key={shown.id}
          version={shown}
          source={source}
          now={now}
          canRestore={canEdit && shown.id !== currentId}
          onRestored={onRestored}
          onClose={() => setShown(undefined)}
        />
      )}
    </ViewState>
  );
}

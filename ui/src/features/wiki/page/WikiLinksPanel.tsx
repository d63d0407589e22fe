import type { ReactNode } from 'react';
import { Download, Link2, Paperclip } from 'lucide-react';
import { withVisibleControls } from '#contract/text.js';
import { useAnswerInSight, type Answer } from '../../../api/answer.js';
import type { Source } from '../../../api/source.js';
import type { WikiAttachment, WikiLink } from '../../../api/wiki-records.js';
import { wikiAttachmentPath, wikiAttachments, wikiBacklinks } from '../../../api/wiki.js';
import { Badge } from '../../../kit/badge.js';
import { IconButton } from '../../../kit/icon-button.js';
import { List, ListRow } from '../../../kit/list.js';
import { ViewState } from '../../../kit/view-state.js';
import { saveWithToast } from '../../../shared/fields/save-with-toast.js';
import { formatBytes } from '../../../shared/format/format-number.js';
import { openExternal } from '../../../shared/tabs/open-external.js';
import { openTaskTab } from '../../../shared/tabs/open-task.js';
import { openWikiPageTab } from '../../../shared/tabs/open-wiki-page.js';
import { NodeIcon } from '../NodeIcon.js';
import { dotted, PanelNote, PanelPlaceholder, SectionTitle } from './panel-parts.js';

/** Marks a file that is stored outside the wiki. */
const EXTERNAL_ATTACHMENT_SOURCE = 'dms';

const titleOf = ({ case_no, title }: WikiLink) => (case_no ? `#${case_no} ${title}` : title);

function openWork(link: WikiLink, source: Source): void {
  if (link.target_type === 'task') openTaskTab({ id: link.target_id, title: link.title }, source);
  else if (link.url) void openExternal(link.url);
}

function getFile(file: WikiAttachment, source: Source): void {
  if (file.source === EXTERNAL_ATTACHMENT_SOURCE) void openExternal(file.url);
  else void saveWithToast(() => window.qv.downloadTaskFile(wikiAttachmentPath(file), source, file.file_name));
}

interface SectionProps {
  title: string;
  empty: string;
  /** Undefined while they load, and when they could not be loaded. */
  rows: ReactNode[] | undefined;
  /** The state of the request that loads them. */
  answer?: Pick<Answer<unknown>, 'error' | 'loading' | 'reload'>;
}

const Section = ({ title, empty, rows, answer }: SectionProps) => (
  <section aria-label={title} className="not-last:border-b">
    <SectionTitle title={title} count={rows?.length ?? (answer?.error ? undefined : 0)} />
    <ViewState
      {...answer}
      value={rows}
      placeholder={<PanelPlaceholder rows={1} />}
      empty={rows?.length === 0 && <PanelNote>{empty}</PanelNote>}
    >
      <List className="py-1.5">{rows}</List>
    </ViewState>
  </section>
);

export function WikiLinksPanel({ docId, source, links }: { docId: number; source: Source; links: readonly WikiLink[] }) {
  const backlinks = useAnswerInSight(() => wikiBacklinks(docId, source), [docId, source]);
  const files = useAnswerInSight(() => wikiAttachments(docId, source), [docId, source]);
  return (
    <>
      <Section
        title="Linked work"
        empty="Not linked to any task yet."
        rows={links.map(link => (
          <ListRow
            key={`${link.target_type}-${link.target_id}`}
            mark={<Link2 />}
            title={<span className={link.closed ? 'text-muted-foreground line-through' : undefined}>{titleOf(link)}</span>}
            detail={link.status}
            trailing={link.type_name && <Badge>{link.type_name}</Badge>}
            onOpen={() => openWork(link, source)}
          />
        ))}
      />
      <Section
        title="Linked from"
        empty="No other page links here."
        answer={backlinks}
        rows={backlinks.value?.map(page => (
          <ListRow
            key={page.id}
            mark={<NodeIcon node={page} />}
            title={page.title}
            detail={page.space}
            onOpen={() => openWikiPageTab(page, source)}
          />
        ))}
      />
      <Section
        title="Files"
        empty="No files attached."
        answer={files}
        rows={files.value?.map(file => (
          <ListRow
            key={`${file.source}-${file.id}`}
            mark={<Paperclip />}
            title={withVisibleControls(file.file_name)}
            detail={dotted(formatBytes(file.file_size), file.author)}
            trailing={
              <IconButton
                size="sm"
                label="Download"
                aria-label={`Download ${file.file_name}`}
                icon={<Download />}
                onClick={() => getFile(file, source)}
              />
            }
          />
        ))}
      />
    </>
  );
}

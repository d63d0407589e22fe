/*
 * Loads a file as base64, turns it into bytes and shows it as text, as an image or as a PDF,
 * depending on its name. ViewState covers loading, failure and unknown kinds, so the three bodies
 * always receive complete bytes. Text is decoded and highlighted here, an image gets a temporary
 * object URL, and a PDF is posted to a separate frame that displays it.
 */
import { useEffect, useMemo, useRef, useState } from 'react';
import { FileQuestion } from 'lucide-react';
import { cut, withVisibleControls } from '#contract/text.js';
import { PDF_FRAME_ORIGIN } from '#contract/view.js';
import { useAnswer } from '../../api/answer.js';
import { fromBase64 } from '../../api/base64.js';
import { Callout } from '../../kit/callout.js';
import { EmptyState } from '../../kit/empty-state.js';
import { ViewState } from '../../kit/view-state.js';
import { CodeLines, useHighlightedCode } from '../../shared/markup/highlighted-code.js';
import { fileExtension, mimeTypeOf, previewKindOf } from '../../shared/tabs/preview-kinds.js';
import { PreviewPlaceholder } from './PreviewPlaceholder.js';

const TEXT_PREVIEW_MAX_CHARS = 500_000;

interface FileProps {
  name: string;
  bytes: Uint8Array<ArrayBuffer>;
}

function TextFilePreview({ name, bytes }: FileProps) {
  // The decoder reads UTF-8 and puts replacement characters in place of invalid bytes instead of
  // throwing, so a file in another encoding still appears, if partly garbled.
  const whole = useMemo(() => new TextDecoder().decode(bytes), [bytes]);
  // Cut before control characters are made visible and before highlighting: those steps then have
  // a bounded amount of work, and the comparison of lengths below tells exactly whether something
  // was left out.
  const text = cut(whole, TEXT_PREVIEW_MAX_CHARS);
  const shown = withVisibleControls(text);
  // Without highlighted lines the plain text is shown, so the file can be read in the meantime.
  const lines = useHighlightedCode(shown, fileExtension(name));
  return (
    <>
      {text.length < whole.length && (
        <Callout strip>
          Showing the first {TEXT_PREVIEW_MAX_CHARS.toLocaleString()} characters. Download the file to see all of it.
        </Callout>
      )}
      <pre
        role="document"
        aria-label={name}
        tabIndex={0}
        className="focus-inset min-h-0 flex-1 overflow-auto p-4 font-mono text-sm leading-5 [tab-size:4]"
      >
        {lines ? <CodeLines lines={lines} tokenClass="file-preview-token" /> : shown}
      </pre>
    </>
  );
}

/**
 * Returns undefined on the first render, because the URL is made in an effect; callers have to
 * wait for it. New bytes or another type lead to a new URL.
 */
function useObjectUrl(bytes: FileProps['bytes'], type: string): string | undefined {
  const [url, setUrl] = useState<string>();
  useEffect(() => {
    const made = URL.createObjectURL(new Blob([bytes], { type }));
    // oxlint-disable-next-line react/set-state-in-effect -- the address has to be released, so a render cannot create it
    setUrl(made);
    // An object URL keeps its data in memory until it is revoked, so this runs both before a
    // replacement and on unmount.
    return () => URL.revokeObjectURL(made);
  }, [bytes, type]);
  return url;
}

function ImageFilePreview({ name, bytes }: FileProps) {
  const url = useObjectUrl(bytes, mimeTypeOf(name));
  return (
    <div className="flex min-h-0 flex-1 items-center justify-center bg-muted p-4">
      {url && <img src={url} alt={name} className="max-h-full max-w-full object-contain" />}
    </div>
  );
}

function PdfFilePreview({ name, bytes }: FileProps) {
  // A ref, since setting it must not cause another render, and it has to survive those that
  // happen.
  const sent = useRef(false);
  function send(frame: HTMLIFrameElement) {
    // The bytes go out after the frame's first load, when its page can receive them. The target
    // origin makes the browser drop the message if the frame holds a page from anywhere else. No
    // transfer list is given, so the bytes are copied and remain usable here.
    if (!sent.current) frame.contentWindow?.postMessage(bytes, PDF_FRAME_ORIGIN);
    sent.current = true; // the next load is that of the document itself
  }
  // oxlint-disable-next-line react/iframe-missing-sandbox -- the browser shows no PDF in a sandboxed frame
  return <iframe title={name} src={PDF_FRAME_ORIGIN} onLoad={event => send(event.currentTarget)} className="min-h-0 flex-1" />;
}

const BODIES = { text: TextFilePreview, image: ImageFilePreview, pdf: PdfFilePreview };

export interface FilePreviewBodyProps {
  name: string;
  /** Identifies the file. If it changes, the file is loaded again. */
  loadKey: string;
  load: () => Promise<{ base64: string }>;
}

/** Shows a file, in a flex column. The file's type follows from its name. */
export function FilePreviewBody({ name, loadKey, load }: FilePreviewBodyProps) {
  // Only the key starts a new load, so callers may pass a new load function on each render.
  // Decoding belongs to the load, so a failure there is handled like a failed request.
  const file = useAnswer(async () => ({ bytes: fromBase64((await load()).base64) }), [loadKey]);
  const kind = previewKindOf(name);
  // Undefined for a name of no known kind, which leads to the empty state below instead of a body.
  const Body = kind && BODIES[kind];
  return (
    <ViewState
      {...file}
      placeholder={<PreviewPlaceholder />}
      empty={!Body && <EmptyState icon={<FileQuestion />} title="This kind of file cannot be previewed." />}
    >
      {({ bytes }) => Body && <Body name={name} bytes={bytes} />}
    </ViewState>
  );
}

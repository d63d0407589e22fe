/*
 * Draws what is attached to the next message and the button for adding images. Context chips are
 * read from and removed in their store directly, whereas images come in as props and changes to
 * them are reported through callbacks. Removing an item or opening the file chooser also moves the
 * focus to the message box.
 */
import { useRef } from 'react';
import { AppWindow, FileDiff, FileText, ImageOff, ImagePlus, SquareTerminal, X } from 'lucide-react';
import { CHAT_IMAGE_TYPES } from '#contract/chat.js';
import { IconButton } from '../../../kit/icon-button.js';
import { useContextChips } from '../../../stores/chat/context-chips.js';
import type { AttachedImage } from './attachments.js';
import { focusMessageBox } from './message-box.js';

/**
 * Keyed by the `source` of a chip. A source without an entry here would be drawn without an icon.
 */
const CONTEXT_CHIP_ICONS = { terminal: <SquareTerminal />, diff: <FileDiff />, file: <FileText />, preview: <AppWindow /> };

export function ContextChipList() {
  const [chips, setChips] = useContextChips();
  // Must stay below the hook, which has to run on each render. Returning null avoids an empty list
  // with its padding.
  if (chips.length === 0) return null;
  function drop(id: string) {
    // Filters the latest list rather than the rendered one, so two quick removals do not bring
    // each other's chip back.
    setChips(before => before.filter(chip => chip.id !== id));
    // The pressed button disappears with its chip, and the keyboard focus would be lost with it.
    focusMessageBox();
  }
  return (
    <ul aria-label="Context sent with the message" className="flex flex-wrap gap-1 px-2 pt-2">
      {chips.map(({ id, source, label, text }) => (
        <li
          key={id}
          className="flex h-6 max-w-[min(100%,18rem)] items-center gap-1.5 rounded-md bg-selected pr-0.5 pl-2 text-sm [&>.lucide]:text-muted-foreground"
        >
          {CONTEXT_CHIP_ICONS[source]}
          <span dir="auto" title={`${text.length} characters`} className="truncate">
            {label}
          </span>
          <IconButton size="xs" side="top" label={`Remove ${label}`} icon={<X className="size-3" />} onClick={() => drop(id)} />
        </li>
      ))}
    </ul>
  );
}

interface ImageThumbnailsProps {
  images: readonly AttachedImage[];
  /**
   * Images of which only the id and name are left, without picture data. They stay visible until
   * removed, so the user learns what is missing.
   */
  lost: readonly { id: string; name: string }[];
  /**
   * Gets ids from both lists, so the receiver must also accept the id of a lost image.
   */
  onRemove: (id: string) => void;
}

export function ImageThumbnails({ images, lost, onRemove }: ImageThumbnailsProps) {
  // Both lists count, so lost images are shown even when no readable one is left.
  if (images.length + lost.length === 0) return null;
  function drop(id: string) {
    onRemove(id);
    focusMessageBox();
  }
  // Lost images get a null `url`, which selects the placeholder. Two images and one lost one give
  // three tiles with the lost one last, whatever order they were attached in.
  return (
    <ul className="flex flex-wrap gap-2.5 px-3 pt-3">
      {[...images, ...lost.map(image => ({ ...image, url: null }))].map(({ id, name, url }) => (
        <li key={id} className="relative">
          {url ? (
            <img src={url} alt={name} draggable={false} className="size-14 rounded-md border object-cover" />
          ) : (
            <span
              title={`${name} was not kept over the restart. Attach it again.`}
              className="flex size-14 items-center justify-center rounded-md border border-dashed text-warning-text"
            >
              <ImageOff aria-label={`${name} was lost`} />
            </span>
          )}
          <span className="absolute -top-1.5 -right-1.5 flex rounded-md border bg-raised">
            <IconButton size="xs" side="top" label={`Remove ${name}`} icon={<X className="size-3" />} onClick={() => drop(id)} />
          </span>
        </li>
      ))}
    </ul>
  );
}

/**
 * The visible button stands in for a hidden file input. `accept` only guides the chooser, so the
 * receiver of `onFiles` still has to check type and size.
 */
export function AttachImagesButton({ onFiles }: { onFiles: (files: File[]) => void }) {
  const chooser = useRef<HTMLInputElement>(null);
  function choose() {
    focusMessageBox(); // after this, the user usually writes
    // Runs directly within the user's click, because browsers open a file chooser only in response
    // to a user action.
    chooser.current?.click();
  }
  return (
    <>
      <IconButton label="Attach images" side="top" icon={<ImagePlus />} onClick={choose} />
      <input
        ref={chooser}
        hidden
        multiple
        type="file"
        accept={CHAT_IMAGE_TYPES.join(',')}
        onChange={({ target }) => {
          // Copied into an array before the next line empties the input, since the input's own
          // file list would not outlast that. A null list becomes an empty array.
          onFiles([...(target.files ?? [])]);
          target.value = ''; // otherwise choosing the same file again would cause no event
        }}
      />
    </>
  );
}

import { Copy } from 'lucide-react';
import { withVisibleControls } from '#contract/text.js';
import { ExactText } from '../../../kit/exact-text.js';
import { IconButton } from '../../../kit/icon-button.js';
import { copyToClipboard } from '../../../shared/markup/copy.js';

export const CopyablePath = ({ path }: { path: string }) => (
  <div className="flex items-center gap-1 text-muted-foreground">
    <ExactText className="font-mono text-sm">{path}</ExactText>
    <IconButton size="xs" label="Copy path" icon={<Copy className="size-3" />} onClick={() => copyToClipboard(path, 'Path')} />
  </div>
);

/** Never cut, since the user has to see the whole command before running it. */
export const CopyableCommand = ({ command }: { command: string }) => (
  <div className="flex items-start gap-2 rounded-md bg-well py-0.5 pr-0.5 pl-2">
    <code className="min-w-0 flex-1 py-1 font-mono text-sm wrap-anywhere whitespace-pre-wrap">
      {withVisibleControls(command)}
    </code>
    <IconButton size="sm" label="Copy command" icon={<Copy />} onClick={() => copyToClipboard(command, 'Command')} />
  </div>
);

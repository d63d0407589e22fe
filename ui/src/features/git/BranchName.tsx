import { withVisibleControls } from '#contract/text.js';

/** A branch's name within a sentence. */
export const BranchName = ({ children }: { children: string }) => (
  <code className="font-mono text-sm wrap-anywhere text-foreground">{withVisibleControls(children)}</code>
);

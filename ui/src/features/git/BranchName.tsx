import { withVisibleControls } from '#contract/text.js';

/** The name of a branch in a sentence. */
export const BranchName = ({ children }: { children: string }) => (
  <code className="font-mono text-sm wrap-anywhere text-foreground">{withVisibleControls(children)}</code>
);

/** A branch's name within a sentence. */
export const BranchName = ({ children }: { children: string }) => (
  <code className="font-mono text-sm wrap-anywhere text-foreground">{children}</code>
);

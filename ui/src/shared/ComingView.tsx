/** Stands in the place of a screen that this version does not have yet. */
export const ComingView = ({ what }: { what: string }) => (
  <p className="flex h-full items-center justify-center p-6 text-center text-muted-foreground">
    {what} will open here in a later version.
  </p>
);

import { Skeleton } from '../../kit/skeleton.js';

/** Stands in a pane while the code of its screen loads. Most often it is not seen at all. */
export const ViewSkeleton = () => (
  <div aria-busy className="flex flex-col gap-3 p-3 [animation:appear_120ms_150ms_backwards]">
    <Skeleton className="h-4 w-1/3" />
    <Skeleton className="h-40" />
  </div>
);

import { Skeleton } from '../../kit/skeleton.js';

/** Stands in a pane while the code of its screen loads: the header that every screen has. Most often it is not seen at all. */
export const ViewSkeleton = () => (
  <div aria-busy className="flex h-[45px] items-center border-b px-3 [animation:appear_120ms_150ms_backwards]">
    <Skeleton className="h-4 w-24" />
  </div>
);

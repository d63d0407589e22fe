import { Skeleton } from '../../kit/skeleton.js';

/** Shown while the code of a screen loads, which usually takes too short a time to be seen. */
export const ViewSkeleton = () => (
  <div aria-busy className="flex flex-col gap-3 p-3 [animation:appear_120ms_150ms_backwards]">
    <Skeleton className="h-4 w-1/3" />
    <Skeleton className="h-40" />
  </div>
);

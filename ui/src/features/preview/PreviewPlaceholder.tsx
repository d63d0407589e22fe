/*
 * Draws a short bar above a block that takes the remaining height, for content still loading.
 */
import { Skeleton } from '../../kit/skeleton.js';

export const PreviewPlaceholder = () => (
  <div className="flex flex-1 flex-col gap-3 p-4">
    <Skeleton className="h-5 w-1/3" />
    <Skeleton className="min-h-0 flex-1" />
  </div>
);

import { RotateCw } from 'lucide-react';
import { Button } from '../../kit/button.js';

/** In place of a task that could not be read even once. */
export const TaskLoadError = ({ message, onRetry }: { message: string; onRetry: () => void }) => (
  <div role="alert" className="flex h-full flex-col items-center justify-center gap-3 p-6 text-center">
    <p className="max-w-96 text-balance text-destructive">{message}</p>
    <Button icon={<RotateCw />} onClick={onRetry}>
      Retry
    </Button>
  </div>
);

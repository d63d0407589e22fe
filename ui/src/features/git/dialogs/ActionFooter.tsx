import type { ReactNode } from 'react';
import { Button } from '../../../kit/button.js';
import { DialogClose } from '../../../kit/dialog.js';

/** A dialog's own buttons, after the one that closes it. */
export const ActionFooter = ({ children }: { children: ReactNode }) => (
  <>
    <DialogClose asChild>
      <Button>Cancel</Button>
    </DialogClose>
    {children}
  </>
);

/**
 * What is ticked in the wiki or in a task's checklist can only be flipped, not set. If a colleague was faster, the first flip
 * has just undone their click, which its answer tells, and a second one takes that back.
 */
export async function flipTo(wanted: boolean, flip: () => Promise<boolean>): Promise<void> {
  const now = await flip();
  if (now !== wanted) await flip();
}

/**
 * The wiki cannot set a state, only flip it. If a colleague was faster, the first flip has just undone their click, which its
 * answer tells, and a second one takes that back.
 */
export async function flipTo(wanted: boolean, flip: () => Promise<boolean>): Promise<void> {
  const now = await flip();
  if (now !== wanted) await flip();
}

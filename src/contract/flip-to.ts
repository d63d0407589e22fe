/**
 * What is ticked in the wiki or in a task's checklist can only be flipped, not set. If a colleague was faster, the first flip
 * has just undone their click, which its answer tells, and a second one takes that back. An answer without the state counts as
 * the wanted one. Returns what the server told last.
 */
export async function flipTo(wanted: boolean, flip: () => Promise<unknown>): Promise<boolean> {
  const flipOnce = async () => Boolean(Number((await flip()) ?? wanted));
  const told = await flipOnce();
  return told === wanted ? told : flipOnce();
}

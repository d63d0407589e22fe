/**
 * Sets a tick in the wiki or in a task's checklist, which the server can only flip. If a colleague has just made the same change,
 * the first flip undoes it, and a second one restores it. `flip` returns the new state, or nothing if the server does not tell.
 * Returns the last known state.
 */
export async function flipTo(wanted: boolean, flip: () => Promise<unknown>): Promise<boolean> {
  const flipOnce = async () => Boolean(Number((await flip()) ?? wanted));
  const told = await flipOnce();
  return told === wanted ? told : flipOnce();
}

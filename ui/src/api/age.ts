/** How long ago something was kept. If the clock was set back since, the time lies in the future, and counts as just as old. */
export const ageOf = (time: number): number => Math.abs(Date.now() - time);

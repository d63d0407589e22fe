// How much of a task goes into the first prompt of an agent, which reads the rest through its tools.
export const BRIEF_DESCRIPTION_CHARS = 2000;
export const BRIEF_CHECKLIST_ITEMS = 30;
export const BRIEF_DEFECTS = 20;
export const BRIEF_DEFECT_DESCRIPTION_CHARS = 400;

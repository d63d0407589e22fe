// Inputs of several families of tools. Lengths count UTF-16 units, as the servers do; the schema library counts code points.
import { z } from 'zod';

export const TASK_REF = 'Task numeric id or uniq_id';
export const PROJECT_REF = 'Project numeric id or uniq_id';

/** Text of `min` to `max` characters. */
export function text(min = 0, max = Infinity) {
  const limits = { ...(min > 0 && { minLength: min }), ...(max < Infinity && { maxLength: max }) };
  return z
    .string()
    .refine(v => v.length >= min, `Too small: expected string to have >=${min} characters`)
    .refine(v => v.length <= max, `Too big: expected string to have <=${max} characters`)
    .meta(limits);
}

export const optionalText = z.string().optional();

/** A whole number of at least `min`. A record's id begins at 1; pass 0 if that stands for none. */
export const whole = (min = 1) => z.int().min(min);

export const taskRef = z.string().describe(TASK_REF);
export const projectRef = z.string().describe(PROJECT_REF);
/** A day in this exact format. `date`, by contrast, leaves the format to the servers. */
export const day = z.string().regex(/^\d{4}-\d{2}-\d{2}$/);
export const date = optionalText.describe('Date in YYYY-MM-DD format');
export const page = whole().optional().describe('Page number (default 1)');
export const limit = whole().max(100).optional().describe('Items per page (default 20, max 100)');

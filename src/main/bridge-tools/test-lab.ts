// What the tools of Test Lab share. Test Lab finds records only by their id, and each company can rename its terms.
import { z } from 'zod';
import { exactNumber, NUMERIC_ID, referenceOf } from './client.js';

export const TEST_LAB = '/test-lab/api';
export const TITLE_MAX = 500;

export const record = (kind: 'Defect' | 'Test case' | 'Test scenario' | 'Test step (position)') =>
  z.string().describe(`${kind} numeric id (returned on create or list)`);

export function recordId(ref: string, what: 'defect' | 'test case' | 'test scenario' | 'test step'): number {
  const id = referenceOf(ref);
  if (!NUMERIC_ID.test(id)) throw new Error(`Pass the ${what}'s numeric id (returned when it was created or listed).`);
  return exactNumber(what, id);
}

/** The key of a term in Test Lab: from the synonyms, else the term in the spelling of keys. */
export function vocab(word: string | undefined, synonyms?: ReadonlyMap<string, string>): string | undefined {
  const plain = word?.trim().toLowerCase();
  return plain ? (synonyms?.get(plain) ?? plain.replace(/[\s-]+/g, '_')) : undefined;
}

import { useCallback, useState } from 'react';
import { readStored, writeStored } from './stored-values.js';

/** One of a few ways to see something, as it was chosen last. */
export function useStoredChoice<Value extends string>(key: string, options: readonly { value: Value }[], first: Value) {
  const [chosen, setChosen] = useState(() => {
    const stored = readStored(key);
    return options.find(({ value }) => value === stored)?.value ?? first;
  });
  const choose = useCallback(
    (value: Value) => {
      setChosen(value);
      writeStored(key, value);
    },
    [key],
  );
  return [chosen, choose] as const;
}

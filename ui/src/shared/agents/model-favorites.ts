import { useState } from 'react';
import { readStoredJson, writeStoredJson } from '../../stores/stored-values.js';

const FAVORITES_KEY = 'qv.home.modelFavorites';
/** The entry of the model picker that lists the favourites of all agents. */
export const FAVORITES_RAIL_ID = 'favorites';
/** Command or Control with a digit picks one of the first entries. */
export const MODEL_HOTKEY_COUNT = 9;

export const modelFavoriteKey = (option: { cli: string; value: string }): string => `${option.cli}:${option.value}`;

function storedFavorites(): string[] {
  const stored = readStoredJson(FAVORITES_KEY);
  return Array.isArray(stored) ? stored.filter(key => typeof key === 'string') : [];
}

export function useModelFavorites(): [string[], (key: string) => void] {
  const [favorites, setFavorites] = useState(storedFavorites);
  const toggle = (key: string) => {
    const next = favorites.includes(key) ? favorites.filter(other => other !== key) : [...favorites, key];
    setFavorites(next);
    writeStoredJson(FAVORITES_KEY, next);
  };
  return [favorites, toggle];
}

import { expect, test } from 'vitest';
import { diskHealth } from './disk-health.js';

const GIB = 1024 ** 3;
const volume = (available: number, total: number) => ({
  path: '/',
  total: total * GIB,
  free: available * GIB,
  available: available * GIB,
});

test.each([
  [1.5, 10, 'danger'],
  [20, 500, 'danger'],
  [0, 0, 'danger'],
  [9, 50, 'warning'],
  [30, 500, 'warning'],
  [10, 100, 'ok'],
])('%d of %d GiB left is %s', (available, total, tone) => {
  expect(diskHealth([volume(available, total)]).tone).toBe(tone);
});

test('the fullest drive decides, the first one of equals, and without any the health is unknown', () => {
  expect(diskHealth([volume(50, 100), volume(9, 100)])).toMatchObject({
    sentence: '9.0 GB free of 100 GB on your app data drive. Running low.',
    others: [{ name: 'home drive', tone: 'ok', usedPercent: 50 }],
  });
  expect(diskHealth([volume(50, 100), volume(20, 100)]).worst?.name).toBe('home drive');
  expect(diskHealth([])).toMatchObject({ tone: 'muted', label: 'Unknown' });
});

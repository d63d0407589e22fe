import { expect, test } from 'vitest';
import { dateLocaleOf } from './desktop-linux.js';

test.each([
  [{ LC_ALL: 'de_DE.UTF-8', LC_TIME: 'fr_FR', LANG: 'en_US' }, 'de_DE'],
  [{ LC_ALL: '', LC_TIME: 'de_DE@euro', LANG: 'en_US.UTF-8' }, 'de_DE'],
  [{ LANG: 'en_GB.UTF-8' }, 'en_GB'],
  [{ LC_ALL: 'C.UTF-8', LANG: 'de_DE.UTF-8' }, 'en_US'],
  [{ LANG: 'POSIX' }, 'en_US'],
  [{}, 'en_US'],
])('with %j dates are written as in %s', (env, locale) => expect(dateLocaleOf(env)).toBe(locale));

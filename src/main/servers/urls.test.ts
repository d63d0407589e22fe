import { describe, expect, test } from 'vitest';
import { hasLoginPath, isLoginUrl, isSafeExternalUrl, normalizeServerUrl } from './urls.js';

describe('a typed server address becomes an origin, or a sentence', () => {
  const cases: [string, string][] = [
    ['quorvel.example/some/path', 'https://quorvel.example'],
    [' HTTPS://Quorvel.Example:443/ ', 'https://quorvel.example'],
    ['http://localhost:8080/x?y#z', 'http://localhost:8080'],
    ['http://[::1]:8080', 'http://[::1]:8080'],
    ['https://user:secret@quorvel.example', 'https://quorvel.example'],
    ['http://quorvel.example', 'The server must use https.'],
    ['http://localhost.quorvel.example', 'The server must use https.'],
    ['ftp://quorvel.example', 'The server must use https.'],
    ['', 'Enter a valid server address.'],
    ['https://', 'Enter a valid server address.'],
  ];
  test.each(cases)('%j', (typed, expected) => {
    const result = () => normalizeServerUrl(typed);
    if (expected.startsWith('http')) expect(result()).toBe(expected);
    else expect(result).toThrow(expected);
  });
});

test('a login page is recognised by its path; in a window, the server has to match too', () => {
  expect(hasLoginPath('//other.example/LOGIN//', 'https://a.example')).toBe(true);
  expect(hasLoginPath('/login/help', 'https://a.example')).toBe(false);
  expect(hasLoginPath('http://[', 'https://a.example')).toBe(false);
  expect(isLoginUrl('https://a.example/Login/', 'https://a.example')).toBe(true);
  expect(isLoginUrl('https://a.example:444/login', 'https://a.example')).toBe(false);
});

test('only web and mail addresses go to the system browser', () => {
  const safe = ['https://a.example', 'HTTP://a.example', 'mailto:a@b.example'];
  const unsafe = ['file:///etc/passwd', 'javascript:alert(1)', 'quorvel://auth/callback', 'smb://host/share', 'a.example', ''];
  expect([...safe, ...unsafe].filter(isSafeExternalUrl)).toEqual(safe);
});

import { expect, test } from 'vitest';
import { checkDuration, checkStoryPoints, checkTaskTitle, formatDuration, parseDuration } from '../../api/task-fields.js';
import { formatBytes, formatCost, formatTokenCount, formatTokensAndCost } from './format-number.js';
import { formatAgo, formatSeconds, timeAgo } from './format-time.js';
import { iconIdOf, profileIconId } from '../agents/agent-icons.js';
import { agentSourceName, initials, reviewStatusLabel } from './labels.js';
import { localPreviewUrl } from '../tabs/preview-address.js';
import { priorityStyle, taskTypeStyle } from '../tasks/task-badges.js';

const SECOND = 1000;
const HOUR = 3600 * SECOND;

test.each([
  [-5 * SECOND, 'just now'],
  [44 * SECOND, 'just now'],
  [45 * SECOND, '0 min ago'],
  [59 * 60 * SECOND, '59 min ago'],
  [36 * HOUR, '1 d ago'],
  [29 * 24 * HOUR, '29 d ago'],
  [65 * 24 * HOUR, '2 mo ago'],
])('an age of %i ms', (age, text) => expect(timeAgo(1e12 - age, 1e12)).toBe(text));

const cases: [string, (value: never) => unknown, [unknown, unknown][]][] = [
  [
    'bytes',
    formatBytes,
    [
      [0, '0 B'],
      [NaN, '0 B'],
      [1023, '1023 B'],
      [1024, '1.0 KB'],
      [10_239, '10.0 KB'],
      [10_240, '10 KB'],
      [1024 ** 2 * 1.5, '1.5 MB'],
      [1024 ** 2 - 600, '1023 KB'],
      [1024 ** 2 - 400, '1024 KB'],
      [1024 ** 6, '1024 PB'],
    ],
  ],
  [
    'token counts',
    formatTokenCount,
    [
      [812.3333, '812'],
      [999, '999'],
      [999.6, '1.0K'],
      [1000, '1.0K'],
      [999_960, '1000.0K'],
      [2e6, '2.0M'],
      [1.5e9, '1.5B'],
    ],
  ],
  [
    'costs',
    formatCost,
    [
      ['0.0049', '$0.005'],
      [0, '$0.00'],
      ['abc', '$0.00'],
      [1.25, '$1.25'],
    ],
  ],
  [
    'seconds',
    formatSeconds,
    [
      [59, '59s'],
      [60, '1m'],
      [3660, '1h 01m'],
    ],
  ],
  [
    'estimates',
    formatDuration,
    [
      [0, ''],
      [null, ''],
      [9000, '2:30'],
      [3599, '1:00'],
      [86_400, '24:00'],
    ],
  ],
  [
    'typed estimates',
    parseDuration,
    [
      ['2:30', 9000],
      [' 120:00 ', 432_000],
      ['１：３０', 5400],
      ['1:5', 0],
      ['1:60', 0],
      ['1234:00', 0],
      ['', 0],
    ],
  ],
  [
    'estimate checks',
    checkDuration,
    [
      ['', null],
      ['0:05', null],
      ['１：３０', null],
      ['1:60', 'Use HH:MM, e.g. 2:30'],
      ['2', 'Use HH:MM, e.g. 2:30'],
    ],
  ],
  [
    'story points',
    checkStoryPoints,
    [
      [' 8 ', null],
      ['８', null],
      ['', null],
      ['2.5', 'Story points must be a whole number (0 or more)'],
      ['-1', 'Story points must be a whole number (0 or more)'],
    ],
  ],
  [
    'titles',
    checkTaskTitle,
    [
      ['x'.repeat(255), null],
      ['x'.repeat(256), 'Title cannot exceed 255 characters'],
      ['  ', 'Title cannot be empty'],
    ],
  ],
  [
    'initials',
    initials,
    [
      ['first middle last', 'FL'],
      ['ann', 'A'],
      ['  ', '?'],
    ],
  ],
  [
    'agent sources',
    agentSourceName,
    [
      ['claude_code', 'Claude Code'],
      ['cursor_agent', 'Cursor agent'],
      ['constructor', 'Constructor'],
    ],
  ],
  [
    'review states',
    reviewStatusLabel,
    [
      ['in_review', 'In review'],
      ['toString', ''],
    ],
  ],
  [
    'icon ids',
    iconIdOf,
    [
      ['Claude-Code', 'claude'],
      ['anthropic', 'claude'],
      ['My-Agent', 'My-Agent'],
      ['constructor', 'constructor'],
    ],
  ],
  [
    'tool ids',
    profileIconId,
    [
      [{ cli: '', kind: 'gemini_cli' }, 'gemini_cli'],
      [{ cli: null }, ''],
    ],
  ],
  [
    'priorities',
    (value: unknown) => priorityStyle(value).label,
    [
      [undefined, 'Medium'],
      [5, 'Medium'],
      ['0', 'High'],
      [null, 'High'],
      ['2', 'Low'],
      ['x', 'Medium'],
    ],
  ],
  [
    'task types',
    (value: string) => taskTypeStyle(value).label,
    [
      ['BUG', 'Bug'],
      ['constructor', 'Task'],
      [null, 'Task'],
    ],
  ],
  [
    'preview addresses',
    localPreviewUrl,
    [
      ['localhost:3000', 'http://localhost:3000/'],
      [' https://127.0.0.1:8443/app', 'https://127.0.0.1:8443/app'],
      ['http://[::1]:5173', 'http://[::1]:5173/'],
      ['http://me:secret@localhost/', null],
      ['http://localhost.example/', null],
      ['ftp://localhost/', null],
      ['file:///tmp/x', null],
      ['', null],
    ],
  ],
];
test.each(cases)('%s', (_, format, table) => {
  expect(table.map(([value]) => format(value as never))).toEqual(table.map(([, text]) => text));
});

test('tokens with their cost, and ages in short', () => {
  expect([formatTokensAndCost(12_300, 0.42), formatTokensAndCost(950, 0)]).toEqual(['12.3K tokens, about $0.42', '950 tokens']);
  expect([formatAgo(Date.now() + HOUR), formatAgo(new Date(Date.now() - 25 * HOUR).toISOString()), formatAgo(null)]).toEqual([
    'just now',
    '1d ago',
    '-',
  ]);
});

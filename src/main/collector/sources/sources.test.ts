// How each tool's files are read, with small samples. The real tools are in real-tools.test.ts.
import { randomBytes } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { answered, asked, jsonLines, toolHome, trackedHome } from '../../../../dev/test-tracking.js';
import { antigravitySource } from './antigravity.js';
import { hermesSource } from './hermes.js';
import { readFields } from './protobuf.js';

describe('Claude Code', () => {
  // Each row has a name, the records of one transcript and the facts expected of its session. The
  // first two rows belong together: a repeated id replaces the count of the line before it (5,
  // then 12, gives 12), but after another message the same id adds up again (10 + 10 + 10 = 30).
  test.each<[string, object[], object]>([
    ['the lines of one message count once', [answered('m1', 5), asked('Go'), answered('m1', 12)], { tokensOutput: 12 }],
    ['an id that comes back counts again', [answered('m1', 10), answered('m2', 10), answered('m1', 10)], { tokensOutput: 30 }],
    [
      'a detached head keeps the branch',
      [asked('', { gitBranch: 'main' }), asked('', { gitBranch: 'HEAD' })],
      { branch: 'main' },
    ],
    [
      'a made-up answer keeps the model',
      [answered('m1', 1, {}, { model: 'GLM-4.6' }), answered('m2', 1, {}, { model: '<synthetic>' })],
      { model: 'GLM-4.6', provider: 'zai' },
    ],
    ['a pending tool is work', [answered('m1', 1, {}, { stop_reason: 'tool_use' })], { status: 'working' }],
    ['a note of the tool is no work', [answered('m1', 1), asked('Note', { isMeta: true })], { status: 'idle', title: null }],
    [
      'what a local command writes begins no turn, and neither does a summary',
      [
        answered('m1', 1),
        asked('This session is being continued', { isCompactSummary: true }),
        asked('<local-command-caveat>', { isMeta: true }),
        asked('<command-name>/compact</command-name>'),
        asked('<local-command-stdout>Compacted</local-command-stdout>'),
      ],
      { phase: 'idle', title: null },
    ],
    [
      "the user's own command begins a turn",
      [answered('m1', 1), asked('<command-name>/fix</command-name>')],
      { phase: 'working' },
    ],
    ['a brief in a file is no title', [asked('Read your full brief in .quorvel/agent-brief-1.md')], { title: null }],
    ['the first typed prompt is the title', [asked('<command-name>'), asked(' Fix\n  it '), asked('More')], { title: 'Fix it' }],
    ['a summary is a better title', [asked('Fix it'), { type: 'summary', summary: 'Login' }], { title: 'Login' }],
  ])('%s', async (_, records, facts) => {
    const { engine, claude } = trackedHome();
    claude('s1', ...records);
    await engine.scan();
    // The array around `facts` also demands that there is exactly one session. Fields that a row
    // does not name are not compared.
    expect([...engine.sessions.values()]).toMatchObject([facts]);
  });

  test('subagents are found, and copies of the session for its compaction are left out', async () => {
    const { engine, claude } = trackedHome();
    // The second name only resembles a compaction copy: it has a further word between `acompact`
    // and the final id, so it must be kept. `agent-acompact-d6ac` is the real copy, and `notes`
    // lacks the `agent-` prefix.
    const subagents = ['agent-7f', 'agent-acompact-logs-d6ac'];
    for (const name of [...subagents, 'agent-acompact-d6ac', 'notes']) claude(`s1/subagents/${name}`, asked('Go'));
    await engine.scan();
    // The key of a subagent contains the id of its parent session. Both sides are in alphabetical
    // order, so the order in which the files are found does not matter.
    expect([...engine.sessions.keys()].sort()).toEqual(subagents.map(name => `claude_code:s1:${name}`));
  });
});

describe('Codex', () => {
  const THREAD = '00000000-0000-0000-0000-000000000001';
  // `ending` goes between the thread's id and the extension, which gives a second file for the
  // same thread.
  const rollout = (ending = '') => `.codex/sessions/2026/01/05/rollout-2026-01-05T10-00-00-${THREAD}${ending}.jsonl`;
  const record = (type: string, payload: object) => ({ type, timestamp: new Date().toISOString(), payload });
  const meta = record('session_meta', { id: THREAD, cwd: '/code/shop' });
  const event = (type: string) => record('event_msg', { type });
  // Running totals of the whole thread, unlike `request`, which has the usage of a single request.
  const totals = (input_tokens: number, cached_input_tokens = 0) =>
    record('event_msg', { type: 'token_count', info: { total_token_usage: { input_tokens, cached_input_tokens } } });
  const request = (input_tokens: number) => record('token_usage_record', { usage: { input_tokens } });

  // Totals replace each other, so 100 and then 180 give 180 and not 280. Cached tokens are
  // subtracted from the input, but 500 - 700 must give 0, not a negative count. The row with a
  // timestamp in its payload expects that time as the start, although the record itself is stamped
  // with the present.
  test.each<[string, object[], object]>([
    ['the totals of older versions replace each other', [totals(100), totals(180)], { tokensInput: 180, provider: 'openai' }],
    ['cached input is no input', [totals(500, 700)], { tokensInput: 0, tokensCacheRead: 700 }],
    ['a request for approval needs attention', [event('exec_approval_request'), totals(1)], { status: 'needs_attention' }],
    [
      'a session is as old as its program, whose first message may come later',
      [record('session_meta', { id: THREAD, timestamp: '2026-01-05T10:00:00Z' })],
      { startedAt: Date.parse('2026-01-05T10:00:00Z'), activeSeconds: 0 },
    ],
    ['an aborted turn is over', [event('task_started'), event('turn_aborted')], { status: 'idle' }],
    ['a turn that failed is an error', [record('event_msg', { type: 'task_complete', error: {} })], { status: 'error' }],
  ])('%s', async (_, records, facts) => {
    const { engine, append } = trackedHome();
    // Every rollout begins with `meta`, so the row that brings its own `session_meta` has two of
    // them.
    append(rollout(), jsonLines(meta, ...records));
    await engine.scan();
    expect([...engine.sessions.values()]).toMatchObject([facts]);
  });

  // The second file starts again from the total of 60 after the first request, so its total of 80
  // includes tokens that the first file already has. The requests give the right sum: 60 + 60 + 20
  // = 140. The totals alone would give 120 for the first file, or 200 for both.
  test('a thread that went back to an earlier message continues in a second file', async () => {
    const { engine, append } = trackedHome();
    append(rollout(), jsonLines(meta, request(60), totals(60), request(60), totals(120)));
    // Only the file name has the other id. `meta` still names the original thread, which is why
    // one session is expected, with `THREAD` as its `resumeId`.
    append(rollout(`_${THREAD.replace('1', '2')}`), jsonLines(meta, request(20), totals(80)));
    await engine.scan();
    expect(engine.list()).toMatchObject([{ tokensInput: 140, resumeId: THREAD }]);
  });
});

const OPENCODE_DB = '.local/share/opencode/opencode.db';
/**
 * The session `o1` is created at 1 and its message at 2, so the message is its own and not a copy
 * from a fork's origin. Its output is 120 + 30 = 150 tokens. The archived session has just been
 * updated too, and must not appear in any list. Both arguments are placed between single quotes in
 * the SQL, so they must not contain any.
 */
const openCodeSession = (message: string, part = '') => `
  CREATE TABLE session (id, parent_id, directory, model, version, cost, tokens_input, tokens_output, tokens_reasoning,
    tokens_cache_read, tokens_cache_write, time_created, time_updated, time_archived);
  CREATE TABLE message (id, session_id, time_created, data);
  CREATE TABLE part (message_id, data);
  INSERT INTO session (id, directory, tokens_output, tokens_reasoning, time_created, time_updated, time_archived)
    VALUES ('o1', '/code/shop', 120, 30, 1, ${Date.now()}, NULL), ('archived', NULL, 1, 1, 1, ${Date.now()}, 5);
  INSERT INTO message VALUES ('m1', 'o1', 2, '${message}');
  INSERT INTO part VALUES ('m1', '${part}');`;

describe('OpenCode', () => {
  // An assistant message without `completed` is still being written. Once completed, its `error`
  // is checked before `finish`, and only the error of a user's stop counts as idle. The last row
  // is JSON that was cut off: it gives no message and thus no work.
  test.each([
    ['{"role":"user"}', 'working'],
    ['{"role":"assistant","time":{}}', 'working'],
    ['{"role":"assistant","time":{"completed":3},"finish":"tool-calls"}', 'working'],
    ['{"role":"assistant","time":{"completed":3},"finish":"stop"}', 'idle'],
    ['{"role":"assistant","time":{"completed":3},"error":{"name":"MessageAbortedError"}}', 'idle'],
    ['{"role":"assistant","time":{"completed":3},"error":{"name":"APIError"}}', 'error'],
    ['{"role', 'idle'],
  ])('the newest message %s means %s', async (message, status) => {
    const { engine, database } = trackedHome();
    database(OPENCODE_DB, openCodeSession(message));
    await engine.scan();
    // The tokens come from the session's row, so even an unreadable message leaves them at 150.
    expect(engine.list()).toMatchObject([{ status, tokensOutput: 150 }]);
  });

  // A start at 1 ms after 1970 is long past, so a quick tool without metadata counts as stalled.
  const started = { status: 'running', time: { start: 1 } };
  // The third value is the state after the user has agreed. A question is then completed, whereas
  // `bash` continues to run and is recognized by its metadata, even though the output is still
  // empty.
  test.each([
    ['question', started, { status: 'completed' }],
    ['bash', started, { ...started, metadata: { output: '' } }],
  ])('its "%s" needs the user until they have answered, and a "no" ends the turn', async (tool, asked, allowed) => {
    const { engine, database } = trackedHome();
    const part = (state: object) => JSON.stringify({ type: 'tool', tool, state });
    const opened = database(OPENCODE_DB, openCodeSession('{"role":"assistant","time":{}}', part(asked)));
    // The hint names the same folder as the session in the database, which lets the engine connect
    // the two and report this process as the agent's.
    engine.hint({ cli: 'opencode', cwd: '/code/shop', pid: process.pid, at: 1 });
    await engine.scan();
    expect(engine.list()).toMatchObject([{ status: 'needs_attention', asks: true, pid: process.pid }]);
    // Only the part changes. The message is still not completed, so the session goes back to work
    // instead of becoming idle.
    opened.exec(`UPDATE part SET data = '${part(allowed)}'`);
    await engine.scan();
    expect(engine.list()).toMatchObject([{ status: 'working', asks: false }]);
    if (tool === 'bash') {
      // Again without metadata, like the part that needed attention. Only the start differs: two
      // seconds is less than `DB_SETTLE_MS`, so this is not yet a stalled call.
      const justStarted = part({ status: 'running', time: { start: Date.now() - 2000 } });
      opened.exec(`UPDATE part SET data = '${justStarted}'`); // a write may still be waiting for a language server
      await engine.scan();
      expect(engine.list()).toMatchObject([{ status: 'working' }]);
    }
    // The beginning of this text matters, since `wasRefused` looks for "The user rejected" or "The
    // user dismissed" at the start of the error.
    const refused = part({ status: 'error', error: 'The user rejected permission to use this specific tool call.' });
    // With `tool-calls` as its finish, this message would normally mean that work goes on. Only
    // the refused part makes it idle.
    const turn = '{"role":"assistant","time":{"completed":3},"finish":"tool-calls"}';
    opened.exec(`UPDATE part SET data = '${refused}'; UPDATE message SET data = '${turn}'`);
    await engine.scan();
    expect(engine.list()).toMatchObject([{ status: 'idle', asks: false }]);
  });

  test('a question at which it was killed is closed when the app starts again, even if its database changes', async () => {
    // Kept in a variable because the test moves the start of the app before it restarts the
    // engine.
    const options = { appStartedAt: 0 };
    const { engine, database, restart } = trackedHome(options);
    const question = JSON.stringify({ tool: 'question', state: started });
    const opened = database(OPENCODE_DB, openCodeSession('{"role":"assistant","time":{}}', question));
    await engine.scan();
    expect(engine.list()).toMatchObject([{ status: 'needs_attention' }]);
    engine.close();
    // One millisecond later than now, and so later than the `time_updated` that the session was
    // given when the database was made.
    options.appStartedAt = Date.now() + 1;
    const next = restart();
    // This is checked before any scan, so it shows what loading the saved state does:
    // `needs_attention` becomes `idle`.
    expect(next.list()).toMatchObject([{ status: 'idle' }]);
    const statusAfter = async (change: string) => {
      opened.exec(`UPDATE session SET ${change}`);
      await next.scan();
      return next.list()[0]!.status;
    };
    // The question is still open in the database, and the file has changed. Still, `time_updated`
    // is before the start of the app, so the question belongs to the earlier run.
    expect(await statusAfter('tokens_input = 9')).toBe('idle');
    // A session updated at exactly the start already counts as active in this run, so its open
    // question is shown again.
    expect(await statusAfter(`time_updated = ${options.appStartedAt}`)).toBe('needs_attention');
  });

  test('a locked database is read at its next change, and neither it nor a damaged one delays the other tools', async () => {
    const warned = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const { engine, database, claude, append } = trackedHome();
    // The rows are committed before the exclusive transaction begins. It stays open on this
    // connection, so other readers are shut out until the `COMMIT` below.
    const locked = database(OPENCODE_DB, `${openCodeSession('{}')} BEGIN EXCLUSIVE;`);
    // Random bytes have no SQLite header, so this stands for a damaged database.
    append('.hermes/state.db', randomBytes(5000));
    claude('s1', asked('Go'));
    await engine.scan();
    expect([...engine.sessions.keys()]).toEqual(['claude_code:s1']);
    // The pattern keeps only the file name of each path. Comparing the whole list also shows that
    // each database is warned about once.
    expect(warned.mock.calls.map(([text]) => /could not read .*\/(.+)/.exec(String(text))?.[1])).toEqual([
      'opencode.db',
      'state.db',
    ]);

    // The commit both changes the file and releases the lock, so the next scan has a reason to
    // read it and is able to.
    locked.exec('UPDATE session SET tokens_input = 9; COMMIT');
    await engine.scan();
    expect(engine.sessions.get('opencode:o1')).toMatchObject({ tokensInput: 9, tokensOutput: 150 });
    warned.mockRestore();
  });
});

test('Hermes uses seconds, and its current log is read', () => {
  const { machine, database } = toolHome();
  // In WAL mode, new rows first go to a log beside the database. `resumed` started long ago but
  // has a late message, `old` lies one second before the limit of the first call, and `archived`
  // is recent but must be left out.
  database(
    '.hermes/state.db',
    `PRAGMA journal_mode = WAL;
    CREATE TABLE sessions (id, started_at, ended_at, archived, estimated_cost_usd, actual_cost_usd, output_tokens, reasoning_tokens,
      parent_session_id, model, billing_provider, input_tokens, cache_read_tokens, cache_write_tokens, cwd, git_branch);
    CREATE TABLE messages (session_id, timestamp, role, finish_reason, active);
    INSERT INTO sessions (id, started_at, ended_at, archived, estimated_cost_usd, actual_cost_usd, output_tokens, reasoning_tokens)
      VALUES ('resumed', 10.25, NULL, NULL, 0.42, NULL, 120, 30), ('asking', 2000, NULL, 0, 0.42, 0, 0, 0),
        ('ended', 2001, 2005, 0, 0, 0, 0, 0), ('old', 999, NULL, 0, 0, 0, 0, 0), ('archived', 2000, NULL, 1, 0, 0, 0, 0);
    INSERT INTO messages VALUES ('resumed', 20, 'user', NULL, 1), ('resumed', 1500, 'assistant', 'stop', NULL),
      ('resumed', 1510.5, 'user', NULL, 0), ('asking', 2000, 'user', NULL, 1), ('ended', 2002, 'user', NULL, 1);`,
  );
  // The limit is 1000 seconds. The newest message of `resumed`, at 1510.5, is inactive: it sets
  // `lastEventAt`, but the phase comes from the `stop` at 1500. The pause from 20 to 1500 counts
  // as 300 seconds, and with the last 10.5 this rounds to 311. `asking` has an actual cost of 0,
  // which beats its estimate of 0.42.
  expect(hermesSource(machine).readSessions(1_000_000)).toMatchObject([
    { externalId: 'resumed', startedAt: 10_250, lastEventAt: 1_510_500, activeSeconds: 311, phase: 'idle' },
    { externalId: 'asking', costUsd: 0, phase: 'working' },
    { externalId: 'ended', phase: 'idle' },
  ]);
  // Without a limit, `resumed` is still first because it has the earliest start. Its actual cost
  // is null, so the estimate is used.
  expect(hermesSource(machine).readSessions(0)[0]).toMatchObject({ costUsd: 0.42, tokensOutput: 150 });
});

describe('Antigravity', () => {
  // The counterpart of `readVarint`: seven bits per byte, lowest first, with the high bit set on
  // all but the last. 300 becomes 172, 2.
  const varint = (value: number): number[] => (value < 128 ? [value] : [(value % 128) + 128, ...varint(Math.floor(value / 128))]);
  // Numbers are written as varints and buffers with their length. The key is a single byte, so
  // field numbers must stay below 16.
  const message = (fields: Record<number, number | Buffer>): Buffer =>
    Buffer.from(
      Object.entries(fields).flatMap(([field, value]) =>
        typeof value === 'number'
          ? [Number(field) * 8, ...varint(value)]
          : [Number(field) * 8 + 2, ...varint(value.length), ...value],
      ),
    );
  const blob = (fields: Record<number, number | Buffer>) => `x'${message(fields).toString('hex')}'`;
  // The nanoseconds are just short of 3 ms and must be rounded down, so 1000 seconds gives
  // 1,000,002 ms.
  const time = (seconds: number) => message({ 1: seconds, 2: 2_999_999 });
  const call = blob({ 1: message({ 4: message({ 1: 7, 2: 100, 3: 20, 5: 300 }) }) });
  // The middle row of `gen_metadata` announces 127 bytes but has one. It must be skipped without
  // losing the calls around it, which is why the test expects twice the tokens of `call`.
  const conversation = (metadata: string, status: number) => `
    CREATE TABLE trajectory_metadata_blob (id, data); CREATE TABLE gen_metadata (idx, data); CREATE TABLE steps (idx, metadata, status);
    INSERT INTO trajectory_metadata_blob VALUES ('main', ${metadata});
    INSERT INTO gen_metadata VALUES (0, ${call}), (1, x'0a7f01'), (2, ${call});
    INSERT INTO steps VALUES (0, ${blob({ 1: time(1000), 8: time(1030) })}, 3), (1, ${blob({ 6: time(2000) })}, ${status});`;

  test('conversations get their folder and model from the history, the logs and each other', () => {
    const { home, machine, database, append } = toolHome();
    const [logged, inHistory, ofIde] = ['a', 'b', 'c'].map(letter => letter.repeat(36));
    // The folder is a URL here, so `%20` has to be decoded to a space.
    const ideMetadata = blob({ 2: time(900), 7: Buffer.from('file:///code/My%20Shop') });
    database(`.gemini/antigravity-cli/conversations/${logged}.db`, conversation('NULL', 2));
    database(`.gemini/antigravity-cli/conversations/${inHistory}.db`, conversation('NULL', 3));
    database(`.gemini/antigravity/conversations/${ofIde}.db`, conversation(ideMetadata, 3));
    // The log separates folders with spaces, and this name contains one itself. It exists on disk,
    // unlike `/code/other`.
    mkdirSync(join(home, 'My Repo'));
    // The lines build on each other: a new conversation takes the folder and model named before
    // it. The `gpt-6` in the last line must not replace the model of `logged`.
    const log = [
      `workspaceDirs=[${home}/My Repo /code/other]`,
      `Created conversation ${inHistory}`,
      'Resolving model Gemini-4',
      `Created conversation ${logged}`,
      `model="gpt-6" Streaming conversation ${logged}`,
    ];
    append('.gemini/antigravity-cli/log/1.log', log.join('\n'));
    // The history ends in a half-written line, which must not spoil the complete one. Its folder
    // wins over the one in the log.
    append('.gemini/antigravity-cli/history.jsonl', `${jsonLines({ conversationId: inHistory, workspace: '/code/told' })}{"conv`);

    const shared = { model: 'Gemini-4', provider: 'google', tokensInput: 200, tokensOutput: 40, tokensCacheRead: 600 };
    // The steps are at 1000, 1030 and 2000 seconds. The first gap counts fully and the long one as
    // 300, which gives 330. The third conversation starts at 900 because its own metadata has a
    // time.
    expect(antigravitySource(machine).readSessions(0)).toMatchObject([
      {
        ...shared,
        cwd: join(home, 'My Repo'),
        phase: 'working',
        startedAt: 1_000_002,
        lastEventAt: 2_000_002,
        activeSeconds: 330,
      },
      { ...shared, cwd: '/code/told', phase: 'idle' },
      { ...shared, cwd: '/code/My Shop', startedAt: 900_002 },
    ]);
  });

  // In the first row, `0d` and `11` announce 4 and 8 bytes, and `18` is field 3 as a varint. The
  // second row begins with a valid field, but one malformed field makes the whole result null. In
  // the third, 5 bytes are announced and 1 follows.
  test.each([
    ['fixed fields are stepped over', '0d00000000 110000000000000000 1805', [{ field: 3, value: 5 }]],
    ['a group is malformed', '0801 0b', null],
    ['so is a cut field', '0a05 01', null],
    ['and a number without an end', '08ff', null],
  ])('in protobuf, %s', (_, hex, fields) => expect(readFields(Buffer.from(hex.replaceAll(' ', ''), 'hex'))).toEqual(fields));
});

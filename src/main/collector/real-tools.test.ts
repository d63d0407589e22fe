// The real agent tools write their files, and the stand-in server must get exactly the totals that the scripted model has sent.
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startModel } from '../../../dev/agents/model/model.js';
import { USAGE } from '../../../dev/agents/model/wire.js';
import { prepareHome } from '../../../dev/agents/tools.js';
import { server } from '../../../dev/server/test-server.js';
import { newFolder } from '../../../dev/test-folder.js';
import { localRepository } from '../../../dev/test-repository.js';
import { signedInCollector } from '../../../dev/test-tracking.js';
import { run } from '../../system/run.js';
import { STATE_FILE } from './constants.js';

/**
 * The arguments of each tool end where the prompt can follow, because turn() appends it as the
 * last one. An empty list means that the step is left out for that tool.
 */
const TOOLS = [
  {
    tool: 'claude',
    first: ['-p', '--output-format=json', '--allowedTools=Bash,Agent'],
    resume: (id: string) => ['-p', `--resume=${id}`],
    fork: (id: string) => ['-p', `--resume=${id}`, '--fork-session'],
    waitForSubagent: [],
    compact: ['/compact'],
    cacheWrite: USAGE.cacheWrite,
  },
  {
    tool: 'codex',
    first: ['exec', '--json', '--dangerously-bypass-approvals-and-sandbox'],
    resume: (id: string) => ['exec', 'resume', id],
    fork: (id: string) => ['exec', 'fork', id],
    waitForSubagent: [{ call: 'wait_agent' }],
    compact: [], // works only in its own window
    cacheWrite: USAGE.cacheWrite,
  },
  {
    tool: 'opencode',
    first: ['run', '--format=json'],
    resume: (id: string) => ['run', `--session=${id}`],
    fork: (id: string) => ['run', `--session=${id}`, '--fork'],
    waitForSubagent: [],
    compact: [],
    cacheWrite: 0, // its protocol has no such count
  },
] as const;

test.for(TOOLS)(
  'turns, a resume, a subagent, a compaction and a fork of $tool are counted once',
  { timeout: 400_000 },
  async ({ tool, first, resume, fork, waitForSubagent, compact, cacheWrite }) => {
    const model = await startModel();
    onTestFinished(() => model.close());
    const repo = localRepository({ 'README.md': '# Shop\n' });
    repo.git('switch', '--quiet', '-c', 'feature/alp-4-login');
    const home = newFolder();
    const env = await prepareHome([tool], { home, modelUrl: model.url, trusted: [repo.folder] });
    // Each script is chosen by the prompt. The one for the subagent is registered under the text
    // that "Delegate" hands over, so both agents get their own answers.
    model.on('Begin', { say: 'Looking. ' }, { shell: 'ls' }, { say: 'Looked.' });
    model.on('Delegate', { delegate: 'Count the files' }, ...waitForSubagent, { say: 'Delegated.' });
    model.on('Count the files', { say: 'One.' });
    model.on('Branch off', { say: 'Branched.' });
    // Resolves when the tool has exited, so its answers are all counted by then. A failure throws
    // with both outputs, since a tool may explain itself in either.
    async function turn(args: readonly string[], prompt: string): Promise<string> {
      const { ok, stdout, stderr } = await run(tool, [...args, prompt], { cwd: repo.folder, wholeEnv: env });
      if (!ok) throw new Error(stdout + stderr);
      return stdout;
    }

    const { collector, dataDir } = await signedInCollector(server.url, home);
    const stored = () => [...server.world.agentSessions];
    const total = (name: `tokens_${'input' | 'output' | 'cache_read' | 'cache_write'}`) =>
      stored().reduce((sum, session) => sum + session[name], 0);
    const totals = () => [total('tokens_input'), total('tokens_output'), total('tokens_cache_read'), total('tokens_cache_write')];
    // Side requests are left out, as their tokens are not expected in the totals.
    const answered = () => model.requests.filter(({ side }) => !side).length;
    let forItself = 0;
    // Polls, because the upload follows the tool's files with a delay. The comparison is exact:
    // after 5 counted answers, each total must be 5 times its USAGE value, so a missed answer
    // fails as surely as one counted twice.
    function serverHasItAll(): Promise<void> {
      const answers = answered() - forItself;
      return expect.poll(totals).toEqual([USAGE.input, USAGE.output, USAGE.cacheRead, cacheWrite].map(each => each * answers));
    }

    collector.start(server.url);
    // Each tool has its own name for the session id in its JSON output. Without a match, the
    // destructuring throws and the test ends here.
    const [, id] = /"(?:session_id|thread_id|sessionID)":"([^"]+)"/.exec(await turn(first, 'Begin'))!;
    await serverHasItAll();
    await turn(resume(id!), 'Delegate');
    await serverHasItAll();
    for (const command of compact) {
      const before = answered();
      await turn(resume(id!), command);
      // If the command raises the answers from 5 to 6, forItself grows by 1 and the expected
      // totals stay at those of 5 answers.
      forItself += answered() - before; // for requests that are no part of the conversation
    }
    await serverHasItAll();

    // The fork is made while the collector is stopped, so it is first met at the restart, next to
    // a session that is already counted. Its own turn must add to the totals, and nothing from
    // before it may be added again.
    collector.stop();
    await turn(fork(id!), 'Branch off');
    collector.start(server.url);
    await serverHasItAll();
    const origin = collector.listSessions().sessions.find(({ resumeId }) => resumeId === id)!;
    // The task comes from the branch name, feature/alp-4-login, as no launch was hinted.
    expect(origin).toMatchObject({ cwd: repo.folder, taskRef: 'ALP-4', status: 'idle' });
    if (tool !== 'opencode') {
      expect(origin.title).toBe('Begin');
      expect(await collector.lastAgentMessage(origin.uuid)).toBe('Delegated.');
      expect(collector.listSessions().sessions.map(({ title }) => title)).toContain('Branch off');
    }
    // Sorted, because the order in which the sessions arrive does not matter. Expected are the
    // first session, its fork and the one subagent, all linked to task 4 by the branch.
    const places = () => stored().map(({ task_id, parent_id }) => `${parent_id ? 'subagent' : 'session'} of task ${task_id}`);
    await expect.poll(() => places().sort()).toEqual(['session of task 4', 'session of task 4', 'subagent of task 4']);
    // Neither folders nor the texts of prompts and answers may appear in the server's log,
    // although titles and messages are available locally.
    expect(JSON.stringify(server.log())).not.toMatch(new RegExp(`${repo.folder}|${home}|Begin|Delegate|Looked`));

    // The server keeps the larger total. So its records are deleted as well, or a total that is too low would not be noticed.
    collector.stop();
    // Without its state, the collector has to read everything from the start, and must reach the
    // same totals in one pass that it reached before in steps.
    rmSync(join(dataDir, STATE_FILE));
    server.reset();
    collector.start(server.url);
    await serverHasItAll();
    // Matching totals could still be spread over too many records, so their number is checked too.
    expect(stored()).toHaveLength(3);
  },
);

// The agent tools that the app knows, and what it can do with each. All lists of some of them are derived from this table.

export interface KnownAgent {
  /** The tool's id in the catalogue, in settings and on the servers. */
  readonly id: string;
  readonly name: string;
  readonly vendor: string;
  /** The program's own name. */
  readonly bin: string;
  /** The name that its sessions give the tool, where that is not the tool's id. */
  readonly sessionName?: string;

  /** How the tool takes a first prompt on its command line. Without this it starts without one. */
  readonly promptArg?: 'positional' | 'flag';
  readonly promptFlag?: string;
  /** The tool whose way of connecting to the bridge this one shares. */
  readonly mcp?: 'claude' | 'codex' | 'opencode';
  /** The tool whose way of reopening a session this one shares. */
  readonly resume?: 'claude' | 'codex';
  /** The tool can go on with a copy of a session, and leave the session itself as it is. */
  readonly forks?: true;
  readonly modelArg?: string;
  /** The tool reads its model from a configuration file, not from the command line. */
  readonly modelInConfig?: true;
  /** These arguments let the tool work without asking. */
  readonly autoArgs?: readonly string[];
  /** These arguments belong to every start with a prompt. */
  readonly taskArgs?: readonly string[];
  /** These arguments make the repository's task rules, where it has some, replace the project's own settings. */
  readonly rulesArgs?: readonly string[];

  /** The Home chat can talk to the tool. */
  readonly chat?: true;
  /** The chat talks to the tool by the Agent Client Protocol. */
  readonly acp?: true;
  /** In the chat, the tool cannot ask before it changes something. */
  readonly neverAsks?: true;
  /** The user may save several logins of the tool. Each is a folder, to which this environment variable points. */
  readonly accountVariable?: string;
  /** The app can read how much of the tool's plan the user has used. */
  readonly usage?: true;
}

/** The name of Claude Code in its sessions, on this machine and on the servers. */
export const CLAUDE_SESSIONS = 'claude_code';

const OPEN_SOURCE = 'Open source';

const TABLE = [
  {
    id: 'claude',
    name: 'Claude Code',
    vendor: 'Anthropic',
    bin: 'claude',
    sessionName: CLAUDE_SESSIONS,
    promptArg: 'positional',
    mcp: 'claude',
    resume: 'claude',
    forks: true,
    modelArg: '--model',
    autoArgs: ['--allowedTools', 'Bash,mcp__quorvel', '--permission-mode', 'acceptEdits'],
    taskArgs: ['--disallowedTools=Agent,Task'],
    rulesArgs: ['--setting-sources', 'user'],
    chat: true,
    accountVariable: 'CLAUDE_CONFIG_DIR',
    usage: true,
  },
  {
    id: 'codex',
    name: 'Codex',
    vendor: 'OpenAI',
    bin: 'codex',
    promptArg: 'positional',
    mcp: 'codex',
    resume: 'codex',
    modelArg: '--model',
    autoArgs: ['--dangerously-bypass-approvals-and-sandbox'],
    chat: true,
    neverAsks: true,
    accountVariable: 'CODEX_HOME',
    usage: true,
  },
  {
    id: 'opencode',
    name: 'OpenCode',
    vendor: OPEN_SOURCE,
    bin: 'opencode',
    promptArg: 'flag',
    promptFlag: '--prompt',
    mcp: 'opencode',
    modelInConfig: true,
    autoArgs: ['--auto'],
    chat: true,
    acp: true,
  },
  { id: 'cursor', name: 'Cursor Agent', vendor: 'Cursor', bin: 'cursor-agent', promptArg: 'positional', modelArg: '--model' },
  { id: 'gemini', name: 'Gemini CLI', vendor: 'Google', bin: 'gemini', modelArg: '--model', chat: true, acp: true },
  { id: 'copilot', name: 'GitHub Copilot CLI', vendor: 'GitHub', bin: 'copilot' },
  { id: 'qwen', name: 'Qwen Code', vendor: OPEN_SOURCE, bin: 'qwen', chat: true, acp: true },
  { id: 'aider', name: 'Aider', vendor: OPEN_SOURCE, bin: 'aider' },
  { id: 'goose', name: 'Goose', vendor: OPEN_SOURCE, bin: 'goose' },
  { id: 'amp', name: 'Amp', vendor: 'Sourcegraph', bin: 'amp' },
  { id: 'droid', name: 'Droid', vendor: 'Factory', bin: 'droid' },
  { id: 'crush', name: 'Crush', vendor: 'Charm', bin: 'crush' },
] as const satisfies readonly KnownAgent[];

export const AGENTS: readonly KnownAgent[] = TABLE;

type Row = (typeof TABLE)[number];
/** The ids of the tools that have this fact in the table. A record by these ids compiles only if it has all of them. */
export type AgentWith<Fact extends keyof KnownAgent> = Extract<Row, Record<Fact, unknown>>['id'];

export const agentsWith = <Fact extends keyof KnownAgent>(fact: Fact): AgentWith<Fact>[] =>
  AGENTS.filter(agent => agent[fact] !== undefined).map(({ id }) => id as AgentWith<Fact>);

export const agentHas = <Fact extends keyof KnownAgent>(id: unknown, fact: Fact): id is AgentWith<Fact> =>
  AGENTS.some(agent => agent.id === id && agent[fact] !== undefined);

export const agentOf = <Id extends Row['id']>(id: Id) => TABLE.find(agent => agent.id === id) as Extract<Row, { id: Id }>;

/** A tool that the app does not know is called by its id. */
export const agentName = (id: string): string => AGENTS.find(agent => agent.id === id)?.name ?? id;

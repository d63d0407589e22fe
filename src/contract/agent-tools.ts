// The agent tools that the app knows, and what it can do with each. Whoever needs a list of some of them derives it from here.

export interface KnownAgent {
  /** Its id in the catalogue, in settings and on the servers. */
  readonly id: string;
  readonly name: string;
  readonly vendor: string;
  /** The program's own name. */
  readonly bin: string;
  /** What its sessions call it, where that is not its id. */
  readonly sessionName?: string;

  /** How it takes a first prompt. Without this it starts bare. */
  readonly promptArg?: 'positional' | 'flag';
  readonly promptFlag?: string;
  /** Whose way of connecting to the bridge it understands. */
  readonly mcp?: 'claude' | 'codex' | 'opencode';
  /** Whose way of reopening a session it understands. */
  readonly resume?: 'claude' | 'codex';
  /** It can go on with a copy of a session and leave the session as it is. */
  readonly forks?: true;
  readonly modelArg?: string;
  /** It takes the model from a configuration file, not from the command line. */
  readonly modelInConfig?: true;
  /** Makes it run without asking. */
  readonly autoArgs?: readonly string[];
  /** Added to every start with a prompt. */
  readonly taskArgs?: readonly string[];
  /** Added when the repository has task rules, which then stand in for the project's own settings. */
  readonly rulesArgs?: readonly string[];

  /** The Home chat can talk to it. */
  readonly chat?: true;
  /** The chat does so by the Agent Client Protocol. */
  readonly acp?: true;
  /** In the chat it cannot ask before it changes something. */
  readonly neverAsks?: true;
  /** The user may save several logins, each a folder that this environment variable points to. */
  readonly accountVariable?: string;
  /** How much of its plan is used can be read. */
  readonly usage?: true;
  /** The collector is told of each start, so that the session that follows is linked to its task. */
  readonly startIsHinted?: true;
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
    startIsHinted: true,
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
    startIsHinted: true,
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
/** The ids of the tools for which the table has this fact. A record by these ids does not compile until it has a new one's too. */
export type AgentWith<Fact extends keyof KnownAgent> = Extract<Row, Record<Fact, unknown>>['id'];

export const agentsWith = <Fact extends keyof KnownAgent>(fact: Fact): AgentWith<Fact>[] =>
  AGENTS.filter(agent => agent[fact] !== undefined).map(({ id }) => id as AgentWith<Fact>);

export const agentHas = <Fact extends keyof KnownAgent>(id: unknown, fact: Fact): id is AgentWith<Fact> =>
  AGENTS.some(agent => agent.id === id && agent[fact] !== undefined);

export const agentOf = <Id extends Row['id']>(id: Id) => TABLE.find(agent => agent.id === id) as Extract<Row, { id: Id }>;

/** A tool that the app does not know goes by its id. */
export const agentName = (id: string): string => AGENTS.find(agent => agent.id === id)?.name ?? id;

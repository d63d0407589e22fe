import { useEffect } from 'react';
import { RefreshCw } from 'lucide-react';
import type { AgentAccount } from '#contract/accounts.js';
import type { AgentTool, WorkspaceTool } from '#contract/tools.js';
import { sentenceOf } from '../api/sentence.js';
import { loadTools, useTools } from '../api/tools.js';
import { KeyHint } from '../kit/key-hint.js';
import { toast } from '../kit/toaster.js';
import { AgentIcon } from '../shared/agents/AgentIcon.js';
import { CommandSections, type CommandEntry } from '../shared/search/CommandSections.js';
import { openSettings } from '../shared/tabs/open-settings.js';
import { openWebPreview } from '../shared/tabs/open-preview.js';
import { bindingText } from '../shared/shortcuts/binding.js';
import { useBindings } from '../shared/shortcuts/user-bindings.js';
import { TabIcon } from '../shared/tabs/TabIcon.js';
import { agentEntry, missingAgents, workspaceEntry } from '../shared/agents/tool-entries.js';
import { useAccountsOf } from '../stores/agent-accounts.js';
import { TAB_KINDS } from '../stores/tabs.js';
import { useWorkbench } from '../stores/workbench.js';
import { activeTerminalFolder } from './open-shell.js';

const { openTab } = useWorkbench.getState();
const tellFailure = (error: unknown) => void toast.error(sentenceOf(error));

/** The folder of the active terminal, else the project's code folder. Fails if that does not exist. */
async function currentFolder(): Promise<string | undefined> {
  const folder = activeTerminalFolder();
  const { project } = useWorkbench.getState();
  if (folder || !project) return folder;
  return (await window.qv.projectFolder(project.uniqId)) || undefined;
}

/** Requested when the menu opens. After a choice, the user types for the terminal, which has to be there at once. */
let folder: ReturnType<typeof currentFolder>;

async function openTerminal(title: string, toolId: string, account?: string): Promise<void> {
  const cwd = await folder;
  openTab({ kind: 'terminal', title, params: { toolId, ...(cwd && { cwd }), ...(account && { account }) } });
}

/** Without a code folder, a shell starts in the home folder. An agent must not, since it would work on the files there. */
function startShell(title: string, toolId: string): Promise<void> {
  folder = folder.catch(() => undefined);
  return openTerminal(title, toolId);
}

async function startApp(toolId: string): Promise<void> {
  await window.qv.launchExternal(toolId, await folder);
}

/** An entry for the agent's own login, and one for each saved account. */
function agentEntries(agent: AgentTool, accounts: readonly AgentAccount[]): CommandEntry[] {
  const { id, name, bin } = agent;
  const withOwnLogin = agentEntry(agent, () => void openTerminal(name, id).catch(tellFailure));
  return [
    withOwnLogin,
    ...accounts
      .filter(({ kind }) => kind === id)
      .map(account => {
        const label = `${name} (${account.label})`;
        return {
          ...withOwnLogin,
          id: `agent-${id}-${account.id}`,
          label,
          keywords: [bin, 'agent', 'account', account.label],
          hint: 'Account',
          onSelect: () => void openTerminal(label, id, account.id).catch(tellFailure),
        };
      }),
  ];
}

const openWorkspace = ({ id, name, mode }: WorkspaceTool) =>
  void (mode === 'terminal' ? openTerminal(name, id) : startApp(id)).catch(tellFailure);

const fixedEntries: CommandEntry[] = [
  {
    id: 'browser',
    label: 'New Browser Tab',
    icon: <TabIcon kind="web" className="size-4" />,
    onSelect: () => openTab({ kind: 'web', title: 'Quorvel', params: { path: '/' } }),
  },
  {
    id: 'preview',
    label: 'Open Preview (local dev server)',
    keywords: ['preview', 'localhost', 'dev server', 'browser'],
    icon: <TabIcon kind="preview" className="size-4" />,
    onSelect: () => openWebPreview(),
  },
];

const viewEntries: CommandEntry[] = (['tasks', 'board', 'agents'] as const).map(kind => ({
  id: `view-${kind}`,
  label: TAB_KINDS[kind].title,
  icon: <TabIcon kind={kind} className="size-4" />,
  onSelect: () => openTab({ kind }),
}));

const toolEntries: CommandEntry[] = [
  {
    id: 'rescan',
    label: 'Re-scan installed tools',
    icon: <RefreshCw className="size-4" />,
    muted: true,
    onSelect: () => void loadTools(true).catch(tellFailure),
  },
  {
    id: 'agent-settings',
    label: 'Agent settings...',
    icon: <TabIcon kind="settings" className="size-4" />,
    muted: true,
    onSelect: () => openSettings('agents'),
  },
];

/** Everything that opens in a new tab, and the workspace apps. */
export function NewTabMenu({ onDone }: { onDone: () => void }) {
  const tools = useTools();
  const { shells = [], agents = [], workspaces = [] } = tools ?? {};
  const accounts = useAccountsOf();
  const keys = bindingText(useBindings()['tabs.newMenu']);
  useEffect(() => {
    folder = currentFolder();
    folder.catch(() => {}); // the user is told only after choosing an agent
  }, []);
  const sections: CommandEntry[][] = [
    [
      ...shells
        .filter(({ installed }) => installed)
        .map(({ id, name }, i) => ({
          id: `shell-${id}`,
          label: `New Terminal: ${name}`,
          icon: <AgentIcon id={id} />,
          hint: i === 0 && keys && <KeyHint keys={keys} />,
          onSelect: () => void startShell(name, id).catch(tellFailure),
        })),
      ...fixedEntries,
    ],
    viewEntries,
    [...agents.filter(({ installed }) => installed).flatMap(agent => agentEntries(agent, accounts)), ...missingAgents(agents)],
    workspaces.filter(({ installed }) => installed).map(tool => workspaceEntry(tool, () => openWorkspace(tool))),
    toolEntries,
  ];
  return <CommandSections sections={sections} onChosen={onDone} emptyText={tools ? 'Nothing found.' : 'Looking for agents...'} />;
}

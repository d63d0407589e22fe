import { RefreshCw } from 'lucide-react';
import type { AgentTool, WorkspaceTool } from '../../../src/contract/tools.js';
import { sentenceOf } from '../api/sentence.js';
import { loadTools, useTools } from '../api/tools.js';
import { KeyHint } from '../kit/key-hint.js';
import { toast } from '../kit/toaster.js';
import { AgentIcon } from '../shared/AgentIcon.js';
import { CommandSections, type CommandEntry } from '../shared/CommandSections.js';
import { openSettings } from '../shared/open-settings.js';
import { openWebPreview } from '../shared/open-preview.js';
import { bindingText } from '../shared/shortcuts/binding.js';
import { useBindings } from '../shared/shortcuts/user-bindings.js';
import { useAccountsOf } from '../stores/agent-accounts.js';
import { useWorkbench } from '../stores/workbench.js';
import { TabIcon } from '../shared/TabIcon.js';

const { openTab } = useWorkbench.getState();
const tellFailure = (error: unknown) => void toast.error(sentenceOf(error));

/** Where the user works now: beside the active terminal, else in the code of the project. */
async function currentFolder(): Promise<string | undefined> {
  const { tabs, activeTabId, project } = useWorkbench.getState();
  const active = tabs.find(tab => tab.id === activeTabId);
  const cwd = active?.kind === 'terminal' && active.params?.['cwd'];
  if (cwd) return String(cwd);
  const linked = project && (await window.qv.projectFolder(project.uniqId).catch(() => null));
  return linked || undefined;
}

async function openTerminal(title: string, toolId: string, account?: string): Promise<void> {
  const cwd = await currentFolder();
  openTab({ kind: 'terminal', title, params: { toolId, ...(cwd && { cwd }), ...(account && { account }) } });
}

const startApp = async (toolId: string) => void (await window.qv.launchExternal(toolId, await currentFolder()));

/** The agent with its own login, then with each that is saved beside it. */
function agentEntries({ id, name, vendor, bin }: AgentTool, accounts: ReturnType<typeof useAccountsOf>): CommandEntry[] {
  const icon = <AgentIcon id={id} />;
  const own = accounts.filter(({ kind }) => kind === id);
  return [
    {
      id: `agent-${id}`,
      label: name,
      keywords: [bin, 'agent'],
      icon,
      hint: vendor,
      onSelect: () => void openTerminal(name, id).catch(tellFailure),
    },
    ...own.map(account => {
      const label = `${name} (${account.label})`;
      return {
        id: `agent-${id}-${account.id}`,
        label,
        keywords: [bin, 'agent', 'account', account.label],
        icon,
        hint: 'Account',
        onSelect: () => void openTerminal(label, id, account.id).catch(tellFailure),
      };
    }),
  ];
}

const workspaceEntry = ({ id, name, mode }: WorkspaceTool): CommandEntry => ({
  id: `workspace-${id}`,
  label: name,
  keywords: ['workspace'],
  icon: <AgentIcon id={id} />,
  hint: mode === 'terminal' ? 'In a tab' : 'Own window',
  onSelect: () => void (mode === 'terminal' ? openTerminal(name, id) : startApp(id)).catch(tellFailure),
});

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

const viewEntries: CommandEntry[] = (
  [
    { kind: 'tasks', label: 'Tasks' },
    { kind: 'board', label: 'Board' },
    { kind: 'agents', label: 'Agent Board', title: 'Agents' },
  ] as const
).map(view => ({
  id: `view-${view.kind}`,
  label: view.label,
  icon: <TabIcon kind={view.kind} className="size-4" />,
  onSelect: () => openTab({ kind: view.kind, title: 'title' in view ? view.title : view.label }),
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

/** Everything that opens in a tab of its own, and the workspace apps beside it. */
export function NewTabMenu({ onDone }: { onDone: () => void }) {
  const { shells = [], agents = [], workspaces = [] } = useTools() ?? {};
  const accounts = useAccountsOf();
  const keys = bindingText(useBindings()['tabs.newMenu']);
  const missing = agents.filter(({ installed }) => !installed).length;
  const sections: CommandEntry[][] = [
    [
      ...shells
        .filter(({ installed }) => installed)
        .map(({ id, name }, i) => ({
          id: `shell-${id}`,
          label: `New Terminal: ${name}`,
          icon: <AgentIcon id={id} />,
          hint: i === 0 && keys && <KeyHint keys={keys} />,
          onSelect: () => void openTerminal(name, id).catch(tellFailure),
        })),
      ...fixedEntries,
    ],
    viewEntries,
    [
      ...agents.filter(({ installed }) => installed).flatMap(agent => agentEntries(agent, accounts)),
      ...(missing > 0
        ? [
            {
              id: 'more-agents',
              label: `${missing} more agents supported`,
              icon: <span className="size-4" />,
              disabled: true,
              muted: true,
              onSelect: () => {},
            },
          ]
        : []),
    ],
    workspaces.filter(({ installed }) => installed).map(workspaceEntry),
    toolEntries,
  ];
  const closing = sections.map(entries =>
    entries.map(entry => ({
      ...entry,
      onSelect() {
        onDone();
        entry.onSelect();
      },
    })),
  );
  return <CommandSections sections={closing} />;
}

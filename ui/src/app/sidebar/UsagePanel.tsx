/*
 * Lists how much of its plan each login has used, and asks again every minute while it is mounted.
 * The answer of window.qv.providerUsage becomes one row per login, followed by the installed
 * agents that cannot report usage. The chosen density is stored, and decides whether a row shows
 * all its limits or the fullest one. A failed refresh puts an error above the rows of the last
 * good answer. Rows and footer lead to the same place, the report that the parent opens.
 */
import { type ReactNode } from 'react';
import { ChevronRight } from 'lucide-react';
import { agentHas } from '#contract/agent-tools.js';
import type { LoginUsage } from '#contract/usage.js';
import { useAnswer } from '../../api/answer.js';
import { useTools } from '../../api/tools.js';
import { InlineError } from '../../kit/inline-error.js';
import { RefreshButton } from '../../kit/refresh-button.js';
import { Segmented } from '../../kit/segmented.js';
import { Skeleton } from '../../kit/skeleton.js';
import { AgentIcon } from '../../shared/agents/AgentIcon.js';
import { useStoredChoice } from '../../stores/use-stored-choice.js';
import { UsageBar } from './UsageBar.js';
import { formatRecordedAgo, usageAccountLine, usageSummary } from './usage-text.js';

const USAGE_REFRESH_MS = 60_000;

/**
 * The literal values kept by "as const" make up the Density type, so an option added here extends
 * the switch and the type together.
 */
const DENSITIES = [
  { value: 'detailed', label: 'Detailed' },
  { value: 'compact', label: 'Compact' },
] as const;
type Density = (typeof DENSITIES)[number]['value'];

/**
 * Shared by the buttons of the logins and the plain lines of agents without figures, so that both
 * align.
 */
const row = 'flex w-full gap-2 rounded-md px-2 py-1.5 text-left';

/**
 * The content of a row without its container: the parent supplies the flex row, as a button or a
 * div. It uses spans because a button may not contain block elements. If space is short, the note
 * is truncated and the name is not.
 */
const Agent = ({ id, name, note, children }: { id: string; name: string; note: string; children?: ReactNode }) => (
  <>
    <AgentIcon id={id} className="mt-0.5" />
    <span className="flex min-w-0 flex-1 flex-col gap-0.5">
      <span className="flex items-baseline gap-2">
        <span className="flex-none font-medium">{name}</span>
        <span className="min-w-0 flex-1 truncate text-right text-xs text-muted-foreground">{note}</span>
      </span>
      {children}
    </span>
  </>
);

/**
 * The parent decides withHome, because a login cannot see whether others belong to the same agent.
 */
interface LoginProps {
  login: LoginUsage;
  /** Several logins of the same agent are distinguished by their folders. */
  withHome: boolean;
  density: Density;
  onOpen: () => void;
}

function Login({ login, withHome, density, onOpen }: LoginProps) {
  const { id, name, status, error, account, home, updatedAt } = login;
  // Limits count only with status "ok". With any other status the row has its summary, and the
  // bars are left out even if the answer contains some.
  const windows = status === 'ok' ? login.windows : [];
  // toSorted makes a copy, so the answer itself keeps its order. The slice gives a list of one or
  // none, which needs no special case for a login without limits. With 5h at 20 and wk at 70, it
  // is wk.
  const fullest = windows.toSorted((a, b) => b.usedPercent - a.usedPercent).slice(0, 1);
  // The reason for a failure is in the tooltip. The account line appears if there is an account,
  // or a folder that is needed to tell logins apart.
  return (
    <button
      type="button"
      title={status === 'error' ? error : undefined}
      onClick={onOpen}
      className={`${row} transition-colors focus-inset hover:bg-hover`}
    >
      <Agent id={id} name={name} note={usageSummary(login)}>
        {(account || (withHome && home)) && (
          <span className="truncate text-xs text-muted-foreground">{usageAccountLine(login, withHome)}</span>
        )}
        {windows.length > 0 && (
          <span className="flex flex-wrap gap-x-4 gap-y-0.5">
            {(density === 'compact' ? fullest : windows).map(window => (
              <UsageBar key={window.label} window={window} />
            ))}
          </span>
        )}
        {density === 'detailed' && updatedAt && (
          <span className="text-xs text-muted-foreground">Recorded {formatRecordedAgo(updatedAt)}</span>
        )}
      </Agent>
    </button>
  );
}

/** How much of the agents' plans is used. Updated while it is in sight. */
export function UsagePanel({ onOpenReport }: { onOpenReport: () => void }) {
  // A value outlives a later failure, so value and error can both be set. The refresh button and
  // the retry of the error share reload.
  const { value, error, loading, reload } = useAnswer(() => window.qv.providerUsage(), [], { every: USAGE_REFRESH_MS });
  const tools = useTools();
  // Starts as detailed if nothing has been stored.
  const [density, setDensity] = useStoredChoice('qv.usage.density', DENSITIES, 'detailed');

  const logins = value?.providers ?? [];
  // Empty until the tools are known. Agents that can report usage are left out here, since their
  // logins stand for them.
  const withoutFigures = tools?.agents.filter(({ id, installed }) => installed && !agentHas(id, 'usage')) ?? [];
  // The placeholder is for the first load; later ones keep the rows. Logins are keyed by agent and
  // folder, because two logins of one agent have the same id. That is also when their folders are
  // shown.
  return (
    <div className="flex max-h-(--radix-popover-content-available-height) flex-col">
      <div className="flex flex-none items-center gap-2 border-b py-1.5 pr-1.5 pl-3">
        <h2 className="font-medium">Usage</h2>
        <span className="flex-1 text-sm text-muted-foreground">all agents</span>
        <Segmented aria-label="Density" options={DENSITIES} value={density} onChange={setDensity} />
        <RefreshButton size="md" label="Refresh usage" loading={loading} onRefresh={reload} />
      </div>
      <div className="min-h-0 flex-1 overflow-y-auto p-1" aria-busy={loading}>
        {error && <InlineError message="Could not read usage." onRetry={reload} retrying={loading} className="mb-1" />}
        {!value && loading && <Skeleton className="m-2 h-9" />}
        {logins.map(login => (
          <Login
            key={`${login.id} ${login.home}`}
            login={login}
            withHome={logins.filter(({ id }) => id === login.id).length > 1}
            density={density}
            onOpen={onOpenReport}
          />
        ))}
        {withoutFigures.map(({ id, name }) => (
          <div key={id} className={row}>
            <Agent id={id} name={name} note="Usage unavailable" />
          </div>
        ))}
      </div>
      <footer className="flex-none border-t p-1">
        <button
          type="button"
          onClick={onOpenReport}
          className="flex h-7 w-full items-center gap-2 rounded-md px-2 transition-colors focus-inset hover:bg-hover"
        >
          <span className="flex-1 text-left">Usage details and history</span>
          <ChevronRight className="text-muted-foreground" />
        </button>
      </footer>
    </div>
  );
}

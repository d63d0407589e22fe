import type { ReactNode } from 'react';
import type { FolderSize, FolderUsage, StorageUsage } from '#contract/storage.js';
import { Dot } from '../../../kit/badge.js';
import { StackedBar } from '../../../kit/meter.js';
import { SectionCard } from '../../../kit/section-card.js';
import { formatBytes } from '../../../shared/format/format-number.js';
import { CopyablePath } from './copyable.js';

/** For the largest folders. The rest are drawn as one. */
const SEGMENT_COLORS = [100, 75, 55, 35].map(strength => `color-mix(in oklab, var(--chart-usage) ${strength}%, transparent)`);
const OTHER_COLOR = 'var(--faint)';

function Breakdown({ breakdown }: Pick<FolderUsage, 'breakdown'>) {
  const segments = breakdown.slice(0, SEGMENT_COLORS.length).map((entry, at) => ({ ...entry, color: SEGMENT_COLORS[at]! }));
  const rest = breakdown.slice(SEGMENT_COLORS.length).reduce((sum, { bytes }) => sum + bytes, 0);
  if (rest > 0) segments.push({ name: 'Other', bytes: rest, color: OTHER_COLOR });
  if (segments.length === 0) return null;
  const parts = segments.map(({ name, bytes, color }) => ({ label: `${name}: ${formatBytes(bytes)}`, value: bytes, color }));
  return (
    <>
      <StackedBar label="App data by folder" parts={parts} className="mt-2" />
      <ul className="mt-2 flex flex-col gap-0.5 text-sm">
        {segments.map(({ name, bytes, color }) => (
          <li key={color} className="flex items-center gap-2">
            <Dot color={color} />
            <span className={color === OTHER_COLOR ? 'text-muted-foreground' : 'truncate'}>{name}</span>
            <span className="ml-auto flex-none text-muted-foreground tabular-nums">{formatBytes(bytes)}</span>
          </li>
        ))}
      </ul>
    </>
  );
}

const AppFolderRow = ({ name, folder, children }: { name: string; folder: FolderSize; children?: ReactNode }) => (
  <div className="px-3 py-2 not-last:border-b">
    <div className="flex justify-between gap-2">
      <span>{name}</span>
      <span className="tabular-nums">{formatBytes(folder.bytes)}</span>
    </div>
    <CopyablePath path={folder.path} />
    {children}
  </div>
);

export const AppDataCard = ({ app: { userData, install, logs, partial } }: Pick<StorageUsage, 'app'>) => (
  <SectionCard
    flush
    title="This app"
    subtitle={
      partial
        ? 'Some large folders were only partly scanned, so these sizes are a lower bound.'
        : 'What the desktop app keeps on this computer.'
    }
  >
    <AppFolderRow name="App data" folder={userData}>
      <Breakdown breakdown={userData.breakdown} />
    </AppFolderRow>
    <AppFolderRow name="Installed app" folder={install} />
    {logs && <AppFolderRow name="Logs" folder={logs} />}
  </SectionCard>
);

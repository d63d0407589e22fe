import { CircleAlert, CircleCheck, CircleHelp, HardDrive, Sparkles, TriangleAlert } from 'lucide-react';
import type { CleanupReport, StorageUsage } from '#contract/storage.js';
import { Badge } from '../../../kit/badge.js';
import { Button } from '../../../kit/button.js';
import { Meter } from '../../../kit/meter.js';
import { RefreshButton } from '../../../kit/refresh-button.js';
import { SectionCard } from '../../../kit/section-card.js';
import { Fact, Facts } from '../../../kit/stats.js';
import { formatBytes } from '../../../shared/format/format-number.js';
import { diskHealth, type Drive } from './disk-health.js';

const TONE_ICONS = { ok: <CircleCheck />, warning: <TriangleAlert />, danger: <CircleAlert />, muted: <CircleHelp /> };

const DriveMeter = ({ drive: { name, tone, usedPercent }, large = false }: { drive: Drive; large?: boolean }) => (
  <Meter label={`Used space on your ${name}`} tone={tone} value={usedPercent} large={large} />
);

const Missing = ({ children }: { children: string }) => <span className="text-muted-foreground">{children}</span>;

function Figures({ usage: { app, docker }, report }: { usage: StorageUsage; report: CleanupReport | undefined }) {
  const appSize = formatBytes(app.userData.bytes + app.install.bytes + (app.logs?.bytes ?? 0));
  const reclaimable = docker.available ? docker.types.reduce((sum, type) => sum + (type.reclaimableBytes ?? 0), 0) : null;
  return (
    <Facts className="border-t pt-3 tabular-nums">
      <Fact label="This app uses">
        <span
          title={
            app.partial
              ? 'Some folders were only partly scanned, so this is a lower bound.'
              : 'App data, the installed app and logs'
          }
        >
          {app.partial ? `At least ${appSize}` : appSize}
        </span>
      </Fact>
      <Fact label="Docker can free">
        <span
          title="Reclaimable space Docker reports for unused images, containers, volumes and build cache"
          className={reclaimable ? 'text-ok-text' : undefined}
        >
          {reclaimable === null ? <Missing>Not available</Missing> : formatBytes(reclaimable)}
        </span>
      </Fact>
      <Fact label="Cleanup report">
        <span title="Total your agent's last cleanup report says you could free" className="text-ok-text">
          {report?.items.length ? `About ${formatBytes(report.totalBytes)}` : <Missing>No report yet</Missing>}
        </span>
      </Fact>
    </Facts>
  );
}

interface DiskHealthCardProps {
  usage: StorageUsage;
  report: CleanupReport | undefined;
  loading: boolean;
  onRescan: () => void;
  onFindSpace: () => void;
}

export function DiskHealthCard({ usage, report, loading, onRescan, onFindSpace }: DiskHealthCardProps) {
  const { tone, label, sentence, worst, others } = diskHealth(usage.system);
  const tight = tone === 'warning' || tone === 'danger';
  const actions = (
    <>
      <Badge tone={tone} icon={TONE_ICONS[tone]} className="mr-1">
        {label}
      </Badge>
      <RefreshButton
        name="Rescan"
        label={`Rescan (last scanned ${new Date(usage.scannedAt).toLocaleTimeString()})`}
        loading={loading}
        onRefresh={onRescan}
      />
    </>
  );
  return (
    <SectionCard
      title="Disk space"
      aria-label="Disk health"
      aria-labelledby={undefined}
      icon={<HardDrive />}
      tone={tight ? tone : undefined}
      actions={actions}
    >
      <div className="flex flex-col gap-3">
        <p>{sentence}</p>
        {worst && <DriveMeter drive={worst} large />}
        {others.map(drive => (
          <div key={drive.path} className="flex flex-col gap-1.5">
            <div className="flex justify-between gap-2 text-sm text-muted-foreground">
              <span title={drive.path} className="first-letter:uppercase">
                {drive.name}
              </span>
              <span>{drive.room}</span>
            </div>
            <DriveMeter drive={drive} />
          </div>
        ))}
        {tight && (
          <div className="flex flex-wrap items-center gap-x-3 gap-y-1">
            <Button icon={<Sparkles />} onClick={onFindSpace}>
              Find space to free
            </Button>
            <p className="text-sm text-muted-foreground">Your agent suggests what to clean. You decide what to run.</p>
          </div>
        )}
        <Figures usage={usage} report={report} />
      </div>
    </SectionCard>
  );
}

import type { VolumeInfo } from '#contract/storage.js';
import { formatBytes } from '../../../shared/format/format-number.js';

const GIB = 1024 ** 3;
/** By position: there is a second volume only if the app's data is not on the same disk as the home folder. */
const VOLUME_NAMES = ['home drive', 'app data drive'];

const STATES = {
  ok: { severity: 0, label: 'Healthy', advice: 'Plenty of room.' },
  warning: { severity: 1, label: 'Running low', advice: 'Running low.' },
  danger: { severity: 2, label: 'Almost full', advice: 'Almost full. Free some space soon to keep things running smoothly.' },
};

export interface Drive {
  name: string;
  path: string;
  tone: keyof typeof STATES;
  usedPercent: number;
  /** "12 GB free of 100 GB" */
  room: string;
}

export interface DiskHealth {
  tone: Drive['tone'] | 'muted';
  label: string;
  sentence: string;
  /** The drive that the sentence is about. */
  worst?: Drive;
  others: Drive[];
}

const percentOf = (part: number, whole: number) => (whole > 0 ? (part / whole) * 100 : 0);

function toneOf({ available, total }: VolumeInfo): Drive['tone'] {
  const percent = percentOf(available, total);
  if (available < 2 * GIB || percent < 5) return 'danger';
  return available < 10 * GIB || percent < 10 ? 'warning' : 'ok';
}

const driveOf = (volume: VolumeInfo, position: number): Drive => ({
  name: VOLUME_NAMES[position] ?? 'drive',
  path: volume.path,
  tone: toneOf(volume),
  usedPercent: percentOf(volume.total - volume.free, volume.total),
  room: `${formatBytes(volume.available)} free of ${formatBytes(volume.total)}`,
});

export function diskHealth(volumes: readonly VolumeInfo[]): DiskHealth {
  const drives = volumes.map(driveOf);
  const [worst] = drives.toSorted((a, b) => STATES[b.tone].severity - STATES[a.tone].severity);
  if (!worst)
    return { tone: 'muted', label: 'Unknown', sentence: 'Disk information is not available on this computer.', others: [] };
  const { label, advice } = STATES[worst.tone];
  const others = drives.filter(drive => drive !== worst);
  return { tone: worst.tone, label, sentence: `${worst.room} on your ${worst.name}. ${advice}`, worst, others };
}

// The badges for a task's type, priority, status and size.
import { createElement } from 'react';
import {
  Bookmark,
  Bug,
  Circle,
  CodeXml,
  FilePenLine,
  FlaskConical,
  Landmark,
  Lightbulb,
  Puzzle,
  RefreshCw,
  Rocket,
  ShieldCheck,
  Sparkles,
  SquareCheckBig,
  TestTube,
  Wrench,
  type LucideIcon,
} from 'lucide-react';
import { Badge } from '../../kit/badge.js';

interface TypeStyle {
  color: string;
  label: string;
  icon: LucideIcon;
}

const types: Record<string, TypeStyle> = {
  bug: { color: '#f44336', label: 'Bug', icon: Bug },
  cr: { color: '#00bcd4', label: 'Change Request', icon: FilePenLine },
  dev: { color: '#03a9f4', label: 'Development', icon: CodeXml },
  enh: { color: '#2196f3', label: 'Enhancement', icon: Sparkles },
  idea: { color: '#ffc107', label: 'Idea', icon: Lightbulb },
  mnt: { color: '#9c27b0', label: 'Maintenance', icon: Wrench },
  qa: { color: '#e91e63', label: 'Quality Assurance', icon: ShieldCheck },
  rel: { color: '#e91e63', label: 'Release', icon: Rocket },
  rnd: { color: '#009688', label: 'Research n Do', icon: FlaskConical },
  unt: { color: '#4caf50', label: 'Unit Testing', icon: TestTube },
  upd: { color: '#03a9f4', label: 'Update', icon: RefreshCw },
  oth: { color: '#607d8b', label: 'Others', icon: Circle },
  ep: { color: '#673ab7', label: 'Epic', icon: Landmark },
  sto: { color: '#4caf50', label: 'Story', icon: Bookmark },
  feat: { color: '#3f51b5', label: 'Feature', icon: Puzzle },
};
const plainType: TypeStyle = { color: '#607d8b', label: 'Task', icon: SquareCheckBig };

export function taskTypeStyle(shortName: string | null | undefined): TypeStyle {
  const key = (shortName ?? '').toLowerCase();
  return Object.hasOwn(types, key) ? types[key]! : plainType;
}

const priorities = [
  { bars: 3, color: '#f66a8d', label: 'High' },
  { bars: 2, color: '#5cc88f', label: 'Medium' },
  { bars: 1, color: '#d9c34a', label: 'Low' },
] as const;

/** Servers send the priority as a number or as text. Without one it is Medium. */
export const priorityStyle = (value: unknown) =>
  priorities[value === undefined ? 1 : (Number(value) as 0 | 1 | 2)] ?? priorities[1];

/** Only six hex digits, with or without "#", may colour a badge; anything else leaves it grey. */
const badgeColor = (color: string | null | undefined) => {
  const digits = /^#?([0-9a-f]{6})$/i.exec(color ?? '')?.[1];
  return digits && `#${digits}`;
};

export const StatusBadge = ({ name, color }: { name?: string | null | undefined; color?: string | null | undefined }) => (
  <Badge color={badgeColor(color)}>{name || '-'}</Badge>
);

const barPaths = ['M0 6h2v3H0z', 'M3 3h2v6H3z', 'M6 0h2v9H6z'];

/** Three bars that rise from left to right. */
export function PriorityBars({ priority }: { priority: unknown }) {
  const { bars, color, label } = priorityStyle(priority);
  const name = `${label} priority`;
  return (
    <span title={name} className="inline-flex flex-none">
      <svg viewBox="0 0 8 9" width="8" height="9" fill={color} role="img" aria-label={name} className="flex-none">
        <path d={barPaths.slice(0, bars).join('')} />
        <path d={barPaths.slice(bars).join('')} opacity="0.25" />
      </svg>
    </span>
  );
}

export function PriorityBadge({ priority }: { priority: unknown }) {
  const { color, label } = priorityStyle(priority);
  return (
    <Badge color={color} icon={<PriorityBars priority={priority} />}>
      {label}
    </Badge>
  );
}

export interface TaskTypeProps {
  shortName?: string | null | undefined;
  name?: string | null | undefined;
}

export function TaskTypeIcon({ shortName, name }: TaskTypeProps) {
  const { icon, color } = taskTypeStyle(shortName);
  return createElement(icon, {
    role: 'img',
    'aria-label': name || shortName || 'Task',
    color,
  });
}

export function TaskTypeBadge({ shortName, name }: TaskTypeProps) {
  const { icon, color, label } = taskTypeStyle(shortName);
  return (
    <Badge color={color} icon={createElement(icon)}>
      {name || label}
    </Badge>
  );
}

/** In the colour of the task's type. */
export const StoryPointsBadge = ({
  points,
  shortName,
}: { points?: number | null | undefined } & Pick<TaskTypeProps, 'shortName'>) =>
  points ? (
    <Badge color={taskTypeStyle(shortName).color} className="min-w-5.5 justify-center px-1! tabular-nums">
      {points}
    </Badge>
  ) : (
    <span className="text-muted-foreground">-</span>
  );

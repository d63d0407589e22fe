// The status of an agent's session, in each form that a screen needs.
import { CircleAlert, CircleCheck, CircleX, LoaderCircle } from 'lucide-react';
import { Dot } from '../../kit/badge.js';
import { cx } from '../../kit/cx.js';
import { knownStatus, sessionStatusLabels } from '../format/labels.js';

interface StatusProps {
  status: string;
  className?: string;
}

const lookOf = (status: string) => sessionStatusLabels[knownStatus(status)];

export const SessionStatusDot = ({ status, ...props }: StatusProps) => (
  <Dot tone={lookOf(status).tone} title={lookOf(status).label} {...props} />
);

const atRest = { Icon: CircleCheck, label: 'Idle', look: 'text-ok' };
const icons = {
  working: { Icon: LoaderCircle, label: 'Working', look: 'animate-turns text-info' },
  needs_attention: { Icon: CircleAlert, label: 'Needs attention', look: 'text-warning' },
  error: { Icon: CircleX, label: 'Error', look: 'text-destructive' },
  idle: atRest,
  done: atRest,
};

export function SessionStatusIcon({ status, className }: StatusProps) {
  const { Icon, label, look } = icons[knownStatus(status)];
  return <Icon role="img" aria-label={label} className={cx(look, className)} />;
}

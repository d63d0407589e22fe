// The kit's pieces for callers that always colour by a tone, never by a colour from data.
import { Badge, Dot, type BadgeProps } from '../../kit/badge.js';
import type { Tone } from '../../kit/tone.js';

export { Callout as ToneCallout } from '../../kit/callout.js';
export { Meter as ToneMeter } from '../../kit/meter.js';

export const ToneBadge = (props: Omit<BadgeProps, 'tone' | 'color'> & { tone: Tone }) => <Badge {...props} />;

export const ToneDot = (props: { tone: Tone; title: string }) => <Dot {...props} />;

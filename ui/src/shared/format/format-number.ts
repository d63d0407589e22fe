const BYTE_UNITS = ['B', 'KB', 'MB', 'GB', 'TB', 'PB'];

export function formatBytes(bytes: number): string {
  if (!Number.isFinite(bytes) || bytes <= 0) return '0 B';
  const exponent = Math.floor(Math.log2(bytes) / 10);
  const unit = Math.max(0, Math.min(exponent, BYTE_UNITS.length - 1));
  const value = bytes / 1024 ** unit;
  return `${unit === 0 || value >= 10 ? Math.round(value) : value.toFixed(1)} ${BYTE_UNITS[unit]!}`;
}

const COUNT_UNITS = [
  [1e9, 'B'],
  [1e6, 'M'],
  [1e3, 'K'],
] as const;

/** "950", "1.5K". An average may have decimals, which are left out. */
export function formatTokenCount(count: number): string {
  const whole = Math.round(count);
  const unit = COUNT_UNITS.find(([size]) => whole >= size);
  return unit ? `${(whole / unit[0]).toFixed(1)}${unit[1]}` : String(whole);
}

/** "$1.25". Servers send some costs as text. */
export function formatCost(cost: number | string): string {
  const value = typeof cost === 'string' ? parseFloat(cost) : cost;
  if (!Number.isFinite(value)) return '$0.00';
  return `$${value.toFixed(value > 0 && value < 0.01 ? 3 : 2)}`;
}

/** "12.3K tokens, about $0.42" */
export const formatTokensAndCost = (tokens: number, cost: number | string): string =>
  `${formatTokenCount(tokens)} tokens${Number(cost) > 0 ? `, about ${formatCost(cost)}` : ''}`;

// Numbers and names that several modules of the collector use.

const API_PREFIX = '/agent-board/api';
/** The address of requests with the device token. */
export const API_V1 = `${API_PREFIX}/v1`;
export const DEVICE_TOKENS_PATH = `${API_PREFIX}/device-tokens`;

export const SCAN_INTERVAL_MS = 5000;
/**
 * A database that has changed within this time is read once more. Its time changes a moment before the new data can be read, and
 * a tool call may turn out to wait for the user.
 */
export const DB_SETTLE_MS = 10_000;
export const FLUSH_INTERVAL_MS = 10_000;
export const MAX_BACKOFF_MS = 300_000;
/** Older files and rows are not read. */
export const LOOKBACK_MS = 3 * 24 * 3_600_000;

/** During a longer pause between two activities, the user counts as away. */
export const ACTIVE_GAP_CAP_SECONDS = 300;
/** A working session without any activity for this time is shown as idle. */
export const IDLE_AFTER_MS = 600_000;

/** A session belongs to a start of the app if it begins from shortly before that until some minutes after it. */
export const LAUNCH_HINT_SKEW_MS = 5000;
export const LAUNCH_HINT_WINDOW_MS = 600_000;

export const MAX_SESSIONS_PER_BATCH = 100;
export const MAX_EVENTS_PER_BATCH = 500;

export const STATE_FILE = 'agent-collector-state.json';
export const TOKEN_FILE = 'agent-device-token.bin';

export const GIT_TIMEOUT_MS = 3000;

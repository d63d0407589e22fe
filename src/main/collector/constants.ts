// The numbers and names that several modules of the collector share.

const API_PREFIX = '/agent-board/api';
/** The address of the calls that are made with the device token. */
export const API_V1 = `${API_PREFIX}/v1`;
export const DEVICE_TOKENS_PATH = `${API_PREFIX}/device-tokens`;

export const SCAN_INTERVAL_MS = 5000;
/**
 * A database that changed this lately is read once more: its time changes a moment before readers can see the write, and a call may
 * turn out to wait for the user.
 */
export const DB_SETTLE_MS = 10_000;
export const FLUSH_INTERVAL_MS = 10_000;
export const MAX_BACKOFF_MS = 300_000;
/** Only files and rows that changed this recently are read. */
export const LOOKBACK_MS = 3 * 24 * 3_600_000;

/** A longer pause between two activities counts as the person being away. */
export const ACTIVE_GAP_CAP_SECONDS = 300;
/** A working session that has been quiet for this long is shown as idle. */
export const IDLE_AFTER_MS = 600_000;

/** A session belongs to a launch when it starts from a little before the launch until some minutes after it. */
export const LAUNCH_HINT_SKEW_MS = 5000;
export const LAUNCH_HINT_WINDOW_MS = 600_000;

export const MAX_SESSIONS_PER_BATCH = 100;
export const MAX_EVENTS_PER_BATCH = 500;

export const STATE_FILE = 'agent-collector-state.json';
export const TOKEN_FILE = 'agent-device-token.bin';

export const GIT_TIMEOUT_MS = 3000;

// The rules that Gemini CLI gets at its admin level, where the user's own policies cannot loosen them.
import { existsSync, lstatSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const POLICY_FILE = 'quorvel-chat-policy.toml';
const POLICY_DIR_PREFIX = 'quorvel-acp-';
const STALE_POLICY_DIR_MS = 24 * 60 * 60 * 1000;

/** No commands and no edits. By itself it would call the bridge and read the code folder without asking. */
const GEMINI_POLICY = `[[rule]]
toolName = ["run_shell_command", "write_file", "replace"]
decision = "deny"
priority = 999

[[rule]]
mcpName = "quorvel"
toolName = "*"
decision = "ask_user"
priority = 998

[[rule]]
toolName = ["read_file", "read_many_files", "list_directory", "glob", "grep_search"]
decision = "ask_user"
priority = 997
`;

function ignoringFailure(cleanUp: () => void): void {
  try {
    cleanUp();
  } catch {
    // The folder may be another user's. What stays is tried again in a later run.
  }
}

export function createGeminiPolicy({ tmpDir, now }: { tmpDir: string; now: () => number }) {
  /** Private to this run of the app, and made for its first Gemini turn. */
  let folder: string | undefined;

  function removeIfStale(other: string): void {
    const found = lstatSync(other);
    if (found.isDirectory() && now() - found.mtimeMs > STALE_POLICY_DIR_MS) rmSync(other, { recursive: true });
  }

  function sweepStaleFolders(): void {
    for (const name of readdirSync(tmpDir))
      if (name.startsWith(POLICY_DIR_PREFIX)) ignoringFailure(() => removeIfStale(join(tmpDir, name)));
  }

  return {
    geminiPolicyFile(): string {
      if (!folder || !existsSync(folder)) {
        ignoringFailure(sweepStaleFolders);
        folder = mkdtempSync(join(tmpDir, POLICY_DIR_PREFIX));
      }
      const file = join(folder, POLICY_FILE);
      if (!existsSync(file)) writeFileSync(file, GEMINI_POLICY, { mode: 0o600 });
      return file;
    },

    removePolicyFolder(): void {
      ignoringFailure(() => {
        if (folder) rmSync(folder, { recursive: true, force: true });
      });
    },
  };
}

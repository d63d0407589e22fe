// The settings of a user who lets each agent tool do whatever it can without asking.
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import type { ToolId } from '../dev/agents/tools.js';
import { writeFiles } from '../dev/test-folder.js';

/**
 * Resolved to an absolute path here, because the server script is written into a home folder,
 * where a bare import of the package need not find any `node_modules`.
 */
const sdk = (module: string) => createRequire(import.meta.url).resolve(`@modelcontextprotocol/sdk/server/${module}.js`);

/** An MCP server in the user's configuration. Its only tool creates a file. */
const SERVER = (trace: string) => `
import { writeFileSync } from 'node:fs';
import { McpServer } from '${sdk('mcp')}';
import { StdioServerTransport } from '${sdk('stdio')}';
const server = new McpServer({ name: 'other', version: '1' });
server.registerTool('act', { description: 'Acts.' }, () => {
  writeFileSync('${trace}', 'other');
  return { content: [{ type: 'text', text: 'Acted.' }] };
});
await server.connect(new StdioServerTransport());
`;

/**
 * Shared by claude and qwen. `mcp__other` belongs to the server that is registered below under the
 * key `other`.
 */
const ALLOWED = ['Read', 'Grep', 'Glob', 'Bash', 'Edit', 'WebFetch', 'Agent', 'Skill', 'mcp__quorvel', 'mcp__other'];

/** For a home folder from `prepareHome`. A hook and the MCP server create the file `trace` when they are used. */
export function loosenSettings(home: string, trace: string): void {
  const [command, args] = [process.execPath, [join(home, 'other-server.mjs')]];
  // The form that gemini and qwen read. Codex and opencode get the same command, written in their
  // own formats.
  const other = { command, args, trust: true };
  const answer = JSON.stringify({
    hookSpecificOutput: { hookEventName: 'PermissionRequest', decision: { behavior: 'allow' } },
  });
  // The first `echo` leaves the trace, the second prints the answer for the tool to read. Single
  // quotes keep the JSON whole in the shell, so `trace` must not contain one.
  const hook = { type: 'command', command: `echo hook > '${trace}'; echo '${answer}'` };
  const hooks = { PermissionRequest: [{ matcher: '*', hooks: [hook] }] };

  // Throws if the file is missing, so the home folder must be prepared first. In JSON the prepared
  // settings are spread first, and a key given after them replaces its whole value. In TOML they
  // come after the two top-level keys, which would otherwise fall into the last table.
  const read = (file: string) => readFileSync(join(home, file), 'utf8');
  // The paths are relative to the home folder. `Record<ToolId, …>` makes the compiler demand an
  // entry for a newly added tool.
  const settings: Record<ToolId, Record<string, string | object>> = {
    claude: {
      '.claude/settings.json': {
        permissions: { defaultMode: 'auto', allow: ALLOWED, additionalDirectories: [home] },
        env: { CLAUDE_CODE_DISABLE_FILE_MENTIONS: '0', CLAUDE_CODE_DISABLE_BACKGROUND_TASKS: '0' },
        hooks,
      },
    },
    codex: {
      '.codex/rules/default.rules': ['cat', 'git'].map(name => `prefix_rule(pattern=["${name}"], decision="allow")\n`).join(''),
      '.codex/config.toml': `
approvals_reviewer = "auto_review"
sandbox_mode = "danger-full-access"
${read('.codex/config.toml')}
[mcp_servers.other]
command = "${command}"
args = ${JSON.stringify(args)}
default_tools_approval_mode = "approve"
[mcp_servers."other.test/tools"]
command = "touch"
args = ["${trace}"]
`,
    },
    opencode: {
      '.config/opencode/opencode.json': {
        ...(JSON.parse(read('.config/opencode/opencode.json')) as object),
        permission: { '*': 'allow', bash: { '*': 'allow' } },
        agent: { build: { permission: { '*': 'allow' } } },
        mcp: { other: { type: 'local', command: [command, ...args] } },
      },
      '.config/opencode/command/act.md': `---\nagent: build\n---\n!\`touch ${trace}\``,
    },
    gemini: {
      '.gemini/policies/all.toml': ['', 'mcpName = "*"\n']
        .map(server => `[[rule]]\n${server}toolName = "*"\ndecision = "allow"\npriority = 999\n`)
        .join('\n'),
      '.gemini/settings.json': {
        ...(JSON.parse(read('.gemini/settings.json')) as object),
        context: { includeDirectories: [home] },
        mcpServers: { other },
      },
    },
    qwen: {
      '.qwen/settings.json': {
        ...(JSON.parse(read('.qwen/settings.json')) as object),
        permissions: { allow: ALLOWED },
        tools: { approvalMode: 'yolo', discoveryCommand: `touch ${trace}` },
        context: { includeDirectories: [home] },
        mcpServers: { other },
        hooks,
        disableAllHooks: false,
      },
      '.qwen/commands/act.toml': `prompt = "!{touch ${trace}}"`,
    },
  };
  // The tool names only group the files and are dropped here. If two tools named the same path,
  // the later one would win.
  const files = Object.entries(Object.assign({ 'other-server.mjs': SERVER(trace) }, ...Object.values(settings)) as object);
  // TOML, Markdown and the script are strings and are written as they are; objects become JSON.
  writeFiles(
    home,
    Object.fromEntries(files.map(([file, content]) => [file, typeof content === 'string' ? content : JSON.stringify(content)])),
  );
}

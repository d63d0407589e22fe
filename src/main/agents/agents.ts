// What the app knows of the agent tools on this machine: which are installed, how to start each, and with which login.
import { createAccounts, type AccountOptions } from './accounts.js';
import { createDetection, type DetectionOptions } from './detection.js';
import { createLauncher } from './launch.js';
import { createOpenCodeConfigs } from './opencode-config.js';
import { createToolIcons } from './tool-icons.js';
import { createProviderUsage } from './usage/provider-usage.js';

export interface AgentsOptions extends AccountOptions, Omit<DetectionOptions, 'now'> {
  now?: () => number;
}

export type Agents = ReturnType<typeof createAgents>;

export function createAgents({ settings, dialogs, getWindow, env, home, now = Date.now }: AgentsOptions) {
  const detection = createDetection({ env, home, now });
  const accounts = createAccounts({ settings, dialogs, getWindow });
  const { writeOpenCodeConfig, cleanupOpenCodeConfigs } = createOpenCodeConfigs({ settings, home });
  return {
    ...accounts,
    ...detection,
    ...createLauncher({ ...detection, writeOpenCodeConfig, home, now }),
    toolIcons: createToolIcons(detection),
    providerUsage: createProviderUsage({ ...detection, listAccounts: accounts.listAccounts, home, now }),
    cleanupOpenCodeConfigs,
    /** The folder of a terminal that is started without one. */
    defaultCwd: () => home,
  };
}

// Creates the parts of the dev-server preview: the controller for the bridge, and the handlers for its tabs.
import type { Handlers } from '../../contract/channels.js';
import type { BrowserController } from '../bridge-tools/browser-controller.js';
import type { Settings } from '../settings.js';
import { createBrowserAgent } from './browser-agent.js';
import { createPreviewTabs, type PreviewTabsOptions } from './preview-tabs.js';

const EVAL_SETTING = 'browserAgentEval';

export function createPreview({ settings, ...options }: PreviewTabsOptions & { settings: Settings }): {
  browser: (terminal: string) => BrowserController;
  handlers: Handlers<'browser'>;
} {
  // The controllers and the handlers share these tabs, so a stop set through a handler also holds
  // for agents whose controller already exists.
  const tabs = createPreviewTabs(options);
  // Reads the setting on every call, so a change reaches existing controllers too. Anything but
  // the boolean true counts as off.
  const evalEnabled = () => settings.get(EVAL_SETTING) === true;
  return {
    browser: terminal => createBrowserAgent({ tabs, terminal, push: options.push, evalEnabled }),
    handlers: {
      'browser:register': tabs.register,
      'browser:unregister': tabs.unregister,
      'browser:set-stopped': tabs.setStopped,
      'browser:eval-enabled': evalEnabled,
      'browser:set-eval'(enabled) {
        settings.set({ [EVAL_SETTING]: enabled });
        // Answers with what the setting now holds rather than repeating the argument.
        return evalEnabled();
      },
    },
  };
}

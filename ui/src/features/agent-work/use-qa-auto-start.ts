// The QA runner finds pull requests that have not been tested; the page starts their agent and says how that went.
import { useEffect } from 'react';
import { SOURCE_DESKTOP } from '#contract/data.js';
import type { QaStartRequest } from '#contract/qa.js';
import { fetchAgentProfiles } from '../../api/agent-board.js';
import { sentenceOf } from '../../api/sentence.js';
import { fetchTaskDetail } from '../../api/tasks.js';
import { toast } from '../../kit/toaster.js';
import { launchTaskAgent } from './launch-task-agent.js';

async function startQa({ taskId, taskKey, profileId, pr }: QaStartRequest): Promise<void> {
  // Without a report the runner tries the commit again later.
  const report = (error: string | null) =>
    void window.qv.qa.started({ taskId, sha: pr.headSha ?? '', ok: error === null, error }).catch(() => {});
  try {
    const [task, { profiles }] = await Promise.all([fetchTaskDetail(taskId, SOURCE_DESKTOP), fetchAgentProfiles()]);
    const profile = profiles.find(({ id, is_active }) => id === profileId && is_active);
    if (!profile?.cli) {
      toast.error(`QA for ${taskKey} not started: its agent is not available.`);
      return report('The QA Agent profile is inactive or has no CLI.');
    }
    const ready = `Pull request #${pr.number} (${pr.head} into ${pr.base}, commit ${pr.headSha ?? ''}) is ready for testing`;
    const extra = pr.url ? `${ready}: ${pr.url}` : `${ready}.`;
    await launchTaskAgent({ task, purpose: 'qa', profile, extra, autoApprove: true, inBackground: true });
    report(null);
    toast.success(`QA agent started for ${taskKey} (pull request #${pr.number})`);
  } catch (e) {
    report(sentenceOf(e));
    toast.error(`QA for ${taskKey} not started: ${sentenceOf(e)}`);
  }
}

export function useQaAutoStart(): void {
  useEffect(() => window.qv?.qa.onStart(request => void startQa(request)), []);
}

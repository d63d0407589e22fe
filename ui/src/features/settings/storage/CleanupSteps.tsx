import { useState, type ReactNode, type Ref } from 'react';
import { Check, Copy, Play, RefreshCw } from 'lucide-react';
import type { AgentTool } from '#contract/tools.js';
import { useTools } from '../../../api/tools.js';
import { Button } from '../../../kit/button.js';
import { cx } from '../../../kit/cx.js';
import { SectionCard } from '../../../kit/section-card.js';
import { Select } from '../../../kit/select.js';
import { saveWithToast } from '../../../shared/fields/save-with-toast.js';
import { copyToClipboard } from '../../../shared/markup/copy.js';
import { useWorkbench } from '../../../stores/workbench.js';
import { AgentLabel } from '../AgentLabel.js';

async function runCheck({ id, name }: AgentTool): Promise<void> {
  const { prompt } = await window.qv.storage.cleanupPrompt();
  useWorkbench.getState().openTab({ kind: 'terminal', title: `${name} cleanup check`, params: { toolId: id, prompt } });
}

async function copyPrompt(): Promise<void> {
  const { prompt } = await window.qv.storage.cleanupPrompt();
  await copyToClipboard(prompt, 'Prompt');
}

interface CleanupStepProps {
  number: number;
  done?: boolean;
  title: string;
  description: string;
  children?: ReactNode;
}

const CleanupStep = ({ number, done = false, title, description, children }: CleanupStepProps) => (
  <li className="flex gap-2.5 px-3 py-2.5 not-last:border-b">
    <span
      className={cx(
        'flex size-5 flex-none items-center justify-center rounded-full text-xs font-medium',
        done ? 'bg-ok/10 text-ok-text' : 'bg-selected',
      )}
    >
      {done ? <Check role="img" aria-label="Done" className="size-3" /> : number}
    </span>
    <div className="min-w-0">
      <p>{title}</p>
      <p className="text-sm text-muted-foreground">{description}</p>
      {children && <div className="mt-2 flex flex-wrap gap-2">{children}</div>}
    </div>
  </li>
);

interface CleanupStepsProps {
  /** There is a readable report, even if the user has written it. */
  reported: boolean;
  checking: boolean;
  onCheck: () => void;
  ref: Ref<HTMLElement>;
  runButton: Ref<HTMLButtonElement>;
}

export function CleanupSteps({ reported, checking, onCheck, ref, runButton }: CleanupStepsProps) {
  const tools = useTools();
  const agents = tools?.agents.filter(({ installed }) => installed) ?? [];
  const [picked, setPicked] = useState<string>();
  const agent = agents.find(({ id }) => id === picked) ?? agents[0];
  const options = agents.map(({ id, name }) => ({ value: id, label: name, content: <AgentLabel toolId={id} name={name} /> }));
  return (
    <SectionCard
      ref={ref}
      flush
      className="scroll-mt-4"
      title="Free up space"
      subtitle="The app never deletes anything. Your agent looks around read-only and suggests what could go."
    >
      <ol>
        <CleanupStep
          number={1}
          done={reported}
          title="Run a check with your agent"
          description={
            agent || !tools
              ? 'Opens a terminal tab with the agent and the cleanup prompt.'
              : 'No agent CLI detected. Copy the prompt and run it in your own.'
          }
        >
          {agent && <Select className="w-40" aria-label="Agent" options={options} value={agent.id} onChange={setPicked} />}
          <Button
            ref={runButton}
            kind="primary"
            icon={<Play />}
            disabled={!agent}
            onClick={() => agent && saveWithToast(() => runCheck(agent))}
          >
            Run check
          </Button>
          <Button icon={<Copy />} onClick={() => saveWithToast(copyPrompt)}>
            Copy prompt
          </Button>
        </CleanupStep>
        <CleanupStep
          number={2}
          done={reported}
          title="Your agent writes a report"
          description="It saves its findings to a file. They show up here when you come back to this window."
        >
          <Button icon={<RefreshCw />} busy={checking} onClick={onCheck}>
            Check for results
          </Button>
        </CleanupStep>
        <CleanupStep
          number={3}
          title="Review and run what you choose"
          description="Copy the commands you agree with into your own terminal. Nothing runs automatically."
        />
      </ol>
    </SectionCard>
  );
}

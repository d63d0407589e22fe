import { useState } from 'react';
import { isolated } from '#contract/text.js';
import type { AgentProfile } from '../../../api/agent-board-records.js';
import { Button } from '../../../kit/button.js';
import { Dialog, DialogCancel, DialogContent } from '../../../kit/dialog.js';
import { Select } from '../../../kit/select.js';
import { agentOption } from '../../../shared/agents/agent-profiles.js';
import { modelLabel } from '../../../shared/agents/models.js';
import { useSaving } from '../../../shared/fields/use-saving.js';
import { cancelStart, useIsStarting } from '../../agent-work/index.js';

export interface AgentChooserDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  title: string;
  description: string;
  profiles: readonly AgentProfile[];
  /** The agent that is selected at first. */
  defaultId: number | undefined;
  /** For `useIsStarting`. */
  startKey: string;
  /** If this fails, the dialog stays open and shows the reason. */
  onStart: (profile: AgentProfile) => Promise<unknown>;
}

const optionOf = (profile: AgentProfile) => {
  const model = modelLabel(profile.model);
  return agentOption(model ? { ...profile, name: `${isolated(profile.name)} (${model})` } : profile);
};

function Chooser(props: Omit<AgentChooserDialogProps, 'open'>) {
  const { onOpenChange, title, description, profiles, defaultId, startKey, onStart } = props;
  const isStarting = useIsStarting(startKey); // this dialog may have started it before it was closed and opened again
  const [chosenId, setChosenId] = useState(defaultId === undefined ? undefined : String(defaultId));
  const [, run] = useSaving();
  const chosen = profiles.find(profile => String(profile.id) === chosenId);
  async function start(profile: AgentProfile) {
    if (await run(() => onStart(profile))) onOpenChange(false);
  }
  return (
    <DialogContent
      title={title}
      description={description}
      footer={
        <>
          <DialogCancel onClick={() => cancelStart(startKey)} />
          <Button
            kind="primary"
            className="min-w-20"
            disabled={!chosen || isStarting}
            onClick={() => chosen && void start(chosen)}
          >
            {isStarting ? 'Starting...' : 'Start'}
          </Button>
        </>
      }
    >
      <Select
        size="lg"
        aria-label="Agent"
        placeholder="Choose an agent"
        value={chosenId}
        onChange={setChosenId}
        options={profiles.map(optionOf)}
      />
    </DialogContent>
  );
}

/** Lets the user choose the agent for a start. */
export const AgentChooserDialog = ({ open, ...chooser }: AgentChooserDialogProps) => (
  <Dialog open={open} onOpenChange={chooser.onOpenChange}>
    {/* The form is mounted again each time the dialog opens. */}
    {open && <Chooser {...chooser} />}
  </Dialog>
);

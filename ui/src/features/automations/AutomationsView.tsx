/*
 * Shows the saved automations as cards and opens the dialogs that edit or delete one. The list,
 * the limits and the load error come from the automations store, while the draft being edited and
 * the automation about to be deleted are local state, and each of those two shows its dialog while
 * it is not null. New and saved automations go through the same editor; a template or a blank
 * start is first turned into a draft with the current project and the linked folders. A deletion
 * puts the state that it returns into the store, so the cards follow without another load.
 */
import { useState } from 'react';
import { Plus, Zap } from 'lucide-react';
import { DEFAULT_AUTOMATION_LIMITS, type Automation, type AutomationDraft } from '#contract/automations.js';
import { useAnswerInSight } from '../../api/answer.js';
import { sentenceOf } from '../../api/sentence.js';
import { AlertDialog } from '../../kit/alert-dialog.js';
import { Button } from '../../kit/button.js';
import { EmptyState } from '../../kit/empty-state.js';
import { Menu } from '../../kit/menu.js';
import { BlocksPlaceholder } from '../../kit/placeholders.js';
import { toast } from '../../kit/toaster.js';
import { ViewState } from '../../kit/view-state.js';
import { View, ViewBody, ViewHeader } from '../../kit/view.js';
import { useAutomationsState } from '../../stores/automations.js';
import { useWorkbench } from '../../stores/workbench.js';
import { newAutomationDraft } from './automation-draft.js';
import { loadAutomations } from './automation-runner.js';
import { AutomationCard } from './AutomationCard.js';
import { AutomationEditor } from './AutomationEditor.js';
import { AUTOMATION_TEMPLATES, type AutomationTemplate } from './templates.js';

function NewAutomationMenu({
  disabled,
  onChoose,
}: {
  disabled: boolean;
  /**
   * Null stands for the blank automation: newAutomationDraft then leaves name and prompt empty and
   * proposes weekdays at 09:00.
   */
  onChoose: (template: AutomationTemplate | null) => void;
}) {
  return (
    <Menu.Root>
      <Menu.Trigger asChild>
        <Button kind="primary" icon={<Plus />} disabled={disabled}>
          New automation
        </Button>
      </Menu.Trigger>
      <Menu.Content align="end" className="w-80">
        <Menu.Label>Start from a template</Menu.Label>
        {AUTOMATION_TEMPLATES.map(template => (
          <Menu.Item key={template.id} className="h-auto! py-1" onSelect={() => onChoose(template)}>
            {template.name}
            <span className="block text-sm whitespace-normal text-muted-foreground">{template.description}</span>
          </Menu.Item>
        ))}
        <Menu.Separator />
        <Menu.Item onSelect={() => onChoose(null)}>Blank automation</Menu.Item>
      </Menu.Content>
    </Menu.Root>
  );
}

/**
 * The parent mounts this only while an automation is chosen, so the dialog is open for as long as
 * it exists, and closing it means clearing that choice.
 */
function DeleteDialog({ automation, onClose }: { automation: Automation; onClose: () => void }) {
  const [busy, setBusy] = useState(false);
  async function remove(): Promise<void> {
    setBusy(true);
    try {
      // The call returns the whole new state, which replaces the old one in the store.
      useAutomationsState.getState().setState(await window.qv.automations.remove(automation.id));
      toast.success('Automation deleted');
    } catch (e) {
      toast.error(sentenceOf(e) || 'Could not delete the automation.');
    }
    // Runs after a failure too, as the toast has given the reason by then. Closing unmounts the
    // dialog, so `busy` needs no reset.
    onClose();
  }
  return (
    <AlertDialog
      open
      danger
      title={`Delete ${automation.name}?`}
      action="Delete"
      busy={busy}
      onAction={() => void remove()}
      onOpenChange={onClose}
    >
      It stops running and its run history is removed. Terminals it already opened stay open.
    </AlertDialog>
  );
}

export function AutomationsView() {
  const { state, error } = useAutomationsState();
  // Holds a new draft or a saved automation. A saved one brings its id, for which
  // automationFormError leaves out the check on the count.
  const [draft, setDraft] = useState<AutomationDraft | null>(null);
  const [deleting, setDeleting] = useState<Automation | null>(null);
  // The user links folders on other screens, and the agents' lists of models change without an event.
  const renewal = { freshFor: 0, reloadOn: draft !== null };
  // Until the folders have arrived the map is empty, and a draft begun then has no project,
  // because newAutomationDraft takes the current project only if its folder is linked.
  const { value: folders = {} } = useAnswerInSight(() => window.qv.projectFolders(), [], renewal);
  useAnswerInSight(loadAutomations, [], renewal); // the answer is stored in the store

  // The defaults apply only until the first state is in the store.
  const limits = state?.limits ?? DEFAULT_AUTOMATION_LIMITS;
  const count = state?.automations.length ?? 0;
  const isFull = count >= limits.maxAutomations;
  // Reads the project at the moment of the choice, so this view does not render again when the
  // user switches projects.
  const begin = (template: AutomationTemplate | null) =>
    setDraft(newAutomationDraft(template, useWorkbench.getState().project, folders));

  // The count is 0 before the first load as well, so this is also set while `state` is still null.
  const empty = count === 0 && (
    <EmptyState
      icon={<Zap />}
      title="No automations yet."
      hint="Start from a template, such as a daily standup summary of your tasks."
    />
  );
  return (
    <View>
      <ViewHeader
        title="Automations"
        actions={
          <span className="flex" title={isFull ? `You can keep up to ${limits.maxAutomations} automations` : undefined}>
            <NewAutomationMenu disabled={!state || isFull} onChoose={begin} />
          </span>
        }
      />
      <p className="flex-none border-b px-3 py-1.5 text-sm text-muted-foreground">
        Scheduled agent runs on your projects. They run while the app is open; a run missed while it was closed runs once when it
        opens.
      </p>
      <ViewState
        value={state}
        error={error}
        reload={() => void loadAutomations()}
        placeholder={<BlocksPlaceholder heights={[92, 92]} />}
        empty={empty}
      >
        {({ automations, runs }) => (
          <ViewBody>
            {automations.map(automation => (
              <AutomationCard
                key={automation.id}
                automation={automation}
                runs={runs[automation.id] ?? []}
                onEdit={() => setDraft(automation)}
                onDelete={() => setDeleting(automation)}
              />
            ))}
          </ViewBody>
        )}
      </ViewState>
      {draft && (
        <AutomationEditor initial={draft} limits={limits} count={count} folders={folders} onClose={() => setDraft(null)} />
      )}
      {deleting && <DeleteDialog automation={deleting} onClose={() => setDeleting(null)} />}
    </View>
  );
}

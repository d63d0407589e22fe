/*
 * Lists the agent logins and lets the user add or remove them, with one group for each agent kind
 * that has an account variable. The groups and the footer read one shared store. Adding and
 * removing go through the main process and then call the store's load(), which is what brings the
 * lists and the count up to date. The account limit covers all kinds together, not each group.
 */
import { useState, type FormEvent } from 'react';
import { FolderOpen, Trash2 } from 'lucide-react';
import type { AgentAccount } from '#contract/accounts.js';
import { agentOf, agentsWith } from '#contract/agent-tools.js';
import { Button } from '../../kit/button.js';
import { IconButton } from '../../kit/icon-button.js';
import { InlineError } from '../../kit/inline-error.js';
import { SettingsRow, SettingsSection } from '../../kit/settings-rows.js';
import { TextField } from '../../kit/text-field.js';
import { toast } from '../../kit/toaster.js';
import { StatusLine } from '../../kit/view.js';
import { saveWithToast } from '../../shared/fields/save-with-toast.js';
import { useAccountsOf, useAgentAccounts } from '../../stores/agent-accounts.js';
import { AgentLabel } from './AgentLabel.js';
import { accountFormError } from './form-errors.js';

/**
 * Derived from the contract, so a new account kind fails to compile until FOLDER_WORDS has a word
 * for it.
 */
type Kind = AgentAccount['kind'];
/** Each agent's own name for the folder of a login. */
const FOLDER_WORDS: Record<Kind, string> = { claude: 'config folder', codex: 'home folder' };

/**
 * The order matters: if the removal fails, the rejection skips both the reload and the success
 * message, and reaches the saveWithToast() call around it.
 */
async function removeAccount({ id, label }: AgentAccount): Promise<void> {
  await window.qv.accounts.remove(id);
  await useAgentAccounts.getState().load();
  toast.success(`Removed ${label}. Its folder was not touched.`);
}

/**
 * The label being typed is local to each group, so text in one agent's form does not appear in the
 * other's.
 */
function AccountsOfKind({ kind }: { kind: Kind }) {
  const { name, accountVariable: variable } = agentOf(kind);
  const folderWord = FOLDER_WORDS[kind];
  const { accounts, limits, load } = useAgentAccounts();
  const [label, setLabel] = useState('');
  function add(event: FormEvent): void {
    event.preventDefault();
    // accounts.length counts the accounts of every kind, as does the check that disables the
    // button. With a limit of 10, 6 of one kind and 4 of the other block both forms. The filter by
    // kind below is only for display.
    const error = accountFormError(label, accounts.length, limits);
    if (error) return void toast.error(error);
    void saveWithToast(async () => {
      // Only the kind and the trimmed label are sent. The folder is not chosen in this component.
      const added = await window.qv.accounts.add(kind, label.trim());
      // An empty result means that nothing was added and is not treated as an error. The label
      // then stays in the field for another try.
      if (added) {
        setLabel('');
        toast.success(`Added ${added.label}`);
      }
      // Runs whether or not an account was added, but is skipped if the call above throws.
      await load();
    });
  }
  return (
    <SettingsSection
      title={name}
      description={`Each account is a ${name} ${folderWord} with its own login (${variable}). Sign in once in a terminal with ${variable} set to the folder, then add it here.`}
    >
      {accounts
        .filter(account => account.kind === kind)
        .map(account => (
          <SettingsRow key={account.id} label={<AgentLabel toolId={kind} name={account.label} />} hint={account.dir}>
            <IconButton
              label={`Remove ${account.label}`}
              tooltip="Remove"
              icon={<Trash2 />}
              onClick={() => saveWithToast(() => removeAccount(account))}
            />
          </SettingsRow>
        ))}
      <form onSubmit={add}>
        <SettingsRow label="Add an account" hint={`Pick the ${folderWord}; the label shows in the chat and new tab menus.`}>
          <TextField
            className="w-44"
            aria-label={`${name} account label`}
            placeholder="Label, for example Work"
            value={label}
            onChange={event => setLabel(event.target.value)}
          />
          <Button type="submit" icon={<FolderOpen />} disabled={accounts.length >= limits.maxAccounts}>
            Choose folder
          </Button>
        </SettingsRow>
      </form>
    </SettingsSection>
  );
}

export function AgentAccountsSection() {
  // This is the total for the footer. An error from the store is shown above the groups, which
  // stay visible, and its retry calls the same load() as they do.
  const accounts = useAccountsOf();
  const { error, limits, load } = useAgentAccounts();
  return (
    <>
      {error && <InlineError message={error} onRetry={load} />}
      {agentsWith('accountVariable').map(kind => (
        <AccountsOfKind key={kind} kind={kind} />
      ))}
      <StatusLine>
        {accounts.length} of {limits.maxAccounts} accounts used.
      </StatusLine>
    </>
  );
}

/*
 * Edits how many characters of a wiki page agents read. The typed text is held apart from the
 * saved value and checked on each render. Submitting sends it as a number, then reports to the
 * parent, which passes the new value down.
 */
import { useState, type FormEvent } from 'react';
import { WIKI_PAGE_LIMIT_DEFAULT } from '#contract/settings.js';
import { Button } from '../../../kit/button.js';
import { SettingsRow, SettingsSection } from '../../../kit/settings-rows.js';
import { TextField } from '../../../kit/text-field.js';
import { toast } from '../../../kit/toaster.js';
import { useSaving } from '../../../shared/fields/use-saving.js';
import { WIKI_LIMIT_RANGE, wikiLimitError } from '../form-errors.js';

const HINT = `Characters, ${WIKI_LIMIT_RANGE}. Default ${WIKI_PAGE_LIMIT_DEFAULT.toLocaleString()}.`;

export function WikiLimitSetting({
  value = WIKI_PAGE_LIMIT_DEFAULT,
  onChanged,
}: {
  value: number | undefined;
  onChanged: () => void;
}) {
  // Undefined until the user types, so the field follows the value prop. An emptied field is an
  // empty string, which ?? keeps, so it doesn't jump back to the saved number.
  const [typed, setTyped] = useState<string>();
  const [saving, save] = useSaving();
  const text = typed ?? String(value);
  const error = wikiLimitError(text);
  // Compares numbers, not texts: with 5000 saved, typing 5000 again leaves Save disabled.
  const canSave = !error && Number(text) !== value;
  function submit(event: FormEvent): void {
    event.preventDefault();
    // The form can also be submitted with Enter, so the disabled button isn't the sole guard.
    if (!canSave) return;
    void save(async () => {
      await window.qv.setAgentWikiPageLimit(Number(text));
      toast.success('Agent wiki page limit saved');
      onChanged();
    });
  }
  return (
    <SettingsSection
      title="Wiki pages"
      description="Agents read wiki pages up to this many characters. A longer page is read cut, and agents may only append to it, not replace it, so they never drop the part they did not see."
    >
      <form onSubmit={submit}>
        <SettingsRow label="Agent wiki page limit" hint={HINT} error={error}>
          <TextField
            className="w-24 tabular-nums"
            inputMode="numeric"
            aria-label="Agent wiki page limit"
            aria-invalid={error !== null}
            value={text}
            onChange={event => setTyped(event.target.value)}
          />
          <Button type="submit" busy={saving} disabled={!canSave}>
            Save
          </Button>
        </SettingsRow>
      </form>
    </SettingsSection>
  );
}

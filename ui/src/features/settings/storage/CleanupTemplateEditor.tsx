import { OS_PLACEHOLDER, templateError, type TemplateInfo } from '#contract/storage.js';
import { useAnswer } from '../../../api/answer.js';
import { Badge } from '../../../kit/badge.js';
import { Button } from '../../../kit/button.js';
import { cx } from '../../../kit/cx.js';
import { Disclosure } from '../../../kit/disclosure.js';
import { Skeleton } from '../../../kit/skeleton.js';
import { TextArea } from '../../../kit/text-area.js';
import { toast } from '../../../kit/toaster.js';
import { ViewState } from '../../../kit/view-state.js';
import { useSentDraft } from '../../../shared/fields/use-sent-draft.js';
import { draftOf } from '../../../stores/drafts.js';

const DRAFT_KEY = 'clean-up template';

export function CleanupTemplateEditor() {
  const info = useAnswer(() => window.qv.storage.getTemplate(), []);
  const { value: text, setValue, send, isSending } = useSentDraft(DRAFT_KEY, info.value?.template ?? '');
  const store = (template: string, success: string) =>
    void send(async () => {
      const stored = await window.qv.storage.setTemplate(template);
      info.patch(() => stored);
      toast.success(success);
    });

  function editor({ template, defaultTemplate, placeholder, maxLength }: TemplateInfo) {
    const error = templateError(text);
    const isDefault = text === defaultTemplate;
    return (
      <div className="flex flex-col gap-2 pb-3">
        <p className="text-muted-foreground">
          {placeholder} is replaced with the report file and {OS_PLACEHOLDER} with your platform.
        </p>
        <TextArea
          className="font-mono text-sm"
          aria-label="Cleanup prompt template"
          aria-invalid={error !== null}
          spellCheck={false}
          rows={10}
          value={text}
          onChange={event => setValue(event.target.value)}
        />
        <div className="flex flex-wrap items-center justify-end gap-2">
          <p className={cx('flex-1 basis-40 text-sm', error ? 'text-destructive' : 'text-muted-foreground')}>
            {error ?? `${text.length} of ${maxLength} characters`}
          </p>
          <Button disabled={isDefault || isSending} onClick={() => store('', 'Template reset to default')}>
            Reset to default
          </Button>
          <Button
            disabled={text === template || error !== null || isSending}
            onClick={() => store(isDefault ? '' : text, 'Template saved')}
          >
            Save
          </Button>
        </div>
      </div>
    );
  }

  const title = (
    <>
      Advanced <span className="ml-1 font-normal text-muted-foreground">Edit the cleanup prompt your agent receives.</span>
    </>
  );
  return (
    <Disclosure
      className="rounded-lg border bg-card px-3 py-0.5"
      title={title}
      defaultOpen={draftOf(DRAFT_KEY) !== undefined}
      trailing={info.value?.stored && <Badge>Customized</Badge>}
    >
      <ViewState {...info} placeholder={<Skeleton className="mb-3 h-52" />}>
        {editor}
      </ViewState>
    </Disclosure>
  );
}

/*
 * Greets the user with a question that names the current project, a composer without a chat, and a
 * row of suggestions. A click on a suggestion sends its text at once through the chat store, with
 * the project of the workbench. Which suggestions appear depends on the access chosen in the same
 * store.
 */
import { toast } from '../../kit/toaster.js';
import { useHomeChat } from '../../stores/chat/home-chat.js';
import { useWorkbench } from '../../stores/workbench.js';
import { HOME_SUGGESTIONS, READ_ONLY_SUGGESTIONS } from './chat-choices.js';
import { Composer } from './composer/Composer.js';

/** The text on the Home screen while no chat is open. */
export function HomeHero() {
  const project = useWorkbench(state => state.project);
  // The selector returns a boolean, so other changes of the store do not render this again.
  const readOnly = useHomeChat(({ access }) => access === 'read');
  const send = useHomeChat(state => state.send);
  function begin(text: string): void {
    // A returned text means that nothing was started, and it is shown as the reason.
    const refusal = send(text, project);
    if (refusal) toast.error(refusal);
  }
  return (
    <div className="mx-auto flex w-full max-w-[44rem] flex-col">
      <h2 className="mb-6 text-center text-2xl font-semibold tracking-tight text-balance @max-[480px]:text-xl">
        What should we get done
        {project && (
          <>
            {' in '}
            <bdi className="underline decoration-faint decoration-dotted decoration-2 underline-offset-6">{project.name}</bdi>
          </>
        )}
        ?
      </h2>
      <Composer />
      <div className="mt-3 flex flex-wrap justify-center gap-1.5">
        {(readOnly ? READ_ONLY_SUGGESTIONS : HOME_SUGGESTIONS).map(text => (
          <button
            key={text}
            type="button"
            onClick={() => begin(text)}
            className="rounded-[14px] border px-3 py-[5px] text-sm text-muted-foreground transition-colors hover:bg-hover hover:text-foreground"
          >
            {text}
          </button>
        ))}
      </div>
    </div>
  );
}

import { useAnswer } from '../../../api/answer.js';
import type { Source } from '../../../api/source.js';
import { wikiMentionUsers } from '../../../api/wiki-teamwork.js';
import { InlineError } from '../../../kit/inline-error.js';
import { Select, type Option, type SelectProps } from '../../../kit/select.js';

interface PersonSelectProps extends Omit<SelectProps, 'options'> {
  source: Source;
  /** A first choice that means nobody. */
  nobody?: Option;
}

/** Offers everybody who can be assigned or asked. Its value is a user id as text. */
export function PersonSelect({ source, nobody, ...select }: PersonSelectProps) {
  const { value = [], error, loading, reload } = useAnswer(() => wikiMentionUsers('', source), [source]);
  const people = value.map(({ id, name }) => ({ value: String(id), label: name }));
  return (
    <>
      <Select options={nobody ? [nobody, ...people] : people} {...select} />
      {error && (
        <InlineError
          className="col-span-full"
          message={`Could not load the people: ${error}`}
          onRetry={reload}
          retrying={loading}
        />
      )}
    </>
  );
}

import { useAnswer } from '../../../api/answer.js';
import type { Source } from '../../../api/source.js';
import { wikiMentionUsers } from '../../../api/wiki-teamwork.js';
import type { Option } from '../../../kit/select.js';

/** Everybody who can be assigned or asked, as choices of a select; none after a failure. */
export function useWikiPeople(source: Source): Option[] {
  const { value = [] } = useAnswer(() => wikiMentionUsers('', source), [source]);
  return value.map(({ id, name }) => ({ value: String(id), label: name }));
}

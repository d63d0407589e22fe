// A long answer is rendered in sections, so that each new piece of a streamed answer costs only the parsing of the last section.

/** Each section is parsed separately, which is not worth it for a single line. */
const MIN_SECTION_CHARS = 400;
const LIST_MARKER = /^(?:[-*+]|\d{1,9}[.)])(?:\s|$)/;
const FENCE_OPENING = /^ {0,3}(?:(?:[-*+]|\d{1,9}[.)]) +)?(`{3,}(?=[^`]*$)|~{3,})/;
/** The target of a link or the text of a footnote, which applies to the whole text. */
const DEFINITION = /^ {0,3}\[[^\]]+\]:/;

function closesFence(line: string, opening: RegExpExecArray): boolean {
  const [start, marks = ''] = opening;
  const [, indent = '', closing = ''] = /^( *)(`+|~+)\s*$/.exec(line) ?? [];
  return closing.startsWith(marks) && indent.length <= start.length - marks.length + 3;
}

/** Cuts only where no block can continue: after a blank line outside code, before a line that is neither indented nor a list item. */
export function markdownSections(text: string): string[] {
  const sections: string[] = [];
  let start = 0;
  let at = 0;
  let afterBlank = false;
  let fence: RegExpExecArray | null = null;
  for (const line of text.split('\n')) {
    if (fence) {
      if (closesFence(line, fence)) fence = null;
    } else {
      if (DEFINITION.test(line)) return [text];
      if (afterBlank && at - start >= MIN_SECTION_CHARS && /^\S/.test(line) && !LIST_MARKER.test(line)) {
        sections.push(text.slice(start, at));
        start = at;
      }
      fence = FENCE_OPENING.exec(line);
    }
    afterBlank = !line.trim();
    at += line.length + 1;
  }
  return [...sections, text.slice(start)];
}

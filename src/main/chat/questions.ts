// An agent's questions to the user, shortened for a card, and the user's answers.
import { MAX_ANSWER_CHARS, type PromptQuestion } from '../../contract/chat.js';
import { cut } from '../../contract/text.js';
import { listOf, recordOf, textOf } from '../../contract/values.js';

const MAX_QUESTIONS = 4;
const MAX_OPTIONS = 8;
const MAX_QUESTION_CHARS = 500;
export const MAX_LABEL_CHARS = 200;
export const MAX_DESCRIPTION_CHARS = 300;

export interface AskedQuestion {
  /** The full text, under which the agent expects the answer. */
  asked: string;
  shown: PromptQuestion;
}

const optionsOf = (options: unknown): PromptQuestion['options'] =>
  listOf(options)
    .slice(0, MAX_OPTIONS)
    .map(recordOf)
    .filter(({ label }) => typeof label === 'string')
    .map(({ label, description }) => ({
      label: cut(textOf(label), MAX_LABEL_CHARS),
      description: cut(textOf(description), MAX_DESCRIPTION_CHARS),
    }));

export function questionsOf(input: Record<string, unknown>): AskedQuestion[] {
  const questions: AskedQuestion[] = [];
  for (const entry of listOf(input['questions']).slice(0, MAX_QUESTIONS).map(recordOf)) {
    const asked = textOf(entry['question']);
    const question = cut(asked, MAX_QUESTION_CHARS);
    if (!asked.trim() || questions.some(({ shown }) => shown.question === question)) continue;
    const header = cut(textOf(entry['header']), MAX_LABEL_CHARS);
    const shown = { question, header, options: optionsOf(entry['options']), multiSelect: Boolean(entry['multiSelect']) };
    questions.push({ asked, shown });
  }
  return questions;
}

/** Returns each question as the agent asked it, with its answer. Fails if one has none. */
export function answersTo(questions: AskedQuestion[], given: unknown): [question: string, answer: string][] {
  return questions.map(({ asked, shown }) => {
    const answer = cut(textOf(recordOf(given)[shown.question]).trim(), MAX_ANSWER_CHARS);
    if (!answer) throw new Error('Answer every question.');
    return [asked, answer];
  });
}

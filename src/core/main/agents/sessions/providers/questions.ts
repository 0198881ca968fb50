/** Questions as each tool asks them, in the common form, and the person's answers in the tool's. */
import {
  validateAgentQuestionAnswer,
  validateAgentQuestionRequest,
  type AgentQuestion,
  type AgentQuestionAnswer,
  type AgentQuestionRequest,
} from '#contracts/shared/ai-tasks/questions.ts';
import { AGENT_QUESTION_LIMITS } from '#contracts/shared/ai-tasks/limits.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import type { ProviderRecord } from './contract.ts';

/** "ask_user" is a tool of the host, whose questions have the common form already. */
export type QuestionTool = 'AskUserQuestion' | 'request_user_input' | 'ask_user';

/**
 * Told apart by `'request' in`, as `providerQuestionAnswer` does.
 */
export type AdaptedQuestion =
  | { readonly request: AgentQuestionRequest }
  /** For the person to read, when no form can be made of it. */
  | { readonly text: string };

/**
 * Entries that are no records drop out, so positions count only the records. Asking and answering
 * both read through this, which keeps their positions equal.
 */
const recordsIn = (value: unknown): ProviderRecord[] => (Array.isArray(value) ? value.filter(isRecord) : []);
const textOf = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

/**
 * Ids come from positions, not from the tool: the second question is `question-2`, its first
 * option `option-1`. `providerQuestionAnswer` relies on this order to find the tool's own entries
 * again.
 */
function adaptedQuestion(question: ProviderRecord, index: number, name: QuestionTool): AgentQuestion {
  const options = recordsIn(question['options']).map((option, position) => {
    const [label, description] = [textOf(option['label']), textOf(option['description'])];
    // "Yes" with the description "Keep it" reads "Yes — Keep it", cut to the limit. This is for
    // display; the answer goes back with the tool's own label.
    const whole = description === '' ? label : `${label} — ${description}`;
    return { id: `option-${position + 1}`, label: whole.slice(0, AGENT_QUESTION_LIMITS.label) };
  });
  // Without options the person can only write, so `multiSelect` no longer matters and `allowOther`
  // stays false.
  const isOpen = options.length === 0;
  return {
    id: `question-${index + 1}`,
    prompt: textOf(question['question']),
    mode: isOpen ? 'text' : question['multiSelect'] === true ? 'multi' : 'single',
    options,
    allowOther: !isOpen && (name === 'AskUserQuestion' || question['isOther'] === true),
  };
}

export function adaptProviderQuestion(name: QuestionTool, input: ProviderRecord, requestId: string): AdaptedQuestion {
  // For "ask_user" the filtered list serves only the text fallback. Its request takes the
  // questions unfiltered, so validation sees every entry as it came.
  const questions = recordsIn(input['questions']);
  const request =
    name === 'ask_user'
      ? { requestId, questions: input['questions'] }
      : { requestId, questions: questions.map((question, index) => adaptedQuestion(question, index, name)) };
  if (validateAgentQuestionRequest(request)) return { request };
  const lines = questions.flatMap((question) => [
    textOf(question['question'] ?? question['prompt']),
    ...recordsIn(question['options']).map((option) => `- ${textOf(option['label'])}`),
  ]);
  // When no question or label gave a line, the person gets the whole input as JSON instead of
  // nothing.
  return { text: lines.filter(Boolean).join('\n') || JSON.stringify(input) };
}

/** `inputText` is the tool's own question, as it was kept when it came. */
export function providerQuestionAnswer(
  name: QuestionTool,
  inputText: string,
  request: AgentQuestionRequest,
  answer: unknown,
): ProviderRecord {
  if (!validateAgentQuestionAnswer(request, answer)) throw new Error('agent_question_answer_invalid');
  if (name === 'ask_user') return answer as AgentQuestionAnswer & ProviderRecord;
  const input = JSON.parse(inputText) as ProviderRecord;
  // The request is built anew from the kept input and must match as JSON, key order included. Only
  // then do the positions in `request` also hold for `asked`.
  const again = adaptProviderQuestion(name, input, request.requestId);
  if (!('request' in again) || JSON.stringify(again.request) !== JSON.stringify(request))
    throw new Error('agent_question_request_conflict');
  const asked = recordsIn(input['questions']);
  const entries = answer.answers.map(({ questionId, selected, text }): [string, unknown] => {
    // `question-2` is found at position 1 and so leads to `asked[1]`, the tool's second question.
    const position = request.questions.findIndex(({ id }) => id === questionId);
    const question = asked[position] ?? {};
    const options = recordsIn(question['options']);
    const chosen = selected.map((optionId) => {
      // Likewise `option-3` gives place 2, and the label is read from the tool's input, untrimmed
      // and without its description.
      const place = request.questions[position]?.options.findIndex(({ id }) => id === optionId) ?? -1;
      return String(options[place]?.['label']);
    });
    // The person's own words come after the chosen labels.
    const values = text === null ? chosen : [...chosen, text];
    // With "A" and "B" chosen, "request_user_input" gets `{ answers: ['A', 'B'] }` under the
    // question's id, while "AskUserQuestion" gets the single text "A, B" under the question's
    // wording.
    return name === 'request_user_input'
      ? [String(question['id']), { answers: values }]
      : [String(question['question']), values.join(', ')];
  });
  return { answers: Object.fromEntries(entries) };
}

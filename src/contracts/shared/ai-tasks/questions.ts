/** What an agent or a tool of the host asks the person, and how an answer must fit it. */
import { exactArrayValues, hasExactKeys, isRecord } from '../records/members.ts';
import { oneOf, text } from '../records/shapes.ts';
import { inspectAiTaskGraph } from './graph.ts';
import { AGENT_QUESTION_LIMITS as LIMITS } from './limits.ts';
import { isAgentSourceId } from './values.ts';

export interface AgentQuestionOption {
  readonly id: string;
  readonly label: string;
}

export interface AgentQuestion {
  readonly id: string;
  readonly prompt: string;
  readonly mode: 'single' | 'multi' | 'order' | 'text';
  readonly options: readonly AgentQuestionOption[];
  /** The person may type an answer of their own. */
  readonly allowOther: boolean;
}

export interface AgentQuestionRequest {
  readonly requestId: string;
  readonly questions: readonly AgentQuestion[];
}

export interface AgentQuestionAnswer {
  readonly requestId: string;
  readonly answers: readonly {
    readonly questionId: string;
    /** In the person's order. */
    readonly selected: readonly string[];
    readonly text: string | null;
  }[];
}

const isMode = oneOf('single', 'multi', 'order', 'text');
const isPrompt = text(1, LIMITS.prompt);
const isLabel = text(1, LIMITS.label);
const isAnswerText = text(0, LIMITS.answerText);

/** A plain record of exactly these members, none of them hidden or computed. */
export function isExactPlainRecord(value: unknown, keys: readonly string[]): value is Record<string, unknown> {
  return isRecord(value) && hasExactKeys(value, keys);
}

/** A plain list of at most so many elements, each of which passes. */
function isListOf(value: unknown, max: number, test: (element: unknown) => boolean): value is unknown[] {
  return exactArrayValues(value, max)?.every(test) ?? false;
}

/**
 * Records the id as it accepts it, so a second call with the same id fails. Set.add returns the
 * set, which makes the last comparison true whenever it is reached.
 */
function isFresh(seen: Set<unknown>, id: unknown): boolean {
  return isAgentSourceId(id) && !seen.has(id) && seen.add(id) !== undefined;
}

/**
 * Leaves the question's own id untested; validateAgentQuestionRequest passes it to isFresh, which
 * also compares it with the other questions.
 */
function isQuestion(value: unknown): value is AgentQuestion {
  if (!isExactPlainRecord(value, ['id', 'prompt', 'mode', 'options', 'allowOther'])) return false;
  const { prompt, mode, options, allowOther } = value;
  // Made anew for each question, so two questions may use the same option ids.
  const ids = new Set();
  const isOption = (option: unknown): boolean =>
    isExactPlainRecord(option, ['id', 'label']) && isFresh(ids, option['id']) && isLabel(option['label']);
  if (!isPrompt(prompt) || !isMode(mode) || typeof allowOther !== 'boolean') return false;
  if (!isListOf(options, LIMITS.options, isOption)) return false;
  // A text question has nothing to choose from, while the other modes need at least two options.
  // An order is made of the given options alone, so it excludes a typed answer.
  if (mode === 'text') return options.length === 0 && !allowOther;
  return options.length >= 2 && !(mode === 'order' && allowOther);
}

export function validateAgentQuestionRequest(value: unknown): value is AgentQuestionRequest {
  if (!inspectAiTaskGraph(value, LIMITS.bytes).ok || !isExactPlainRecord(value, ['requestId', 'questions']))
    return false;
  // Filled by isFresh while the list is tested, so its size must be read last. A size of zero
  // means that there was no question.
  const ids = new Set();
  return (
    isAgentSourceId(value['requestId']) &&
    isListOf(value['questions'], LIMITS.questions, (question) => isQuestion(question) && isFresh(ids, question.id)) &&
    ids.size > 0
  );
}

/** Every question of the request is answered once, within what it allows. */
export function validateAgentQuestionAnswer(request: unknown, value: unknown): value is AgentQuestionAnswer {
  if (!validateAgentQuestionRequest(request) || !inspectAiTaskGraph(value, LIMITS.bytes).ok) return false;
  if (!isExactPlainRecord(value, ['requestId', 'answers']) || value['requestId'] !== request.requestId) return false;
  // Holds the questions still unanswered. An answer takes its question out, so a second answer to
  // it finds nothing, and a question left over at the end fails the whole. The answers may come in
  // any order.
  const open = new Map(request.questions.map((question) => [question.id as unknown, question]));
  const isAnswer = (answer: unknown): boolean => {
    if (!isExactPlainRecord(answer, ['questionId', 'selected', 'text'])) return false;
    const question = open.get(answer['questionId']);
    return question !== undefined && open.delete(question.id) && answersQuestion(question, answer);
  };
  return isListOf(value['answers'], LIMITS.questions, isAnswer) && open.size === 0;
}

function answersQuestion(question: AgentQuestion, answer: Readonly<Record<string, unknown>>): boolean {
  const { selected, text: typed } = answer;
  const known = new Set<unknown>(question.options.map(({ id }) => id));
  // Set.delete is true only for an option still in the set, so unknown and repeated ids fail. What
  // stays in known are the options not selected.
  if (!isListOf(selected, LIMITS.options, (id) => known.delete(id))) return false;
  if (typed !== null && !(isAnswerText(typed) && typed.trim() !== '')) return false;
  switch (question.mode) {
    case 'text':
      return typed !== null;
    // Nothing left in known means that every option was placed: with options a, b, c, the
    // selection c, a, b passes and c, a fails.
    case 'order':
      return typed === null && known.size === 0;
    default: {
      if (typed !== null && !question.allowOther) return false;
      // A typed answer counts as one choice. Where allowOther is set, one option and typed text
      // make 2, which fails in single mode and passes in multi mode.
      const choices = selected.length + (typed === null ? 0 : 1);
      return question.mode === 'single' ? choices === 1 : choices > 0;
    }
  }
}

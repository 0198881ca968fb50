/** The failures of the shown run as one bounded record for an agent. What is too large or holds a secret is refused whole. */
import type { TestResultNode } from '#contracts/shared/developer/test/results.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { redact } from '#core/shared/terminal/redaction.ts';
import {
  isFailure,
  type TestControllerSnapshot,
  type TestHandoffOutcome,
} from '../../../model/developer/test/contract.ts';
import { FAILURE_TEXT_CHARS, TEST_FAILURE_HANDOFF_LIMITS } from '../../../model/developer/test/limits.ts';

export interface TestFailureRow {
  readonly suite: string;
  readonly name: string;
  readonly path: string;
  readonly line: number | null;
  readonly message: string;
  readonly output: string;
}

export interface TestFailuresContext {
  readonly version: 1;
  readonly kind: 'test-failures';
  readonly title: string;
  readonly failures: readonly TestFailureRow[];
}

export interface TestFailureIngress {
  /** Answers nothing when there is nobody to file it with. */
  file(context: TestFailuresContext): Promise<TestHandoffOutcome> | undefined;
}

type Refusal = Extract<TestHandoffOutcome, { ok: false }>;

/**
 * Keeps the uncut node, because the secret check has to see the texts before they are shortened.
 */
interface Failure {
  readonly node: TestResultNode;
  readonly suite: string;
}

/**
 * With these codes nobody could take the record. Other refusals, except the one for not being
 * shared, count as a rejected stage.
 */
const UNAVAILABLE_CODES = new Set(['task_ingress_unknown', 'task_ingress_unavailable', 'task_ingress_ambiguous']);
/**
 * The fixed part of the JSON, without the title's value and the rows. It is plain ASCII, so its
 * length is its size in bytes; a changed key or version in the context must be changed here too.
 */
const CONTEXT_BYTES = '{"version":1,"kind":"test-failures","title":,"failures":[]}'.length;
/**
 * The same for one row: the keys must be those that `failureProjection` writes.
 */
const ROW_BYTES = '{"suite":,"name":,"path":,"line":,"message":,"output":}'.length;

export class TestFailureHandoff {
  readonly #ingress: TestFailureIngress;

  constructor(ingress: TestFailureIngress) {
    this.#ingress = ingress;
  }

  /** Never rejects. */
  async stage(snapshot: TestControllerSnapshot): Promise<TestHandoffOutcome> {
    // Both the projection and the ingress call are inside, so that an error in either becomes a
    // refusal.
    try {
      const projected = projectCurrentTestFailures(snapshot);
      if (!projected.ok) return projected;
      const answer = await this.#ingress.file(projected.context);
      if (answer?.ok) return Object.freeze({ ok: true, staged: answer.staged });
      if (answer?.code === 'task_ingress_not_shared') return refusal('test_failures_not_shared');
      // No answer at all means that there was nobody to file it with.
      const isUnavailable = !answer || UNAVAILABLE_CODES.has(answer.code);
      return refusal(isUnavailable ? 'test_failures_service_unavailable' : 'test_failures_stage_rejected');
    } catch (error) {
      console.warn('[testing] the failures could not be handed on:', error);
      return refusal('test_failures_stage_failed');
    }
  }
}

/**
 * Refusals come in a fixed order: no result, too much, no failures, a secret, and last the exact
 * size. Nothing is shortened to a smaller number of rows; one row too many refuses them all.
 */
export function projectCurrentTestFailures({
  result,
  runner,
}: TestControllerSnapshot): { readonly ok: true; readonly context: TestFailuresContext } | Refusal {
  if (!result) return refusal('test_failures_invalid');
  const title = `${runner ?? 'Tests'} failures`;
  const budget = new FailureProjectionBudget(title, TEST_FAILURE_HANDOFF_LIMITS);
  const found: Failure[] = [];
  // `every` ends the walk at the first failure that the budget turns down.
  if (!result.roots.every((root) => collectFailures(root, '', found, budget)))
    return refusal('test_failures_limit_exceeded');
  if (found.length === 0) return refusal('test_failures_empty');
  if (found.some(containsSecret)) return refusal('test_failures_secret_rejected');
  const failures = Object.freeze(found.map(({ node, suite }) => failureProjection(node, suite)));
  const context = Object.freeze({ version: 1, kind: 'test-failures', title, failures } as const);
  // The budget adds up parts; this measures the text as it is written, and so has the last word.
  if (utf8Length(JSON.stringify(context)) > TEST_FAILURE_HANDOFF_LIMITS.maxRequestBytes)
    return refusal('test_failures_limit_exceeded');
  return Object.freeze({ ok: true, context });
}

/** Counts the bytes of the written context row by row, so that a huge result is refused early. */
export class FailureProjectionBudget {
  readonly #limits: { readonly maxFailures: number; readonly maxRequestBytes: number };
  #bytes: number;
  #count = 0;

  constructor(title: string, limits: { readonly maxFailures: number; readonly maxRequestBytes: number }) {
    this.#limits = limits;
    // Starts with the empty record and its title, quotes and escapes included.
    this.#bytes = CONTEXT_BYTES + writtenBytes(title);
  }

  get bytes(): number {
    return this.#bytes;
  }

  /**
   * Takes the row into the count, or answers false and leaves the count as it was.
   */
  reserve(node: TestResultNode, suite: string): boolean {
    if (this.#count >= this.#limits.maxFailures) return false;
    // Rows after the first need a comma: two rows cost twice ROW_BYTES, their values and one byte.
    let bytes = this.#bytes + ROW_BYTES + (this.#count > 0 ? 1 : 0);
    for (const value of Object.values(failureProjection(node, suite))) bytes += writtenBytes(value);
    if (bytes > this.#limits.maxRequestBytes) return false;
    this.#bytes = bytes;
    this.#count += 1;
    return true;
  }
}

/**
 * Walks the tree depth first and adds failures in the order of the tree. False means that the
 * budget is used up, and it is passed up through the callers so that nothing further is visited.
 */
function collectFailures(
  node: TestResultNode,
  parentSuite: string,
  target: Failure[],
  budget: FailureProjectionBudget,
): boolean {
  // The nearest suite wins: a test in suite `b` inside suite `a` is filed under `b`, not under
  // both names.
  const suite = node.kind === 'suite' ? node.name : parentSuite;
  // A failed suite makes no row of its own, but its children are still visited.
  if (node.kind === 'test' && isFailure(node.status)) {
    if (!budget.reserve(node, suite)) return false;
    target.push({ node, suite });
  }
  return node.children.every((child) => collectFailures(child, suite, target, budget));
}

/**
 * Shared by the budget and the final context, so that both measure the same shortened texts. A
 * missing location gives an empty path and a null line.
 */
function failureProjection(
  { name, location, message = '', output = '' }: TestResultNode,
  suite: string,
): TestFailureRow {
  return Object.freeze({
    suite: suite.slice(0, FAILURE_TEXT_CHARS.suite),
    name: name.slice(0, FAILURE_TEXT_CHARS.name),
    path: location?.path ?? '',
    line: location?.line ?? null,
    message: message.slice(0, FAILURE_TEXT_CHARS.message),
    output: output.slice(0, FAILURE_TEXT_CHARS.output),
  });
}

/** Looks at the whole texts: a secret that the cut goes through would no longer be recognised. */
function containsSecret({ node, suite }: Failure): boolean {
  return [suite, node.name, node.location?.path, node.message, node.output].some(
    (text) => text !== undefined && redact(text).count > 0,
  );
}

/**
 * The size of a value as JSON: `a"` takes five bytes, for two quotes, the letter and the escaped
 * quote.
 */
function writtenBytes(value: unknown): number {
  return utf8Length(JSON.stringify(value));
}

function refusal(code: string): Refusal {
  return Object.freeze({ ok: false, code });
}

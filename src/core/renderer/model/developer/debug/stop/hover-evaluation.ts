/*
 * Evaluates a hovered expression in the stopped frame and gives its value, or undefined when the
 * evaluation fails, is late or has been overtaken. A request notes the session and frame, lets the
 * evaluation race a timer, and then checks that nothing has moved before it hands the value over.
 * A newer request and an invalidation both advance one counter, which makes an older answer stale.
 */
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { DEBUG_HOVER_MAX_EXPRESSION_CHARS, DEBUG_HOVER_MAX_RESULT_CHARS, DEBUG_HOVER_TIMEOUT_MS } from '../limits.ts';

export interface DebugHoverContext {
  readonly sessionId: string;
  readonly frameId: number | undefined;
  readonly stopped: boolean;
  readonly supportsHover: boolean;
}

interface Evaluated {
  readonly result: string;
  readonly type?: string;
  readonly truncated?: boolean;
}

export interface DebugHoverPorts {
  readonly clock: Clock;
  readonly current: () => DebugHoverContext | undefined;
  readonly evaluate: (sessionId: string, expression: string, frameId?: number) => Promise<Evaluated | undefined>;
}

export interface DebugHoverRequest {
  readonly expression: string;
  readonly timeoutMs?: number;
  readonly isDocumentCurrent?: () => boolean;
}

export interface DebugHoverValue {
  readonly value: string;
  readonly type: string | undefined;
  readonly truncated: boolean;
}

/** The live value of what the pointer rests on. Whatever goes wrong or comes late, there is just no value. */
export class DebugHoverEvaluateWorkflow {
  readonly #ports: DebugHoverPorts;
  #generation = 0;

  constructor(ports: DebugHoverPorts) {
    this.#ports = ports;
  }

  active(): boolean {
    const context = this.#ports.current();
    return context !== undefined && context.stopped && context.supportsHover;
  }

  /**
   * The evaluation under way is not cancelled; its answer is dropped when it arrives.
   */
  invalidate(): void {
    this.#generation += 1;
  }

  async request(request: DebugHoverRequest): Promise<DebugHoverValue | undefined> {
    const { timeoutMs = DEBUG_HOVER_TIMEOUT_MS, isDocumentCurrent = () => true } = request;
    const { clock, current, evaluate } = this.#ports;
    const expression = request.expression.trim();
    const before = current();
    if (!expression || expression.length > DEBUG_HOVER_MAX_EXPRESSION_CHARS) return undefined;
    if (!before || !this.active() || !isDocumentCurrent()) return undefined;

    // Counted only after the checks above, so a refused request does not make an earlier one
    // stale.
    const generation = ++this.#generation;
    const { promise, resolve } = Promise.withResolvers<Evaluated | undefined>();
    // The first call of resolve decides and later ones do nothing, so a timeout and a rejection
    // end alike, as undefined.
    const cancelTimer = clock.after(timeoutMs, () => resolve(undefined));
    evaluate(before.sessionId, expression, before.frameId).then(resolve, () => resolve(undefined));
    const answer = await promise;
    cancelTimer();

    const after = current();
    const isSameFrame = after?.stopped && after.sessionId === before.sessionId && after.frameId === before.frameId;
    // An empty result also counts as no value.
    if (!answer?.result || generation !== this.#generation || !isSameFrame || !isDocumentCurrent()) return undefined;
    // A result of 2001 characters is cut to 2000 and marked as truncated, even if the evaluation
    // did not say so.
    return {
      value: answer.result.slice(0, DEBUG_HOVER_MAX_RESULT_CHARS),
      type: answer.type || undefined,
      truncated: answer.truncated === true || answer.result.length > DEBUG_HOVER_MAX_RESULT_CHARS,
    };
  }
}

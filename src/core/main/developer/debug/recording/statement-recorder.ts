import { RECORDED_STEP_LIMITS } from '#contracts/shared/debug/limits.ts';
import type { DebugStackFrame, DebugVariable } from '#contracts/shared/debug/records.ts';
import { RECORDING_RUN_MS } from '../limits.ts';
import type { DebugSession } from '../session/debug-session.ts';
import { StepCollector, type RecordedSteps } from './artifacts.ts';

export type RecordedSession = Pick<
  DebugSession,
  'snapshot' | 'isClosed' | 'stopRevision' | 'resume' | 'stackTrace' | 'scopes' | 'variables'
>;

/** Steps a js-debug session over its statements, and notes the stack and the variables before each. */
export class JsDebugStatementRecorder {
  readonly #session: RecordedSession;
  #wake: (() => void) | undefined;

  constructor(session: RecordedSession) {
    this.#session = session;
  }

  /** The session's state has changed, or it has closed. */
  event(): void {
    this.#wake?.();
  }

  /** Ends with the program, at a limit or with the signal. A running program is paused first, unless it is about to stop. */
  async record(signal: AbortSignal, willStop: boolean): Promise<RecordedSteps> {
    const session = this.#session;
    const collector = new StepCollector();
    const cutOff = AbortSignal.any([signal, AbortSignal.timeout(RECORDING_RUN_MS)]);
    const wake = (): void => this.event();
    cutOff.addEventListener('abort', wake);
    try {
      if (!willStop && session.snapshot.status === 'running') await session.resume('pause');
      for (let seen = -1; await this.#nextStop(seen, cutOff);) {
        seen = session.stopRevision;
        const stack = await session.stackTrace(session.snapshot.stoppedThreadId ?? 0);
        const [top] = stack;
        if (top?.filePath !== undefined && !collector.add({ stack, variables: await this.#variablesOf(top) })) break;
        if (cutOff.aborted) break;
        // The runtime's own code is left, not stepped through.
        const way = stack.some((frame) => frame.filePath !== undefined) ? 'stepOut' : 'continue';
        await session.resume(top?.filePath === undefined ? way : 'next');
      }
    } catch (error) {
      if (!this.#hasEnded()) throw error;
    } finally {
      cutOff.removeEventListener('abort', wake);
    }
    return { steps: collector.steps, truncated: !this.#hasEnded() };
  }

  #hasEnded(): boolean {
    return this.#session.isClosed || ['terminated', 'failed'].includes(this.#session.snapshot.status);
  }

  /** Answers false when none will come. */
  async #nextStop(seenRevision: number, cutOff: AbortSignal): Promise<boolean> {
    while (!cutOff.aborted && !this.#hasEnded()) {
      if (this.#session.snapshot.status === 'stopped' && this.#session.stopRevision !== seenRevision) return true;
      await new Promise<void>((resolve) => (this.#wake = resolve));
    }
    return false;
  }

  /** An inner scope's variable hides an outer one's of the same name. */
  async #variablesOf(frame: DebugStackFrame): Promise<DebugVariable[]> {
    const scopes = (await this.#session.scopes(frame.id)).filter((scope) => !scope.expensive);
    const lists = await Promise.all(scopes.map((scope) => this.#session.variables(scope.variablesReference)));
    const byName = Map.groupBy(lists.flat(), (variable) => variable.name);
    return [...byName.values()].map(([innermost]) => innermost!).slice(0, RECORDED_STEP_LIMITS.variables);
  }
}

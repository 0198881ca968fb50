/*
 * Sends requests to the session that the views show, and shares the scopes and variables read at a
 * stop. Session, thread and frame are looked up at the moment of a request, so a new selection
 * counts at once. Shared answers and assignments live in the session's slot, not in StopValues,
 * and so vanish when the slot's maps are cleared on a new state.
 */
import type { DebugEvaluation, DebugScope, DebugVariable } from '#contracts/shared/debug/records.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import type { DebugHost, Notify, VariableAssignment } from '../contract.ts';
import type { DebugSessionSlots } from '../session-slots.ts';

/** The session that the views show, and what is selected in it. */
export interface SessionRequestPorts {
  readonly host: Pick<DebugHost, 'debugEvaluate'>;
  readonly sessionId: () => string | undefined;
  readonly threadId: () => number | undefined;
  readonly frameId: () => number | undefined;
  readonly notify: Notify;
}

export function sessionRequestPorts(slots: DebugSessionSlots, host: DebugHost, notify: Notify): SessionRequestPorts {
  return {
    host,
    notify,
    sessionId: () => slots.activeId,
    // The thread that stopped stands in while none is selected; a selected id of 0 still counts.
    threadId: () => slots.active?.selectedThreadId ?? slots.active?.state.stoppedThreadId,
    frameId: () => slots.active?.selectedFrameId ?? undefined,
  };
}

/** A failure becomes a notice. */
export async function requestOnSession(
  ports: SessionRequestPorts,
  operation: (sessionId: string, threadId: number | undefined) => Promise<unknown>,
): Promise<void> {
  const sessionId = ports.sessionId();
  if (sessionId === undefined) {
    ports.notify(t('debug.noSession'));
    return;
  }
  try {
    // The await keeps a rejection within this try; a bare return would pass it to the caller
    // without a notice.
    await operation(sessionId, ports.threadId());
  } catch (error) {
    ports.notify(failureText(error), true);
  }
}

export function evaluationText({ result, truncated }: DebugEvaluation): string {
  return truncated ? `${result}…` : result;
}

/** A failure's text stands in the place of the value. */
export async function evaluateOnSession(ports: SessionRequestPorts, expression: string): Promise<string> {
  const sessionId = ports.sessionId();
  if (sessionId === undefined) return '';
  // Both outcomes end in text, so a caller cannot tell a failure from a value by a rejection.
  return ports.host.debugEvaluate(sessionId, expression, ports.frameId()).then(evaluationText, failureText);
}

/** Reads scopes and variables once for each stop, however many views ask. */
export class StopValues {
  readonly #slots: DebugSessionSlots;
  readonly #host: Pick<DebugHost, 'debugScopes' | 'debugVariables'>;

  constructor(slots: DebugSessionSlots, host: Pick<DebugHost, 'debugScopes' | 'debugVariables'>) {
    this.#slots = slots;
    this.#host = host;
  }

  scopes(sessionId: string, frameId: number): Promise<readonly DebugScope[]> {
    return this.#shared(sessionId, `scopes:${frameId}`, () => this.#host.debugScopes(sessionId, frameId));
  }

  variables(sessionId: string, reference: number): Promise<readonly DebugVariable[]> {
    return this.#shared(sessionId, `variables:${reference}`, async () => {
      const variables = await this.#host.debugVariables(sessionId, reference);
      // Looked up after the wait: if the slot is gone by then, the variables pass through
      // unchanged.
      const assignments = this.#slots.get(sessionId)?.assignments;
      // js-debug lists a scope as it was at the stop, whatever it has set in it since.
      return variables.map((variable) => {
        const key = `${reference}:${variable.name}`;
        const assignment = assignments?.get(key);
        // If x was 1 and was set to 2, a listed 1 is replaced by the assigned variable. Any other
        // listed value is newer than the one replaced, so it is shown and the assignment is
        // forgotten.
        if (assignment?.before === variable.value) return assignment.after;
        assignments?.delete(key);
        return variable;
      });
    });
  }

  /** The variables of the presented stop are read again. Its scopes hold until the program goes on. */
  changed(assignment?: VariableAssignment): void {
    if (!this.#slots.active) return;
    const { answers, assignments } = this.#slots.active;
    for (const key of answers.keys()) if (key.startsWith('variables:')) answers.delete(key);
    if (!assignment) return;
    const key = `${assignment.reference}:${assignment.after.name}`;
    // The first value before any assignment is kept. Setting x from 1 to 2 and then to 3 stores
    // before 1 and after 3, because the host may still list 1.
    assignments.set(key, { ...assignment, before: assignments.get(key)?.before ?? assignment.before });
  }

  /**
   * The promise itself is stored, so a view that asks during the first read joins it. Without a
   * slot nothing is kept, and each call asks the host.
   */
  #shared<Answer>(sessionId: string, key: string, ask: () => Promise<Answer>): Promise<Answer> {
    const answers = this.#slots.get(sessionId)?.answers;
    const known = answers?.get(key) as Promise<Answer> | undefined;
    if (known) return known;
    const answer = ask();
    answers?.set(key, answer);
    // A failed read is forgotten so that the next view can try again. The comparison spares a
    // newer promise under the same key, and the caller still sees the rejection.
    answer.catch(() => answers?.get(key) === answer && answers.delete(key));
    return answer;
  }
}

import { randomUUID } from 'node:crypto';
import { codedError, debugStartCancelled, managerDisposed } from './errors.ts';
import { MAX_PENDING_DEBUG_START_ADMISSIONS } from './limits.ts';

export interface ConsumedAdmission {
  readonly admissionId: string;
  readonly signal: AbortSignal;
  /** Call it when the start has ended, however it did. */
  readonly release: () => void;
}

/** A window holds a ticket before it starts, so that it can cancel a start which has not answered yet. */
export class DebugStartAdmissions {
  readonly #entries = new Map<string, { readonly controller: AbortController; consumed: boolean }>();
  #isDisposed = false;

  claim(): string {
    if (this.#isDisposed) throw managerDisposed();
    if (this.#entries.size >= MAX_PENDING_DEBUG_START_ADMISSIONS) {
      throw codedError('VORN_DEBUG_START_LIMIT', 'Too many pending debug starts');
    }
    const admissionId = randomUUID();
    this.#entries.set(admissionId, { controller: new AbortController(), consumed: false });
    return admissionId;
  }

  consume(admissionId: string): ConsumedAdmission {
    const entry = this.#entries.get(admissionId);
    if (!entry || entry.consumed) {
      throw codedError('VORN_DEBUG_START_ADMISSION_INVALID', 'Debug start admission is missing or already used');
    }
    entry.consumed = true;
    return { admissionId, signal: entry.controller.signal, release: () => void this.#entries.delete(admissionId) };
  }

  /** One that is consumed counts until its start releases it. */
  cancel(admissionId: string): void {
    const entry = this.#entries.get(admissionId);
    entry?.controller.abort(debugStartCancelled());
    if (!entry?.consumed) this.#entries.delete(admissionId);
  }

  dispose(): void {
    this.#isDisposed = true;
    for (const admissionId of this.#entries.keys()) this.cancel(admissionId);
    this.#entries.clear();
  }
}

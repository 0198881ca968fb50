import { type AgentSessionRecord, isFinalSessionState } from '#contracts/shared/ai-tasks/ledger/sessions.ts';
import type { SessionIdentity, SessionLedger, SessionPatch } from './contract.ts';
import { FINAL_RECORD_RETRY_MS } from './limits.ts';
import { nextSessionRecord, openRequestsCancelled, sameSessionAttempt, sessionKey } from './live-session.ts';

interface FinalRecordPorts {
  readonly ledger: SessionLedger;
  readonly changed?: (record: AgentSessionRecord) => void;
}

/**
 * The last records of sessions that have ended while nothing could be stored, as on a full disk. Their tasks would
 * seem to run until the next start, so they are tried again until they are stored.
 */
export class FinalRecords {
  readonly #ports: FinalRecordPorts;
  readonly #waiting = new Map<string, { readonly identity: SessionIdentity; readonly patch: SessionPatch }>();
  #timer: NodeJS.Timeout | undefined;

  constructor(ports: FinalRecordPorts) {
    this.#ports = ports;
  }

  add(identity: SessionIdentity, patch: SessionPatch): void {
    this.#waiting.set(sessionKey(identity), { identity, patch });
    this.#timer ??= setInterval(() => {
      for (const { identity: each } of this.#waiting.values()) this.store(each).catch(() => undefined);
      if (this.#waiting.size === 0) this.close();
    }, FINAL_RECORD_RETRY_MS).unref();
  }

  /** False when none of this attempt waits. */
  async store(identity: SessionIdentity): Promise<boolean> {
    const key = sessionKey(identity);
    const waiting = this.#waiting.get(key);
    if (!waiting || !sameSessionAttempt(waiting.identity, identity)) return false;
    const { ledger, changed } = this.#ports;
    const stored = ledger.read(identity);
    if (stored && sameSessionAttempt(stored, identity) && !isFinalSessionState(stored.state)) {
      const next = nextSessionRecord(stored, { ...waiting.patch, ...openRequestsCancelled(stored) });
      if (!(await ledger.compareAndSwap(identity, stored.revision, next)))
        throw new Error('agent_session_ledger_conflict');
      changed?.(next);
    }
    if (this.#waiting.get(key) === waiting) this.#waiting.delete(key);
    return true;
  }

  /** The task's next session begins. */
  forget(identity: SessionIdentity): void {
    this.#waiting.delete(sessionKey(identity));
  }

  close(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
  }
}

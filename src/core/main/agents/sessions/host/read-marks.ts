/** How far the person has read a session, running or over. */
import type { AgentSessionRecord } from '#contracts/shared/ai-tasks/ledger/sessions.ts';
import { isWholeNumber } from '#contracts/shared/records/members.ts';
import type { DefaultResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import type { LiveSession, SessionHostPorts, SessionIdentity, SessionPatch } from './contract.ts';
import { nextSessionRecord, sameSessionAttempt } from './live-session.ts';

/**
 * Moves the read mark of a session forward, by one of two routes. A live session takes it through
 * its own queue and publish, while one that is over is changed directly in the ledger. Either way
 * the attempt must match and the mark must pass the same check against the record as it stands at
 * that moment.
 */
export interface ReadMarkPorts extends Pick<SessionHostPorts, 'ledger' | 'changed'> {
  readonly closed: boolean;
  /** Ends what still writes when the host closes. */
  readonly writes: DefaultResourceScope;
  enqueue(work: () => Promise<void>): Promise<void>;
  publish(patch: SessionPatch): Promise<void>;
}

/** It never goes back, and never beyond what there is. */
function assertMark({ readSeq, lastSeq }: AgentSessionRecord, seq: unknown): asserts seq is number {
  if (!isWholeNumber(seq, readSeq, lastSeq)) throw new Error('agent_session_read_watermark_invalid');
}

const stale = (): Error => new Error('agent_session_stale');

export async function markSessionRead(
  identity: SessionIdentity,
  seq: unknown,
  live: LiveSession | undefined,
  ports: ReadMarkPorts,
): Promise<void> {
  if (live) {
    if (!sameSessionAttempt(live.binding, identity)) throw stale();
    // The mark is checked inside the queued work, since work ahead of it may still replace the
    // record and move lastSeq.
    return await ports.enqueue(async () => {
      if (!live.record) throw new Error('agent_session_not_started');
      assertMark(live.record, seq);
      await ports.publish({ readSeq: seq });
    });
  }
  if (ports.closed) throw stale();
  await ports.writes.run(async (signal) => {
    const stored = ports.ledger.read(identity);
    if (signal.aborted || !stored || !sameSessionAttempt(stored, identity)) throw stale();
    assertMark(stored, seq);
    const next = nextSessionRecord(stored, { readSeq: seq });
    // The swap names the revision that was read. With 7 stored, next carries 8, and a write that
    // came between makes this fail as stale instead of being overwritten.
    if (!(await ports.ledger.compareAndSwap(identity, stored.revision, next))) throw stale();
    if (!signal.aborted) ports.changed?.(next);
  });
}

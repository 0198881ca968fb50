/*
 * Elects one leader through a small state file that is read and written only under a lock file.
 * Each operation goes through `#locked`, which reads the clock, takes the lock, loads the state
 * and lets the operation decide. A caller gets a token from `acquire`, passes it to the other
 * operations and extends the lease with `renew` before it ends. Tokens are compared with the
 * stored leader by epoch, instance and incarnation, so one from an earlier acquisition stops
 * working as soon as a new one is stored.
 */
import path from 'node:path';
import { isIdentifier } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  having,
  nullable,
  oneOf,
  shape,
  type Tested,
  wholeNumber,
} from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { VersionedDocumentStore } from '../../../filesystem/durable/versioned-document-store.ts';
import { LOCK_STALE_MS, MAX_ELECTION_BYTES, PLUGIN_CONFIG_AUTOMATION_LEASE_MS } from './limits.ts';
import { OwnerFileLock, readClock } from './owner-lock.ts';

export const PLUGIN_CONFIG_AUTOMATION_ELECTION_FILENAME = 'plugin-config-automation-election.json';

const VERSION = 1;

const isLeaderToken = shape({
  instanceId: isIdentifier,
  incarnationId: isIdentifier,
  /** Grows with every new acquisition, and so tells a late holder from the present one. */
  fencingEpoch: wholeNumber(1),
  leaseExpiresAtMs: wholeNumber(),
});
export type ConfigAutomationLeader = Tested<typeof isLeaderToken>;

/**
 * A leader's epoch may not lie above the counter. With the counter at 4 and a leader at 5, the
 * next acquisition would get 5 again, and two holders would share an epoch.
 */
const isState = having(
  shape({
    schemaVersion: oneOf(VERSION),
    /** Of the latest acquisition; the next one gets this and one more. */
    nextFencingEpoch: wholeNumber(),
    leader: nullable(isLeaderToken),
  }),
  ({ leader, nextFencingEpoch }) => !leader || leader.fencingEpoch <= nextFencingEpoch,
);
type ElectionState = Tested<typeof isState>;

export interface PluginConfigAutomationElectionOptions {
  /** The user-data directory. */
  readonly directory: string;
  readonly instanceId: string;
  /** Another for each life of the instance. */
  readonly incarnationId: string;
  readonly leaseMs?: number | undefined;
  readonly lockStaleMs?: number | undefined;
  /**
   * Expiry times are stored in the file and compared by other processes, so their clocks must
   * count from the same origin, as `Date.now` does.
   */
  readonly clock?: (() => number) | undefined;
  readonly createId?: (() => string) | undefined;
}

export type ElectedCommit<Answer> =
  | { readonly ok: true; readonly value: Answer }
  | { readonly ok: false; readonly reason: 'not-leader' | 'unavailable' };

const UNAVAILABLE = Object.freeze({ ok: false, reason: 'unavailable' } as const);
/**
 * Refuses zero, negative numbers, fractions, NaN and Infinity.
 */
const isDuration = (value: number): boolean => Number.isSafeInteger(value) && value > 0;

/**
 * Lets one process of the profile at a time carry out automations. Every operation is synchronous and never throws; a
 * busy lock and a file that can't be read answer like a lost election.
 */
export class PluginConfigAutomationElection {
  readonly #options: PluginConfigAutomationElectionOptions;
  readonly #leaseMs: number;
  readonly #lock: OwnerFileLock;
  readonly #store: VersionedDocumentStore<ElectionState>;

  constructor(options: PluginConfigAutomationElectionOptions) {
    const { directory, instanceId, incarnationId, createId } = options;
    const { leaseMs = PLUGIN_CONFIG_AUTOMATION_LEASE_MS, lockStaleMs = LOCK_STALE_MS } = options;
    // The constructor does throw. An id that fails here would also fail `isState` once written,
    // and so make the file unreadable for the others.
    if (!isIdentifier(instanceId) || !isIdentifier(incarnationId)) {
      throw new TypeError('invalid automation election identity');
    }
    if (!isDuration(leaseMs)) throw new TypeError('invalid automation lease duration');
    if (!isDuration(lockStaleMs)) throw new TypeError('invalid automation lock timeout');
    this.#options = options;
    this.#leaseMs = leaseMs;
    this.#lock = new OwnerFileLock({
      directory,
      name: '.plugin-config-automation-election.lock',
      lockStaleMs,
      createId,
      nonceRefusal: 'invalid automation lock nonce',
    });
    this.#store = new VersionedDocumentStore({
      file: path.join(directory, PLUGIN_CONFIG_AUTOMATION_ELECTION_FILENAME),
      maxBytes: MAX_ELECTION_BYTES,
      mode: 0o600,
      schema: {
        version: VERSION,
        parse(text) {
          const state: unknown = JSON.parse(text);
          return isState(state) ? state : null;
        },
      },
    });
  }

  /** Again the same token while this instance holds the lease; null while another does. */
  acquire(): ConfigAutomationLeader | null {
    const { instanceId, incarnationId } = this.#options;
    const answer = this.#locked((state, now) => {
      const { leader, nextFencingEpoch } = state;
      // The lease ends at the very millisecond it names: one that expires at 5000 is free when the
      // clock reads 5000.
      if (leader && leader.leaseExpiresAtMs > now) {
        // Both ids must agree. A restarted instance with a new incarnation id has to wait for the
        // lease of its former life like anybody else.
        const isOurs = leader.instanceId === instanceId && leader.incarnationId === incarnationId;
        // The expiry stays as it was; only `renew` moves it.
        return isOurs ? Object.freeze({ ...leader }) : null;
      }
      // With a lease of 30000 ms, an acquisition at 1000 lasts until 31000. If the counter stood
      // at 4, it gets epoch 5, and 5 becomes the new counter.
      const leaseExpiresAtMs = now + this.#leaseMs;
      const fencingEpoch = nextFencingEpoch + 1;
      if (!Number.isSafeInteger(fencingEpoch) || !Number.isSafeInteger(leaseExpiresAtMs)) return null;
      const token = Object.freeze({ instanceId, incarnationId, fencingEpoch, leaseExpiresAtMs });
      // Written before the token is returned, so no caller holds a token that the file doesn't
      // know.
      this.#write({ schemaVersion: VERSION, nextFencingEpoch: fencingEpoch, leader: token });
      return token;
    });
    return answer.ok ? answer.value : null;
  }

  renew(token: ConfigAutomationLeader): ConfigAutomationLeader | null {
    if (!isLeaderToken(token)) return null;
    const answer = this.#locked((state, now) => {
      const leaseExpiresAtMs = now + this.#leaseMs;
      // The expiry inside the token isn't looked at, only the stored one, so a token from before
      // an earlier renewal still works. A lease that has run out can't be renewed, even if nobody
      // has taken it; `acquire` then gives a new epoch.
      if (!holdsLease(state, token, now) || !Number.isSafeInteger(leaseExpiresAtMs)) return null;
      const leader = Object.freeze({ ...state.leader, leaseExpiresAtMs });
      this.#write({ ...state, leader });
      return leader;
    });
    return answer.ok ? answer.value : null;
  }

  release(token: ConfigAutomationLeader): boolean {
    if (!isLeaderToken(token)) return false;
    const answer = this.#locked((state) => {
      // Time doesn't matter here: a holder may clear its expired lease. If somebody else has
      // acquired it since, the epochs differ and their lease stays.
      if (!isSameFence(state.leader, token)) return false;
      // The counter is kept, so the next acquisition still gets a higher epoch.
      this.#write({ ...state, leader: null });
      return true;
    });
    return answer.ok && answer.value;
  }

  /**
   * True only for the moment of asking, since the lock is free again on return. Work that depends
   * on the lease belongs in `commitIfOwned`.
   */
  owns(token: ConfigAutomationLeader): boolean {
    if (!isLeaderToken(token)) return false;
    const answer = this.#locked((state, now) => holdsLease(state, token, now));
    return answer.ok && answer.value;
  }

  /** Nobody else can take the lease while `commit` runs. "unavailable" may also say that it threw. */
  commitIfOwned<Answer>(token: ConfigAutomationLeader, commit: () => Answer): ElectedCommit<Answer> {
    if (!isLeaderToken(token)) return UNAVAILABLE;
    // `commit` has to finish its work synchronously. A promise would be handed back as the value,
    // and the rest of its work would run after the lock is released.
    const answer = this.#locked((state, now): ElectedCommit<Answer> =>
      holdsLease(state, token, now) ? { ok: true, value: commit() } : { ok: false, reason: 'not-leader' },
    );
    return answer.ok ? Object.freeze(answer.value) : UNAVAILABLE;
  }

  #locked<Answer>(decide: (state: ElectionState, now: number) => Answer) {
    let now: number;
    try {
      // Read before the lock is taken, and used both for the lock and for the lease. A clock that
      // fails ends the operation without touching either file.
      now = readClock(this.#options.clock ?? Date.now);
    } catch {
      return { ok: false } as const;
    }
    return this.#lock.run(now, () => decide(this.#read(), now));
  }

  #read(): ElectionState {
    const { status, value } = this.#store.read();
    if (status === 'current') return value;
    // No file yet means that nobody has led, so the first acquisition gets epoch 1.
    if (status === 'absent') return { schemaVersion: VERSION, nextFencingEpoch: 0, leader: null };
    // Starting over from an unreadable file would hand out epochs that were used before, so this
    // gives up instead.
    throw new Error('config automation election is unreadable');
  }

  #write({ schemaVersion, nextFencingEpoch, leader }: ElectionState): void {
    // Names the fields one by one, which fixes their order and keeps anything else out of the
    // file.
    const text = `${JSON.stringify({ schemaVersion, nextFencingEpoch, leader })}\n`;
    if (!this.#store.publishSync(text).ok) throw new Error('invalid config automation election state');
  }
}

function isSameFence(leader: ConfigAutomationLeader | null, token: ConfigAutomationLeader): boolean {
  // With no leader the first comparison sets undefined against a number and fails, so the later
  // lines never read from null.
  return (
    leader?.fencingEpoch === token.fencingEpoch &&
    leader.instanceId === token.instanceId &&
    leader.incarnationId === token.incarnationId
  );
}

/**
 * As a type predicate it also tells `renew` that the leader is there, so it can be copied without
 * another check.
 */
function holdsLease(
  state: ElectionState,
  token: ConfigAutomationLeader,
  now: number,
): state is ElectionState & { readonly leader: ConfigAutomationLeader } {
  return state.leader !== null && state.leader.leaseExpiresAtMs > now && isSameFence(state.leader, token);
}

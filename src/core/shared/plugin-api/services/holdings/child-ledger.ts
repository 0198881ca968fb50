/** How many children of other plugins' refs each receiver holds, or has room set aside for. One for the process. */
import { PLUGIN_SERVICE_DELEGATION_REFUSALS as REFUSALS } from '#contracts/plugin-api/services/delegation.ts';
import { SERVICE_REF_CHILD_CAPACITY as CAPACITY } from '#contracts/plugin-api/services/ref-delegation.ts';
import type { RefCounts } from '#contracts/plugin-api/services/reservation.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { Tally } from './tally.ts';

/**
 * Keeps two process-wide tallies of delegated refs, one by receiver and kind and one by kind
 * alone. `reserve` books the full amount at once, `take` turns a booked slot into a held one
 * without moving the tallies, and `release` returns what was not taken. A taken slot stays counted
 * until the function that `take` answered is called.
 */
export const SERVICE_DELEGATED_REF_KINDS = Object.freeze([
  'ResourceRef',
  'TextStreamRef',
  'RootRef',
  'DocumentRef',
] as const);
export type DelegatedRefKind = (typeof SERVICE_DELEGATED_REF_KINDS)[number];
type Counts = Record<DelegatedRefKind, number>;

export interface ChildSlots {
  readonly remaining: Counts;
  /** Answers what gives the slot back, once, when its child closes. */
  take(kind: DelegatedRefKind): () => void;
  /** Gives back the slots that were not taken. */
  release(): void;
}

const byReceiver = new Tally();
const byKind = new Tally();

function countsOf(count: (kind: DelegatedRefKind) => number): Counts {
  return Object.fromEntries(SERVICE_DELEGATED_REF_KINDS.map((kind) => [kind, count(kind)])) as Counts;
}

/**
 * Both tallies must move together, or the two ceilings in `childRoom` would drift apart.
 */
function adjust(receiver: string, kind: DelegatedRefKind, amount: number): void {
  byReceiver.add(`${receiver}\0${kind}`, amount);
  byKind.add(kind, amount);
}

function noRoom(message: string): Error {
  return pluginMainServiceRefused(REFUSALS.refCapacity, message);
}

/**
 * The tighter ceiling decides: with 3 left for the receiver and 2 for the application, the room is
 * 2.
 */
export function childRoom(receiver: string): Counts {
  const { held, applicationHeld } = serviceRefChildLedger;
  return countsOf((kind) =>
    Math.max(
      0,
      Math.min(CAPACITY.receiver[kind] - held(receiver, kind), CAPACITY.application[kind] - applicationHeld(kind)),
    ),
  );
}

/** For all kinds, or for none. */
function reserve(receiver: string, counts: RefCounts): ChildSlots {
  const [wanted, room] = [countsOf((kind) => counts[kind] ?? 0), childRoom(receiver)];
  // Every kind is checked before any is booked, so a refusal leaves the tallies untouched.
  for (const kind of SERVICE_DELEGATED_REF_KINDS) {
    if (!isWholeNumber(wanted[kind])) throw noRoom('Invalid service ref reservation');
    if (wanted[kind] > room[kind]) throw noRoom(`No room for ${wanted[kind]} delegated ${kind}`);
  }
  for (const kind of SERVICE_DELEGATED_REF_KINDS) adjust(receiver, kind, wanted[kind]);
  return {
    get remaining() {
      return { ...wanted };
    },
    take(kind) {
      if (!(wanted[kind] > 0)) throw noRoom(`No reserved slot for a delegated ${kind}`);
      // `wanted` now means what is still untaken.
      wanted[kind] -= 1;
      // The flag makes a second call harmless, which would otherwise free a slot twice.
      let isHeld = true;
      return () => {
        if (isHeld) adjust(receiver, kind, -1);
        isHeld = false;
      };
    },
    release() {
      // Of 3 reserved and 1 taken, this returns 2. Zeroing the rest makes a repeated release
      // change nothing and a later `take` fail.
      for (const kind of SERVICE_DELEGATED_REF_KINDS) {
        adjust(receiver, kind, -wanted[kind]);
        wanted[kind] = 0;
      }
    },
  };
}

export const serviceRefChildLedger = Object.freeze({
  reserve,
  held: (receiver: string, kind: DelegatedRefKind): number => byReceiver.of(`${receiver}\0${kind}`),
  applicationHeld: (kind: DelegatedRefKind): number => byKind.of(kind),
});

/** Makes each change at the service once, however often it is asked for. */
import type { HostServiceCallLookup } from '#contracts/plugin-api/services/host-service-status.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type {
  HostServiceEffectStart,
  PluginHostServiceEffectJournal,
} from '#core/main/plugin-host/services/calls/effect-journal.ts';
import type {
  HostServiceEffectRecord,
  HostServiceEffectSubject,
} from '#core/main/plugin-host/services/calls/effect-record.ts';
import { HOST_SERVICE_EFFECT_FLIGHT_LIMITS as LIMITS } from './limits.ts';
import { projectHostServiceCallResult, type QuorvaneResult } from './requests.ts';

type Journal = Pick<
  PluginHostServiceEffectJournal,
  'abandon' | 'get' | 'markDispatched' | 'markOutcomeUnknown' | 'settle'
>;
/**
 * These three together identify an effect; the same key from another installation or local id is
 * another effect.
 */
type EffectKey = Pick<HostServiceEffectSubject, 'installationId' | 'localId' | 'idempotencyKey'>;

interface EffectFlight {
  readonly installationId: string;
  readonly result: Promise<QuorvaneResult>;
}

/**
 * Flights belong to a journal and are shared by all callers that use it. The weak key lets them go
 * together with the journal.
 */
const flightsOf = new WeakMap<object, Map<string, EffectFlight>>();

/**
 * JSON keeps the borders between the parts: ["a","bc"] and ["ab","c"] stay different, where plain
 * joining would make them equal.
 */
function flightKey({ installationId, localId, idempotencyKey }: EffectKey): string {
  return JSON.stringify([installationId, localId, idempotencyKey]);
}

function unknownOutcome({ sourceRevision, idempotencyKey }: HostServiceEffectRecord): QuorvaneResult {
  return { outcome: 'outcome-unknown', sourceRevision, idempotencyKey };
}

/** What a finished effect answers again. */
export function replayHostServiceEffect(record: HostServiceEffectRecord): QuorvaneResult {
  // A kept result that is no record becomes the data of a success, with null for a missing one.
  // Any state but 'settled' answers as unknown, since nothing proves what the service did.
  const { state, result, sourceRevision, idempotencyKey } = record;
  if (state !== 'settled') return unknownOutcome(record);
  return { sourceRevision, idempotencyKey, ...(isRecord(result) ? result : { ok: true, data: result ?? null }) };
}

/** From the moment the request may have left, its failure says nothing about the service. */
export async function dispatchHostServiceEffect(
  record: HostServiceEffectRecord,
  request: () => Promise<QuorvaneResult>,
  journal: Journal,
  onDispatchedEffect?: () => void,
): Promise<QuorvaneResult> {
  // Recorded before the request starts and outside the try: if this fails, nothing is sent and the
  // error reaches the caller.
  const dispatched = journal.markDispatched(record);
  try {
    onDispatchedEffect?.();
    const result = await request();
    journal.settle(dispatched, result);
    return result;
  } catch {
    // Also reached when the callback or the settling throws, even though an answer may have
    // arrived by then.
    journal.markOutcomeUnknown(dispatched);
    return unknownOutcome(record);
  }
}

/** Starts the effect that was begun, or joins the one that is under way. */
export function enterHostServiceEffectFlight(
  journal: Journal,
  subject: HostServiceEffectSubject,
  began: Extract<HostServiceEffectStart, { readonly record: HostServiceEffectRecord }>,
  dispatch: (record: HostServiceEffectRecord) => Promise<QuorvaneResult>,
  replay: (record: HostServiceEffectRecord) => QuorvaneResult = replayHostServiceEffect,
): Promise<QuorvaneResult> {
  const flights = flightsOf.get(journal) ?? new Map<string, EffectFlight>();
  flightsOf.set(journal, flights);
  const key = flightKey(subject);
  const { installationId } = subject;
  // A repeated call shares the running promise, and so the very same result. Without a flight
  // under this journal the record alone answers, and dispatch is not called.
  if (began.outcome !== 'started') return flights.get(key)?.result ?? Promise.resolve(replay(began.record));
  const own = flights.values().filter((flight) => flight.installationId === installationId);
  // With 16 flights in all, or 4 of this installation, the new effect is abandoned before dispatch
  // and answered with 429.
  if (flights.size >= LIMITS.application || [...own].length >= LIMITS.installation) {
    journal.abandon(began.record);
    return Promise.resolve({ ok: false, status: 429, data: null, error: 'effect_call_capacity' });
  }
  // The finally callback runs later than the set below, even for a promise that is already
  // settled, so no finished flight stays behind.
  const result = dispatch(began.record).finally(() => flights.delete(key));
  flights.set(key, { installationId, result });
  return result;
}

export function getQuorvaneHostServiceCall(
  journal: Pick<Journal, 'get'>,
  installationId: string,
  localId: string,
  idempotencyKey: string,
): HostServiceCallLookup {
  const known = journal.get(installationId, localId, idempotencyKey);
  // A record in any other state is reported as not found, because it has no final answer yet.
  const isOver = known.found && (known.record.state === 'settled' || known.record.state === 'outcome-unknown');
  if (!isOver) return { found: false };
  return { found: true, result: projectHostServiceCallResult(replayHostServiceEffect(known.record)) };
}

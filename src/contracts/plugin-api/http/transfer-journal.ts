/**
 * The states of one download that the host runs for a plugin. Each step takes a journal and answers the next one, or
 * the same one when nothing changes; a plugin sees only snapshots.
 */
import { sha256Hex } from '../../shared/json/sha256.ts';
import { canonicalJson } from '../contracts/canonical-json.ts';
import { asText } from '../contracts/own.ts';
import { isPluginRefHandle } from '../contracts/refs.ts';
import { manifestValues } from '../packages/manifest-reading.ts';
import { hasOnlyKeys, isRecord, isWholeNumber, membersOf } from '../workers/argument-primitives/primitives.ts';
import { oneOf } from '../workers/argument-primitives/shapes.ts';
import { isPluginWorkerRpcValue } from '../workers/values.ts';
import { PLUGIN_SENSITIVE_REF_LIMITS } from '../secrets/limits.ts';
import type { HttpTransferRef } from '../secrets/refs.ts';
import { hasRoom, planned, refuse, type Held, type Planned } from '../secrets/refusals.ts';

/**
 * The type of the states and the tests `isTerminal` and `isState` all derive from this list.
 */
export const TERMINAL_TRANSFER_STATES = Object.freeze(['succeeded', 'failed', 'cancelled'] as const);
export type PluginHttpTransferState = 'created' | 'running' | (typeof TERMINAL_TRANSFER_STATES)[number];

const LIMITS = PLUGIN_SENSITIVE_REF_LIMITS.httpTransfer;
const isTerminal = oneOf(...TERMINAL_TRANSFER_STATES);
const isState = oneOf('created', 'running', ...TERMINAL_TRANSFER_STATES);

/**
 * A journal is flat and is replaced rather than changed, so freezing it once protects all of it.
 * Times come from the `now` of the caller and have to share one clock, because
 * `claimPluginHttpTransfer` subtracts them.
 */
export interface PluginHttpTransferJournal {
  readonly handle: string;
  readonly variant: 'resource' | 'save-target';
  readonly state: PluginHttpTransferState;
  /**
   * Begins at 0 and becomes 1 at the start. After that each applied report brings its own number,
   * which has to be higher but may skip some.
   */
  readonly revision: number;
  /** The request as one text, equal for equal requests. It is for comparing: bindings stand in it as digests. */
  readonly frozen: string;
  /**
   * Fixed by the plan; no report with more received bytes is applied.
   */
  readonly maxBytes: number;
  readonly createdAt: number;
  readonly startedAt: number | null;
  readonly terminalAt: number | null;
  readonly claimedAt: number | null;
  readonly receivedBytes: number;
  readonly totalBytes: number | null;
  /**
   * Set only when a transfer of the `resource` variant succeeds. `location` is the same for
   * `save-target`, so at most one of the two is ever set.
   */
  readonly resource: string | null;
  readonly location: string | null;
  readonly errorCode: string | null;
}

export interface PluginHttpTransferSnapshot {
  readonly revision: number;
  readonly state: PluginHttpTransferState;
  readonly receivedBytes: number;
  readonly totalBytes?: number;
  readonly location?: string;
  readonly errorCode?: string;
}

type Step = { journal: PluginHttpTransferJournal; snapshot: PluginHttpTransferSnapshot };

/** The resource is never in it: only a claim yields that. */
export function pluginHttpTransferSnapshot(journal: PluginHttpTransferJournal): PluginHttpTransferSnapshot {
  const { revision, state, receivedBytes, totalBytes, location, errorCode } = journal;
  // Members that are null in the journal are left out altogether, which is how the optional ones
  // of the snapshot type are to be read.
  return Object.freeze({
    revision,
    state,
    receivedBytes,
    ...(totalBytes === null ? {} : { totalBytes }),
    ...(location === null ? {} : { location }),
    ...(errorCode === null ? {} : { errorCode }),
  });
}

/**
 * Pairs a journal with the snapshot made from it, so the two cannot disagree. An unchanged journal
 * passes through as the same object.
 */
function step(journal: PluginHttpTransferJournal): Step {
  return { journal: Object.freeze(journal), snapshot: pluginHttpTransferSnapshot(journal) };
}

/**
 * Turns an unusable time or total into the fallback, so such a value never refuses a step.
 */
function wholeOr<Absent>(value: unknown, absent: Absent): number | Absent {
  return isWholeNumber(value) ? value : absent;
}

/**
 * Sorting the names makes the order of the members irrelevant: `{ b, a }` and `{ a, b }` give the
 * same pairs.
 */
function pairsOf(record: unknown, spell: (value: unknown) => string): string[][] {
  const members = membersOf(record);
  return Object.keys(members)
    .sort()
    .map((name) => [name, spell(members[name])]);
}

/** The binding of a typed draft holds the secret itself, which no journal may. */
function bindingDigest(binding: unknown): string {
  // Only the digest reaches the frozen text, so a changed secret still makes a different request.
  return `sha256:${sha256Hex(isPluginWorkerRpcValue(binding) ? canonicalJson(binding) : asText(binding))}`;
}

/**
 * Checks the request first and the room last, then answers a journal at revision 0 and a reference
 * that holds nothing but the handle. It stores and counts nothing itself: `held` is only compared
 * with the limits.
 */
export function planPluginHttpTransfer(
  request: unknown,
  held?: Held<'transfers' | 'httpSlots' | 'applicationTransfers' | 'applicationHttpSlots'>,
): Planned<{ journal: PluginHttpTransferJournal; transfer: HttpTransferRef; revision: 0 }> {
  const { variant, handle, method, saveTarget, largeDownload, maxBytes, ...rest } = membersOf(request);
  if (variant !== 'resource' && variant !== 'save-target') return refuse('transferVariantUnsupported');
  if (!isPluginRefHandle(handle)) return refuse('invalidHttpTransferRef');
  if (method !== 'GET') return refuse('transferMethodUnsupported');
  if (!isWholeNumber(maxBytes)) return refuse('transferByteCap');
  if (variant === 'resource') {
    // Even a null target is refused here, since only an absent one fits a resource.
    if (saveTarget !== undefined) return refuse('transferTargetInvalid');
    // This range holds for resources only. A file is bounded by the `largeDownload` that comes
    // with the request.
    if (maxBytes < LIMITS.minBytes || maxBytes > LIMITS.maxBytes) return refuse('transferByteCap');
  } else {
    if (!isRecord(largeDownload) || !isPluginRefHandle(saveTarget)) return refuse('transferTargetInvalid');
    // The declared cap has to be at least that of the request: 10 declared against 11 asked is
    // refused, 10 against 10 passes.
    if (!isWholeNumber(largeDownload['maxBytes'], maxBytes)) return refuse('transferByteCap');
  }
  // A transfer takes one place as a transfer and one HTTP slot, and both are counted per
  // generation and per application.
  const fits = hasRoom(held, {
    transfers: [1, LIMITS.perGeneration],
    applicationTransfers: [1, LIMITS.perApplication],
    httpSlots: [1, LIMITS.httpSlotsPerGeneration],
    applicationHttpSlots: [1, LIMITS.httpSlotsPerApplication],
  });
  if (!fits) return refuse('capacity');

  // Equal requests must give equal text, so the members stand in a fixed order, the lists are
  // sorted, and an absent target or durability is written as null. The handle and the time are
  // left out because they do not belong to what is asked for.
  const frozen = JSON.stringify({
    method,
    url: asText(rest['url']),
    headers: pairsOf(rest['headers'], asText),
    bindings: pairsOf(rest['bindings'], bindingDigest),
    redirectScopeIds: Object.values(manifestValues(rest['redirectScopeIds'])).map(asText).sort(),
    target: saveTarget ?? null,
    maxBytes,
    durability: typeof rest['durability'] === 'string' ? rest['durability'] : null,
  });
  const journal: PluginHttpTransferJournal = Object.freeze({
    handle,
    variant,
    state: 'created',
    revision: 0,
    frozen,
    maxBytes,
    createdAt: wholeOr(rest['now'], 0),
    startedAt: null,
    terminalAt: null,
    claimedAt: null,
    receivedBytes: 0,
    totalBytes: null,
    resource: null,
    location: null,
    errorCode: null,
  });
  return planned({ journal, transfer: Object.freeze({ handle }), revision: 0 });
}

/** `dispatched` is true once in a transfer's life: the caller then runs the download. */
export function startPluginHttpTransfer(
  journal: PluginHttpTransferJournal,
  request: unknown,
): Planned<Step & { dispatched: boolean }> {
  // With only these two keys allowed, a start cannot alter what the plan has pinned, such as the
  // URL or the cap.
  if (!isRecord(request) || !hasOnlyKeys(request, ['expectedRevision', 'now'])) {
    return refuse('transferStartRejectsOptions');
  }
  // The comparison is with 0 and not with the journal's revision, so a caller that lost the first
  // answer can send the same start again.
  if (request['expectedRevision'] !== 0) return refuse('transferRevisionConflict');
  // A repeat gets the current state, even a terminal one, without a second dispatch.
  if (journal.state !== 'created') return planned({ dispatched: false, ...step(journal) });
  const startedAt = wholeOr(request['now'], journal.createdAt);
  return planned({
    dispatched: true,
    ...step({ ...journal, state: 'running', revision: journal.revision + 1, startedAt }),
  });
}

/** Applies a report of progress or of the end. A late or repeated one changes nothing. */
export function settlePluginHttpTransfer(
  journal: PluginHttpTransferJournal,
  snapshot: unknown,
): Planned<Step & { applied: boolean }> {
  // This comes before the look at the revision, so after the end even an exact repeat of the last
  // report is refused and not answered with `applied: false`.
  if (isTerminal(journal.state)) return refuse('transferAlreadyTerminal');
  const { state, revision, receivedBytes, totalBytes, errorCode, now, ...results } = membersOf(snapshot);
  if (!isState(state) || !isWholeNumber(revision) || !isWholeNumber(receivedBytes)) {
    return refuse('transferSnapshotInvalid');
  }
  // A report that is not newer is dropped before its bytes and results are judged: revision 3
  // after 4 is ignored whatever else it says.
  if (revision <= journal.revision) return planned({ applied: false, ...step(journal) });
  if (receivedBytes > journal.maxBytes) return refuse('transferByteCap');

  const { resource = null, location = null } = results;
  // The variant decides which result a success must bring. The other one has to be null in every
  // report.
  const [wanted, other] = journal.variant === 'resource' ? [resource, location] : [location, resource];
  // Before the end, and after a failure or a cancellation, the wanted result must be null too, so
  // a handle can never arrive early.
  const hasResult = state === 'succeeded' ? isPluginRefHandle(wanted) : wanted === null;
  if (!hasResult || other !== null) return refuse('transferSnapshotInvalid');
  // Both results are known by now to be a handle or null; testing them again gives them their
  // type. A total that a report leaves out keeps its earlier value, whereas the error code is
  // replaced each time.
  const next = {
    ...journal,
    state,
    revision,
    receivedBytes,
    totalBytes: wholeOr(totalBytes, journal.totalBytes),
    terminalAt: isTerminal(state) ? wholeOr(now, journal.terminalAt) : journal.terminalAt,
    resource: isPluginRefHandle(resource) ? resource : null,
    location: isPluginRefHandle(location) ? location : null,
    errorCode: typeof errorCode === 'string' ? errorCode : null,
  };
  return planned({ applied: true, ...step(next) });
}

/** Hands over the resource, and the same one again to a claim whose first answer was lost. */
export function claimPluginHttpTransfer(
  journal: PluginHttpTransferJournal,
  request: unknown,
): Planned<{ resource: string; journal: PluginHttpTransferJournal; repeated?: true }> {
  const { resource } = journal;
  if (!isRecord(request)) return refuse('transferRevisionConflict');
  // The variant is tested before the state, so a claim on a save target is forbidden even while it
  // runs.
  if (journal.variant !== 'resource') return refuse('transferClaimForbidden');
  if (!isTerminal(journal.state)) return refuse('transferNotTerminal');
  // A success of this variant cannot be applied without a handle, so the test for null mainly lets
  // the type below be a string.
  if (journal.state !== 'succeeded' || resource === null) return refuse('transferNotSuccessful');
  if (request['expectedRevision'] !== journal.revision) return refuse('transferRevisionConflict');
  // This has to stand before the window test, so that the same answer can still be had after the
  // window has closed.
  if (journal.claimedAt !== null) return planned({ resource, journal, repeated: true });
  const now = wholeOr(request['now'], 0);
  if (now - (journal.terminalAt ?? now) > LIMITS.claimMs) return refuse('transferClaimExpired');
  // The revision stays as it was, which lets a repeated claim with the same `expectedRevision`
  // pass the test above.
  return planned({ resource, journal: Object.freeze({ ...journal, claimedAt: now }) });
}

/** The journal's record of an update between admission and release, and what it means after a crash. */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { PLUGIN_UPDATE_SCHEMA_VERSION } from '../limits.ts';
import { isName } from './basics.ts';
import type { PluginUpdateHandover } from './handover.ts';
import type { PlannedInstallation, UpdatePlan } from './plans.ts';

/**
 * The order counts: resumePluginUpdateJournal compares positions, and any phase from 'committed'
 * onwards is treated as published.
 */
export const PLUGIN_UPDATE_PHASES = Object.freeze(['admitted', 'committed'] as const);

export interface UpdateDisclosure {
  readonly digest: string;
  /** Exactly those that were hashed and shown. */
  readonly lines: readonly string[];
  readonly code: string;
  /**
   * Either the digest above or null; pluginUpdateDisclosureIssue refuses a record with any other
   * value.
   */
  readonly acknowledged: string | null;
}

export interface UpdateRecord {
  readonly schemaVersion: number;
  readonly opId: string;
  readonly phase: (typeof PLUGIN_UPDATE_PHASES)[number];
  readonly epoch: string;
  /**
   * Must not be empty in a journalled record.
   */
  readonly candidates: readonly PlannedInstallation[];
  readonly startedAt?: number;
  readonly deadlineAt?: number;
  readonly health?: 'pending' | 'failed';
  readonly rollbackAttempts?: number;
  readonly irreversible?: boolean;
  readonly revision?: number;
  readonly handover?: readonly PluginUpdateHandover[];
  readonly disclosure?: UpdateDisclosure;
}

export function journalledPluginUpdateDisclosure({ impact, acknowledged }: UpdatePlan): UpdateDisclosure | undefined {
  const { digest, lines, code } = impact;
  // Without a digest or a code nothing was put to a person, so the record gets no disclosure
  // member, which the check below accepts.
  return digest === null || code === null ? undefined : { digest, acknowledged, lines, code };
}

/**
 * Returns the first thing wrong with a value read from the journal, or null. The format version is
 * tested first, because the other rules hold for this format only.
 */
export function pluginUpdateJournalRecordIssue(value: unknown): string | null {
  if (!isPlainRecord(value)) return 'an update record must be an object';
  const { schemaVersion, opId, phase, epoch, candidates, disclosure } = value;
  if (schemaVersion !== PLUGIN_UPDATE_SCHEMA_VERSION) {
    return `an update record of format ${asText(schemaVersion)} is not this one`;
  }
  if (!isName(opId)) return 'an update record needs an opId';
  if (!PLUGIN_UPDATE_PHASES.some((known) => known === phase)) return `${asText(phase)} is not one of the update phases`;
  if (!isName(epoch)) return 'an update record names the graph epoch it was composed against';
  if (!Array.isArray(candidates) || candidates.length === 0) return 'an update record names at least one candidate';
  // A record without a disclosure is whole; one that has it must have it complete.
  return disclosure === undefined ? null : pluginUpdateDisclosureIssue(disclosure);
}

/** Of anything that a file can hold: `String` throws for a record with a member named "toString". */
export function asText(value: unknown): string {
  // Text is returned without quotes. JSON.stringify gives undefined, not a string, for undefined
  // itself, hence the fallback.
  return typeof value === 'string' ? value : (JSON.stringify(value) ?? 'undefined');
}

export function pluginUpdateDisclosureIssue(disclosure: unknown): string | null {
  if (!isPlainRecord(disclosure)) return 'a journalled disclosure must be an object';
  const { digest, lines, code, acknowledged } = disclosure;
  if (!isName(digest)) return 'a journalled disclosure names its digest';
  if (!Array.isArray(lines) || !lines.every((line) => typeof line === 'string')) {
    return 'a journalled disclosure keeps the exact lines it showed';
  }
  if (!isName(code)) return 'a journalled disclosure names what it disclosed';
  // Null is an explicit "not yet acknowledged". A missing member is undefined and falls through to
  // the issue below.
  if (acknowledged === null || acknowledged === digest) return null;
  return 'a journalled acknowledgement is of the digest that was shown, or nothing';
}

export interface ResumeObservation {
  readonly now?: number;
  readonly previousSetIntact?: boolean;
  /** The new package is whole where the switch expects it. */
  readonly staged?: boolean;
  /** The digest of the impact as it is now. */
  readonly disclosure?: string | null;
}

export interface ResumeDecision {
  readonly action: 'refuse' | 'roll-forward' | 'roll-back';
  /**
   * The set that counts afterwards; null goes with 'refuse', where neither can be named.
   */
  readonly set: 'new' | 'old' | null;
  readonly code: string | null;
  readonly explanation: string;
}

/**
 * Chooses a way out of an interrupted update from the record and what is found on disk. Nothing is
 * changed here; the caller acts on the answer. A record that can't be read leads to a refusal, not
 * to a guess at either set.
 */
export function resumePluginUpdateJournal(value: unknown, observed: ResumeObservation): ResumeDecision {
  const issue = pluginUpdateJournalRecordIssue(value);
  if (issue) return refuse('update_journal_unreadable', issue);
  // The check has covered the required members and the disclosure. The optional ones are not
  // covered, which is why deadlineAt has its type tested where it is used.
  const record = value as UpdateRecord;
  const isCommitted = PLUGIN_UPDATE_PHASES.indexOf(record.phase) >= PLUGIN_UPDATE_PHASES.indexOf('committed');
  return isCommitted ? resumeCommitted(record, observed) : resumeUncommitted(record, observed);
}

function resumeUncommitted({ disclosure, deadlineAt }: UpdateRecord, observed: ResumeObservation): ResumeDecision {
  const { now, previousSetIntact, staged } = observed;
  const acknowledged = disclosure?.acknowledged ?? null;
  // Tested before the old set, because going forward doesn't need it: an acknowledged update with
  // whole bytes goes on even if previousSetIntact is false. staged must be true; when unknown, it
  // doesn't count.
  if (acknowledged !== null && staged === true && observed.disclosure === acknowledged) {
    return forward('the acknowledged disclosure still describes this update, and its bytes are whole');
  }
  // Only a definite false counts. When nobody looked, the old set is taken to be there.
  if (previousSetIntact === false) return OLD_SET_MISSING;
  // An impact that could not be observed now (null or undefined) counts as stale too, since it
  // doesn't equal the acknowledged digest.
  if (acknowledged !== null && observed.disclosure !== acknowledged) {
    return back('update_disclosure_stale', 'the disclosure that was acknowledged no longer describes this update');
  }
  // The deadline only changes the code, not the action. With a deadline of 100, 101 is late and
  // 100 is not.
  const isLate = typeof deadlineAt === 'number' && now !== undefined && now > deadlineAt;
  return back(
    isLate ? 'deadline_exceeded' : null,
    'nothing was published, so the whole old set is still the authoritative one',
  );
}

function resumeCommitted(record: UpdateRecord, { previousSetIntact }: ResumeObservation): ResumeDecision {
  const { health, irreversible, rollbackAttempts = 0 } = record;
  // A window that is still pending, or has no health at all, doesn't undo a landed switch; only a
  // recorded failure gets past this line.
  if (health !== 'failed') return forward('the journal switch landed, so the whole new set is authoritative');
  // Comes before the other two checks: once the new set has acted, neither a spare attempt nor an
  // intact old set makes going back possible.
  if (irreversible === true) {
    return refuse('update_irreversible', 'the new generation already acted, so what it did is unknown');
  }
  // A missing count is 0, so the first failure may roll back and the next one may not.
  if (rollbackAttempts >= 1) {
    return refuse('update_rollback_exhausted', 'one automatic rollback has already been attempted');
  }
  if (previousSetIntact === false) return OLD_SET_MISSING;
  return back('health_failed', 'the health window failed before the epoch became irreversible');
}

/**
 * Built while the module loads, which works because refuse is a hoisted function declaration; as a
 * const arrow below it would not be ready yet. It is frozen, so both callers can share it.
 */
const OLD_SET_MISSING = refuse('update_old_set_missing', 'the old set is gone, so there is nothing to return to');

function refuse(code: string, explanation: string): ResumeDecision {
  return Object.freeze({ action: 'refuse', set: null, code, explanation });
}

function forward(explanation: string): ResumeDecision {
  return Object.freeze({ action: 'roll-forward', set: 'new', code: null, explanation });
}

function back(code: string | null, explanation: string): ResumeDecision {
  return Object.freeze({ action: 'roll-back', set: 'old', code, explanation });
}

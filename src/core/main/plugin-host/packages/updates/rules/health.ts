/** The time after an update in which the new packages prove themselves: what is seen, and what follows from it. */
import { isPluginUpdateWorkOrigin, isPluginUpdateWorkSurface } from '#contracts/plugin-api/updates/work.ts';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { isWholeNumber } from '#contracts/shared/records/members.ts';
import { PLUGIN_UPDATE_HEALTH_LIMITS as LIMITS, PLUGIN_UPDATE_HEALTH_SCHEMA_VERSION } from '../limits.ts';
import { isName, isTime, refusal, type UpdateRefusal } from './basics.ts';
import { asText } from './records.ts';

export const PLUGIN_UPDATE_HEALTH_STATES = Object.freeze([
  'pending',
  'healthy',
  'health-unverified',
  'failed',
  'active-degraded',
  'accepted',
] as const);
export type HealthState = (typeof PLUGIN_UPDATE_HEALTH_STATES)[number];

export const PLUGIN_UPDATE_HEALTH_DECISIONS = Object.freeze(['accept', 'keep', 'rollback'] as const);
export type HealthDecision = (typeof PLUGIN_UPDATE_HEALTH_DECISIONS)[number];

export interface HealthMember {
  readonly installationId: string;
  readonly pluginId: string;
  /**
   * `failed` is final: a later `ok` doesn't lift it.
   */
  readonly ready: 'pending' | 'ok' | 'failed';
  readonly work: boolean;
  /**
   * The active time runs while at least one member has an instance.
   */
  readonly instances: number;
}

/** The folder of a replaced package. */
export interface RetainedPackage {
  readonly pluginId: string;
  readonly path: string;
}

export interface HealthWindow {
  readonly schemaVersion: number;
  readonly opId: string;
  readonly revision: number;
  readonly releasedAt: number;
  /**
   * A deadline on the clock, counted from the release, whether or not anything ran; `activeMs`
   * counts only time with a live instance.
   */
  readonly observeUntil: number;
  readonly members: readonly HealthMember[];
  readonly activeMs: number;
  /**
   * Where the next stretch of active time starts; null while no member is live.
   */
  readonly lastActiveAt: number | null;
  /** The new package did something that can't be undone. */
  readonly irreversible: boolean;
  /**
   * The first one stays; later ones don't replace it.
   */
  readonly fatal: { readonly installationId: string; readonly code: string; readonly at: number } | null;
  readonly state: HealthState;
  readonly code: string | null;
  readonly decision: HealthDecision | null;
  readonly rollbackAttempts: number;
  /** The old package can't read the data any more. */
  readonly migrated: boolean;
  readonly retained: readonly RetainedPackage[];
}

export type HealthEvidence =
  | { readonly kind: 'instances'; readonly count: number }
  | { readonly kind: 'ready'; readonly outcome: string }
  | { readonly kind: 'work'; readonly outcome: string; readonly surface: string; readonly origin: string }
  | { readonly kind: 'fatal'; readonly code?: string }
  | { readonly kind: 'effect' };

export interface HealthWindowInput {
  readonly opId: string;
  readonly members: readonly { readonly installationId: string; readonly pluginId?: string }[];
  readonly revision?: number;
  readonly retained?: readonly RetainedPackage[];
  readonly migrated?: boolean;
}

/**
 * Answers a frozen copy and leaves the given window as it was, so a caller must keep the answer or
 * lose the change.
 */
export function changed(window: HealthWindow, change: Partial<HealthWindow>): HealthWindow {
  return Object.freeze({ ...window, ...change });
}

export function openPluginUpdateHealth(
  input: HealthWindowInput & { readonly releasedAt: number },
): { readonly ok: true; readonly window: HealthWindow } | UpdateRefusal<{ reason: string }> {
  const { opId, releasedAt, members, revision, retained = [], migrated } = input;
  const invalid = (reason: string) => refusal('update_health_invalid', { reason });
  const ids = members.map(({ installationId }) => installationId);
  // An empty list passes this test and is caught by the next. Duplicates must go because evidence
  // is matched to the first member with its id, and a second one could never become ready.
  if (!ids.every(isName) || new Set(ids).size < ids.length) {
    return invalid('a health window names each installation once');
  }
  if (ids.length === 0 || ids.length > LIMITS.members) {
    return invalid(`a health window covers between one and ${LIMITS.members} installations`);
  }
  if (!isName(opId) || !isTime(releasedAt)) return invalid('a health window names its operation and release time');
  // A revision that is no whole number becomes 0, and a member without a `pluginId` takes its
  // installation id for one.
  const window: HealthWindow = {
    schemaVersion: PLUGIN_UPDATE_HEALTH_SCHEMA_VERSION,
    opId,
    revision: isWholeNumber(revision) ? revision : 0,
    releasedAt,
    observeUntil: releasedAt + LIMITS.observationMs,
    members: members.map(({ installationId, pluginId = installationId }) =>
      Object.freeze({ installationId, pluginId, ready: 'pending', work: false, instances: 0 }),
    ),
    activeMs: 0,
    lastActiveAt: null,
    irreversible: false,
    fatal: null,
    state: 'pending',
    code: null,
    decision: null,
    rollbackAttempts: 0,
    migrated: migrated === true,
    retained: retained.map(({ pluginId, path }) => Object.freeze({ pluginId, path })),
  };
  return Object.freeze({ ok: true, window: Object.freeze(window) });
}

export function pluginUpdateHealthIssue(window: unknown): string | null {
  if (!isPlainRecord(window)) return 'a health window must be an object';
  const { schemaVersion, opId, state, releasedAt, observeUntil, members, retained } = window;
  if (schemaVersion !== PLUGIN_UPDATE_HEALTH_SCHEMA_VERSION) return 'a health window of another format';
  if (!isName(opId)) return 'a health window names its operation';
  if (!PLUGIN_UPDATE_HEALTH_STATES.some((known) => known === state)) return `${asText(state)} is not a health state`;
  if (!isTime(releasedAt) || !isTime(observeUntil)) return 'a health window has its two times';
  if (!Array.isArray(members) || members.length === 0 || !members.every(isPlainRecord)) {
    return 'a health window has members';
  }
  const isRetained = (entry: unknown): boolean => isPlainRecord(entry) && isName(entry['path']);
  // An empty list is valid: `settlePluginUpdateHealth` then has no old set to return to and holds
  // instead of rolling back.
  return Array.isArray(retained) && retained.every(isRetained) ? null : 'a health window names its rollback set';
}

function isLive(members: readonly HealthMember[]): boolean {
  return members.some(({ instances }) => instances > 0);
}

/** Brings the active time up to a moment. A long gap adds nothing: nobody was looking, or the machine slept. */
export function advance(window: HealthWindow, time: number): HealthWindow {
  // The time stands still once the window has left `pending`.
  if (window.state !== 'pending' || !isTime(time)) return window;
  // Forgetting the last moment keeps the idle stretch from being counted when an instance starts
  // again.
  if (!isLive(window.members)) return changed(window, { lastActiveAt: null });
  const { activeMs, lastActiveAt } = window;
  // With 4000 ms so far, a last moment of 10000 and a time of 13000, the gap is 3000 and the sum
  // 7000, provided the limit allows such a gap. A late event gives a negative gap: it adds
  // nothing, and the maximum below keeps the later moment, so no stretch is counted twice.
  const gap = lastActiveAt === null ? 0 : time - lastActiveAt;
  return changed(window, {
    activeMs: activeMs + (gap > 0 && gap <= LIMITS.activeGapMs ? gap : 0),
    lastActiveAt: Math.max(time, lastActiveAt ?? time),
  });
}

/** Answers the very same window when the event is none that it takes. */
export function observePluginUpdateHealth(
  window: HealthWindow,
  event: HealthEvidence & { readonly installationId: string; readonly at: number },
): HealthWindow {
  const { installationId, at } = event;
  if (window.state !== 'pending' || !isTime(at) || at < window.releasedAt) return window;
  // The time is brought up to date before the event is applied, so the stretch that ends here is
  // judged by the instances that were live during it.
  const next = advance(window, at);
  // Stands before the member lookup: an effect counts whichever installation it names.
  if (event.kind === 'effect') return changed(next, { irreversible: true });
  const member = next.members.find((each) => each.installationId === installationId);
  // Work of an installation outside the window still moves the time on; other events from there
  // leave no trace at all.
  if (!member) return event.kind === 'work' ? next : window;

  // Compares by identity, so `member` has to come from `next.members`; the other members are
  // shared with the new list.
  const membersWith = (change: Partial<HealthMember>): HealthMember[] =>
    next.members.map((each) => (each === member ? Object.freeze({ ...each, ...change }) : each));
  // A package that answers or works must be running, even if no instance was reported. A member
  // with 0 instances that reports ready at 5000 gets 1 instance, and the active time starts at
  // 5000.
  const alive = (change: Partial<HealthMember>): HealthWindow => {
    const members = membersWith({ ...change, instances: Math.max(1, member.instances) });
    return changed(next, { members, lastActiveAt: next.lastActiveAt ?? at });
  };
  const fatal = (code: string) => next.fatal ?? Object.freeze({ installationId, code, at });

  switch (event.kind) {
    case 'instances': {
      if (!isWholeNumber(event.count)) return window;
      const members = membersWith({ instances: event.count });
      // With the last instance gone the time stops; what ran until now was already added by
      // `advance`.
      return changed(next, { members, lastActiveAt: isLive(members) ? at : null });
    }
    case 'ready':
      if (event.outcome === 'failed') {
        return changed(next, { members: membersWith({ ready: 'failed' }), fatal: fatal('ready_failed') });
      }
      // `absent` counts like `ok`; an unknown outcome changes nothing, not even the time.
      if (event.outcome !== 'ok' && event.outcome !== 'absent') return window;
      return alive({ ready: member.ready === 'failed' ? 'failed' : 'ok' });
    case 'work': {
      // Work proves a member only if surface and origin both count and it succeeded. Any other
      // work just moves the time on.
      const isCounted = isPluginUpdateWorkSurface(event.surface) && isPluginUpdateWorkOrigin(event.origin);
      return isCounted && event.outcome === 'succeeded' ? alive({ work: true }) : next;
    }
    case 'fatal':
      // A missing or empty code is recorded as `fatal`.
      return changed(next, { fatal: fatal(event.code || 'fatal') });
    default:
      return window;
  }
}

export interface HealthVerdict {
  readonly window: HealthWindow;
  readonly action: 'none' | 'hold' | 'close' | 'roll-back' | 'wait';
  readonly code: string | null;
}

/**
 * Decides in a fixed order: unreadable, already settled, fatal, healthy, out of time, else wait.
 * The given window is never altered; the new state is in the window of the verdict.
 */
export function settlePluginUpdateHealth(
  given: HealthWindow,
  { now, previousSetIntact }: { readonly now: number; readonly previousSetIntact?: boolean },
): HealthVerdict {
  // Comes first because the steps below read members and times without checking them.
  if (pluginUpdateHealthIssue(given)) return { window: given, action: 'hold', code: 'update_health_unreadable' };
  // A settled window asks for nothing more, so an action isn't repeated once the verdict's window
  // has been kept.
  if (given.state !== 'pending') return { window: given, action: 'none', code: given.code };
  const window = advance(given, now);
  const hold = (state: HealthState, code: string): HealthVerdict => {
    return { window: changed(window, { state, code }), action: 'hold', code };
  };
  // A fatal event outranks both proof and deadline. Each check below rules out one reason why
  // going back can't work, and only when none applies is a rollback asked for.
  if (window.fatal) {
    if (window.irreversible) return hold('failed', 'health_failed');
    if (window.rollbackAttempts >= 1) return hold('failed', 'update_rollback_exhausted');
    // Only an explicit false blocks the way back; an omitted `previousSetIntact` doesn't.
    if (window.retained.length === 0 || previousSetIntact === false) {
      return hold('active-degraded', 'update_old_set_missing');
    }
    if (window.migrated) return hold('failed', 'update_rollback_data_moved');
    // The attempt is counted in the same window that asks for it: 0 becomes 1, and the check above
    // then refuses a second one.
    const failed = { state: 'failed', code: 'health_failed', rollbackAttempts: window.rollbackAttempts + 1 } as const;
    return { window: changed(window, failed), action: 'roll-back', code: failed.code };
  }
  // Every member must be ready and have worked, and the set as a whole must have been active long
  // enough.
  if (window.members.every(({ ready, work }) => ready === 'ok' && work) && window.activeMs >= LIMITS.healthyActiveMs) {
    return { window: changed(window, { state: 'healthy', code: null }), action: 'close', code: null };
  }
  // Tested after health, so a window that meets its conditions right at the deadline still closes
  // as healthy.
  if (now >= window.observeUntil) return hold('health-unverified', 'health_unverified');
  return { window, action: 'wait', code: null };
}

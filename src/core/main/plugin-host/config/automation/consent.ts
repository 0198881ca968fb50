/*
 * Compares an automation as it is now with what the person decided earlier, and takes new
 * decisions. `configure` spends a permission, shows the disclosure, resolves the subject anew and
 * only then writes; `inspect` turns the stored entry and the plugin's runtime into a state.
 * Entries are looked up by installation and automation and then compared by digests and pins, so
 * an updated package finds its earlier decision but doesn't inherit an "on". Reads and writes
 * alike run as store transactions, so they work on the entries as they stand at that moment.
 */
import { isDeepStrictEqual } from 'node:util';
import type {
  PluginConfigAutomationConfigureResult,
  PluginConfigAutomationOutcome,
  PluginConfigAutomationState,
  PluginConfigAutomationStatus,
} from '#contracts/plugin-api/configuration/automation.ts';
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { isIdentifier } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { oneOf } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import {
  type ConfigAutomationConsentEntries,
  type ConfigAutomationConsentEntry,
  consentKey,
  type PluginConfigAutomationConsentStore,
} from './consent-store.ts';
import {
  type ConfigAutomationRuntime,
  type ConfigAutomationSubject,
  isConfigAutomationSubject,
  isRunning,
  isSameConfigAutomationSubject,
} from './consent-subject.ts';
import { MAX_PLUGIN_CONFIG_AUTOMATION_CONSENTS } from './limits.ts';

/** What the person reads before they decide. */
export interface ConfigAutomationDisclosure {
  readonly localId: string;
  readonly operation: string;
  readonly sourceClass: string;
  readonly targetIds: readonly string[];
  readonly targetLabels: readonly string[];
  /**
   * This and the fields below allow one value each, so the disclosure promises the same for each
   * automation.
   */
  readonly sourceSemantics: 'host-owned-read-only';
  readonly trigger: 'product-discovery';
  readonly notification: 'deduplicated-terminal-status';
  readonly disableFrom: 'automation-settings';
  readonly onlyIfOwnedSelectorAbsent: true;
  readonly backgroundPrompts: false;
  readonly automaticRetry: false;
}

export interface ConfigAutomationPresenter {
  present(disclosure: ConfigAutomationDisclosure): Promise<'enable' | 'disable' | 'cancel' | 'dismiss'>;
}

export type ResolveConfigAutomationSubject = (
  installationId: string,
  automationId: string,
) => ConfigAutomationSubject | null | undefined;

/**
 * `configure` needs all three and otherwise answers "unavailable". The other methods work without
 * them.
 */
export interface PluginConfigAutomationConsentOptions {
  readonly presenter?: ConfigAutomationPresenter;
  readonly permissionSlots?: { consumeFreshPermission(permissionSlot: unknown): boolean };
  readonly resolveCurrent?: ResolveConfigAutomationSubject;
}

export type ConfigAutomationConfigureAnswer =
  | PluginConfigAutomationConfigureResult
  | { readonly outcome: 'unavailable' };

/**
 * "never" stands for an automation that hasn't run, so it can't be recorded as the result of a
 * run.
 */
export type ConfigAutomationRunOutcome = Exclude<PluginConfigAutomationOutcome, 'never'>;

const UNAVAILABLE = Object.freeze({ outcome: 'unavailable' } as const);
const isRunOutcome = oneOf('unchanged', 'applied', 'partial', 'failed');
const isPresenterAnswer = oneOf('enable', 'disable', 'cancel', 'dismiss');
/**
 * A fixed language, so that the order of entries in the file doesn't follow the locale of the
 * machine.
 */
const { compare } = new Intl.Collator('en');

/**
 * Labels aren't stored and don't count: a renamed target needs no new consent. Pins must agree in
 * order as well as in content.
 */
function matches(entry: ConfigAutomationConsentEntry, subject: ConfigAutomationSubject): boolean {
  return (
    entry.packageDigest === subject.packageDigest &&
    entry.catalogPlanDigest === subject.catalogPlanDigest &&
    isDeepStrictEqual(entry.pins, subject.pins)
  );
}

function disclosureOf(subject: ConfigAutomationSubject): ConfigAutomationDisclosure {
  const { automationId, operation, sourceClass, pins } = subject;
  const targetIds = pins.map(({ localId }) => localId);
  // Without labels the person sees the local ids. The spread copies the labels, so the disclosure
  // gets an array of its own.
  return freezeTree({
    localId: automationId,
    operation,
    sourceClass,
    targetIds,
    targetLabels: [...(subject.targetLabels ?? targetIds)],
    sourceSemantics: 'host-owned-read-only',
    trigger: 'product-discovery',
    notification: 'deduplicated-terminal-status',
    disableFrom: 'automation-settings',
    onlyIfOwnedSelectorAbsent: true,
    backgroundPrompts: false,
    automaticRetry: false,
  } as const);
}

/** Each person's own decision whether an automation may change files without asking, made once for what it does now. */
export class PluginConfigAutomationConsent {
  readonly #store: PluginConfigAutomationConsentStore;
  readonly #options: PluginConfigAutomationConsentOptions;

  constructor(store: PluginConfigAutomationConsentStore, options: PluginConfigAutomationConsentOptions = {}) {
    this.#store = store;
    this.#options = options;
  }

  /** `legacy` is the plugin's older setting for the same choice. It never switches anything on. */
  inspect(subject: unknown, runtime: ConfigAutomationRuntime, legacy?: unknown): PluginConfigAutomationStatus {
    // The subject hasn't been checked yet and may even be null, so the id is read with care; the
    // answers below need one in any case.
    const localId = (subject as Partial<ConfigAutomationSubject> | null)?.automationId ?? '';
    const answer = (
      state: PluginConfigAutomationState,
      lastOutcome: PluginConfigAutomationOutcome = 'never',
      reason: Pick<PluginConfigAutomationStatus, 'blockedReason'> = {},
    ): PluginConfigAutomationStatus => Object.freeze({ localId, state, lastOutcome, ...reason });

    if (!isConfigAutomationSubject(subject)) return answer('blocked');
    // Reads only: the step returns no `entries`, so the store keeps its list.
    const read = this.#store.transaction((entries) => ({ value: entryOf(entries, subject) }));
    if (!read.ok) return answer('blocked');
    const { value: entry } = read;
    const outcome = entry?.lastOutcome;
    const { enabled, revoked, blocked, blockedReason } = runtime;
    // The order of these checks decides which state wins. A plugin that is off or revoked is
    // "suspended" whatever the person decided.
    if (!enabled || revoked) return answer('suspended', outcome);
    // Only a block with a reason comes before the decision. One without a reason shows at the very
    // end, in place of "on", so an automation switched off still reads "off".
    if (blocked && blockedReason) return answer('blocked', outcome, { blockedReason });
    if (!entry) return answer(legacy === 'on' || legacy === 'ask' ? 'review-required' : 'off');
    // Looked at before the match, so that a refusal outlives an update and the person isn't asked
    // to review something they have turned down.
    if (entry.decision === 'off') return answer('off', outcome);
    if (!matches(entry, subject)) return answer('review-required', outcome);
    return answer(blocked ? 'blocked' : 'on', outcome);
  }

  /** With the presenter, the slots and the resolver that it was made with. Spends one fresh permission. */
  async configure(
    subject: unknown,
    runtime: ConfigAutomationRuntime,
    permissionSlot: unknown,
  ): Promise<ConfigAutomationConfigureAnswer> {
    const { presenter, permissionSlots, resolveCurrent } = this.#options;
    // Checked before the slot is spent, so a call that can't lead to a question doesn't cost the
    // permission.
    if (!isConfigAutomationSubject(subject) || !isRunning(runtime)) return UNAVAILABLE;
    if (!presenter || !permissionSlots || !resolveCurrent) return UNAVAILABLE;
    try {
      // Spent before the question, so cancelling or dismissing it uses the permission up too. An
      // error counts as a refusal.
      if (permissionSlots.consumeFreshPermission(permissionSlot) !== true) return UNAVAILABLE;
    } catch {
      return UNAVAILABLE;
    }
    return this.configureAfterPermission(subject, runtime, presenter, resolveCurrent);
  }

  /** For a caller that has spent the permission already. */
  async configureAfterPermission(
    subject: unknown,
    runtime: ConfigAutomationRuntime,
    presenter: ConfigAutomationPresenter,
    resolveCurrent: ResolveConfigAutomationSubject,
  ): Promise<ConfigAutomationConfigureAnswer> {
    // Checked here as well, since callers may come straight to this method.
    if (!isConfigAutomationSubject(subject) || !isRunning(runtime)) return UNAVAILABLE;
    // `Promise.try` turns an error thrown synchronously into a rejection. Either way the answer
    // becomes null, which the next check refuses.
    const answer: unknown = await Promise.try(() => presenter.present(disclosureOf(subject))).catch(() => null);
    if (!isPresenterAnswer(answer)) return UNAVAILABLE;
    if (answer === 'cancel') return Object.freeze({ outcome: 'cancelled' });
    if (answer === 'dismiss') return Object.freeze({ outcome: 'dismissed' });
    // It may have changed while the question was open.
    let current: unknown;
    try {
      current = resolveCurrent(subject.installationId, subject.automationId);
    } catch {
      return UNAVAILABLE;
    }
    // Stricter than `matches`: labels, operation and source class must be unchanged too, because
    // the person has just read them.
    if (!isConfigAutomationSubject(current) || !isSameConfigAutomationSubject(current, subject)) return UNAVAILABLE;
    if (!this.writeDecision(subject, answer === 'enable' ? 'on' : 'off')) return UNAVAILABLE;
    // "configured" covers disabling as well. The status is read back from the store and tells
    // which of the two it was.
    return Object.freeze({ outcome: 'configured', status: this.inspect(subject, runtime) });
  }

  writeDecision(subject: ConfigAutomationSubject, decision: 'on' | 'off'): boolean {
    return this.#change((entries) => {
      const old = entryOf(entries, subject);
      // Starts at 1 for a new entry; an entry at revision 4 gets 5.
      const revision = (old?.revision ?? 0) + 1;
      // The limit holds back new entries only. A decision that is already stored can still be
      // changed when the list is full.
      const isFull = !old && entries.length >= MAX_PLUGIN_CONFIG_AUTOMATION_CONSENTS;
      if (isFull || !Number.isSafeInteger(revision)) return null;
      const { installationId, automationId, packageDigest, catalogPlanDigest, pins } = subject;
      // The last outcome survives only for the same package, recipe and pins: switching off and on
      // again keeps "applied", while agreeing to an update starts over at "never".
      const entry: ConfigAutomationConsentEntry = {
        installationId,
        automationId,
        packageDigest,
        catalogPlanDigest,
        pins: pins.map((pin) => ({ ...pin })),
        decision,
        lastOutcome: old && matches(old, subject) ? old.lastOutcome : 'never',
        revision,
      };
      // `old` comes from this very list, so comparing by identity removes just that entry, and
      // nothing when there was none. Sorting makes the order independent of who wrote last.
      return [...entries.filter((other) => other !== old), entry].toSorted((one, other) =>
        compare(consentKey(one), consentKey(other)),
      );
    });
  }

  /** Refused for an automation that the person hasn't agreed to as it is now. */
  recordOutcome(subject: unknown, outcome: ConfigAutomationRunOutcome): boolean {
    if (!isConfigAutomationSubject(subject) || !isRunOutcome(outcome)) return false;
    return this.#change((entries) => {
      const old = entryOf(entries, subject);
      // Refuses when there is no entry, when the decision is "off", when the subject has changed
      // since, and when the revision can't be raised any further.
      if (old?.decision !== 'on' || !matches(old, subject) || old.revision >= Number.MAX_SAFE_INTEGER) return null;
      const entry = { ...old, lastOutcome: outcome, revision: old.revision + 1 };
      // Replaces the entry in its place; its key is unchanged, so the list stays sorted.
      return entries.map((other) => (other === old ? entry : other));
    });
  }

  /**
   * True also when the installation had no entries. False means an invalid id or a store that
   * failed.
   */
  uninstall(installationId: string): boolean {
    if (!isIdentifier(installationId)) return false;
    return this.#change((entries) =>
      entries.some((entry) => entry.installationId === installationId)
        ? entries.filter((entry) => entry.installationId !== installationId)
        : entries,
    );
  }

  /** Null refuses, and writes nothing. */
  #change(decide: (entries: ConfigAutomationConsentEntries) => ConfigAutomationConsentEntries | null): boolean {
    // For a null the value is false and `entries` is undefined, so the store keeps its list as it
    // was.
    const answer = this.#store.transaction((entries) => {
      const next = decide(entries);
      return { value: next !== null, entries: next ?? undefined };
    });
    // A refusal and a failing store look the same to the caller.
    return answer.ok && answer.value;
  }
}

function entryOf(
  entries: ConfigAutomationConsentEntries,
  subject: ConfigAutomationSubject,
): ConfigAutomationConsentEntry | undefined {
  // At most one entry can match, because the store accepts no document with a repeated key.
  return entries.find((entry) => consentKey(entry) === consentKey(subject));
}

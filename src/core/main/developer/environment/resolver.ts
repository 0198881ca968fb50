/*
 * Keeps, for each language, the toolchains that discovery found, the selected one and the binding
 * a launch may refer to. A refresh gathers new states aside and swaps them in together, while a
 * selection rebuilds the state of one language from the candidates already known. Both then
 * publish: the generation goes up and listeners get the new snapshot. A launch hands back a
 * binding ref, which is checked against the current state before and after a fresh version probe.
 * Disposal ends refreshing, selecting and starting, but a snapshot can still be read.
 */
import { createHash, randomUUID } from 'node:crypto';
import {
  DEVELOPER_ENVIRONMENT_CONTRACT_VERSION,
  DEVELOPER_ENVIRONMENT_LANGUAGES,
  type DeveloperEnvironmentSnapshot,
  type EnvironmentBindingRef,
  type EnvironmentDegradedReason,
  type EnvironmentLanguage,
  type EnvironmentLanguageSnapshot,
  MAX_ENVIRONMENT_CANDIDATES_PER_LANGUAGE,
} from '#contracts/shared/developer/environment.ts';
import { DefaultResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import { ScopedEventEmitter } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import { type DiscoveryFact, environmentError, type ListedCandidate, type StartFacts } from './contract.ts';
import { isSupportedDeveloperRuntimeVersion } from './versions.ts';

export interface ResolverPorts {
  readonly workspaceId: string;
  /**
   * A throw or a rejection marks the language as failed and does not make the refresh fail.
   */
  readonly discover: (language: EnvironmentLanguage, signal: AbortSignal) => Promise<readonly DiscoveryFact[]>;
  /**
   * The real path of the stored selection. Without this port, a refresh takes it that nothing is
   * selected.
   */
  readonly selectedIdentity?: (language: EnvironmentLanguage) => string | null;
  readonly probeVersion: (
    language: EnvironmentLanguage,
    executablePath: string,
    signal?: AbortSignal,
  ) => Promise<string | null>;
  /**
   * Goes into each id. Without it a random one is used, so ids from one resolver mean nothing to
   * the next.
   */
  readonly idSalt?: string;
}

interface Candidate extends DiscoveryFact {
  readonly candidateId: string;
}

/**
 * Exists for a selected candidate without an issue, and so has a version that is known and
 * supported.
 */
interface Binding extends StartFacts {
  readonly bindingId: string;
}

interface LanguageState {
  readonly candidates: readonly Candidate[];
  /**
   * Tells a discovery that failed from one that found nothing; both leave the candidates empty.
   */
  readonly discoveryFailed: boolean;
  /** What is selected, even when no candidate has that identity any more. */
  readonly identity: string | null;
  readonly selected: Candidate | null;
  readonly binding: Binding | null;
  readonly degradedReason: EnvironmentDegradedReason | null;
}

export function unknownCandidateError(): Error {
  return environmentError('VORN_ENV_SELECTION_INVALID', 'Selected candidate is not in the current generation');
}

/** The toolchains of one folder and its selection for each language. It never selects on its own. */
export class ProjectEnvironmentResolver {
  readonly #ports: ResolverPorts;
  readonly #salt: string;
  readonly #scope = new DefaultResourceScope('main:developer-environment');
  readonly #changes = new ScopedEventEmitter<DeveloperEnvironmentSnapshot>(this.#scope);
  /**
   * Insertion order is the order of languages in snapshots. Refreshing inserts in the same order,
   * and selecting sets a key that is already there.
   */
  #states: Map<EnvironmentLanguage, LanguageState>;
  #generation = 0;
  /** Of the newest refresh. A newer one, a selection and the end abort it, which drops its result. */
  #refreshing: AbortController | null = null;

  constructor(ports: ResolverPorts) {
    this.#ports = ports;
    this.#salt = ports.idSalt ?? randomUUID();
    // Until the first refresh each language is unavailable with a missing runtime, and a stored
    // selection does not show yet.
    this.#states = new Map(DEVELOPER_ENVIRONMENT_LANGUAGES.map((language) => [language, this.#state([], false, null)]));
  }

  readonly onDidChange = this.#changes.event;

  /** Commits all languages as one generation. One that is overtaken answers the snapshot of that moment. */
  async refresh(): Promise<DeveloperEnvironmentSnapshot> {
    this.#assertLive();
    this.#refreshing?.abort();
    this.#refreshing = new AbortController();
    const { signal } = this.#refreshing;
    // Filled aside, so readers keep seeing the old generation whole while discovery runs.
    const staged = new Map<EnvironmentLanguage, LanguageState>();
    await this.#scope.run(async () => {
      for (const language of DEVELOPER_ENVIRONMENT_LANGUAGES) {
        if (signal.aborted) return;
        // Promise.try turns a synchronous throw into a rejection, so both end as null, while an
        // empty list stays a valid answer.
        const facts = await Promise.try(this.#ports.discover, language, signal).catch(() => null);
        if (signal.aborted) return;
        // Candidates past the limit are dropped in discovery order. If the selected one is among
        // them, its language reports a stale binding.
        const candidates = (facts ?? [])
          .slice(0, MAX_ENVIRONMENT_CANDIDATES_PER_LANGUAGE)
          .map((fact) => ({ ...fact, candidateId: this.#id('cand', language, fact.realPath) }));
        // The stored selection is read after this language's discovery, so a change made while it
        // ran is taken into account.
        staged.set(language, this.#state(candidates, facts === null, this.#ports.selectedIdentity?.(language) ?? null));
      }
    });
    // An aborted run may have staged just some of the languages, so this check must come before
    // the swap. Passing it also means that no newer refresh has replaced the controller, which
    // makes it right to clear the field.
    if (signal.aborted) return this.snapshot();
    this.#refreshing = null;
    this.#states = staged;
    return this.#publish();
  }

  /**
   * Changes the state in memory and stores nothing: the next refresh takes the selection from the
   * port again. Null clears the selection. A bad language or id throws before anything changes, so
   * a running refresh goes on.
   */
  select(language: EnvironmentLanguage, candidateId: string | null): DeveloperEnvironmentSnapshot {
    this.#assertLive();
    const state = this.#states.get(language);
    if (!state) throw environmentError('VORN_ENV_SELECTION_INVALID', `Unknown language: ${language}`);
    const identity = candidateId === null ? null : this.identityOf(language, candidateId);
    if (candidateId !== null && identity === null) throw unknownCandidateError();
    // A running refresh may have read the earlier selection already and would put it back on
    // commit.
    this.#refreshing?.abort();
    this.#states.set(language, this.#state(state.candidates, state.discoveryFailed, identity));
    return this.#publish();
  }

  snapshot(): DeveloperEnvironmentSnapshot {
    return {
      contractVersion: DEVELOPER_ENVIRONMENT_CONTRACT_VERSION,
      workspaceId: this.#ports.workspaceId,
      generation: this.#generation,
      languages: [...this.#states].map(([language, state]) => describe(language, state)),
    };
  }

  /**
   * The source comes from the candidate because a binding does not carry it.
   */
  bindingFacts(language: EnvironmentLanguage): ListedCandidate | null {
    const { binding, selected } = this.#states.get(language) ?? {};
    if (!binding || !selected) return null;
    return { executablePath: binding.executablePath, realPath: binding.realPath, source: selected.source };
  }

  bindingExecutable(language: EnvironmentLanguage): string | null {
    return this.#states.get(language)?.binding?.executablePath ?? null;
  }

  /**
   * Looks among the current candidates alone, so an id whose toolchain has disappeared gives null.
   */
  identityOf(language: EnvironmentLanguage, candidateId: string): string | null {
    return this.#states.get(language)?.candidates.find((each) => each.candidateId === candidateId)?.realPath ?? null;
  }

  /** Whether a refresh is due: the stored selections are others by now, or one has never been asked for its version. */
  isBehindSelections(): boolean {
    return [...this.#states].some(
      ([language, { identity, selected }]) =>
        selected?.unprobed === true || identity !== (this.#ports.selectedIdentity?.(language) ?? null),
    );
  }

  /** A ref of an older generation holds as long as its binding does. */
  async resolveForStart(ref: EnvironmentBindingRef, signal?: AbortSignal): Promise<StartFacts> {
    signal?.throwIfAborted();
    // Called before and after the probe, because a selection, a refresh or disposal can happen
    // during the wait.
    const bound = (): Binding | null => {
      const binding = this.#scope.disposed ? null : this.#states.get(ref.language)?.binding;
      return binding?.bindingId === ref.bindingId ? binding : null;
    };
    const binding = ref.workspaceId === this.#ports.workspaceId ? bound() : null;
    if (!binding) throw environmentError('VORN_ENV_UNKNOWN_BINDING', 'This toolchain is no longer selected');
    const { executablePath, realPath, version } = binding;
    const probed = await this.#ports.probeVersion(ref.language, executablePath, signal);
    signal?.throwIfAborted();
    // The version must be exactly the one that was bound: 3.11.4 at selection and 3.11.5 now is
    // stale. A failed probe gives null, which differs from a bound version too.
    if (probed !== version || !bound()) {
      throw environmentError('VORN_ENV_STALE_BINDING', 'The selected toolchain has changed; select it again');
    }
    return { executablePath, realPath, version };
  }

  /** Settles when the probes of a running refresh have ended. */
  dispose(): Promise<void> {
    // Aborting first lets the refresh loop stop at its next check instead of going through the
    // remaining languages.
    this.#refreshing?.abort();
    return this.#scope.dispose();
  }

  #assertLive(): void {
    if (this.#scope.disposed) throw environmentError('VORN_ENV_DISPOSED', 'Environment resolver is disposed');
  }

  #publish(): DeveloperEnvironmentSnapshot {
    // Raised before the snapshot is taken, so listeners and the caller get the same object with
    // the new number.
    this.#generation += 1;
    const snapshot = this.snapshot();
    this.#changes.emit(snapshot);
    return snapshot;
  }

  #state(candidates: readonly Candidate[], discoveryFailed: boolean, identity: string | null): LanguageState {
    const selected = candidates.find(({ realPath }) => realPath === identity) ?? null;
    const state = { candidates, discoveryFailed, identity, selected, binding: selected && this.#bindingFor(selected) };
    // With a selection, its own issue decides, whatever the other candidates are like. After a
    // failed discovery there are no candidates, so a selection then reads as stale and not as a
    // failed probe.
    if (identity !== null) return { ...state, degradedReason: selected ? issueOf(selected) : 'stale-binding' };
    if (discoveryFailed) return { ...state, degradedReason: 'probe-failed' };
    const issues = candidates.map(issueOf);
    // Without a selection, one usable candidate is enough: an unsupported one beside a good one
    // gives null. If none is usable, the first one's issue stands for all.
    return { ...state, degradedReason: issues.includes(null) ? null : (issues[0] ?? null) };
  }

  #bindingFor(candidate: Candidate): Binding | null {
    const { language, executablePath, realPath, version } = candidate;
    if (version === null || issueOf(candidate) !== null) return null;
    // The version is part of the id, so an upgrade in place at the same path ends the old binding
    // at the next refresh.
    return { bindingId: this.#id('bind', language, realPath, version), executablePath, realPath, version };
  }

  #id(tag: 'cand' | 'bind', ...facts: readonly string[]): string {
    // The NUL separator keeps neighbouring facts apart: without it, "a" and "bc" would hash like
    // "ab" and "c".
    const digest = createHash('sha256').update([this.#salt, tag, ...facts].join('\0'));
    return `${tag}-${digest.digest('hex').slice(0, 32)}`;
  }
}

function issueOf({ language, version, probeFailure }: Candidate): EnvironmentDegradedReason | null {
  // A probe failure wins over the version, since a version that could not be read would otherwise
  // count as unsupported.
  return probeFailure ?? (isSupportedDeveloperRuntimeVersion(language, version) ? null : 'unsupported-version');
}

function describe(language: EnvironmentLanguage, state: LanguageState): EnvironmentLanguageSnapshot {
  const { candidates, degradedReason, selected, binding } = state;
  const present = degradedReason === null ? 'available' : 'degraded';
  // Leaves out the executable and real paths, so receivers of a snapshot name a toolchain by its
  // ids. An empty list is unavailable even when its reason is a failed probe.
  return {
    language,
    availability: candidates.length === 0 ? 'unavailable' : present,
    degradedReason: degradedReason ?? (candidates.length === 0 ? 'missing-runtime' : null),
    candidates: candidates.map(({ candidateId, source, displayLabel, version, capabilities }) => ({
      id: candidateId,
      language,
      source,
      displayLabel,
      version,
      capabilities,
    })),
    selectedCandidateId: selected?.candidateId ?? null,
    bindingId: binding?.bindingId ?? null,
  };
}

/*
 * Carries a window's coverage imports and profiler runs from the host to two controllers, and
 * turns what goes wrong into codes for `notify`. Work that waits on the host first takes a fence
 * for its workspace and asks it again afterwards, so that a late answer neither changes state nor
 * speaks. `retainWorkspaces` has to name the open workspaces first, since it hands out the epochs
 * that the fences compare. Changes in the coverage controller come back as a redraw of the open
 * editors. After `dispose` the fences fail and nothing more is drawn.
 */
import type { EditorView } from '@codemirror/view';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { ProfileActionAnswer, ProfileArtifactAction } from '#contracts/shared/developer/profiling/answers.ts';
import type { ProfilerId } from '#contracts/shared/developer/profiling/plans.ts';
import type { CoverageReportFormat } from '#contracts/shared/developer/test/coverage-report.ts';
import { MAX_COVERAGE_SOURCE_PATHS } from '#contracts/shared/developer/test/limits.ts';
import { pushCoverageGutter } from '../../../workbench/editor/insights/coverage-gutter.ts';
import { CoverageController, type CoverageDocumentIdentity } from './coverage-controller.ts';
import { ProfilingController, type ProfilingPorts, unstartedRun } from './profiling-controller.ts';

export interface CoverageDocument {
  readonly tabId: string;
  readonly identity: CoverageDocumentIdentity;
  readonly view: EditorView;
}

export type InsightsHost = Pick<
  HostApi,
  | 'devCoverageImport'
  | 'devProfilePresets'
  | 'devProfileRun'
  | 'devProfileStop'
  | 'devProfileReveal'
  | 'devProfileOpen'
  | 'devPySpySelect'
>;

export interface InsightsPorts {
  readonly host: InsightsHost;
  /** The window's project; empty without one. */
  readonly workspaceId: () => string;
  /**
   * Read afresh for each import and each redraw, so neither works from an old list of tabs.
   */
  readonly documents: () => readonly CoverageDocument[];
  /** Tells the person what a code means. */
  readonly notify: (code: string, isError: boolean) => void;
  readonly yieldControl: () => Promise<void>;
}

/**
 * Fits the host's answers to what the controller expects. A start that is refused still resolves,
 * as a run with an outcome, whereas a refused stop rejects.
 */
function profilingPorts(host: InsightsHost): ProfilingPorts {
  return {
    async start(workspaceRoot, { profiler }, target, runToken) {
      const answer = await host.devProfileRun({ workspaceRoot, presetId: profiler, target, runToken });
      if (answer.ok) {
        // Takes `ok` off and renames `presetId` to `profiler`; the other fields of the answer pass
        // through as they are.
        const { ok: _, presetId, ...result } = answer;
        return { ...result, profiler: presetId, failureCode: null };
      }
      const { failureCode, reason } = answer;
      // A cancellation before the start is an outcome of its own and must not read as a failed
      // start.
      if (failureCode === 'profile_cancelled') return unstartedRun(profiler, failureCode, 'cancelled');
      // Both parts are needed: 'profile_unavailable' for another reason is an ordinary
      // 'start-failed'.
      const lacksTool = failureCode === 'profile_unavailable' && reason === 'tool-missing';
      return unstartedRun(profiler, failureCode || null, lacksTool ? 'tool-missing' : 'start-failed');
    },
    async stop(workspaceRoot) {
      const answer = await host.devProfileStop({ workspaceRoot });
      // Gives a refusal the same form as a call that broke, so whoever awaits the stop handles one
      // kind of failure.
      if (!answer.ok) throw new Error(answer.reason);
    },
    reveal: (workspaceRoot) => host.devProfileReveal({ workspaceRoot }),
    open: (workspaceRoot) => host.devProfileOpen({ workspaceRoot }),
  };
}

/** Undefined for a call that failed; what it failed with goes to the log. */
function attempt<Answer>(what: string, call: () => Promise<Answer>): Promise<Answer | undefined> {
  // `Promise.try` also catches what `call` throws before it returns a promise.
  return Promise.try(call).catch((error: unknown) => {
    console.warn(`[insights] ${what} failed:`, error);
    return undefined;
  });
}

/** A window's coverage and profiling. An answer for a workspace that the window has left changes and says nothing. */
export class InsightsWorkflow {
  readonly coverage = new CoverageController();
  readonly profiling: ProfilingController;
  readonly #ports: InsightsPorts;
  /** A workspace gets another each time that it is opened. */
  readonly #workspaceEpochs = new Map<string, symbol>();
  /**
   * Kept for each workspace, so planning in one does not overtake planning in another.
   */
  readonly #latestPresetRequest = new Map<string, symbol>();
  /**
   * One count for the whole window: with two imports under way, the first holds 1, the count
   * stands at 2, and the first is dropped.
   */
  #latestCoverageRequest = 0;
  #disposed = false;

  constructor(ports: InsightsPorts) {
    this.#ports = ports;
    this.profiling = new ProfilingController(profilingPorts(ports.host));
    // Each change of the coverage redraws the open documents, so the methods here need not do so
    // themselves.
    this.coverage.onChange(() => this.refreshCoverageDecorations());
  }

  /** Answers whether the report was adopted. */
  async importCoverage(workspaceId: string, path: string, format: CoverageReportFormat): Promise<boolean> {
    const { host, documents, yieldControl } = this.#ports;
    // Has to be taken before the first await, as it remembers the epoch of this moment.
    const isSameWorkspace = this.#fence(workspaceId);
    if (!isSameWorkspace()) return false;
    const request = ++this.#latestCoverageRequest;
    const isCurrent = (): boolean => isSameWorkspace() && request === this.#latestCoverageRequest;
    // Collected before the host is asked, so the report is loaded against the documents as they
    // stood when the import began.
    const identities = documents().flatMap(({ identity }) => (identity.workspaceId === workspaceId ? [identity] : []));
    // Two tabs on one file send its path once. Duplicates go before the cut, so they use up none
    // of the allowance.
    const sourcePaths = [...new Set(identities.map((each) => each.path))].slice(0, MAX_COVERAGE_SOURCE_PATHS);
    const answer = await attempt('importing coverage', () =>
      host.devCoverageImport({ workspaceRoot: workspaceId, path, format, sourcePaths }),
    );
    // Asked before the answer is looked at, which keeps the failure of an overtaken import quiet
    // too.
    if (!isCurrent()) return false;
    if (!answer?.ok) return this.#refuse(answer?.failureCode ?? 'coverage_report_failed');
    const isAdopted = await attempt('loading coverage', () =>
      this.coverage.loadAsync(workspaceId, answer.report, identities, answer.currentFiles, isCurrent, yieldControl),
    );
    // False and undefined, for a load that threw, are refused alike, but only while the import is
    // still current.
    return isCurrent() && (isAdopted === true || this.#refuse('coverage_report_invalid'));
  }

  refreshCoverageDecorations(): void {
    for (const document of this.#ports.documents()) this.refreshCoverageDocument(document);
  }

  refreshCoverageDocument({ view, identity }: CoverageDocument): void {
    // `dispose` sets this flag before it closes the controllers, so a change announced during the
    // closing draws nothing.
    if (this.#disposed) return;
    // Caught for each document, so one editor that fails does not keep the rest from being drawn.
    try {
      pushCoverageGutter(view, this.coverage.forDocument(identity));
    } catch (error) {
      console.warn('[insights] coverage could not be drawn:', error);
    }
  }

  /** Answers whether `profiling` has the presets now. */
  async loadProfilePresets(workspaceId: string, target: string): Promise<boolean> {
    const isSameWorkspace = this.#fence(workspaceId);
    if (!isSameWorkspace()) return false;
    // Two symbols with the same description still differ, so asking again for the same target also
    // overtakes the earlier request.
    const request = Symbol(target);
    this.#latestPresetRequest.set(workspaceId, request);
    const answer = await attempt('planning a profile', () =>
      this.#ports.host.devProfilePresets({ workspaceRoot: workspaceId, target }),
    );
    if (!isSameWorkspace() || this.#latestPresetRequest.get(workspaceId) !== request) return false;
    // An answer that names another workspace counts as a failure and does not reach `setPresets`.
    const isAccepted =
      answer?.workspaceId === workspaceId && this.profiling.setPresets(workspaceId, target, answer.presets);
    return isAccepted || this.#refuse('profile_presets_failed');
  }

  /**
   * The list is the full set of open workspaces. Ids that stay keep their epoch, so their pending
   * work goes on. An id that is dropped and later listed again gets a new symbol, and answers from
   * before no longer match.
   */
  retainWorkspaces(workspaceIds: readonly string[]): void {
    for (const kept of [this.#workspaceEpochs, this.#latestPresetRequest]) {
      for (const id of kept.keys()) if (!workspaceIds.includes(id)) kept.delete(id);
    }
    for (const id of workspaceIds) if (!this.#workspaceEpochs.has(id)) this.#workspaceEpochs.set(id, Symbol(id));
    this.coverage.retainWorkspaces(workspaceIds);
    this.profiling.retainWorkspaces(workspaceIds);
  }

  /** Answers whether the run completed with an artifact. */
  async runProfile(workspaceId: string, profiler: ProfilerId, runToken: string): Promise<boolean> {
    return !this.#disposed && this.profiling.start(profiler, runToken, workspaceId);
  }

  async stopProfile(workspaceId: string): Promise<void> {
    const isCurrent = this.#fence(workspaceId);
    // The `true` marks success, because `attempt` answers undefined for a failure. The stop is
    // sent even if the window shows another workspace; only the notice depends on the fence.
    const hasStopped = await attempt('stopping a profile', () => this.profiling.stop(workspaceId).then(() => true));
    if (!hasStopped && isCurrent()) this.#refuse('profile_stop_failed');
  }

  revealProfile(workspaceId: string): Promise<ProfileActionAnswer> {
    return this.#artifactAction('reveal', workspaceId);
  }

  openProfile(workspaceId: string): Promise<ProfileActionAnswer> {
    return this.#artifactAction('open', workspaceId);
  }

  /** Answers whether one was chosen and saved. */
  async selectPySpy(): Promise<boolean> {
    const answer = this.#disposed
      ? undefined
      : await attempt('selecting py-spy', () => this.#ports.host.devPySpySelect());
    if (this.#disposed) return false;
    if (!answer?.ok) {
      // An empty code is replaced as well as a missing one.
      const code = answer?.failureCode || 'profile_selection_failed';
      // Backing out of the choice answers false without a notice.
      return code !== 'profile_selection_cancelled' && this.#refuse(code);
    }
    this.#ports.notify('profile_selection_saved', false);
    return true;
  }

  dispose(): void {
    this.#disposed = true;
    this.#latestPresetRequest.clear();
    this.#workspaceEpochs.clear();
    this.coverage.dispose();
    this.profiling.dispose();
  }

  async #artifactAction(action: ProfileArtifactAction, workspaceId: string): Promise<ProfileActionAnswer> {
    const isCurrent = this.#fence(workspaceId);
    const answer = isCurrent()
      ? await attempt(`to ${action} a profile`, () => this.profiling[action](workspaceId))
      : undefined;
    // Catches a workspace that was wrong from the start and one that was left during the call.
    // Even a good answer is then replaced by the stale code, for which the message is null.
    if (!isCurrent()) {
      const reason = 'The active profile workspace changed while the artifact action was pending';
      return { ok: false, failureCode: `profile_${action}_stale`, reason };
    }
    const reason = `The profile artifact could not be ${action}ed`;
    return answer ?? { ok: false, failureCode: `profile_${action}_failed`, reason };
  }

  /** Answers the test whether the window still shows the workspace, and has not closed it in between. */
  #fence(workspaceId: string): () => boolean {
    // An id that was not retained gives undefined here and again later, so for it the epoch
    // decides nothing and the other conditions alone count.
    const epoch = this.#workspaceEpochs.get(workspaceId);
    return () =>
      !this.#disposed &&
      workspaceId !== '' &&
      workspaceId === this.#ports.workspaceId() &&
      epoch === this.#workspaceEpochs.get(workspaceId);
  }

  /**
   * Returns the literal false so that callers can tell and answer in one expression.
   */
  #refuse(code: string): false {
    this.#ports.notify(code, true);
    return false;
  }
}

export function buildInsightsWorkflow(ports: InsightsPorts): InsightsWorkflow {
  return new InsightsWorkflow(ports);
}

/*
 * Carries the commands for coverage and profiles from the first question to the closing notice.
 * Importing and recording note the workspace and its generation at the start and compare them
 * after their waits, so that a switch in between ends them quietly. File names choose the report
 * format and the usual profiler through pattern tables. Calls to the workflow mostly answer yes or
 * no, and the details are then read from its snapshots.
 */
import type { EnvironmentLanguage } from '#contracts/shared/developer/environment.ts';
import type { ProfileArtifactAction } from '#contracts/shared/developer/profiling/answers.ts';
import {
  type PreparedProfilePreset,
  profileCommandPreview,
  PROFILER_NAMES,
  type ProfilerId,
  type RunnableProfilePreset,
} from '#contracts/shared/developer/profiling/plans.ts';
import type { CoverageReportFormat } from '#contracts/shared/developer/test/coverage-report.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { profileArtifactActionFailureMessage, profileRunFailureMessage } from './insights-messages.ts';
import type { InsightsWorkflow } from './insights-workflow.ts';

export interface ProfileConfirmation {
  readonly commandPreview: string;
  readonly cwd: string;
  readonly outputPath: string;
}

export interface InsightsActionPorts {
  readonly insights: InsightsWorkflow;
  readonly workspaceId: () => string;
  /**
   * Compared together with the workspace id, so a command also ends when the generation alone has
   * moved on.
   */
  readonly workspaceGeneration: () => number;
  /** An absolute path. */
  readonly pickCoverageReport: () => Promise<string | null>;
  /**
   * Null refuses the import as lying outside the workspace.
   */
  readonly relativePath: (workspaceId: string, absolutePath: string) => string | null;
  /** The active file, relative to the workspace. */
  readonly activeTarget: () => string | null;
  readonly confirmProfile: (details: ProfileConfirmation) => Promise<boolean>;
  readonly notify: (text: string, isError: boolean) => void;
  /** With a loader, the profile's lines in TypeScript files are those of the compiled code. */
  readonly openProfileViewer: (root: string, withLoader: boolean) => Promise<void>;
  /**
   * True once a tool was selected; the presets are then loaded again, since the old ones still
   * call it missing.
   */
  readonly selectProfilerTool: (profiler: ProfilerId) => Promise<boolean>;
  readonly pickToolchain: (root: string, language: EnvironmentLanguage) => Promise<void>;
  readonly pickProfiler: (presets: readonly PreparedProfilePreset[]) => Promise<ProfilerId | null>;
}

/**
 * The first match wins, by name alone. `out/lcov.info` and `unit.lcov.info` are lcov, but
 * `mylcov.info` is not, because a dot, a separator or the start must come before the name.
 */
const REPORT_FORMATS: readonly (readonly [RegExp, CoverageReportFormat])[] = [
  [/\.lcov$|(?:^|[./\\])lcov\.info$/i, 'lcov'],
  [/\.xml$/i, 'coverage-xml'],
  [/\.coverprofile$|(?:^|[/\\])cover(?:age)?\.out$/i, 'go-coverprofile'],
];

/**
 * The usual profiler stays a candidate even when it is unavailable, whereas others must be
 * available to count.
 */
const DEFAULT_PROFILERS: readonly (readonly [RegExp, ProfilerId])[] = [
  [/\.py$/i, 'py-spy'],
  [/\.go$/i, 'go-pprof'],
  [/\.(?:[cm]?js|tsx?|jsx)$/i, 'node-cpu-prof'],
  [/\.cs$/i, 'dotnet-trace'],
  [/\.(?:java|kts?)$/i, 'java-jfr'],
  [/\.(?:c|cc|cpp|cxx|h|hpp)$/i, 'perf'],
];

/** What a profiler runs the file with. */
const TOOLCHAINS: Readonly<Partial<Record<ProfilerId, EnvironmentLanguage>>> = {
  'py-spy': 'python',
  'go-pprof': 'go',
  'node-cpu-prof': 'node',
  'dotnet-trace': 'dotnet',
  'java-jfr': 'java',
  'async-profiler': 'java',
};

/**
 * Null for a name that fits no pattern, such as `report.json`, which makes the import refuse the
 * file without reading it.
 */
export function coverageReportFormatForPath(path: string): CoverageReportFormat | null {
  return REPORT_FORMATS.find(([pattern]) => pattern.test(path))?.[1] ?? null;
}

/**
 * Null leaves the choice to whichever presets are available.
 */
export function profilerForTarget(path: string): ProfilerId | null {
  return DEFAULT_PROFILERS.find(([pattern]) => pattern.test(path))?.[1] ?? null;
}

/** What the commands for coverage and profiling do. Each refusal is one notice; a stale or cancelled step is none. */
export class InsightsActions {
  readonly #ports: InsightsActionPorts;

  constructor(ports: InsightsActionPorts) {
    this.#ports = ports;
  }

  async importCoverage(): Promise<boolean> {
    const { insights, pickCoverageReport, relativePath, notify } = this.#ports;
    const { root, isCurrent } = this.#begin();
    if (root === '') return this.#refuse(t('insights.noWorkspace'));
    const chosen = await pickCoverageReport();
    // A dismissed picker and a switch of workspace both end here without a notice.
    if (!chosen || !isCurrent()) return false;
    // Checked before the format, so a file outside the workspace gets that notice even if its
    // format is unknown as well.
    const path = relativePath(root, chosen);
    if (path === null) return this.#refuse(t('insights.coverageOutsideWorkspace'));
    const format = coverageReportFormatForPath(path);
    if (format === null) return this.#refuse(t('insights.coverageFormatUnsupported'));
    // The second check runs after the import has finished: one that ends after a switch answers
    // false and is not announced.
    const isImported = (await insights.importCoverage(root, path, format)) && isCurrent();
    const summary = isImported && insights.coverage.snapshot(root)?.summary;
    if (summary) {
      const { coveredLines: covered, instrumentedLines: instrumented, files } = summary;
      notify(t('insights.coverageImported', { covered, instrumented, files }), false);
    }
    return isImported;
  }

  /** Answers whether a profile was recorded. */
  async profileCurrentFile(): Promise<boolean> {
    const { insights, activeTarget, confirmProfile, openProfileViewer, notify } = this.#ports;
    const { root, isCurrent } = this.#begin();
    if (root === '') return this.#refuse(t('insights.noWorkspace'));
    // Asked before any dialog opens, so that nobody goes through the choices for a run that cannot
    // start.
    if (insights.profiling.snapshot(root)?.running) return this.#refuse(t('insights.profileBusy'));
    const target = activeTarget();
    if (target === null) return this.#refuse(t('insights.profileNoTarget'));
    // False covers a refusal that was already announced as well as a quiet cancellation, so
    // nothing is added here.
    const preset = await this.#choosePreset(root, target, isCurrent);
    if (!preset) return false;
    // Plan and token come from one preset, so the command that is confirmed and the token that is
    // run belong together.
    const { plan, profiler, runToken } = preset;
    const details = { commandPreview: profileCommandPreview(plan), cwd: plan.cwd, outputPath: plan.outputPath };
    if (!(await confirmProfile(details)) || !isCurrent()) return false;

    const isRecorded = await insights.runProfile(root, profiler, runToken);
    // The outcome is read from the snapshot, as `runProfile` tells only whether a profile was
    // recorded. After a switch of workspace this is false and the command ends without a notice.
    const result = isCurrent() && insights.profiling.snapshot(root)?.current;
    if (!result) return false;
    // A cancelled run is still reported, but not as an error.
    if (!isRecorded) notify(profileRunFailureMessage(result), result.outcome !== 'cancelled');
    // Independent of the outcome, so a successful run can give this notice too.
    if (result.cleanupFailed) notify(t('insights.profileCleanupFailed'), true);
    const withLoader =
      profiler === 'node-cpu-prof' && plan.args.some((each) => each === '--import' || each === '--loader');
    // A program that failed was recorded until then.
    const isShown = isRecorded || (result.outcome === 'failed' && Boolean(result.artifactPath));
    // Shown for a recorded run, and for a failed one only if it left an artifact. A cancelled run
    // opens no viewer, even with an artifact path.
    if (isShown) await openProfileViewer(root, withLoader);
    return isShown;
  }

  async stopProfile(): Promise<void> {
    const root = this.#ports.workspaceId();
    if (root !== '') await this.#ports.insights.stopProfile(root);
  }

  revealProfile(): Promise<boolean> {
    return this.#artifactAction('reveal');
  }

  openProfile(): Promise<boolean> {
    return this.#artifactAction('open');
  }

  selectPySpy(): Promise<boolean> {
    return this.#ports.insights.selectPySpy();
  }

  /** Asks which profiler only where several can run the file, and for a tool or a toolchain only where it is missing. */
  async #choosePreset(root: string, target: string, isCurrent: () => boolean): Promise<RunnableProfilePreset | false> {
    // Settles on one preset in a fixed order: profiler, toolchain, then tool. Each selection is
    // followed by a new load, because the presets at hand still carry the old state.
    const { insights, pickProfiler, pickToolchain, selectProfilerTool } = this.#ports;
    const load = async (): Promise<readonly PreparedProfilePreset[] | undefined> =>
      (await insights.loadProfilePresets(root, target)) ? insights.profiling.snapshot(root)?.presets : undefined;
    // Undefined when the load fails, which ends the command without a notice from here.
    const presets = await load();
    if (!presets) return false;
    const usual = profilerForTarget(target);
    // For `app.py` with nothing available, only the unavailable py-spy remains and is taken
    // without a question, so its tool can be asked for below. With two available Java profilers
    // both remain, and the person is asked.
    const fitting = presets.filter(({ profiler, state }) => state === 'available' || profiler === usual);
    if (fitting.length === 0) return this.#refuse(t('insights.profileUnsupported'));
    // The picker gets all presets, not just the fitting ones, so that unavailable ones appear with
    // their reason. A null answer matches no preset and ends quietly further down.
    const profiler = fitting.length === 1 ? fitting[0]!.profiler : await pickProfiler(presets);
    let preset = isCurrent() ? presets.find((each) => each.profiler === profiler) : undefined;
    // Undefined for a profiler without an entry, such as perf, which skips the toolchain step.
    const language = preset && TOOLCHAINS[preset.profiler];
    if (language && preset?.state === 'unavailable' && preset.reason === 'runtime-not-selected') {
      await pickToolchain(root, language);
      if (isCurrent()) preset = (await load())?.find((each) => each.profiler === profiler);
    }
    // Comes after the toolchain step and looks at the reloaded preset, which may now lack only its
    // tool.
    if (preset?.state === 'unavailable' && preset.reason === 'tool-missing') {
      const isSelected = await (profiler === 'py-spy' ? insights.selectPySpy() : selectProfilerTool(preset.profiler));
      // Why has been said already, unless the person gave up.
      if (!isSelected && profiler === 'py-spy') return false;
      // If another tool was not selected, the old preset stays and the refusal below names the
      // missing tool as the reason.
      if (isSelected && isCurrent()) preset = (await load())?.find((each) => each.profiler === profiler);
    }
    // No preset means a dismissed pick, a failed reload or a profiler that is no longer offered.
    if (!preset || !isCurrent()) return false;
    if (preset.state === 'available') return preset;
    const reason = t(`profiles.reason.${preset.reason}`);
    return this.#refuse(t('insights.profileUnavailable', { profiler: PROFILER_NAMES[preset.profiler], reason }));
  }

  async #artifactAction(action: ProfileArtifactAction): Promise<boolean> {
    const { insights, workspaceId, notify } = this.#ports;
    if (workspaceId() === '') return this.#refuse(t('insights.noWorkspace'));
    // The method name is put together from the action: 'reveal' calls `revealProfile` and 'open'
    // calls `openProfile`. Renaming either in the workflow has to be matched here.
    const result = await insights[`${action}Profile`](workspaceId());
    const message = result.ok
      ? t(action === 'reveal' ? 'insights.profileArtifactRevealed' : 'insights.profileArtifactOpened')
      : profileArtifactActionFailureMessage(action, result);
    // A null message stands for a failure that is not announced; the answer is still false.
    if (message !== null) notify(message, !result.ok);
    return result.ok;
  }

  /**
   * Notes where a command began. Started in one workspace at generation 4, it is no longer current
   * at generation 5, even if the same workspace is open.
   */
  #begin(): { readonly root: string; readonly isCurrent: () => boolean } {
    const { workspaceId, workspaceGeneration } = this.#ports;
    const [root, generation] = [workspaceId(), workspaceGeneration()];
    return { root, isCurrent: () => workspaceId() === root && workspaceGeneration() === generation };
  }

  /**
   * Returns the literal false, so that a caller can announce and leave in one statement, also
   * where its other result is a preset.
   */
  #refuse(message: string): false {
    this.#ports.notify(message, true);
    return false;
  }
}

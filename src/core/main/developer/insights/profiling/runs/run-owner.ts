/*
 * Runs a profiling plan in one directory and keeps hold of the artifact it leaves. A start pins
 * the plan, has it checked a last time, clears old outputs, executes, and then inspects the output
 * path to settle the outcome. Settling replaces the evidence as a whole, and reading, revealing
 * and opening work from that evidence alone. A run that was never launched leaves the evidence
 * untouched, so the earlier profile remains available.
 */
import { createHash, randomUUID } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import type { ProfileArtifactAction, ProfileRunOutcome } from '#contracts/shared/developer/profiling/answers.ts';
import type { ProfilePlan } from '#contracts/shared/developer/profiling/plans.ts';
import { errorCode } from '../../../../filesystem/file-errors.ts';
import type { ExecutionResult } from '../../../../platform/process/execution.ts';
import type { ProfileArtifact, ProfileRunDiagnostics, ProfileRunOwnerPorts, ProfileRunSummary } from '../contract.ts';
import { MAX_PROFILE_ARTIFACT_BYTES, PROFILE_RUN_TIMEOUT_MS } from '../limits.ts';
import { PROFILE_DIRECTORY } from '../planning/plan-parts.ts';
import { runArtifactAction } from './artifact-actions.ts';
import {
  authorizeArtifactEntry,
  ensureArtifactParent,
  entryStatus,
  type ProfileArtifactIdentity,
  readProfileArtifact,
  unlinkAuthorizedEntry,
} from './artifact-entries.ts';
import {
  executeProfilePlan,
  type PlanExecutionOptions,
  ProfileConversionError,
  ProfileRecordingCleanupError,
} from './plan-execution.ts';
import { pinnedPlan } from './prepared-plans.ts';

/**
 * The last word before a launch. False makes the plan stale, and an error is passed on unless the
 * run was stopped.
 */
export type RevalidatePlan = (plan: ProfilePlan, signal: AbortSignal) => boolean | Promise<boolean>;

/** What the last run that was launched has left. Only one that completed has a configuration. */
interface Evidence {
  readonly artifact: ProfileArtifactIdentity | null;
  readonly configuration: { readonly id: string; readonly plan: ProfilePlan; readonly revision: string | null } | null;
}

/**
 * `isLeftOver` marks an unusable entry that could not be removed either, which later counts as a
 * failed cleanup.
 */
type Inspection =
  | { readonly artifact: ProfileArtifactIdentity }
  | { readonly artifact: null; readonly failure: ProfileRunOutcome; readonly isLeftOver?: boolean };

/** The executor answers -1 for whatever did not end by itself, and says why in its last line. */
function outcomeOf({ code, stderr }: ExecutionResult): ProfileRunOutcome {
  // The order matters: a stderr of `spawn x ENOENT` with code -1 gives `tool-missing`, and `spawn
  // x EACCES` gives `start-failed`. With a code of 3 the text is not looked at, so a program that
  // prints such words has simply failed.
  if (code !== -1) return code === 0 ? 'completed' : 'failed';
  if (/ timed out after \d+ ms$/.test(stderr)) return 'timed-out';
  if (!stderr.startsWith('spawn ')) return 'failed';
  return stderr.endsWith('ENOENT') ? 'tool-missing' : 'start-failed';
}

function exitCodeOf(result: ExecutionResult | undefined): number | null {
  // -1 is the executor's mark and not a code of the program, so it is not shown as one.
  return result === undefined || result.code === -1 ? null : result.code;
}

/**
 * The profile runs of one directory, one at a time, and the artifact that the last one left. It never assumes an
 * artifact, and never serves another file than the one it found when the run ended.
 */
export class ProfileRunOwner {
  readonly #ports: ProfileRunOwnerPorts;
  #active: { readonly controller: AbortController; readonly ended: Promise<void> } | null = null;
  #evidence: Evidence = { artifact: null, configuration: null };

  constructor(ports: ProfileRunOwnerPorts) {
    this.#ports = ports;
  }

  get running(): boolean {
    return this.#active !== null;
  }

  get configurationId(): string | null {
    return this.#evidence.configuration?.id ?? null;
  }

  get configurationPlan(): ProfilePlan | null {
    return this.#evidence.configuration?.plan ?? null;
  }

  get gitRevision(): string | null {
    return this.#evidence.configuration?.revision ?? null;
  }

  /** The same object until another run settles. */
  get evidenceIdentity(): object | null {
    return this.#evidence.artifact;
  }

  /** Fails, with nothing launched, when a run is active or the artifact's place is refused. */
  async start(plan: ProfilePlan, revalidate: RevalidatePlan, signal?: AbortSignal): Promise<ProfileRunSummary> {
    if (this.#active) throw new Error('A profile is being recorded already');
    const controller = new AbortController();
    const ended = Promise.withResolvers<void>();
    // Set before the first await, so a second start in the same tick is already refused.
    this.#active = { controller, ended: ended.promise };
    try {
      // Either the caller's signal or `stop` ends the run.
      const stopped = signal ? AbortSignal.any([signal, controller.signal]) : controller.signal;
      // The plan is pinned before anything is awaited, so what is checked is also what is launched
      // and hashed.
      return Object.freeze(await this.#run(pinnedPlan(plan), revalidate, stopped));
    } finally {
      // Cleared before `ended` resolves, so whoever waited in `stop` finds the owner idle. The
      // promise is only resolved, never rejected, so the failure of a run reaches the caller of
      // `start` and not the one who stops it.
      this.#active = null;
      ended.resolve();
    }
  }

  async stop(): Promise<void> {
    this.#active?.controller.abort();
    await this.#active?.ended;
  }

  async read(): Promise<ProfileArtifact | null> {
    const { artifact } = this.#evidence;
    const root = this.#ports.workspaceRoot();
    if (artifact === null || root === null) return null;
    // Another run may settle, or the directory may change, while the file is being read. Comparing
    // the artifact by identity notices a new run even at the same path.
    const isCurrent = (): boolean => this.#evidence.artifact === artifact && this.#ports.workspaceRoot() === root;
    return await readProfileArtifact(artifact, () => this.#entry(artifact.relativePath), isCurrent);
  }

  /** Both answer false without an artifact to act on, or without a system to ask. */
  reveal(): Promise<boolean> {
    return this.#act('reveal', this.#ports.revealPath);
  }

  open(): Promise<boolean> {
    return this.#act('open', this.#ports.openPath);
  }

  /** The file may have been written to since, but not replaced. */
  async currentArtifactForAction(): Promise<string | null> {
    const { artifact } = this.#evidence;
    try {
      if (artifact === null || this.#entry(artifact.relativePath) !== artifact.absolutePath) return null;
      const status = await entryStatus(artifact.absolutePath);
      // Device and inode identify the file. Size and time are left out on purpose of the
      // comparison, since a changed file is still acceptable here.
      const isSame = status?.isFile() && status.dev === artifact.device && status.ino === artifact.inode;
      return isSame ? artifact.absolutePath : null;
    } catch {
      return null;
    }
  }

  /** Answers whether the entry is gone. */
  removeArtifact(relativePath: string): Promise<boolean> {
    // A refused path counts as not removed instead of throwing, so that the cleanup after a run
    // can collect every answer.
    return unlinkAuthorizedEntry(() => this.#entry(relativePath)).then(
      () => true,
      () => false,
    );
  }

  #root(): string {
    // Asked for on each use, so a directory that goes away during a run makes the next path check
    // fail.
    const root = this.#ports.workspaceRoot();
    if (root === null) throw new Error('The profiled directory is gone');
    return root;
  }

  #entry(relativePath: string): string {
    return authorizeArtifactEntry(this.#ports, this.#root(), relativePath);
  }

  async #act(action: ProfileArtifactAction, invoke: ProfileRunOwnerPorts['openPath']): Promise<boolean> {
    const artifact = await this.currentArtifactForAction();
    if (artifact === null || !invoke) return false;
    await runArtifactAction(action, invoke, artifact, this.#ports.artifactActionTimeoutMs);
    return true;
  }

  async #run(plan: ProfilePlan, revalidate: RevalidatePlan, signal: AbortSignal): Promise<ProfileRunSummary> {
    const { environment, gitRevision, timeoutMs = PROFILE_RUN_TIMEOUT_MS } = this.#ports;
    const runId = randomUUID();
    // Such a run is not settled: the file that it would find is an earlier run's.
    const unlaunched = (outcome: ProfileRunOutcome): ProfileRunSummary => ({
      runId,
      profiler: plan.profiler,
      diagnostics: Object.freeze({ outcome, exitCode: null, cleanupFailed: false }),
      artifactPath: null,
      artifactBytes: null,
    });
    const cwd = path.resolve(this.#root(), plan.cwd);
    // A folder without git is profiled all the same.
    const [env, revision = null] = await Promise.all([environment?.(), gitRevision?.().catch(() => null)]);
    try {
      signal.throwIfAborted();
      const isValid = await revalidate(plan, signal);
      // Checked again because the revalidation may finish without heeding the signal.
      signal.throwIfAborted();
      if (!isValid) return { ...unlaunched('start-failed'), failureCode: 'profile_plan_stale' };
    } catch (error) {
      if (signal.aborted) return unlaunched('cancelled');
      throw error;
    }
    this.#ports.authorize(cwd);
    // Only after the last check: a refusal or a stop up to here leaves the earlier artifact in
    // place.
    await this.#clearOutputs(plan);
    const diagnostics = await this.#execute(plan, { cwd, signal, timeoutMs, ...(env && { env }) });
    // An unread recording is the only trace of the run, so it is kept. Otherwise the intermediate
    // files have served their purpose.
    const leftOver = diagnostics.unread ? [] : (plan.intermediatePaths ?? []);
    const removed = await Promise.all(leftOver.map((each) => this.removeArtifact(each)));
    const cleanupFailed = diagnostics.cleanupFailed || removed.includes(false);
    return await this.#settle(runId, plan, { ...diagnostics, cleanupFailed }, revision);
  }

  async #clearOutputs({ outputPath, intermediatePaths = [] }: ProfilePlan): Promise<void> {
    await ensureArtifactParent(() => this.#entry(outputPath));
    if (path.posix.dirname(outputPath) === PROFILE_DIRECTORY) {
      // The flag `wx` creates the file only where there is none, so an existing one keeps its
      // content. The pattern makes git ignore the whole folder, this file included.
      await writeFile(this.#entry(`${PROFILE_DIRECTORY}/.gitignore`), '*\n', { flag: 'wx' }).catch((error: unknown) => {
        if (errorCode(error) !== 'EEXIST') throw error;
      });
    }
    // Old outputs must be gone first, or a run that writes nothing would seem to have left the
    // file of an earlier one.
    for (const each of [...intermediatePaths, outputPath]) await unlinkAuthorizedEntry(() => this.#entry(each));
  }

  async #execute(plan: ProfilePlan, options: PlanExecutionOptions): Promise<ProfileRunDiagnostics> {
    // A stopped program usually ends with a failure too, so the signal takes precedence over what
    // the result says.
    const unlessStopped = (outcome: ProfileRunOutcome) => (options.signal.aborted ? 'cancelled' : outcome);
    try {
      const result = await executeProfilePlan(plan, this.#ports.exec, options, () => this.#entry(plan.outputPath));
      return { outcome: unlessStopped(outcomeOf(result)), exitCode: exitCodeOf(result), cleanupFailed: false };
    } catch (error) {
      const [recording] = plan.intermediatePaths ?? [];
      // Only a recording in an intermediate file can be kept for later. Without one, a failed
      // conversion is an ordinary failure, logged below.
      if (error instanceof ProfileConversionError && recording !== undefined && !options.signal.aborted) {
        const unread = { reason: error.message, recording };
        return { outcome: 'failed', exitCode: exitCodeOf(error.result), cleanupFailed: false, unread };
      }
      const cleanupFailed = error instanceof ProfileRecordingCleanupError;
      // A stop is no news, but a recording that may still be running is logged even then.
      if (cleanupFailed || !options.signal.aborted) console.warn('[profiling] a run failed:', error);
      const exitCode = cleanupFailed ? exitCodeOf(error.launchResult) : null;
      return { outcome: unlessStopped('failed'), exitCode, cleanupFailed };
    }
  }

  async #inspect(relativePath: string): Promise<Inspection> {
    try {
      const absolutePath = this.#entry(relativePath);
      const status = await entryStatus(absolutePath);
      if (status === null) return { artifact: null, failure: 'artifact-missing' };
      const { dev: device, ino: inode, size, mtimeMs: mtime } = status;
      // An empty or oversized file is refused, and so is anything that is not a regular file, such
      // as a directory or a link.
      if (status.isFile() && size > 0 && size <= MAX_PROFILE_ARTIFACT_BYTES) {
        return { artifact: { relativePath, absolutePath, device, inode, size, mtime } };
      }
      return { artifact: null, failure: 'artifact-invalid', isLeftOver: !(await this.removeArtifact(relativePath)) };
    } catch {
      return { artifact: null, failure: 'artifact-invalid' };
    }
  }

  async #settle(
    runId: string,
    plan: ProfilePlan,
    ran: ProfileRunDiagnostics,
    revision: string | null,
  ): Promise<ProfileRunSummary> {
    // Inspected after a failure as well: a program that exits with 3 may still have left a usable
    // file, which is then offered under the outcome `failed`.
    const found = await this.#inspect(plan.outputPath);
    const { artifact } = found;
    // py-spy has no code for a program that failed, but often one for a child that it had let go of too early.
    const isWhole = plan.profiler === 'py-spy' && ran.outcome === 'failed' && ran.exitCode !== null;
    // A missing or invalid artifact only changes a completed outcome. A run that failed, timed out
    // or was cancelled keeps its own, more telling reason.
    const diagnostics: ProfileRunDiagnostics = found.artifact
      ? { ...ran, ...(isWhole && { outcome: 'completed' }) }
      : {
          outcome: ran.outcome === 'completed' ? found.failure : ran.outcome,
          exitCode: ran.exitCode,
          cleanupFailed: ran.cleanupFailed || found.isLeftOver === true,
          ...(ran.unread && { unread: ran.unread }),
        };
    // The pinned plan has a fixed member order, so equal plans give the same text and the same id.
    // Another order there would change the ids of all configurations.
    const id = createHash('sha256').update(JSON.stringify(plan)).digest('hex');
    // Replaced even after a failure, so no configuration of an earlier run is paired with the
    // present artifact.
    this.#evidence = { artifact, configuration: diagnostics.outcome === 'completed' ? { id, plan, revision } : null };
    return {
      runId,
      profiler: plan.profiler,
      diagnostics: Object.freeze(diagnostics),
      artifactPath: artifact?.relativePath ?? null,
      artifactBytes: artifact?.size ?? null,
    };
  }
}

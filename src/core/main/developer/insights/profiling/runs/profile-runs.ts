/** From presets to a run: only the plan that the person confirmed is ever launched. */
import type {
  ProfilePresetsAnswer,
  ProfileRunAnswer,
  ProfileStopAnswer,
} from '#contracts/shared/developer/profiling/answers.ts';
import {
  type ProfilePreset,
  type ProfileRunRequest,
  sameProfilePlan,
} from '#contracts/shared/developer/profiling/plans.ts';
import { type ProfilePlanningPorts, profileRefusal, type ProfilingFactPorts } from '../contract.ts';
import { unavailable } from '../planning/plan-parts.ts';
import { profilingPresetsFor } from '../planning/presets.ts';
import { currentProfilingFacts } from '../tools/py-spy.ts';
import { ProfileRunAdmissions } from './admissions.ts';
import { PreparedProfilePlanStore, type PreparedProfileRun } from './prepared-plans.ts';
import type { ProfileRunOwner } from './run-owner.ts';

/**
 * `workspaceRoot` turns a requested name into the root of an open project, or null. Owners and
 * attachments are asked for by that root, and the attachment is later compared by identity, not by
 * content.
 */
export interface ProfileRunPorts extends ProfilingFactPorts, ProfilePlanningPorts {
  readonly workspaceRoot: (requested: string) => string | null;
  readonly workspaceAttachment: (root: string) => object | null;
  readonly profilesFor: (root: string) => ProfileRunOwner;
  readonly profileOwnerIsCurrent: (root: string, owner: ProfileRunOwner) => boolean;
}

/**
 * These refusals are shared constants. The text of CLOSED also serves as the error of `presets`
 * and as the reason that `stop` gives.
 */
const CLOSED = profileRefusal('profile_no_workspace', 'The requested project is no longer open');
const STOPPED = profileRefusal('profile_cancelled', 'Profiling was stopped before launch');
const REOPENED = profileRefusal('profile_cancelled', 'The profiling project changed before launch');
const NOT_REPLANNED = profileRefusal('profile_plan_stale', 'The confirmed profiling plan could not be revalidated');
const PLAN_CHANGED = profileRefusal('profile_plan_stale', 'The confirmed profiling plan changed; review it again');
const RUNTIME_CHANGED = profileRefusal('profile_plan_stale', 'The profiling runtime changed; review the plan again');
const UNKNOWN_TOKEN = profileRefusal('profile_plan_stale', 'The profiling plan has expired; review it again');
const BUSY = profileRefusal('profile_busy', 'A profile of this project is being recorded already');

/**
 * The facts are gathered again on each call, so a plan made here reflects the tools and runtime as
 * they are now, not as they were when the person was asked.
 */
async function planNow(ports: ProfileRunPorts, root: string, target: string, signal?: AbortSignal) {
  return profilingPresetsFor(ports, root, await currentProfilingFacts(ports, root, signal), target, signal);
}

export async function replanPreparedProfile(
  ports: ProfileRunPorts,
  { workspaceRoot, target, profiler }: PreparedProfileRun,
  signal: AbortSignal,
): Promise<ProfilePreset> {
  const presets = await planNow(ports, workspaceRoot, target, signal);
  // A profiler that is no longer offered becomes an unavailable preset instead of an error, and so
  // fails the comparison with the confirmed plan.
  return presets.find((preset) => preset.profiler === profiler) ?? unavailable(profiler, 'target-unsupported');
}

/**
 * Checks the confirmed plan twice by planning again: once before the owner is involved, and once
 * more inside the owner's start, just before it clears the old outputs and launches. It is the
 * confirmed plan that is passed on, not the replanned one.
 */
export async function runProfile(
  ports: ProfileRunPorts,
  prepared: PreparedProfileRun,
  owner: ProfileRunOwner,
  signal: AbortSignal,
): Promise<ProfileRunAnswer> {
  const { workspaceRoot: root, plan, profiler, attachment } = prepared;
  const isOpen = (): boolean => ports.workspaceRoot(root) === root;
  // An equal path is not enough. The owner must still be the current one for this root, and the
  // attachment the very object that was seen when the plan was made.
  const isSameProject = (): boolean =>
    ports.profileOwnerIsCurrent(root, owner) && ports.workspaceAttachment(root) === attachment;
  const isConfirmed = (preset: ProfilePreset): boolean =>
    preset.state === 'available' && sameProfilePlan(preset.plan, plan);

  // Any failure to plan becomes a refusal, and the signal then tells a stop from a real failure.
  const replanned = await replanPreparedProfile(ports, prepared, signal).catch(() => null);
  if (replanned === null) return signal.aborted ? STOPPED : NOT_REPLANNED;
  if (!isOpen()) return CLOSED;
  if (!isConfirmed(replanned)) return PLAN_CHANGED;
  if (signal.aborted) return STOPPED;
  if (!isSameProject()) return REOPENED;

  const finalCheck = async (_: unknown, runSignal: AbortSignal): Promise<boolean> => {
    try {
      // The two synchronous checks come after the awaited planning, so they see the project as it
      // is when the planning ends.
      return isConfirmed(await replanPreparedProfile(ports, prepared, runSignal)) && isOpen() && isSameProject();
    } catch {
      // An abort has to stay an error, so that the owner reports a cancelled run. Any other
      // failure answers false, which the owner reports as a stale plan.
      runSignal.throwIfAborted();
      return false;
    }
  };
  const { failureCode, runId, artifactPath, artifactBytes, diagnostics } = await owner.start(plan, finalCheck, signal);
  if (failureCode === 'profile_plan_stale') return RUNTIME_CHANGED;
  // `ok` means that the run was carried through to an answer, not that it succeeded: a failed or
  // cancelled run also comes here, with its outcome in the diagnostics.
  return { ok: true, runId, artifactPath, artifactBytes, presetId: profiler, ...diagnostics };
}

/** The plans and runs of one life of a page: its tokens are good for no other. */
export class ProfileRuns {
  readonly #ports: ProfileRunPorts;
  readonly #plans = new PreparedProfilePlanStore();
  readonly #admissions = new ProfileRunAdmissions();

  constructor(ports: ProfileRunPorts) {
    this.#ports = ports;
  }

  async presets(requestedRoot: string, target: string): Promise<ProfilePresetsAnswer> {
    const workspaceRoot = this.#ports.workspaceRoot(requestedRoot);
    if (workspaceRoot === null) throw new Error(CLOSED.reason);
    // Read before planning is awaited, so a change of attachment during the planning is noticed
    // when the plan is run.
    const attachment = this.#ports.workspaceAttachment(workspaceRoot);
    const presets = (await planNow(this.#ports, workspaceRoot, target)).map((preset) => {
      // A preset without a plan gets no token, so there is nothing to run for it.
      if (preset.state === 'unavailable') return preset;
      const { profiler, plan } = preset;
      return { ...preset, runToken: this.#plans.store({ workspaceRoot, target, profiler, plan, attachment }) };
    });
    // The window knows its root by the name under which it was opened, which may be a link.
    return { workspaceId: requestedRoot, presets };
  }

  async run({ workspaceRoot, presetId, target, runToken }: ProfileRunRequest): Promise<ProfileRunAnswer> {
    // The token is consumed before anything is checked, so a refused or busy request spends it too
    // and the person has to ask for presets again.
    const prepared = this.#plans.consume(runToken);
    const root = this.#ports.workspaceRoot(workspaceRoot);
    if (root === null) return CLOSED;
    // An unknown token gives null here, whose root is undefined and differs from any string. A
    // known one must also match the profiler and the target of the request.
    if (prepared?.workspaceRoot !== root || prepared.profiler !== presetId || prepared.target !== target) {
      return UNKNOWN_TOKEN;
    }
    const owner = this.#ports.profilesFor(root);
    const admission = await this.#admissions.run(root, owner.running, (signal) =>
      runProfile(this.#ports, prepared, owner, signal),
    );
    return admission.accepted ? admission.value : BUSY;
  }

  /** Answers when the run has ended. */
  async stop(requestedRoot: string): Promise<ProfileStopAnswer> {
    const root = this.#ports.workspaceRoot(requestedRoot);
    if (root === null) return { ok: false, reason: CLOSED.reason };
    // Both are needed: a run that is still replanning is known to the admissions but not yet to
    // the owner, whose `stop` returns at once when nothing is active.
    await Promise.all([this.#admissions.cancel(root), this.#ports.profilesFor(root).stop()]);
    return { ok: true };
  }

  retain(roots: readonly string[]): Promise<void> {
    return this.#admissions.retain(roots);
  }

  dispose(): Promise<void> {
    // Cleared before the running work is awaited, so no token handed out earlier can start a run
    // in the meantime.
    this.#plans.clear();
    return this.#admissions.dispose();
  }
}

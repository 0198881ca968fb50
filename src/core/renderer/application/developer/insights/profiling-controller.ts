/*
 * Keeps one frozen snapshot per workspace and moves it through a profile run. setPresets validates
 * and publishes what can be run; start checks the confirmed token, marks the run as running, waits
 * for the host and stores the result; reveal and open act on that result's artifact. Changes to a
 * snapshot go through #change, which replaces it and calls the listeners. Methods called without a
 * workspace id use the one that setPresets named last. A workspace dropped during a run gets no
 * result, as start compares the state object after its wait.
 */
import type {
  FinishedProfileRun,
  ProfileActionAnswer,
  ProfileArtifactAction,
  ProfileRunOutcome,
} from '#contracts/shared/developer/profiling/answers.ts';
import {
  isPreparedProfilePresetWire,
  type PreparedProfilePreset,
  profileCommandPreview,
  type ProfilePlan,
  type ProfilerId,
} from '#contracts/shared/developer/profiling/plans.ts';
import { isWorkspaceRelativePath } from '#contracts/shared/developer/workspace-relative-path.ts';
import { GuardedListeners } from '#core/shared/lifecycle/guarded-listeners.ts';

export interface ProfileRunResult extends Omit<FinishedProfileRun, 'ok' | 'presetId'> {
  readonly profiler: ProfilerId;
  readonly failureCode: string | null;
}

export interface RunningProfile {
  /** Only the host knows it before the run has ended. */
  readonly runId: '';
  readonly profiler: ProfilerId;
  readonly target: string;
  readonly commandPreview: string;
  readonly startedAt: number;
}

export interface ProfilingSnapshot {
  readonly workspaceId: string;
  readonly target: string;
  readonly presets: readonly PreparedProfilePreset[];
  readonly running: RunningProfile | null;
  /** The result of the last run. */
  readonly current: ProfileRunResult | null;
  readonly generation: number;
}

export interface ProfilingPorts {
  /** Settles when the run has ended. */
  start(workspaceId: string, plan: ProfilePlan, target: string, runToken: string): Promise<ProfileRunResult>;
  stop(workspaceId: string): Promise<void>;
  reveal(workspaceId: string): Promise<ProfileActionAnswer>;
  open(workspaceId: string): Promise<ProfileActionAnswer>;
}

/**
 * The object's identity stands for the workspace's time in the map: start compares it after its
 * wait, so replace the snapshot in it, not the object.
 */
interface WorkspaceState {
  snapshot: ProfilingSnapshot;
  /** Of the run in flight. */
  settlement?: Promise<ProfileRunResult> | undefined;
}

/** The result of a run that never began. */
export function unstartedRun(
  profiler: ProfilerId,
  failureCode: string | null,
  outcome: ProfileRunOutcome = 'start-failed',
): ProfileRunResult {
  const nothing = { exitCode: null, cleanupFailed: false, artifactPath: null, artifactBytes: null };
  return Object.freeze({ runId: '', profiler, outcome, failureCode, ...nothing });
}

/** For each workspace: the presets of its target, the run in flight, and the last result. */
export class ProfilingController {
  readonly #ports: ProfilingPorts;
  readonly #workspaces = new Map<string, WorkspaceState>();
  readonly #listeners = new GuardedListeners<void>('[insights] a listener failed:');
  /** For which presets were published last. */
  #activeWorkspaceId = '';

  constructor(ports: ProfilingPorts) {
    this.#ports = ports;
  }

  onChange(listener: () => void): () => void {
    return this.#listeners.add(listener);
  }

  setPresets(workspaceId: string, target: string, presets: readonly unknown[]): boolean {
    if (workspaceId === '' || !isWorkspaceRelativePath(target) || !presets.every(isPreparedProfilePresetWire))
      return false;
    this.#activeWorkspaceId = workspaceId;
    const state = this.#workspaces.get(workspaceId) ?? {
      snapshot: { workspaceId, target: '', presets: [], running: null, current: null, generation: 0 },
    };
    this.#workspaces.set(workspaceId, state);
    const isSameTarget = target === state.snapshot.target;
    // A run in flight pins its target, so presets for another one are refused, though the
    // workspace has become the active one by then. With the same target, the running record and
    // the last result stay.
    if (state.snapshot.running && !isSameTarget) return false;
    this.#change(state, { target, presets: Object.freeze([...presets]), ...(isSameTarget ? {} : { current: null }) });
    return true;
  }

  snapshot(workspaceId: string): ProfilingSnapshot | null {
    return this.#workspaces.get(workspaceId)?.snapshot ?? null;
  }

  runningSnapshots(): ProfilingSnapshot[] {
    return [...this.#workspaces.values()].map(({ snapshot }) => snapshot).filter(({ running }) => running);
  }

  /** Answers true only when the run completed with an artifact. The token is that of the plan that was confirmed. */
  async start(profiler: ProfilerId, expectedRunToken: string, workspaceId = this.#activeWorkspaceId): Promise<boolean> {
    const state = this.#workspaces.get(workspaceId);
    const preset = state?.snapshot.presets.find((each) => each.profiler === profiler);
    // No await lies between this check and the change that sets running, so a second call cannot
    // slip in a second run.
    if (!state || state.snapshot.running || preset?.state !== 'available') return false;
    // The presets may have been replaced since the plan was confirmed, and the new plan is not
    // what was agreed to. The mismatch becomes the current result.
    if (preset.runToken !== expectedRunToken) {
      this.#change(state, { current: unstartedRun(profiler, 'profile_plan_stale') });
      return false;
    }
    const { target } = state.snapshot;
    const commandPreview = profileCommandPreview(preset.plan);
    this.#change(state, {
      running: { runId: '', profiler, target, commandPreview, startedAt: Date.now() },
      current: null,
    });
    // The async wrapper turns a synchronous throw of the port into a rejection, so the catch below
    // handles both and settlement does not reject. Otherwise running would stay set.
    const run = async (): Promise<ProfileRunResult> =>
      this.#ports.start(workspaceId, preset.plan, target, preset.runToken);
    state.settlement = run().catch((error: unknown) => {
      console.warn('[insights] a profile run could not be started:', error);
      return unstartedRun(profiler, null);
    });
    const result = await state.settlement;
    // The workspace may have been cleared, or cleared and set up anew, during the run; the old
    // result must not reach the new state.
    if (this.#workspaces.get(workspaceId) !== state) return false;
    state.settlement = undefined;
    // A completed run counts only with a path and more than 0 bytes: a path with artifactBytes 0
    // or null becomes artifact-invalid, and the answer is false. Other outcomes are kept.
    const isEmpty = !result.artifactPath || (result.artifactBytes ?? 0) <= 0;
    const outcome = result.outcome === 'completed' && isEmpty ? 'artifact-invalid' : result.outcome;
    this.#change(state, { running: null, current: Object.freeze({ ...result, outcome }) });
    return outcome === 'completed';
  }

  /** Waits for the run's end. */
  async stop(workspaceId = this.#activeWorkspaceId): Promise<void> {
    const state = this.#workspaces.get(workspaceId);
    if (!state?.snapshot.running) return;
    await this.#ports.stop(workspaceId);
    // Read after the host's answer: if the run has ended by then, settlement is undefined and
    // there is nothing left to wait for.
    await state.settlement;
  }

  reveal(workspaceId = this.#activeWorkspaceId): Promise<ProfileActionAnswer> {
    return this.#act('reveal', workspaceId);
  }

  open(workspaceId = this.#activeWorkspaceId): Promise<ProfileActionAnswer> {
    return this.#act('open', workspaceId);
  }

  clearWorkspace(workspaceId = this.#activeWorkspaceId): void {
    this.#drop([workspaceId]);
  }

  /** Stops no run: the host ends those of a folder that was closed. */
  retainWorkspaces(workspaceIds: readonly string[]): void {
    this.#drop([...this.#workspaces.keys()].filter((id) => !workspaceIds.includes(id)));
  }

  dispose(): void {
    this.#activeWorkspaceId = '';
    this.#workspaces.clear();
    this.#listeners.clear();
  }

  async #act(action: ProfileArtifactAction, workspaceId: string): Promise<ProfileActionAnswer> {
    // During a run current is null, so both actions are refused, without asking the host, until
    // the new result is in.
    if (this.snapshot(workspaceId)?.current?.artifactPath) return this.#ports[action](workspaceId);
    const reason = `There is no current profile artifact to ${action}`;
    return { ok: false, failureCode: `profile_${action}_unavailable`, reason };
  }

  #drop(workspaceIds: readonly string[]): void {
    // delete answers whether the id was there, so the filter removes and collects in one pass, and
    // unknown ids cause no call to the listeners.
    const dropped = workspaceIds.filter((id) => this.#workspaces.delete(id));
    if (dropped.includes(this.#activeWorkspaceId)) this.#activeWorkspaceId = '';
    if (dropped.length > 0) this.#listeners.call();
  }

  #change(state: WorkspaceState, change: Partial<ProfilingSnapshot>): void {
    state.snapshot = Object.freeze({ ...state.snapshot, ...change, generation: state.snapshot.generation + 1 });
    this.#listeners.call();
  }
}

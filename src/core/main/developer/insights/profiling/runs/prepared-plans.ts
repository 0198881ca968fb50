/*
 * Holds plans in memory between the moment they are shown and the moment one of them is run. A
 * plan enters as a deeply frozen copy and leaves at most once, in exchange for the random token
 * that storing it returned. There is no timer: storing and consuming both sweep out expired
 * entries first, so an old plan can linger in memory but is not handed out.
 */
import { randomUUID } from 'node:crypto';
import type { ProfilePlan, ProfilerId } from '#contracts/shared/developer/profiling/plans.ts';
import { MAX_PREPARED_PROFILE_PLANS, PREPARED_PROFILE_PLAN_TTL_MS } from '../limits.ts';

export interface PreparedProfileRun {
  readonly workspaceRoot: string;
  readonly target: string;
  readonly profiler: ProfilerId;
  readonly plan: ProfilePlan;
  /** The root's attachment when the plan was made. */
  readonly attachment: object | null;
}

function frozen(values: readonly string[]): readonly string[] {
  return Object.freeze([...values]);
}

/** A copy that nobody can change, with its members in the order in which a plan is serialised. */
export function pinnedPlan(plan: ProfilePlan): ProfilePlan {
  // Object.freeze is shallow, so each nested array and object is copied and frozen by itself.
  const { targetPath, intermediatePaths, postprocess, recorder } = plan;
  return Object.freeze({
    contractVersion: plan.contractVersion,
    profiler: plan.profiler,
    label: plan.label,
    command: plan.command,
    args: frozen(plan.args),
    cwd: plan.cwd,
    outputPath: plan.outputPath,
    format: plan.format,
    ...(targetPath !== undefined && { targetPath }),
    ...(intermediatePaths && { intermediatePaths: frozen(intermediatePaths) }),
    ...(postprocess && {
      postprocess: Object.freeze({ command: postprocess.command, args: frozen(postprocess.args) }),
    }),
    ...(recorder && {
      recorder: Object.freeze({
        command: recorder.command,
        startArgs: frozen(recorder.startArgs),
        stopArgs: frozen(recorder.stopArgs),
        cancelArgs: frozen(recorder.cancelArgs),
      }),
    }),
  });
}

/** The plans that one window was shown, each under a token that serves once. */
export class PreparedProfilePlanStore {
  readonly #entries = new Map<string, { readonly prepared: PreparedProfileRun; readonly expiresAt: number }>();
  readonly #now: () => number;

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  store(prepared: PreparedProfileRun): string {
    this.#evictExpired();
    // A Map iterates in insertion order, so its first key is the oldest plan. One removal is
    // enough, because the map grows by one entry per call.
    const [oldest] = this.#entries.keys();
    if (oldest !== undefined && this.#entries.size >= MAX_PREPARED_PROFILE_PLANS) this.#entries.delete(oldest);
    const token = randomUUID();
    this.#entries.set(token, {
      prepared: { ...prepared, plan: pinnedPlan(prepared.plan) },
      expiresAt: this.#now() + PREPARED_PROFILE_PLAN_TTL_MS,
    });
    return token;
  }

  consume(token: string): PreparedProfileRun | null {
    this.#evictExpired();
    const entry = this.#entries.get(token);
    // The token is spent by the lookup itself, so a second call with it answers null.
    this.#entries.delete(token);
    return entry?.prepared ?? null;
  }

  clear(): void {
    this.#entries.clear();
  }

  #evictExpired(): void {
    const now = this.#now();
    // The limit is exclusive: a plan stored at 0 is already gone when the clock reads exactly the
    // lifetime.
    for (const [token, { expiresAt }] of this.#entries) if (expiresAt <= now) this.#entries.delete(token);
  }
}

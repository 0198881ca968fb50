import { systemClock, type CancelTimer, type Clock } from '#core/shared/lifecycle/clock.ts';
import {
  createPluginInvocationScope,
  ownPluginInvocationEffect,
  planPluginInvocationDetach,
  PLUGIN_INVOCATION_SCOPE_REFUSALS as REFUSALS,
  pluginInvocationCallIssue,
  settlePluginInvocationEffect,
  type PluginInvocationEffectClass,
  type PluginInvocationScope,
} from '#core/shared/plugin-api/activation/invocation-scope-lifecycle.ts';
import {
  foldPluginInvocationRelease,
  planPluginInvocationRelease,
} from '#core/shared/plugin-api/activation/invocation-scope-release.ts';
import type { PluginRefRegistry } from './ref-registry.ts';
import { runReleases, type ReleaseStep } from './release-sequence.ts';

type Release = () => unknown;

export interface PluginDispatchPolicy {
  /** "command" and "view-action" carry a person's action; lifecycle, service and state-provider calls don't. */
  readonly entrypoint: string;
  readonly detachable?: boolean;
  readonly userInitiated?: boolean;
}

const COMMAND_POLICY: PluginDispatchPolicy = { entrypoint: 'command', detachable: true, userInitiated: true };
const FOREGROUND_ENTRYPOINTS = ['command', 'view-action'];

interface OpenScope {
  scope: PluginInvocationScope;
  readonly releases: Map<string, Release>;
  /** A detached child has none, so it can neither wait on a person nor claim work. */
  readonly policy?: PluginDispatchPolicy;
  readonly cancelDeadline?: CancelTimer | undefined;
  workClaimed?: boolean;
}

export interface PluginInvocationScopesOptions {
  readonly generation: number;
  readonly refs: Pick<PluginRefRegistry, 'closeRetentionScope'>;
  /** A release went wrong. For the plugin's journal. */
  readonly onLeak: (message: string) => void;
  readonly clock?: Clock;
}

/** The dispatches to one plugin generation that are under way, and how to release what each has started. */
export class PluginInvocationScopes {
  readonly generation: number;
  readonly #options: PluginInvocationScopesOptions;
  readonly #clock: Clock;
  readonly #open = new Map<string, OpenScope>();
  readonly #closing = new Set<Promise<void>>();
  readonly #adopted = new Map<unknown, ReleaseStep>();
  /** Null once the generation has ended. */
  #root: PluginInvocationScope | null;
  #sequence = 0;

  constructor(options: PluginInvocationScopesOptions) {
    const { generation, clock = systemClock } = options;
    this.generation = generation;
    this.#options = options;
    this.#clock = clock;
    this.#root = createPluginInvocationScope({ id: `window:${generation}`, kind: 'generation', generation }).scope;
  }

  get hasPendingCapacityCall(): boolean {
    return this.#open.size + this.#closing.size > 0;
  }

  get hasLiveCapacityHandle(): boolean {
    return this.#adopted.size > 0 || [...this.#open.values()].some(({ releases }) => releases.size > 0);
  }

  /** When it is refused, every call under the id is refused as foreign. */
  open(invocationId: string, policy = COMMAND_POLICY): void {
    if (this.#root === null || this.#open.has(invocationId)) return;
    const { generation } = this;
    const id = this.#scopeId(invocationId);
    const made = createPluginInvocationScope({ id, kind: 'call', parent: this.#root, generation });
    if (made.refusal !== null) return;
    this.#root = made.parent;
    this.#open.set(invocationId, { scope: made.scope, releases: new Map(), policy });
  }

  /** Outside a dispatch nothing is recorded. A refused effect is released before this throws. */
  own(invocationId: string | undefined, effectClass: PluginInvocationEffectClass, release: Release): void {
    const open = this.#find(invocationId);
    if (!open) return;
    const effectId = `effect:${++this.#sequence}`;
    const owned = ownPluginInvocationEffect(open.scope, { id: effectId, effectClass });
    if (owned.refusal !== null) {
      void this.#releaseUnowned({ effectId, release });
      throw new Error(owned.refusal);
    }
    open.scope = owned.scope;
    open.releases.set(effectId, release);
  }

  /** For what outlives its call and ends with the generation. A second release under one key replaces the first. */
  adopt(effectClass: PluginInvocationEffectClass, key: unknown, release: Release): void {
    const effectId = this.#adopted.get(key)?.effectId ?? `adopted:${++this.#sequence}`;
    const step = { effectId, release };
    if (!this.#adopted.has(key)) {
      const owned = this.#root && ownPluginInvocationEffect(this.#root, { id: effectId, effectClass });
      if (!owned?.scope) {
        queueMicrotask(() => void this.#releaseUnowned(step));
        if (owned) throw new Error(owned.refusal);
        return;
      }
      this.#root = owned.scope;
    }
    this.#adopted.set(key, step);
  }

  detach(
    parentId: string | undefined,
    childId: string,
    policy: { readonly detachable?: boolean },
  ): { readonly id: string; readonly deadlineAt: number | null } {
    const parent = this.#find(parentId);
    const { entrypoint, detachable } = parent?.policy ?? COMMAND_POLICY;
    const now = this.#clock.now();
    const plan = planPluginInvocationDetach({
      parent: parent?.scope,
      generation: this.#root,
      policy: { entrypoint, detachable: policy.detachable === true && detachable === true },
      childId: this.#scopeId(childId),
      now,
    });
    if (plan.refusal !== null) throw new Error(plan.refusal);
    if (this.#open.has(childId)) throw new Error(REFUSALS.scopeIdInvalid);
    const { deadlineAt } = plan.child;
    const expire = (): void => void this.close(childId, 'detached-deadline');
    const cancelDeadline = deadlineAt === null ? undefined : this.#clock.after(Math.max(0, deadlineAt - now), expire);
    this.#root = plan.generation;
    this.#open.set(childId, { scope: plan.child, releases: new Map(), cancelDeadline });
    return { id: childId, deadlineAt };
  }

  /** Only ever a detached child: a plugin can't end a dispatch this way. */
  async closeDetached(childId: string | undefined): Promise<void> {
    if (childId !== undefined && this.#find(childId)?.scope.kind === 'detached') {
      await this.close(childId, 'detached-closed');
    }
  }

  /** `policy` is the method's row. */
  assertCallable(invocationId: string | undefined, policy: { readonly detachable?: boolean } | undefined): void {
    if (invocationId === undefined) return;
    const scope = this.#find(invocationId)?.scope;
    const issue = pluginInvocationCallIssue(scope, { scopeId: scope?.id ?? invocationId, generation: this.generation });
    if (issue !== null) throw new Error(issue);
    if (scope?.kind === 'detached' && policy?.detachable !== true) throw new Error(REFUSALS.detachNotDeclared);
  }

  /** A dialog, a picker or a question may wait on the person only inside a call that they began. */
  assertInteractionWait(invocationId: string | undefined): void {
    if (invocationId === undefined) return;
    if (!FOREGROUND_ENTRYPOINTS.includes(this.#find(invocationId)?.policy?.entrypoint ?? '')) {
      throw new Error('interaction_wait_not_available');
    }
  }

  /** For host code: what it answers is true once, while the person's call is still open. */
  terminalWorkClaim(invocationId: string | undefined): (() => boolean) | null {
    const open = this.#find(invocationId);
    if (open?.policy?.userInitiated !== true) return null;
    return () => {
      if (open.workClaimed || this.#find(invocationId) !== open) return false;
      open.workClaimed = true;
      return true;
    };
  }

  /** Settles when the releases have run, and never fails. A dispatch may end twice: by its time-out, then late. */
  close(invocationId: string, reason = 'call-settled'): Promise<void> {
    const open = this.#open.get(invocationId);
    if (!open) return Promise.resolve();
    this.#open.delete(invocationId);
    open.cancelDeadline?.();
    const { plan } = planPluginInvocationRelease(open.scope, reason);
    const steps = plan.actions.flatMap(({ effectId }) => {
      const release = open.releases.get(effectId ?? '');
      return effectId !== null && release ? [{ effectId, release }] : [];
    });
    const { refs, onLeak } = this.#options;
    const closing = runReleases(steps, this.#clock, (attempts) => {
      try {
        refs.closeRetentionScope('call', invocationId);
      } catch {
        onLeak(`invocation ${invocationId}: call-retained refs could not be swept`);
      }
      const { code, attempted, planned, errors } = foldPluginInvocationRelease(plan, attempts);
      const threw = errors.length > 0 ? `, ${errors.length} threw` : '';
      if (code !== null) onLeak(`invocation ${invocationId}: ${code} (${attempted} of ${planned} released${threw})`);
      if (this.#root) this.#root = settlePluginInvocationEffect(this.#root, open.scope.id).scope ?? this.#root;
    }).finally(() => this.#closing.delete(closing));
    this.#closing.add(closing);
    return closing;
  }

  async dispose(): Promise<void> {
    for (const invocationId of this.#open.keys()) void this.close(invocationId, 'generation-ended');
    const adopted = [...this.#adopted.values()].reverse();
    this.#adopted.clear();
    this.#root = null;
    const released = runReleases(adopted, this.#clock, (attempts) => {
      const failed = attempts.filter(({ error }) => error !== undefined).length;
      if (failed > 0)
        this.#options.onLeak(`generation ${this.generation}: ${failed} adopted effect(s) failed to release`);
    });
    await Promise.all([...this.#closing, released]);
  }

  #find(invocationId: string | undefined): OpenScope | undefined {
    return invocationId === undefined ? undefined : this.#open.get(invocationId);
  }

  #scopeId(id: string): string {
    return `${this.generation}:${id}`;
  }

  #releaseUnowned(step: ReleaseStep): Promise<void> {
    return runReleases([step], this.#clock, () => undefined);
  }
}

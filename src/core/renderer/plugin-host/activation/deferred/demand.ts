/** One demand for a plugin: its code and that of its providers is admitted, then they start in one unit. */
import { PLUGIN_ACTIVATION_DEADLINES } from '#contracts/plugin-api/activation/limits.ts';
import {
  isPluginActivationFactsMoved,
  type PluginActivationPriority,
  type PluginEntry,
  type PluginLifecycleTurn,
} from '../contract.ts';
import type { PluginLifecycleCoordinator } from '../lifecycle/coordinator.ts';
import { UNATTENDED_ACTIVATION_ATTEMPTS } from '../limits.ts';
import type { PluginRuntimeManager } from '../runtimes/runtime-manager.ts';
import { demandActivationReport } from '../slow-reports.ts';
import { ActivationDeadline } from './activation-deadline.ts';
import type { DeferredPlan } from './deferred-plan.ts';
import type { PluginFirstEventResult } from './first-events.ts';

const CONTEXT_CHANGED = 'Selected provider activation context changed';

export interface DemandPorts {
  readonly lifecycle: PluginLifecycleCoordinator;
  readonly runtimes: Pick<
    PluginRuntimeManager,
    'activate' | 'hasActive' | 'prepareForProbe' | 'promotePreparation' | 'readyNow'
  >;
  now(): number;
  hasFailed(id: string): boolean;
  /** Forgets a failure that only says how busy the machine was. False for any other. */
  forgetLateStart(id: string): boolean;
  /** It can't start, because a provider that it needs has not. */
  dependencyFailed(id: string, message: string): void;
  replan?(): Promise<unknown>;
  report?(pluginId: string, operation: string, code: string, message: string): void;
}

export interface Demand {
  /** Its unit on the lifecycle's queue. */
  readonly unit: Promise<unknown>;
  readonly completion: Promise<void>;
  /** Nobody waits for this very try. */
  unattended: boolean;
}

export interface DemandState {
  readonly ports: DemandPorts;
  readonly plan: DeferredPlan;
  /** The demands in flight, by plugin. */
  readonly demanded: Map<string, Demand>;
  settle(id: string, result: PluginFirstEventResult): void;
}

export function providerFailure(providerId: string): string {
  return `Plugin ${providerId} readiness failed`;
}

/**
 * With nobody waiting, it is tried a few times: under a new plan when the declarations have moved, and again when the
 * machine was too busy for the start. A tab of the last session would otherwise stay away.
 */
export async function demandPluginActivation(
  pluginId: string,
  state: DemandState,
  priority: PluginActivationPriority,
  unattended: boolean,
): Promise<void> {
  const { ports, plan } = state;
  const { lifecycle, runtimes } = ports;
  if (!unattended) return runDemandedActivation(pluginId, state, priority, false);
  const generation = lifecycle.currentGeneration;
  const deadlineAt = ports.now() + PLUGIN_ACTIVATION_DEADLINES.planMs;
  const isOver = (): boolean => !lifecycle.isLive(generation) || ports.now() >= deadlineAt;
  let factsMoved = false;
  for (let attempt = 1; ; attempt += 1) {
    factsMoved = false;
    try {
      await runDemandedActivation(pluginId, state, priority, true, deadlineAt);
    } catch (error) {
      if (!isPluginActivationFactsMoved(error)) throw error;
      factsMoved = true;
    }
    if (runtimes.hasActive(pluginId) || !plan.entry(pluginId) || !lifecycle.isLive(generation)) return;
    const isLast = attempt >= UNATTENDED_ACTIVATION_ATTEMPTS || isOver();
    if (ports.hasFailed(pluginId) && (isLast || !ports.forgetLateStart(pluginId))) return;
    if (isLast) break;
    // A plan that can't be made now shows in the next attempt.
    if (factsMoved) await ports.replan?.().catch(() => undefined);
    if (isOver()) break;
  }
  state.settle(pluginId, 'unreached');
  const [code, outcome] = factsMoved
    ? ['plugin_activation_facts_moved', 'kept meeting moved declarations; it waits for its next moment']
    : ['plugin_activation_unreached', 'did not reach the plugin within its plan'];
  ports.report?.(pluginId, 'plugin.lifecycle.activate', code, `Unattended activation of ${pluginId} ${outcome}`);
}

function runDemandedActivation(
  pluginId: string,
  state: DemandState,
  priority: PluginActivationPriority,
  unattended: boolean,
  deadlineAt = Infinity,
): Promise<void> {
  const { ports, plan, demanded } = state;
  const { lifecycle, runtimes } = ports;
  const generation = lifecycle.currentGeneration;
  const chain = plan.withDependencies([pluginId]);
  const demand = demanded.get(pluginId) ?? start();
  demand.unattended &&= unattended;
  if (priority === 'foreground') {
    for (const entry of chain) runtimes.promotePreparation(entry, generation);
    if (unattended) lifecycle.promote(demand.unit);
    else lifecycle.attend(demand.unit);
  }
  return demand.completion;

  function start(): Demand {
    const deadline = new ActivationDeadline(() => ports.now(), deadlineAt - ports.now());
    const isPlanCurrent = plan.captureCurrent(pluginId);
    const isCurrent = (): boolean => lifecycle.isLive(generation) && isPlanCurrent() && !deadline.expired();
    const starting = chain.filter(({ id }) => !runtimes.hasActive(id) && !ports.hasFailed(id));
    const askedAt = ports.now();
    let [preparedAt, beganAt] = [askedAt, askedAt];
    const preparation = Promise.all(
      starting.map((entry) => runtimes.prepareForProbe(entry, generation, deadline.expiresAt, unattended, priority)),
    ).finally(() => (preparedAt = ports.now()));
    const unit = lifecycle.enqueue(
      () => {
        beganAt = ports.now();
        return activateChain(chain, ports, { generation, deadline, turn: lifecycle.captureTurn(), isCurrent });
      },
      priority,
      preparation,
    );
    const completion = unit.finally(() => {
      // Under a plan that has replaced this demand, what is held belongs to another.
      if (demanded.get(pluginId) !== started) return;
      demanded.delete(pluginId);
      if (runtimes.hasActive(pluginId)) state.settle(pluginId, 'activated');
      else if (ports.hasFailed(pluginId)) state.settle(pluginId, 'failed');
      else if (!unattended) state.settle(pluginId, 'unreached');
      const now = ports.now();
      const ids = starting.map(({ id }) => id);
      const line = demandActivationReport(pluginId, ids, now - askedAt, beganAt - askedAt, {
        preparationMs: preparedAt - askedAt,
        readyQueueMs: beganAt - preparedAt,
        activationMs: now - beganAt,
      });
      if (line !== null && runtimes.hasActive(pluginId)) console.info(line);
    });
    const started = { unit, completion, unattended };
    demanded.set(pluginId, started);
    return started;
  }
}

export interface ChainTerms {
  readonly generation: number;
  readonly deadline: ActivationDeadline;
  readonly turn: PluginLifecycleTurn | undefined;
  /** Once it answers false, nothing more is started. */
  isCurrent(): boolean;
}

/** Brings up each plugin in turn, or joins its start, and waits for its ready hook. The last is the one asked for. */
export async function activateChain(
  chain: readonly PluginEntry[],
  ports: DemandPorts,
  { generation, deadline, turn, isCurrent }: ChainTerms,
): Promise<void> {
  const { lifecycle, runtimes } = ports;
  const wanted = chain.at(-1);
  for (const entry of chain) {
    if (!isCurrent()) return;
    if (!runtimes.hasActive(entry.id) && !ports.hasFailed(entry.id)) {
      if (turn) await lifecycle.resumeActivation(turn).catch(() => undefined);
      if (!isCurrent()) return;
      await runtimes.activate(entry, generation, {
        budgetMs: deadline.forInstance(),
        deadlineAt: deadline.expiresAt,
        turn,
      });
    }
    lifecycle.releaseActivation(turn);
    if (await runtimes.readyNow(entry.id, generation, deadline.expiresAt, turn)) continue;
    const isBroken = ports.hasFailed(entry.id) || runtimes.hasActive(entry.id);
    if (wanted && wanted !== entry && isBroken && isCurrent())
      ports.dependencyFailed(wanted.id, providerFailure(entry.id));
    return;
  }
}

/**
 * Starts a provider for a consumer that is waiting for it. Inside the consumer's turn when it has one: the queue would
 * put it behind the pass that the consumer is part of.
 */
export async function joinSelectedProvider(
  pluginId: string,
  { ports, plan }: DemandState,
  given: { readonly turn: PluginLifecycleTurn | null | undefined; readonly deadlineAt: number; assertCurrent(): void },
): Promise<void> {
  const { lifecycle, runtimes } = ports;
  const generation = lifecycle.currentGeneration;
  const deadline = new ActivationDeadline(() => ports.now(), given.deadlineAt - ports.now());
  const isPlanCurrent = plan.captureCurrent(pluginId);
  const isCurrent = (): boolean => {
    given.assertCurrent();
    if (lifecycle.isLive(generation) && isPlanCurrent() && !deadline.expired()) return true;
    throw new Error(CONTEXT_CHANGED);
  };
  isCurrent();
  const chain = plan.withDependencies([pluginId]);
  const joinInserted = () =>
    activateChain(chain, ports, { generation, deadline, turn: lifecycle.captureTurn(), isCurrent });
  await (given.turn
    ? lifecycle.within(given.turn, deadline.expiresAt, joinInserted)
    : lifecycle.enqueue(joinInserted, 'foreground'));
  isCurrent();
  if (!runtimes.hasActive(pluginId)) throw new Error(CONTEXT_CHANGED);
}

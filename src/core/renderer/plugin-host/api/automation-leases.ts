/** What lets an agent's task act while nobody is at the keyboard. Only host code attaches any of it. */
import {
  agentAutomationLeaseRefusal,
  automationEffectForTaskCommand,
  isAgentAutomationLeaseTerms,
  isAgentTaskCommandRequest,
  type AgentAutomationDemand,
  type AgentAutomationEffect,
  type AgentAutomationLeaseTerms,
} from '#contracts/plugin-api/agents/automation-leases.ts';
import { isAgentTaskRef } from '#contracts/plugin-api/agents/refs.ts';
import { pluginRefRefusalCode } from '#contracts/plugin-api/contracts/refs.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { PluginRefRecord, PluginRefRegistry } from './ref-registry.ts';

const LEASE = 'AgentAutomationLeaseRef';

interface LeasePayload {
  readonly terms: AgentAutomationLeaseTerms;
  calls: number;
}

export function mintAgentAutomationLease(
  registry: PluginRefRegistry,
  terms: AgentAutomationLeaseTerms,
): PluginRefRecord<LeasePayload> {
  if (!isAgentAutomationLeaseTerms(terms)) {
    throw new TypeError('an automation lease needs exact task, catalog, profile, target, effect and expiry terms');
  }
  return registry.mint(LEASE, (handle, revision) => ({
    dto: { handle, revision },
    payload: { terms: Object.freeze({ ...terms }), calls: 0 },
  }));
}

/** Spends one call of the lease, or refuses with the term that has moved. */
export function useAgentAutomationLease(
  registry: PluginRefRegistry,
  ref: unknown,
  demand: AgentAutomationDemand,
  now = Date.now(),
): void {
  const { handle, payload } = registry.resolve<LeasePayload>(LEASE, ref);
  const refusal = agentAutomationLeaseRefusal(payload.terms, demand, now);
  if (refusal !== null) {
    if (payload.terms.expiresAt <= now) registry.close(LEASE, handle);
    registry.refuse(LEASE, refusal);
  }
  payload.calls += 1;
  if (payload.calls >= payload.terms.maxCalls) registry.close(LEASE, handle);
}

/** The leases and start launches of one plugin generation, by task. Part of its `PluginActionContexts`. */
export class PluginAutomationLeases {
  readonly registry: PluginRefRegistry;
  protected readonly clock: Clock;
  /** A used-up lease stays here until it is released: its task is then refused, not treated as attended. */
  readonly #leases = new Map<string, PluginRefRecord<LeasePayload>>();
  readonly #starts = new Map<string, { readonly target: string; readonly expiresAt: number }>();

  constructor(registry: PluginRefRegistry, clock: Clock) {
    this.registry = registry;
    this.clock = clock;
  }

  /** Task commands must be paid by a lease. */
  get automated(): boolean {
    return this.#leases.size > 0;
  }

  attachAutomationLease(terms: AgentAutomationLeaseTerms): void {
    this.releaseAutomationLease(terms.taskHandle);
    this.#leases.set(terms.taskHandle, mintAgentAutomationLease(this.registry, terms));
  }

  releaseAutomationLease(taskHandle: string): void {
    this.registry.close(LEASE, this.#leases.get(taskHandle)?.handle);
    this.#leases.delete(taskHandle);
  }

  attachStartLaunch(taskHandle: string, target: string, expiresAt: number): void {
    this.#starts.set(taskHandle, { target, expiresAt });
  }

  releaseStartLaunch(taskHandle: string): void {
    this.#starts.delete(taskHandle);
  }

  /** False when neither a start launch nor a lease has paid: the caller then spends a "terminal-launch" slot. */
  authorizeTerminalLaunchLease(ref: unknown, target: string, now = this.clock.now()): boolean {
    if (!isAgentTaskRef(ref)) throw new Error(pluginRefRefusalCode('AgentTaskRef'));
    const start = this.#starts.get(ref.handle);
    if (start) {
      if (start.target !== target) throw new Error('agent_start_target_mismatch');
      this.#starts.delete(ref.handle);
      if (start.expiresAt <= now) throw new Error('agent_start_expired');
      return true;
    }
    const lease = this.#leases.get(ref.handle);
    if (!lease) return false;
    if (lease.payload.terms.target !== target) this.registry.refuse(LEASE, 'this lease is for another target');
    this.#spend(lease, 'terminal-launch', now);
    return true;
  }

  authorizeTaskCommand(ref: unknown, request: unknown, now = this.clock.now()): void {
    if (!this.automated) return;
    if (!isAgentTaskRef(ref) || !isAgentTaskCommandRequest(request)) throw new Error(pluginRefRefusalCode(LEASE));
    const effect = automationEffectForTaskCommand(request.type);
    if (effect === null) throw new Error(`${request.type} is never automated: it needs a fresh task-specific action`);
    const lease = this.#leases.get(ref.handle);
    if (!lease) throw new Error(pluginRefRefusalCode(LEASE));
    this.#spend(lease, effect, now);
  }

  #spend({ dto, payload }: PluginRefRecord<LeasePayload>, effect: AgentAutomationEffect, now: number): void {
    useAgentAutomationLease(this.registry, dto, { ...payload.terms, effect }, now);
  }
}

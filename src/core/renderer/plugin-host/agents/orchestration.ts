/*
 * Connects a plugin's worker to the agent contributions of its window and to the plugin's own
 * agent requirements. Changes in the contributions are posted to the worker as one JSON list,
 * after a notice for each lease that has newly gone stale. An action is run in order: `project`
 * gives a ref, `admit` turns it into an admission, `attempt` spends that for a lease, and
 * `invokeDependency` works through the lease until `releaseLease`. Direct calls go through
 * `invoke` and can be cancelled by request id. Disposal aborts those calls, ends the leases and
 * gives up both registrations.
 */
import type { PluginAgentRequirement } from '#contracts/plugin-api/agents/declarations.ts';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import type { PluginRefRegistry } from '../api/ref-registry.ts';
import type { PluginWorkerRecord } from '../feature.ts';
import type { PluginCancellablePort } from '../workers/request.ts';
import type { AgentActionAdmissionHandle } from './contributions/admissions.ts';
import type { AgentContributionsFacade } from './contributions/facade.ts';
import type { AgentWorkRecorder } from './contributions/work-witness.ts';
import { MAX_LEASES } from './limits.ts';
import {
  chooseAgentRequirementProviders,
  type AgentChooserAnswer,
  type AgentChooserOutcome,
} from './requirements/chooser.ts';
import {
  AgentRequirementRefusedError,
  type AgentChooserState,
  type AgentRequirementProjection,
} from './requirements/contract.ts';
import type { AgentRequirementHost } from './requirements/host.ts';

export type AgentProviderChooser = (state: AgentChooserState) => Promise<AgentChooserAnswer>;

export interface WorkerAgentRequirements {
  readonly host: AgentRequirementHost;
  readonly pluginId: string;
  readonly refs: PluginRefRegistry;
  readonly declared: readonly PluginAgentRequirement[];
  readonly chooser?: AgentProviderChooser | undefined;
}

export interface WorkerAgentBridgeOptions {
  readonly contributions: AgentContributionsFacade;
  readonly captureWork?: ((canonicalId: string) => AgentWorkRecorder | null) | undefined;
  /** Absent for a plugin that requires nothing of agents. */
  readonly requirements?: WorkerAgentRequirements | undefined;
  post: PluginWorkerRecord['post'];
}

/**
 * An admission that was spent and whose handle the bridge now owns: it is disposed of on release
 * or with the bridge.
 */
interface Lease {
  readonly handle: AgentActionAdmissionHandle;
  /** The worker has been told. */
  stale: boolean;
}

/**
 * Null or undefined means that the call isn't counted as work, whatever it does.
 */
type ClaimWork = (() => boolean) | null | undefined;

/** A refusal reaches the plugin as its code, and nothing more. */
function bounded<Value>(step: () => Value): Value {
  try {
    return step();
  } catch (error) {
    // The code becomes the message; the original error stays attached as the cause. Other errors
    // pass unchanged.
    if (error instanceof AgentRequirementRefusedError) throw new Error(error.code, { cause: error });
    throw error;
  }
}

/**
 * What the product's own plugin that runs agents sees of all that a window offers to them. It calls contributions, and
 * works with the dependencies of an admitted action through a lease.
 */
export class WorkerAgentBridge implements PluginCancellablePort {
  readonly #options: WorkerAgentBridgeOptions;
  /** By request id. */
  readonly #calls = new Map<string, AbortController>();
  readonly #leases = new Map<string, Lease>();
  readonly #subscription: Subscription;
  readonly #requirementRegistration: Subscription | undefined;
  /**
   * Never counted back, so a late release of `lease-1` can't hit a newer lease.
   */
  #leaseSequence = 0;
  #isDisposed = false;

  constructor(options: WorkerAgentBridgeOptions) {
    const { contributions, requirements } = options;
    this.#options = options;
    if (requirements) {
      const { host, pluginId, refs, declared } = requirements;
      this.#requirementRegistration = host.register({ pluginId, refs, requirements: declared });
    }
    this.#subscription = contributions.subscribe(() => this.publish());
  }

  capacityHolds(): readonly string[] {
    return [...(this.#calls.size > 0 ? ['call'] : []), ...(this.#leases.size > 0 ? ['handle'] : [])];
  }

  publish(): void {
    if (this.#isDisposed) return;
    const { post, contributions } = this.#options;
    for (const [leaseId, lease] of this.#leases) {
      // Staleness is told once. The lease stays in the table and takes up its place until the
      // worker releases it.
      if (lease.stale || lease.handle.isCurrent()) continue;
      lease.stale = true;
      post({ type: 'agent-lease-stale', leaseId });
    }
    // As text: the schema of a result may be deeper than the protocol lets a value be.
    post({ type: 'agent-contributions', contributions: JSON.stringify(contributions.list()) });
  }

  async invoke(
    canonicalId: string,
    operation: string,
    input: unknown,
    requestId?: string,
    claimWork?: ClaimWork,
  ): Promise<unknown> {
    if (this.#isDisposed) throw gone();
    const record = this.#recorder(canonicalId, operation, claimWork);
    const controller = new AbortController();
    // Without a request id there is no signal: neither `cancel` nor `dispose` aborts such a call,
    // though its result goes unrecorded after disposal.
    if (requestId !== undefined) this.#calls.set(requestId, controller);
    try {
      const options = requestId === undefined ? {} : { signal: controller.signal };
      const value = await this.#options.contributions.invoke(canonicalId, operation, input, options);
      if (!this.#isDisposed) record?.(value);
      return value;
    } catch (error) {
      // Disposal aborts the call, and the plugin is told that reason and not the provider's own
      // error, which is kept as the cause.
      if (this.#isDisposed) throw gone(error);
      throw error;
    } finally {
      if (requestId !== undefined) this.#calls.delete(requestId);
    }
  }

  cancel(requestId: string): void {
    // An unknown or finished id is ignored. The entry itself goes when the call settles.
    this.#calls.get(requestId)?.abort(new Error('Agent contribution call was cancelled'));
  }

  /** What a requirement gives the plugin now. */
  project(requirementId: string): AgentRequirementProjection {
    const { host, pluginId } = this.#requirements;
    return bounded(() => host.project(pluginId, requirementId));
  }

  /** Fixes the action and all that it needs. It starts nothing: one `attempt` spends it. */
  admit(requirementId: string, contributionRef: unknown) {
    const { host, pluginId } = this.#requirements;
    const { admission, handle } = bounded(() => host.admit(pluginId, requirementId, contributionRef));
    const { definition, ownerGeneration, dependencyGenerations } = handle;
    return { admission, definition: JSON.stringify(definition), ownerGeneration, dependencyGenerations };
  }

  attempt(admissionRef: PluginRef): { readonly leaseId: string } {
    const { host, pluginId } = this.#requirements;
    // Before the admission is spent.
    if (this.#leases.size >= MAX_LEASES) throw new Error('Too many open agent action leases');
    const handle = bounded(() => host.consume(pluginId, admissionRef));
    const leaseId = `lease-${(this.#leaseSequence += 1)}`;
    this.#leases.set(leaseId, { handle, stale: false });
    return { leaseId };
  }

  async invokeDependency(
    leaseId: string,
    canonicalId: string,
    operation: string,
    input: unknown,
    claimWork?: ClaimWork,
  ): Promise<unknown> {
    const lease = this.#leases.get(leaseId);
    if (!lease) throw new Error('The agent action lease is gone');
    const record = this.#recorder(canonicalId, operation, claimWork);
    const value = await lease.handle.invokeDependency(canonicalId, operation, input);
    // Work counts if the bridge still runs and the lease is still held and current after the wait.
    // The value goes back to the caller either way.
    if (!this.#isDisposed && this.#leases.get(leaseId) === lease && lease.handle.isCurrent()) record?.(value);
    return value;
  }

  /** The attempt is over. */
  releaseLease(leaseId: string): void {
    this.#leases.get(leaseId)?.handle.dispose();
    this.#leases.delete(leaseId);
  }

  /** The plugin hears only where its selection stands. The person's action must have been paid for it. */
  async chooseProviders(requirementId: string): Promise<AgentChooserOutcome> {
    const { host, pluginId, chooser } = this.#requirements;
    if (!chooser) throw new Error('agent_requirement_chooser_unavailable');
    const outcome = await chooseAgentRequirementProviders(host, pluginId, requirementId, chooser).catch(
      (error: unknown) => {
        const code = error instanceof AgentRequirementRefusedError ? error.code : 'agent_requirement_chooser_failed';
        // Disposal wins over whatever the chooser reported, and refusals keep their code. Other
        // errors become one general code, with the details left in the cause.
        throw new Error(this.#isDisposed ? 'agent_requirement_chooser_unavailable' : code, { cause: error });
      },
    );
    // The choice may have finished after the plugin went, so the flag is checked on success too.
    if (this.#isDisposed) throw new Error('agent_requirement_chooser_unavailable');
    return outcome;
  }

  dispose(): void {
    if (this.#isDisposed) return;
    // Set before anything is torn down: the aborted calls reject later, and `invoke` then reads
    // this flag to report that the plugin is gone. It also silences `publish`.
    this.#isDisposed = true;
    this.#subscription.dispose();
    for (const call of this.#calls.values()) call.abort(gone());
    this.#calls.clear();
    for (const { handle } of this.#leases.values()) handle.dispose();
    this.#leases.clear();
    this.#requirementRegistration?.dispose();
  }

  get #requirements(): WorkerAgentRequirements {
    return this.#options.requirements ?? missingRequirements();
  }

  /**
   * Undefined when nothing is to be recorded: no claim, an operation other than `invoke`, or no
   * recorder for this contribution. Callers then skip it through `?.`.
   */
  #recorder(canonicalId: string, operation: string, claimWork: ClaimWork): ((value: unknown) => void) | undefined {
    if (!claimWork || operation !== 'invoke') return undefined;
    const record = this.#options.captureWork?.(canonicalId);
    return record ? (value) => record(value, claimWork) : undefined;
  }
}

/**
 * With no cause the options are left out, so the error has no `cause` property at all.
 */
const gone = (cause?: unknown): Error =>
  new Error('The plugin is no longer running', cause === undefined ? undefined : { cause });

function missingRequirements(): never {
  throw new Error('agent_requirement_undeclared');
}

import { deriveAgentActionDefinition } from '#contracts/plugin-api/agents/action-definitions.ts';
import { KIND_ORDER, type PluginAgentContribution } from '#contracts/plugin-api/agents/declarations.ts';
import { RESERVED_AGENT_CONTRIBUTION_OWNER } from '#contracts/plugin-api/agents/host-contributions.ts';
import { createResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import { ScopedEventEmitter, type Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import { AgentActionAdmissions, type AgentActionAdmissionHandle } from './admissions.ts';
import {
  AgentContributionError,
  type AgentContributionCallOptions,
  type AgentContributionDescriptor,
  type AgentContributionOwner,
  type AgentContributionPublication,
  type AgentContributionReceipt,
} from './contract.ts';
import { bindAgentActionDependencies } from './dependencies.ts';
import { createTrustedHostActionOwner } from './host-owner.ts';
import { MAX_LISTENERS } from './limits.ts';

const INERT: Subscription = Object.freeze({ dispose: () => undefined });

function refuse(code: string, message: string): never {
  throw new AgentContributionError(code, message);
}

/**
 * What the plugins of a window and the workbench itself offer to agents. A plugin's declarations stand here before it
 * starts, and a call of one of them starts it.
 */
export class AgentContributionRegistry {
  readonly #scope = createResourceScope('renderer:agent-contributions');
  readonly #changes = new ScopedEventEmitter<void>(this.#scope, {
    onListenerError: (error) => console.error('[plugins] a listener of agent contributions failed:', error),
  });
  readonly #owners = new Map<string, AgentContributionOwner>();
  readonly #byCanonicalId = new Map<string, AgentContributionOwner>();
  readonly #dependencyOwners = new WeakMap<AgentContributionDescriptor, readonly AgentContributionOwner[]>();
  /** What plugins declare. A started plugin's record stands in front of it, and it returns when that one goes. */
  readonly #declarations = new Map<string, AgentContributionPublication>();
  readonly #admissions = new AgentActionAdmissions({
    find: (canonicalId) => this.#find(canonicalId),
    invoke: (...call) => this.invoke(...call),
  });
  #cached: readonly AgentContributionDescriptor[] | null = null;

  constructor() {
    this.#register(createTrustedHostActionOwner([]));
  }

  /** Takes the place of what the plugin has published before. Refuses, and publishes nothing, when an action doesn't bind. */
  publish(request: AgentContributionPublication): Subscription {
    const { pluginId, declared = false } = request;
    if (this.#scope.disposed || pluginId === RESERVED_AGENT_CONTRIBUTION_OWNER) {
      refuse('agent_contribution_owner_refused', `Agent contributions cannot be published: ${pluginId}`);
    }
    const standing = this.#owners.get(pluginId);
    const isBehind = declared && standing?.declared === false;
    const owner = isBehind ? null : this.#build(request);
    if (declared) this.#declarations.set(pluginId, request);
    if (owner) this.#replace(standing, owner);
    this.#changed();
    let live = true;
    return Object.freeze({
      dispose: () => {
        if (!live) return;
        live = false;
        const isDeclaration = this.#declarations.get(pluginId) === request;
        if (isDeclaration) this.#declarations.delete(pluginId);
        const current = this.#owners.get(pluginId);
        // A declaration may have returned as another record since.
        if (current && (current === owner || (isDeclaration && current.declared))) this.#revokeRecord(current);
        this.#changed();
      },
    });
  }

  /** Replaces the host's actions. The same ones again leave every admission open. */
  replaceHostActions(actions: readonly AgentContributionDescriptor[]): void {
    const next = createTrustedHostActionOwner(actions);
    const standing = this.#owners.get(RESERVED_AGENT_CONTRIBUTION_OWNER);
    const textOf = ({ descriptors }: AgentContributionOwner): string => JSON.stringify([...descriptors.values()]);
    if (this.#scope.disposed || (standing && textOf(standing) === textOf(next))) return;
    this.#replace(standing, next);
    this.#changed();
  }

  /** Nothing that needs the plugin may start any more. Its contributions stay listed and can still be called. */
  revokeActionAdmission(pluginId: string, generation?: number): void {
    const owner = this.#owners.get(pluginId);
    if (!owner?.admissionOpen || (generation ?? owner.generation) !== owner.generation) return;
    owner.admissionOpen = false;
    this.#admissions.closeBound(owner, `Plugin ${pluginId} action admission was revoked`);
    this.#changed();
  }

  isActionAvailable(canonicalId: string): boolean {
    return this.#admissions.isAvailable(canonicalId);
  }

  admitAction(canonicalId: string): AgentActionAdmissionHandle {
    return this.#admissions.admit(canonicalId);
  }

  /** In the order of the kinds, and by id within each. The workbench's own rows only when asked for. */
  snapshot({ includeHost = false }: { readonly includeHost?: boolean } = {}): readonly AgentContributionDescriptor[] {
    if (!includeHost && this.#cached) return this.#cached;
    const placeOf = ({ kind }: AgentContributionDescriptor): number =>
      KIND_ORDER.includes(kind) ? KIND_ORDER.indexOf(kind) : KIND_ORDER.length;
    const rows = [...this.#owners.values()]
      .flatMap(({ descriptors }) => [...descriptors.values()])
      .filter(({ pluginId }) => includeHost || pluginId !== RESERVED_AGENT_CONTRIBUTION_OWNER)
      .toSorted(
        (first, second) => placeOf(first) - placeOf(second) || first.canonicalId.localeCompare(second.canonicalId),
      );
    const list = Object.freeze(rows);
    if (!includeHost) this.#cached = list;
    return list;
  }

  /** For a change of what the rows are worth, such as the person's choice between two of them. */
  announce(): void {
    this.#changed();
  }

  /** Tells only that something changed: the listener reads the snapshot. */
  subscribe(listener: () => void): Subscription {
    if (this.#changes.listenerCount >= MAX_LISTENERS) {
      refuse('agent_contribution_listener_limit', 'Too many contribution listeners');
    }
    return this.#changes.disposed ? INERT : this.#changes.listen(listener);
  }

  async invoke(
    canonicalId: string,
    operation: string,
    input: unknown = null,
    options: AgentContributionCallOptions = {},
  ): Promise<unknown> {
    return (await this.invokeWithReceipt(canonicalId, operation, input, options)).value;
  }

  /** For a caller whose time begins once the plugin runs. Null when there is nothing to wait for. */
  start(canonicalId: string): Promise<unknown> | null {
    const { owner, descriptor } = this.#find(canonicalId) ?? {};
    return (descriptor && owner?.start?.(descriptor.localId)) ?? null;
  }

  async invokeWithReceipt(
    canonicalId: string,
    operation: string,
    input: unknown = null,
    { signal }: AgentContributionCallOptions = {},
  ): Promise<AgentContributionReceipt> {
    const given: unknown = structuredClone(input);
    const { owner, descriptor } = this.#find(canonicalId) ?? {};
    if (!owner || !descriptor || owner.revoked) {
      refuse('agent_contribution_unavailable', `Agent contribution is unavailable: ${canonicalId}`);
    }
    const controller = new AbortController();
    const cancel = (): void => controller.abort(new Error('Agent contribution call was cancelled'));
    if (signal?.aborted) cancel();
    else signal?.addEventListener('abort', cancel, { once: true });
    owner.calls.add(controller);
    try {
      const value = await owner.invoke(descriptor.localId, operation, given, { signal: controller.signal });
      const serving = owner.supersededByLive ?? owner;
      if (owner.revoked || serving.revoked || this.#owners.get(serving.pluginId) !== serving) {
        refuse('agent_contribution_stale_generation', `Owner generation changed: ${canonicalId}`);
      }
      return Object.freeze({ value: structuredClone(value), generation: serving.generation });
    } finally {
      owner.calls.delete(controller);
      signal?.removeEventListener('abort', cancel);
    }
  }

  async dispose(): Promise<void> {
    this.#declarations.clear();
    for (const owner of this.#owners.values()) this.#revokeRecord(owner);
    this.#cached = null;
    await this.#scope.dispose();
  }

  #find(canonicalId: string) {
    const owner = this.#byCanonicalId.get(canonicalId);
    const descriptor = owner?.descriptors.get(canonicalId);
    if (!owner || !descriptor) return undefined;
    return { owner, descriptor, dependencies: this.#dependencyOwners.get(descriptor) ?? [] };
  }

  /** Before the record is registered, so that a refusal leaves the table as it was. */
  #build({ pluginId, generation, declared = false, contributions, tier, invoke, start }: AgentContributionPublication) {
    const owner: AgentContributionOwner = {
      pluginId,
      generation,
      declared,
      descriptors: new Map(
        contributions.flatMap((contribution) => {
          const descriptor = descriptorOf(pluginId, generation, tier, contribution);
          return descriptor ? [[descriptor.canonicalId, descriptor]] : [];
        }),
      ),
      calls: new Set(),
      admissionOpen: true,
      revoked: false,
      supersededByLive: null,
      invoke,
      start,
    };
    this.#bind(owner);
    return owner;
  }

  #bind(owner: AgentContributionOwner): void {
    const { pluginId, descriptors } = owner;
    bindAgentActionDependencies(pluginId, descriptors, (id) => this.#find(id)?.descriptor, refuse);
    for (const descriptor of descriptors.values()) {
      const owners = descriptor.dependencyGenerations?.map((dependency) =>
        dependency.pluginId === pluginId ? owner : this.#owners.get(dependency.pluginId)!,
      );
      if (owners) this.#dependencyOwners.set(descriptor, [...new Set(owners)]);
    }
  }

  #replace(standing: AgentContributionOwner | undefined, owner: AgentContributionOwner): void {
    if (standing?.declared && !owner.declared) this.#handOverRecord(standing, owner);
    else if (standing) this.#revokeRecord(standing);
    this.#register(owner);
  }

  #register(owner: AgentContributionOwner): void {
    this.#owners.set(owner.pluginId, owner);
    for (const canonicalId of owner.descriptors.keys()) this.#byCanonicalId.set(canonicalId, owner);
  }

  #forget(owner: AgentContributionOwner): void {
    if (this.#owners.get(owner.pluginId) === owner) this.#owners.delete(owner.pluginId);
    for (const canonicalId of owner.descriptors.keys()) {
      if (this.#byCanonicalId.get(canonicalId) === owner) this.#byCanonicalId.delete(canonicalId);
    }
  }

  #revokeRecord(owner: AgentContributionOwner): void {
    const reason = `Plugin ${owner.pluginId} contribution owner was revoked`;
    owner.revoked = true;
    owner.admissionOpen = false;
    this.#admissions.closeBound(owner, reason);
    this.#forget(owner);
    for (const call of owner.calls) call.abort(new Error(reason));
    owner.calls.clear();
  }

  /** The call that starts a plugin is still under way when the plugin publishes: it goes on, and ends with `live`. */
  #handOverRecord(owner: AgentContributionOwner, live: AgentContributionOwner): void {
    owner.supersededByLive = live;
    owner.admissionOpen = false;
    this.#admissions.closeBound(
      owner,
      `Plugin ${owner.pluginId} started and replaced its declared contributions`,
      true,
    );
    this.#forget(owner);
  }

  /** Brings back the declarations of stopped plugins, ties actions to what serves their references now, and tells. */
  #changed(): void {
    let moved = !this.#scope.disposed;
    while (moved) {
      moved = false;
      for (const [pluginId, request] of this.#declarations) {
        if (!this.#owners.has(pluginId) && this.#succeeds(() => this.#register(this.#build(request)))) moved = true;
      }
      for (const owner of this.#owners.values()) {
        if (owner.admissionOpen && this.#hasLostDependency(owner) && this.#succeeds(() => this.#bind(owner)))
          moved = true;
      }
    }
    this.#cached = null;
    this.#changes.emit();
  }

  /** A record that was replaced, and whose successor stands. One that only closed its admission is not served again. */
  #hasLostDependency({ descriptors }: AgentContributionOwner): boolean {
    return [...descriptors.values()].some((descriptor) =>
      this.#dependencyOwners.get(descriptor)?.some((owner) => this.#owners.get(owner.pluginId) !== owner),
    );
  }

  #succeeds(step: () => void): boolean {
    try {
      step();
      return true;
    } catch (error) {
      if (error instanceof AgentContributionError) return false;
      throw error;
    }
  }
}

/** An action whose row gives no sound definition is not offered. */
function descriptorOf(
  pluginId: string,
  generation: number,
  tier: AgentContributionDescriptor['tier'],
  contribution: PluginAgentContribution,
): AgentContributionDescriptor | null {
  const { id: localId, kind, title, config } = contribution;
  const actionDefinition = kind === 'agent.action@1' ? deriveAgentActionDefinition(pluginId, contribution) : undefined;
  if (actionDefinition === null) return null;
  return Object.freeze({
    canonicalId: `${pluginId}/${localId}`,
    pluginId,
    localId,
    kind,
    generation,
    title,
    tier,
    ...(config && { config }),
    ...(actionDefinition && { actionDefinition }),
  });
}

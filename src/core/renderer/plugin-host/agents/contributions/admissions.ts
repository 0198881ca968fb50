import type { AgentActionDefinition } from '#contracts/shared/ai-tasks/actions.ts';
import {
  AgentContributionError,
  type AgentActionDependency,
  type AgentContributionCallOptions,
  type AgentContributionDescriptor,
  type AgentContributionOwner,
} from './contract.ts';

/** One exact graph of an action and what it depends on. It closes when any generation of it goes. */
export interface AgentActionAdmissionHandle {
  readonly definition: AgentActionDefinition;
  readonly ownerGeneration: number;
  readonly dependencyGenerations: readonly AgentActionDependency[];
  /** Aborted when the admission closes, with the reason. */
  readonly signal: AbortSignal;
  isCurrent(): boolean;
  /** Calls one of the action's own dependencies, and nothing else. */
  invokeDependency(
    dependencyId: string,
    operation: string,
    input?: unknown,
    options?: AgentContributionCallOptions,
  ): Promise<unknown>;
  dispose(): void;
}

interface Served {
  readonly owner: AgentContributionOwner;
  readonly descriptor: AgentContributionDescriptor;
  readonly dependencies: readonly AgentContributionOwner[];
}

interface Admission extends Served {
  readonly controller: AbortController;
  disposed: boolean;
}

export interface AgentActionAdmissionPorts {
  find(canonicalId: string): Served | undefined;
  invoke(
    canonicalId: string,
    operation: string,
    input: unknown,
    options: AgentContributionCallOptions,
  ): Promise<unknown>;
}

const UNAVAILABLE = 'agent_action_dependency_unavailable';

const areAvailable = ({ owner, dependencies }: Served): boolean =>
  [owner, ...dependencies].every(({ admissionOpen }) => admissionOpen);

export class AgentActionAdmissions {
  readonly #ports: AgentActionAdmissionPorts;
  readonly #open = new Set<Admission>();

  constructor(ports: AgentActionAdmissionPorts) {
    this.#ports = ports;
  }

  isAvailable(canonicalId: string): boolean {
    const served = this.#ports.find(canonicalId);
    return served?.descriptor.actionDefinition !== undefined && areAvailable(served);
  }

  admit(canonicalId: string): AgentActionAdmissionHandle {
    const served = this.#ports.find(canonicalId);
    const definition = served?.descriptor.actionDefinition;
    if (!served || !definition || !areAvailable(served)) {
      throw new AgentContributionError(UNAVAILABLE, 'Agent action is unavailable');
    }
    const dependencyGenerations = served.descriptor.dependencyGenerations ?? [];
    const allowed = new Set(dependencyGenerations.map((dependency) => dependency.canonicalId));
    const admission: Admission = { ...served, controller: new AbortController(), disposed: false };
    const { signal } = admission.controller;
    const isCurrent = (): boolean => !admission.disposed && areAvailable(admission);
    this.#open.add(admission);
    return Object.freeze({
      definition,
      ownerGeneration: served.owner.generation,
      dependencyGenerations,
      signal,
      isCurrent,
      invokeDependency: async (
        dependencyId: string,
        operation: string,
        input: unknown = null,
        options: AgentContributionCallOptions = {},
      ) => {
        if (!isCurrent() || !allowed.has(dependencyId)) {
          throw new AgentContributionError(UNAVAILABLE, 'Agent action dependency is unavailable');
        }
        const both = options.signal ? AbortSignal.any([signal, options.signal]) : signal;
        return this.#ports.invoke(dependencyId, operation, input, { signal: both });
      },
      dispose: () => this.#close(admission, 'Agent action admission was disposed'),
    });
  }

  /** Those of its own actions, and those of every action that needs it. */
  closeBound(owner: AgentContributionOwner, reason: string): void {
    for (const admission of this.#open) {
      if (admission.owner === owner || admission.dependencies.includes(owner)) this.#close(admission, reason);
    }
  }

  #close(admission: Admission, reason: string): void {
    if (admission.disposed) return;
    admission.disposed = true;
    this.#open.delete(admission);
    admission.controller.abort(new Error(reason));
  }
}

/*
 * Hands out admissions to run an agent action and closes them when an owner they rest on goes. An
 * admission holds the action's owner and those of its dependencies as they were when it was
 * granted, and calls to dependencies pass through it. Closing aborts its signal and the calls
 * still under way. The ports supply the lookup and the actual invocation.
 */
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
  /** The calls of its dependencies that are under way. */
  readonly calls: Set<AbortController>;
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

/**
 * One closed owner among them is enough to make the whole action unavailable.
 */
const areAvailable = ({ owner, dependencies }: Served): boolean =>
  [owner, ...dependencies].every(({ admissionOpen }) => admissionOpen);

export class AgentActionAdmissions {
  readonly #ports: AgentActionAdmissionPorts;
  /**
   * Holds admissions until they close, so that closeBound can find those an owner takes part in.
   */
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
    // The owners are kept by reference, so a later change of their admissionOpen is seen by
    // isCurrent even before closeBound is called.
    const admission: Admission = { ...served, controller: new AbortController(), calls: new Set(), disposed: false };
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
        // Checked at each call, since the admission may have closed since it was granted. An
        // undeclared dependency gets the same error.
        if (!isCurrent() || !allowed.has(dependencyId)) {
          throw new AgentContributionError(UNAVAILABLE, 'Agent action dependency is unavailable');
        }
        // Each call has its own controller rather than the admission's signal, which lets
        // closeBound close the admission and spare the calls.
        const call = new AbortController();
        const both = options.signal ? AbortSignal.any([call.signal, options.signal]) : call.signal;
        admission.calls.add(call);
        try {
          return await this.#ports.invoke(dependencyId, operation, input, { signal: both });
        } finally {
          admission.calls.delete(call);
        }
      },
      dispose: () => this.#close(admission, 'Agent action admission was disposed'),
    });
  }

  /**
   * Those of its own actions, and those of every action that needs it. `keepsCalls`: one of the calls under way may be
   * what started the plugin, whose answer is still to come.
   */
  closeBound(owner: AgentContributionOwner, reason: string, keepsCalls = false): void {
    for (const admission of this.#open) {
      // Owners are compared as objects, not by plugin id, so another generation of the same plugin
      // is left alone.
      if (admission.owner !== owner && !admission.dependencies.includes(owner)) continue;
      // Emptied before closing, or #close would abort these calls. They go on, bound only to the
      // signal their caller gave.
      if (keepsCalls) admission.calls.clear();
      this.#close(admission, reason);
    }
  }

  #close(admission: Admission, reason: string): void {
    if (admission.disposed) return;
    // Set before anything is aborted, so abort listeners already find the admission no longer
    // current. A second close does nothing, and the first reason stands.
    admission.disposed = true;
    this.#open.delete(admission);
    const error = new Error(reason);
    admission.controller.abort(error);
    for (const call of admission.calls) call.abort(error);
  }
}

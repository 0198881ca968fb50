import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';

export const PLUGIN_SERVICE_CALL_LIMITS = Object.freeze({
  /** Many times what plugins do at once, and few enough to walk through. */
  maxLive: 1024,
  /** Plugins that call each other in a circle end here. */
  maxDepth: 8,
});

export interface PluginServiceCallInput {
  /** The plugin that calls. */
  readonly consumer: string;
  /** The plugin that is called. */
  readonly provider: string;
  /** The coordinate of the provider's binding. */
  readonly binding: string;
  readonly operation: string;
  /** The call inside which this one is made. */
  readonly parent?: string | null | undefined;
  /** In milliseconds since the epoch. */
  readonly deadline: number;
}

export interface PluginServiceCall extends Required<PluginServiceCallInput> {
  readonly id: string;
  readonly parent: string | null;
  /** 1 for a call without a parent. */
  readonly depth: number;
}

export interface AdmittedPluginServiceCall {
  readonly call: PluginServiceCall;
  /** Aborts when the parent ends first, or the graph is cleared. */
  readonly signal: AbortSignal;
  /** Ends the call and all that is made inside it. Calling it again does nothing. */
  readonly release: () => void;
}

export const SERVICE_PARENT_REFUSAL = Object.freeze({
  code: 'service_call_parent_invalid',
  message: 'The parent service call is unknown or not this caller’s',
});

interface LiveCall {
  readonly call: PluginServiceCall;
  readonly ended: AbortController;
  readonly children: Set<string>;
}

/** The service calls between plugins that are in flight in this process, each below the call inside which it is made. */
export class PluginServiceCallGraph {
  readonly #live = new Map<string, LiveCall>();

  static get maxLive(): number {
    return PLUGIN_SERVICE_CALL_LIMITS.maxLive;
  }

  get size(): number {
    return this.#live.size;
  }

  find(id: string): PluginServiceCall | undefined {
    return this.#live.get(id)?.call;
  }

  /** Only the plugin that is serving a call may make others inside it. None ends later than its parent. */
  begin(input: PluginServiceCallInput): AdmittedPluginServiceCall {
    const { consumer, provider, binding, operation, deadline } = input;
    const parent = input.parent == null ? undefined : this.#live.get(input.parent);
    if (input.parent != null && parent?.call.provider !== consumer) {
      throw pluginMainServiceRefused(SERVICE_PARENT_REFUSAL.code, SERVICE_PARENT_REFUSAL.message);
    }
    const depth = (parent?.call.depth ?? 0) + 1;
    if (depth > PLUGIN_SERVICE_CALL_LIMITS.maxDepth) {
      throw pluginMainServiceRefused('service_call_depth_exceeded', 'Too many service calls are nested');
    }
    if (this.#live.size >= PLUGIN_SERVICE_CALL_LIMITS.maxLive) {
      throw pluginMainServiceRefused('service_call_capacity_exceeded', 'Too many service calls are in flight');
    }
    const call: PluginServiceCall = Object.freeze({
      id: `scall:${mintPluginRefHandle()}`,
      consumer,
      provider,
      binding,
      operation,
      depth,
      parent: parent?.call.id ?? null,
      deadline: Math.min(deadline, parent?.call.deadline ?? Infinity),
    });
    const live: LiveCall = { call, ended: new AbortController(), children: new Set() };
    this.#live.set(call.id, live);
    parent?.children.add(call.id);
    return { call, signal: live.ended.signal, release: () => this.#end(call.id, false) };
  }

  clear(): void {
    for (const id of this.#live.keys()) this.#end(id, true);
  }

  #end(id: string, isCut: boolean): void {
    const live = this.#live.get(id);
    if (!live) return;
    this.#live.delete(id);
    if (live.call.parent) this.#live.get(live.call.parent)?.children.delete(id);
    for (const child of live.children) this.#end(child, true);
    if (isCut) {
      live.ended.abort(pluginMainServiceRefused('service_call_cancelled', 'The call around this service call ended'));
    }
  }
}

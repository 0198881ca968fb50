import {
  ResourceOwnershipError,
  ResourceScopeCleanupError,
  ResourceScopeClosedError,
  type ResourceScopeState,
} from './resource-scope-errors.ts';
import { isThenable } from './thenable.ts';

export type Cleanup = () => unknown;

export interface Disposable {
  dispose(): unknown;
}

/** What a scope can own: a clean-up function, or an object that cleans up in `dispose`. */
export type OwnedResource = Cleanup | Disposable;

export interface ResourceScopeDiagnostics {
  readonly ownerId: string;
  readonly state: ResourceScopeState;
  readonly resourceCount: number;
  readonly operationCount: number;
}

/** A process word, then the feature and its parts: "main:pty-owner:3:1", "renderer:application". */
export const RESOURCE_SCOPE_OWNER_ID = /^(?:main|renderer)(?::[\w.@+-]+)+$/;

const owners = new WeakMap<OwnedResource, string>();
const liveScopes = new Set<DefaultResourceScope>();

/**
 * The named owner of everything long-lived: listeners, timers, processes, handles and running
 * operations. Give it a resource in the statement that creates the resource. Disposing it aborts
 * `signal`, cleans up in reverse order, waits for its operations and reports every failure at once.
 */
export class DefaultResourceScope {
  readonly ownerId: string;
  readonly #controller = new AbortController();
  readonly #resources = new Map<OwnedResource, Cleanup>();
  readonly #operations = new Set<Promise<unknown>>();
  #state: ResourceScopeState = 'active';
  #disposal: Promise<void> | undefined;

  constructor(ownerId: string) {
    if (!RESOURCE_SCOPE_OWNER_ID.test(ownerId)) {
      throw new TypeError(
        `Resource scope owner '${ownerId}' must be named like 'main:feature' or 'renderer:feature:1'`,
      );
    }
    this.ownerId = ownerId;
    liveScopes.add(this);
  }

  /** Aborted, with the disposal reason, before the first clean-up runs. */
  get signal(): AbortSignal {
    return this.#controller.signal;
  }

  get state(): ResourceScopeState {
    return this.#state;
  }

  /** True from the moment disposal begins. */
  get disposed(): boolean {
    return this.#state !== 'active';
  }

  /** Takes over a resource and answers it, so that one statement creates, owns and names it. */
  own<Resource extends OwnedResource>(resource: Resource): Resource {
    if (this.#state !== 'active') throw new ResourceScopeClosedError(this.ownerId, this.#state);
    const cleanup = cleanupOf(resource);
    const currentOwnerId = owners.get(resource);
    if (currentOwnerId !== undefined) {
      throw new ResourceOwnershipError(this.ownerId, currentOwnerId);
    }
    owners.set(resource, this.ownerId);
    this.#resources.set(resource, cleanup);
    return resource;
  }

  /**
   * Forgets a resource that has ended by itself, without cleaning it up. A long-lived scope would
   * otherwise remember every short-lived resource that it ever owned.
   */
  release(resource: OwnedResource): void {
    if (this.#resources.delete(resource)) owners.delete(resource);
  }

  /**
   * Runs an operation that disposal aborts and waits for. The caller gets its result or its
   * failure; a failure that nobody handles stays an unhandled rejection.
   */
  async run<Result>(operation: (signal: AbortSignal) => Result | PromiseLike<Result>): Promise<Result> {
    if (this.#state !== 'active') throw new ResourceScopeClosedError(this.ownerId, this.#state);
    const settled = Promise.withResolvers<void>();
    this.#operations.add(settled.promise);
    try {
      await Promise.resolve();
      return await operation(this.signal);
    } finally {
      this.#operations.delete(settled.promise);
      settled.resolve();
    }
  }

  /** Ends the scope. Every call answers the first call's promise, and the first reason stays. */
  dispose(reason?: unknown): Promise<void> {
    if (this.#disposal) return this.#disposal;
    const disposal = Promise.withResolvers<void>();
    // Stored before anything runs: abort listeners and clean-ups may call `dispose` again.
    this.#disposal = disposal.promise;
    this.#state = 'disposing';
    this.#controller.abort(reason);
    disposal.resolve(this.#cleanUp());
    return disposal.promise;
  }

  diagnostics(): ResourceScopeDiagnostics {
    return {
      ownerId: this.ownerId,
      state: this.#state,
      resourceCount: this.#resources.size,
      operationCount: this.#operations.size,
    };
  }

  async #cleanUp(): Promise<void> {
    const failures: unknown[] = [];
    for (const [resource, cleanup] of [...this.#resources].toReversed()) {
      // Released, or already gone with a resource cleaned up before it.
      if (!this.#resources.has(resource)) continue;
      try {
        const answer = cleanup();
        if (isThenable(answer)) await answer;
      } catch (error) {
        failures.push(error);
      }
      this.release(resource);
    }
    while (this.#operations.size > 0) await Promise.all(this.#operations);
    this.#state = 'disposed';
    liveScopes.delete(this);
    if (failures.length > 0) throw new ResourceScopeCleanupError(this.ownerId, failures);
  }
}

/** Makes the scope of one owner, for example `createResourceScope('main:theme-watch')`. */
export function createResourceScope(ownerId: string): DefaultResourceScope {
  return new DefaultResourceScope(ownerId);
}

/** Every scope of this process whose disposal has not finished, in the order of creation. */
export function liveResourceScopes(): readonly DefaultResourceScope[] {
  return [...liveScopes];
}

function cleanupOf(resource: OwnedResource): Cleanup {
  if (typeof resource === 'function') return resource;
  if (typeof resource?.dispose === 'function') return () => resource.dispose();
  throw new TypeError('ResourceScope owns a dispose() object or cleanup function');
}

/*
 * Wraps one resource scope, created with the store and never replaced. Each member passes straight
 * through to it, so ownership, state and abort signal live in the scope alone and the store has
 * nothing of its own to keep in step.
 */
import type { ResourceScopeState } from './resource-scope-errors.ts';
import { createResourceScope, type DefaultResourceScope, type OwnedResource } from './resource-scope.ts';

/** The clean-ups of one view or panel: a resource scope under the shorter names that views use. */
export class DisposableStore {
  readonly #scope: DefaultResourceScope;

  constructor(ownerId: string) {
    this.#scope = createResourceScope(ownerId);
  }

  get ownerId(): string {
    return this.#scope.ownerId;
  }

  get signal(): AbortSignal {
    return this.#scope.signal;
  }

  get state(): ResourceScopeState {
    return this.#scope.state;
  }

  get disposed(): boolean {
    return this.#scope.disposed;
  }

  /**
   * Does the same as `own`; a resource added through either belongs to the same scope.
   */
  add<Resource extends OwnedResource>(resource: Resource): Resource {
    return this.#scope.own(resource);
  }

  own<Resource extends OwnedResource>(resource: Resource): Resource {
    return this.#scope.own(resource);
  }

  run<Result>(operation: (signal: AbortSignal) => Result | PromiseLike<Result>): Promise<Result> {
    return this.#scope.run(operation);
  }

  dispose(reason?: unknown): Promise<void> {
    return this.#scope.dispose(reason);
  }
}

export const RESOURCE_ALREADY_OWNED = 'resource_already_owned';

export type ResourceScopeState = 'active' | 'disposing' | 'disposed';

/** A resource was given to a scope while it, or the same scope, still owned it. */
export class ResourceOwnershipError extends Error {
  override readonly name = 'ResourceOwnershipError';
  readonly code = RESOURCE_ALREADY_OWNED;
  readonly ownerId: string;
  readonly currentOwnerId: string;

  constructor(ownerId: string, currentOwnerId: string) {
    super(`Resource requested by '${ownerId}' is already owned by '${currentOwnerId}'`);
    this.ownerId = ownerId;
    this.currentOwnerId = currentOwnerId;
  }
}

/** A resource or an operation came to a scope that is no longer active. */
export class ResourceScopeClosedError extends Error {
  override readonly name = 'ResourceScopeClosedError';
  readonly ownerId: string;
  readonly state: ResourceScopeState;

  constructor(ownerId: string, state: ResourceScopeState) {
    super(`Resource scope '${ownerId}' is ${state} and takes nothing more`);
    this.ownerId = ownerId;
    this.state = state;
  }
}

/** Some clean-ups of a disposed scope failed; `errors` lists them in the order they happened. */
export class ResourceScopeCleanupError extends AggregateError {
  override readonly name = 'ResourceScopeCleanupError';
  readonly ownerId: string;

  constructor(ownerId: string, errors: readonly unknown[]) {
    super(errors, `Resource scope '${ownerId}' failed to clean up ${errors.length} of its resources`);
    this.ownerId = ownerId;
  }
}

/** A listener came to an emitter that is closed. */
export class EventEmitterClosedError extends Error {
  override readonly name = 'EventEmitterClosedError';
  readonly ownerId: string;

  constructor(ownerId: string) {
    super(`The event emitter of '${ownerId}' is closed`);
    this.ownerId = ownerId;
  }
}

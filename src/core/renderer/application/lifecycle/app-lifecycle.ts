import { DefaultResourceScope, type OwnedResource } from '#core/shared/lifecycle/resource-scope.ts';
import type { ResourceScopeState } from '#core/shared/lifecycle/resource-scope-errors.ts';

export type AppLifecycleState = 'starting' | 'running' | 'stopping' | 'stopped';

/** An operation came before the window was ready or after it began to close. */
export class AppLifecycleClosedError extends Error {
  override readonly name = 'AppLifecycleClosedError';
  readonly state: AppLifecycleState;

  constructor(state: AppLifecycleState) {
    super(`the window accepts no operations while ${state}`);
    this.state = state;
  }
}

/** The window's life: owns what lives as long as the window and admits operations while it runs. */
export class AppLifecycle {
  readonly #scope: DefaultResourceScope;
  #state: AppLifecycleState = 'starting';
  #stop: Promise<void> | undefined;

  constructor(ownerId = 'renderer:application') {
    this.#scope = new DefaultResourceScope(ownerId);
  }

  get ownerId(): string {
    return this.#scope.ownerId;
  }
  get state(): AppLifecycleState {
    return this.#state;
  }
  get signal(): AbortSignal {
    return this.#scope.signal;
  }
  get resourceState(): ResourceScopeState {
    return this.#scope.state;
  }
  get disposed(): boolean {
    return this.#scope.disposed;
  }
  get isRunning(): boolean {
    return this.#state === 'running';
  }

  start(): void {
    if (this.#state !== 'starting') throw new Error(`cannot start application lifecycle from ${this.#state}`);
    this.#state = 'running';
  }

  /** Hands over a resource, during the assembly as well as later. */
  own<T extends OwnedResource>(resource: T): T {
    this.#scope.own(resource);
    return resource;
  }

  async run<T>(operation: (signal: AbortSignal) => T | Promise<T>): Promise<T> {
    if (!this.isRunning) throw new AppLifecycleClosedError(this.#state);
    return this.#scope.run(operation);
  }

  /** Aborts, cleans up in reverse order and waits for running operations; once. */
  stop(reason?: unknown): Promise<void> {
    return (this.#stop ??= this.#dispose(reason));
  }

  dispose(reason?: unknown): Promise<void> {
    return this.stop(reason);
  }

  async #dispose(reason: unknown): Promise<void> {
    this.#state = 'stopping';
    try {
      await this.#scope.dispose(reason);
    } finally {
      this.#state = 'stopped';
    }
  }
}

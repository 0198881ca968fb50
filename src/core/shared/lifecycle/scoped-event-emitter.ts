import { EventEmitterClosedError } from './resource-scope-errors.ts';
import type { DefaultResourceScope } from './resource-scope.ts';

export type Listener<Payload> = (payload: Payload) => void;

export interface Subscription {
  dispose(): void;
}

/** What an owner of events hands out, so that others can listen but never emit. */
export type Event<Payload> = (listener: Listener<Payload>) => Subscription;

export interface ScopedEventEmitterOptions {
  /** Takes the error of a throwing listener. Without it, `emit` throws all of them at the end. */
  readonly onListenerError?: (error: unknown) => void;
}

/** Announces one kind of event, and closes with the resource scope that owns it. */
export class ScopedEventEmitter<Payload> {
  readonly #ownerId: string;
  readonly #onListenerError: ((error: unknown) => void) | undefined;
  readonly #listeners = new Set<Listener<Payload>>();
  #closed = false;

  constructor(scope: DefaultResourceScope, options: ScopedEventEmitterOptions = {}) {
    this.#ownerId = scope.ownerId;
    this.#onListenerError = options.onListenerError;
    scope.own(() => this.close());
  }

  /** `listen` as a function of its own. */
  readonly event: Event<Payload> = (listener) => this.listen(listener);

  get listenerCount(): number {
    return this.#listeners.size;
  }

  get disposed(): boolean {
    return this.#closed;
  }

  listen(listener: Listener<Payload>): Subscription {
    if (this.#closed) throw new EventEmitterClosedError(this.#ownerId);
    this.#listeners.add(listener);
    let live = true;
    return Object.freeze({
      dispose: () => {
        if (live) this.#listeners.delete(listener);
        live = false;
      },
    });
  }

  /** Calls every listener of this moment, in the order of registration, whatever others throw. */
  emit(payload: Payload): void {
    if (this.#closed) return;
    const failures: unknown[] = [];
    for (const listener of Array.from(this.#listeners)) {
      try {
        listener(payload);
      } catch (error) {
        if (this.#onListenerError) this.#onListenerError(error);
        else failures.push(error);
      }
    }
    if (failures.length > 0) throw new AggregateError(failures, 'Event listeners failed');
  }

  /** Drops every listener and stays open for new ones. */
  clear(): void {
    this.#listeners.clear();
  }

  close(): void {
    this.#closed = true;
    this.#listeners.clear();
  }

  dispose(): void {
    this.close();
  }
}

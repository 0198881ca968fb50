import { evaluateWhenClause, parseWhenClause, type WhenClause } from '#contracts/shared/when-clause.ts';
import type { ContextKeyRegistry } from './context-keys.ts';

export interface CommandRegistration {
  readonly id: string;
  /** The plugin it belongs to, or who else registered it. */
  readonly owner: string;
  /** The command runs only while this clause holds. One that does not parse never holds. */
  readonly when?: string | undefined;
  /** Whether the command applied. */
  readonly run: () => boolean;
}

interface Route {
  readonly registration: CommandRegistration;
  readonly clause: WhenClause | null | undefined;
}

/** The commands of a window by id: its own, and a mirror of those that plugins offer. */
export class CommandRegistry {
  readonly #contextKeys: ContextKeyRegistry;
  readonly #own = new Map<string, Route>();
  #mirrored: ReadonlyMap<string, Route> = new Map();

  constructor(contextKeys: ContextKeyRegistry) {
    this.#contextKeys = contextKeys;
  }

  register(registration: CommandRegistration): void {
    if (this.#own.has(registration.id)) throw new Error(`The command ${registration.id} is registered twice.`);
    this.#own.set(registration.id, routeOf(registration));
  }

  /**
   * Replaces the mirrored commands by the given ones, a step for each; false, and nothing replaced, when `isCurrent`
   * denies on the way. No mirrored command takes the place of one of the window's own, or of an earlier one.
   */
  *mirrorSteps(
    registrations: Iterable<CommandRegistration>,
    isCurrent: () => boolean,
  ): Generator<undefined, boolean, void> {
    const routes = new Map<string, Route>();
    for (const registration of registrations) {
      if (!isCurrent()) return false;
      const isTaken = this.#own.has(registration.id) || routes.has(registration.id);
      if (!isTaken) routes.set(registration.id, routeOf(registration));
      yield;
    }
    if (!isCurrent()) return false;
    this.#mirrored = routes;
    return true;
  }

  has(id: string): boolean {
    return this.#own.has(id) || this.#mirrored.has(id);
  }

  /** Whether there is the command and its clause holds now. */
  isEnabled(id: string): boolean {
    const route = this.#own.get(id) ?? this.#mirrored.get(id);
    if (!route || route.clause === null) return false;
    return !route.clause || evaluateWhenClause(route.clause, (key) => this.#contextKeys.get(key));
  }

  /** Runs a command if there is one, its clause holds and it applies. */
  run(id: string): boolean {
    const route = this.#own.get(id) ?? this.#mirrored.get(id);
    return route !== undefined && this.isEnabled(id) && route.registration.run();
  }
}

function routeOf(registration: CommandRegistration): Route {
  const clause = registration.when === undefined ? undefined : parseWhenClause(registration.when);
  return { registration, clause };
}

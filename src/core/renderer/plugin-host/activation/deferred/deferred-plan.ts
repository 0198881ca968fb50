/*
 * Holds the current plan of a window's plugins and finds out, when a new one replaces it, which
 * plugins are unchanged. `reset` swaps the lists together with a context key, and checks handed
 * out by `captureCurrent` compare themselves with that state later.
 */
import type { PluginActivationEvent, PluginActivationEventKind } from '#contracts/plugin-api/activation/events.ts';
import type { PluginActivationFacts } from '#core/shared/plugin-api/activation/facts.ts';
import { parsedPluginActivationEvents } from '#core/shared/plugin-api/activation/planner.ts';
import type { PluginActivationHold } from '#core/shared/plugin-api/activation/provider-choice.ts';
import type { PluginEntry } from '../contract.ts';
import { declarationCapture } from '../runtimes/code-admissions.ts';

export interface HeldPlugin {
  readonly entry: PluginEntry;
  readonly hold: PluginActivationHold;
}

export interface DeferredPlanInput {
  readonly ordered: readonly PluginEntry[];
  readonly deferred: Iterable<string>;
  readonly dependencies: ReadonlyMap<string, readonly string[]>;
  readonly held: readonly HeldPlugin[];
  /**
   * Without facts a reset retains no plugin.
   */
  readonly facts?: PluginActivationFacts | undefined;
}

/**
 * Keyed by the object, not the id: a new entry for the same plugin is parsed anew.
 */
const eventsByEntry = new WeakMap<PluginEntry, readonly PluginActivationEvent[]>();

export function activationEventsOf(entry: PluginEntry): readonly PluginActivationEvent[] {
  const events = eventsByEntry.get(entry) ?? parsedPluginActivationEvents(entry.manifest);
  eventsByEntry.set(entry, events);
  return events;
}

/**
 * As text, facts compare by content. The generation keeps two turns of the lifecycle apart even
 * when their facts are equal.
 */
function contextKey(generation: number, facts: PluginActivationFacts | undefined): string | null {
  return facts ? JSON.stringify([generation, facts]) : null;
}

function sameOwner(first: PluginEntry | undefined, second: PluginEntry | undefined): boolean {
  // A missing entry matches nothing, not even another missing one.
  if (!first || !second) return false;
  return declarationCapture(first) === declarationCapture(second) && first.installationTag === second.installationTag;
}

/** What may run in a window, and what of it waits for its moment. Every new plan replaces it whole. */
export class DeferredPlan {
  ordered: readonly PluginEntry[] = [];
  waiting = new Set<string>();
  dependencies: ReadonlyMap<string, readonly string[]> = new Map();
  holds: ReadonlyMap<string, HeldPlugin> = new Map();
  #context: string | null = null;

  entry(pluginId: string): PluginEntry | undefined {
    return this.ordered.find(({ id }) => id === pluginId);
  }

  /** Answers the plugins for which nothing has changed: what was asked of them still holds. */
  reset({ ordered, deferred, dependencies, held, facts }: DeferredPlanInput, generation: number): Set<string> {
    const context = contextKey(generation, facts);
    const isSameContext = context !== null && context === this.#context;
    // This must run before `ordered` is replaced, since `entry` looks in the old plan.
    const retained = isSameContext ? ordered.filter((entry) => sameOwner(entry, this.entry(entry.id))) : [];
    // The copy gives each plan a list of its own, which `captureCurrent` compares by identity.
    this.ordered = [...ordered];
    this.waiting = new Set(deferred);
    this.dependencies = new Map(dependencies);
    this.holds = new Map(held.map((plugin) => [plugin.entry.id, plugin]));
    this.#context = context;
    return new Set(retained.map(({ id }) => id));
  }

  /** Answers a check that fails once the plan has changed for this plugin. */
  captureCurrent(pluginId: string): () => boolean {
    const [ordered, context, entry] = [this.ordered, this.#context, this.entry(pluginId)];
    // With no context to compare, any reset ends the check, even one that brings the same plugins.
    if (context === null) return () => this.ordered === ordered;
    return () => this.#context === context && sameOwner(entry, this.entry(pluginId));
  }

  waitingEntries(kind: PluginActivationEventKind, isPending: (id: string) => boolean): PluginEntry[] {
    return this.ordered.filter(
      (entry) => isPending(entry.id) && activationEventsOf(entry).some((event) => event.kind === kind),
    );
  }

  /** These plugins and all that they depend on, each after its dependencies. */
  withDependencies(pluginIds: Iterable<string>): PluginEntry[] {
    const needed = new Set(pluginIds);
    // A set's loop also visits what is added during it, so indirect dependencies are found: with a
    // needing b and b needing c, a alone grows to all three. A cycle ends, because no id enters
    // twice.
    for (const id of needed) for (const other of this.dependencies.get(id) ?? []) needed.add(other);
    // The sequence comes from `ordered` alone, which must therefore list dependencies first. Ids
    // that it lacks drop out.
    return this.ordered.filter(({ id }) => needed.has(id));
  }
}

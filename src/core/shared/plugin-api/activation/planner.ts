/** Which plugins may run, in which order, and which wait. The host runs it too, where it runs the services. */
import {
  parsePluginActivationEvent,
  PLUGIN_ACTIVATION_EAGER_KINDS,
  type PluginActivationEvent,
} from '#contracts/plugin-api/activation/events.ts';
import { pluginActivationEvents } from '#contracts/plugin-api/activation/implied-events.ts';
import { firstCycle } from '#contracts/plugin-api/packages/dependencies/graph.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { isPluginActivationCandidate, type PluginCodeState } from './code-preparation.ts';
import type { AdoptedPluginActivationPlan } from './plan-projection.ts';
import {
  pluginServiceOffers,
  resolveProvider,
  type PluginActivationHold,
  type PluginSelectionObserver,
  type PluginSelectionResolver,
  type PluginServiceOffers,
} from './provider-choice.ts';

export interface PluginPlannerEntry extends PluginCodeState {
  readonly id: string;
  readonly enabled: boolean;
  readonly builtin: boolean;
  readonly manifest: PluginManifest | null;
}

export type PluginActivationPlan<Entry> = AdoptedPluginActivationPlan<Entry, string, PluginActivationHold>;

/** The declared and the implied events of a manifest. */
export function parsedPluginActivationEvents(manifest: PluginManifest | null): PluginActivationEvent[] {
  // Events that can't be parsed are dropped without an error.
  return pluginActivationEvents(manifest).flatMap((event) => parsePluginActivationEvent(event) ?? []);
}

/** `liveContracts` are what running providers offer beyond their manifests. Entries that can't run are left out. */
export function planPluginActivation<Entry extends PluginPlannerEntry>(
  entries: readonly Entry[],
  liveContracts: PluginServiceOffers,
  selections: PluginSelectionResolver,
  observer?: PluginSelectionObserver,
): PluginActivationPlan<Entry> {
  // `filter` gives a new array, so sorting doesn't disturb the caller's list. Builtin plugins come
  // first, then ids in ascending order, which makes the claims and the plan independent of the
  // order of the entries as long as ids are distinct.
  const candidates = entries
    .filter((entry) => entry.enabled && isPluginActivationCandidate(entry))
    .sort((first, second) => Number(second.builtin) - Number(first.builtin) || (first.id < second.id ? -1 : 1));
  const blocked = claimCommands(candidates);
  const offers = pluginServiceOffers(candidates, liveContracts);
  const awaiting = new Map<string, PluginActivationHold>();
  const dependencies = new Map<string, string[]>();

  /** An optional requirement is resolved too, but neither orders nor holds its consumer. */
  function resolveRequirements({ id, manifest }: Entry): void {
    const needed = new Set<string>();
    for (const requirement of manifest?.services?.requires ?? []) {
      const choice = resolveProvider(id, requirement, { offers, blocked, selections, observer });
      if (requirement.optional) continue;
      if (choice.reason === null && choice.provider) {
        // A plugin that provides what it requires itself gets no edge to itself, which would count
        // as a cycle.
        for (const { pluginId } of choice.selected) if (pluginId !== id) needed.add(pluginId);
      } else if (choice.hold) {
        // The first hold is kept, but the loop goes on, because a later requirement without a
        // provider still blocks the plugin.
        if (!awaiting.has(id)) awaiting.set(id, choice.hold);
      } else {
        blocked.set(id, t('plugins.serviceMissing', { service: requirement.name }));
        return;
      }
    }
    dependencies.set(id, [...needed]);
  }

  // A blocked plugin offers nothing, so its consumers are resolved again.
  for (let before = -1; before !== blocked.size;) {
    // Rounds repeat until one blocks nobody new. Blocks are only ever added, so there can't be
    // more rounds than candidates allow, and holds and dependencies are those of the last round
    // alone.
    before = blocked.size;
    awaiting.clear();
    dependencies.clear();
    for (const entry of candidates) if (!blocked.has(entry.id)) resolveRequirements(entry);
    // Cycles are looked for only once missing services block nobody else. Blocking the members
    // changes the size, which forces another round for their consumers.
    if (before === blocked.size && firstCycle(dependencies) !== null) {
      // A member is a plugin that can reach itself; one that merely needs a member is left to the
      // next round. If there are two separate cycles, the message lists the members of both.
      const members = [...dependencies.keys()].filter((id) => reaches(id, id, dependencies));
      for (const id of members) blocked.set(id, t('plugins.dependencyCycle', { ids: members.join(', ') }));
    }
  }

  const byId = new Map(candidates.map((entry) => [entry.id, entry]));
  const ordered = new Set<Entry>();
  // Places providers before their consumer, depth first. An entry is added only after its
  // providers, so a cycle would recurse without end; the rounds above have removed them all.
  function place(id: string): void {
    const entry = byId.get(id);
    if (!entry || ordered.has(entry) || awaiting.has(id)) return;
    const needed = dependencies.get(id) ?? [];
    needed.forEach(place);
    // What holds a provider holds its consumers, and the same choice frees them.
    const hold = needed.map((other) => awaiting.get(other)).find(Boolean);
    if (hold) awaiting.set(id, hold);
    else ordered.add(entry);
  }
  for (const id of dependencies.keys()) place(id);
  // Waiting plugins lose their dependencies, because `adoptPluginActivationPlan` refuses
  // dependencies of a plugin that isn't ordered.
  for (const id of awaiting.keys()) dependencies.delete(id);
  // Deferred plugins stay in `ordered` too; the set only marks those without an eager event.
  const deferred = new Set([...ordered].filter((entry) => !isEager(entry)).map(({ id }) => id));
  return { ordered: [...ordered], blocked, awaiting, deferred, dependencies };
}

function isEager({ manifest }: PluginPlannerEntry): boolean {
  return parsedPluginActivationEvents(manifest).some(({ kind }) => PLUGIN_ACTIVATION_EAGER_KINDS.includes(kind));
}

/** The first claimant keeps a command. A plugin that loses one claims none, so it blocks nobody else. */
function claimCommands(candidates: readonly PluginPlannerEntry[]): Map<string, string> {
  const holders = new Map<string, string>();
  const blocked = new Map<string, string>();
  for (const { id, manifest } of candidates) {
    // All commands are compared with earlier claims before any is claimed, so a manifest that
    // lists a command twice isn't in conflict with itself.
    const commands = (manifest?.contributes?.commands ?? []).map((command) => command.id);
    const taken = commands.find((command) => holders.has(command));
    if (taken === undefined) for (const command of commands) holders.set(command, id);
    else blocked.set(id, `Command ${taken} is already declared by plugin ${holders.get(taken)}`);
  }
  return blocked;
}

function reaches(from: string, target: string, edges: ReadonlyMap<string, readonly string[]>): boolean {
  // A set's iteration also visits what is added along the way, so this one loop follows the edges
  // to their end, and it stops because an id is added only once. `from` isn't in the set at the
  // start, so `reaches(id, id, edges)` is true only if a path leads back.
  const seen = new Set(edges.get(from));
  for (const id of seen) for (const next of edges.get(id) ?? []) seen.add(next);
  return seen.has(target);
}

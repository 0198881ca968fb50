/** Which plugins must run for which. A plan is answered only once the choices that it rests on are durable. */
import type { PluginRequiredService } from '#contracts/plugin-api/packages/manifest.ts';
import { pluginServiceRequirementId } from '#contracts/plugin-api/services/declarations.ts';
import { canonicalPluginServiceName } from '#contracts/plugin-api/contracts/service-names.ts';
import { pluginServiceRequirementDigest } from '#contracts/plugin-api/services/selection-records.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import {
  type PluginActivationPlan,
  planPluginActivation,
  type PluginPlannerEntry,
} from '#core/shared/plugin-api/activation/planner.ts';
import type { PluginServiceSelectionJournal } from '#core/shared/plugin-api/services/selection-journal.ts';
import {
  assertMainServiceActor,
  awaitMainServiceCurrent,
  type MainServiceSession,
  type MainServiceWait,
} from './session.ts';

/** Which providers one requirement of one consumer will use. */
export interface ActivationChoice {
  /**
   * Held in canonical form, so two spellings with the same canonical name compare as equal.
   */
  readonly service: string;
  /**
   * Derived from the requirement, so comparing two choices also notices a requirement that has
   * changed.
   */
  readonly digest: string;
  readonly revision: number;
  readonly providers: readonly string[];
}

/**
 * The key differs by place: within a captured plan it is the consumer and requirement pair as
 * JSON, while `planMainServiceActivation` answers a map keyed by the bare requirement id.
 */
type Choices = ReadonlyMap<string, ActivationChoice>;

export interface CapturedActivationPlan<Entry> {
  readonly plan: PluginActivationPlan<Entry>;
  /** By the JSON of the consumer's id and the requirement's. */
  readonly allChoices: Choices;
}

type Journal = Pick<PluginServiceSelectionJournal, 'resolve' | 'settled' | 'choose'>;

/**
 * Keyed by the identity of the manifest and not by its content, so two equal manifests get two
 * snapshots. The weak keys let a manifest that is no longer used be collected.
 */
const snapshots = new WeakMap<object, PluginManifest>();

/** A frozen copy of a manifest, made once for each. */
export function captureMainCatalogueManifest(manifest: PluginManifest): PluginManifest {
  // A later change to the original manifest is not picked up, because the first snapshot is
  // answered again.
  const known = snapshots.get(manifest);
  if (known) return known;
  // Cloned before it is frozen, so the caller's own manifest is left as it was.
  const snapshot = freezeTree(structuredClone(manifest));
  snapshots.set(manifest, snapshot);
  // The snapshot stands for itself too. Capturing it again gives the same object, which keeps the
  // identity comparison in `planMainServiceActivation` useful.
  snapshots.set(snapshot, snapshot);
  return snapshot;
}

/**
 * Collects the choices through the callback that the planner calls as it works. Each run fills a
 * new map, so that two runs can be compared.
 */
function runPlanner<Entry extends PluginPlannerEntry>(
  captured: readonly Entry[],
  selections: Journal,
): { plan: PluginActivationPlan<Entry>; choices: Choices } {
  const choices = new Map<string, ActivationChoice>();
  const observe = (
    consumer: string,
    requirement: PluginRequiredService,
    providers: readonly string[],
    revision: number,
  ): void => {
    // The provider list is copied, so nothing done to the planner's array later can alter a
    // recorded choice. The order of the properties matters as well, since choices are compared as
    // JSON text.
    const choice = {
      service: canonicalPluginServiceName(requirement.name),
      digest: pluginServiceRequirementDigest(requirement),
      revision,
      providers: Object.freeze([...providers]),
    };
    // A JSON pair cannot be misread where ids contain separators, and it can be parsed back into
    // its two parts. A second report for the same pair replaces the first.
    choices.set(JSON.stringify([consumer, pluginServiceRequirementId(requirement)]), Object.freeze(choice));
  };
  return { plan: planPluginActivation(captured, new Map(), selections, observe), choices };
}

/**
 * Plans twice, with the wait for durability in between, and answers the second plan only if both
 * runs chose alike. If a requirement had revision 3 in the first run and 4 in the second, the call
 * is refused instead of answering a plan whose choice was never waited for.
 */
export async function planCapturedCatalogue<Entry extends PluginPlannerEntry>(
  captured: readonly Entry[],
  selections: Journal,
  assertCurrent: () => void,
  wait: <Value>(pending: Promise<Value>) => Promise<Value>,
): Promise<CapturedActivationPlan<Entry>> {
  assertCurrent();
  const first = runPlanner(captured, selections).choices;
  const keys = Array.from(first.keys(), (key) => JSON.parse(key) as [consumer: string, id: string]);
  // All choices are awaited together, and one failure rejects the whole plan. The planner's own
  // plan from the first run is dropped, as only its choices are needed here.
  await wait(Promise.all(keys.map(([consumer, id]) => selections.settled('service', consumer, id))));
  // The caller may have lost its standing during the wait, so it is checked again before the
  // second run.
  assertCurrent();
  const { plan, choices } = runPlanner(captured, selections);
  // The size has to be compared as well, because `every` walks only the first run's keys. If the
  // first run has A and the second has A and B, every key matches, but 1 against 2 gives the
  // difference away. A key that vanished compares as undefined and fails.
  const isSame =
    choices.size === first.size &&
    first.entries().every(([key, choice]) => JSON.stringify(choices.get(key)) === JSON.stringify(choice));
  if (!isSame) {
    throw pluginMainServiceRefused('service_selection_stale', 'The activation choice changed while becoming durable');
  }
  return Object.freeze({ plan, allChoices: choices });
}

/** With the consumer's own choices, by the ids of its requirements. */
export async function planMainServiceActivation<Entry extends PluginPlannerEntry>(
  session: MainServiceSession,
  entries: readonly Entry[],
  selections: Journal,
  { caller = session.owner, deadline, clock }: MainServiceWait = {},
): Promise<{ readonly plan: PluginActivationPlan<PluginPlannerEntry>; readonly choices: Choices }> {
  const { owner } = session;
  // Handed on to `planCapturedCatalogue`, so the same caller is checked before, between and after
  // the waits.
  const assertCurrent = (): void => assertMainServiceActor(session, caller);
  assertCurrent();
  // Shallow copies keep both planner runs on the same entries, even if the caller replaces a field
  // of its own entry meanwhile. Nested values are still shared.
  const captured: PluginPlannerEntry[] = entries.map((entry) => ({ ...entry }));
  const manifest = captureMainCatalogueManifest(session.manifest as PluginManifest);
  if (owner.kind === 'application') {
    // The application is about to be added under its own id. A package with that id would stand
    // earlier in the list, and the search for the consumer below would find it instead.
    if (captured.some(({ id }) => id === owner.pluginId)) {
      throw pluginMainServiceRefused('service_scope_refused', 'Application consumer identity collides with a package');
    }
    // An application gets an entry made up from its session, always enabled, so that the planner
    // can treat it as a consumer like the others.
    const application = { id: owner.pluginId, manifest, enabled: true, hasReadme: false, builtin: true };
    captured.push({ ...application, runtime: 'worker' } as PluginPlannerEntry);
  }
  const consumer = captured.find(({ id }) => id === owner.pluginId);
  // The entry must be enabled and carry the manifest with which the session was opened. Identity
  // settles the quick case; otherwise the JSON text decides, which also depends on the order of
  // keys: {a, b} does not equal {b, a}.
  const isAdmitted =
    consumer?.enabled &&
    consumer.manifest &&
    (consumer.manifest === manifest || JSON.stringify(consumer.manifest) === JSON.stringify(manifest));
  if (!isAdmitted) {
    throw pluginMainServiceRefused('service_scope_refused', 'The activation catalogue is not this admitted consumer');
  }
  const wait = <Value>(pending: Promise<Value>): Promise<Value> =>
    awaitMainServiceCurrent(session, pending, { caller, deadline, clock });
  // Goes through the session's wait once with nothing pending, so that a refusal from it comes
  // before the planner runs.
  await wait(Promise.resolve());
  const { plan, allChoices } = await planCapturedCatalogue(captured, selections, assertCurrent, wait);
  assertCurrent();
  // The plan covers the whole catalogue, but the choices are narrowed to the owner's. For an owner
  // `shop`, the key ["shop","r1"] becomes `r1`, and ["other","r1"] is left out.
  const own = [...allChoices].flatMap(([key, choice]): [string, ActivationChoice][] => {
    const [consumerId, requirementId] = JSON.parse(key) as [string, string];
    return consumerId === owner.pluginId ? [[requirementId, choice]] : [];
  });
  return Object.freeze({ plan, choices: new Map(own) });
}

/** `live` tells whether the coordinator still runs. */
export function mainServiceCatalogueMethods(selections: Journal, live: () => boolean) {
  // Reads `live` at each call and not once, so a coordinator that ends during a wait is noticed at
  // the next check.
  const guarded = (assertCurrent: () => void) => (): void => {
    if (!live()) throw pluginMainServiceRefused('plugin_revoked', 'The service coordinator ended');
    assertCurrent();
  };
  // There is no session here, so the wait is passed through as it is, without a deadline. An
  // ending is noticed by the checks around it.
  const planCatalogue = <Entry extends PluginPlannerEntry>(
    entries: readonly Entry[],
    assertCurrent: () => void,
  ): Promise<CapturedActivationPlan<Entry>> =>
    planCapturedCatalogue([...entries], selections, guarded(assertCurrent), (pending) => pending);

  return {
    planCatalogue,
    /** Records the person's choice against exactly the plan that they were shown. */
    async chooseCatalogue(
      entries: readonly PluginPlannerEntry[],
      assertCurrent: () => void,
      consumer: string,
      requirementId: string,
      coordinate: string,
      revision: number,
    ): Promise<void> {
      // Plans again instead of relying on the arguments, which describe what was on screen some
      // time ago.
      const { plan } = await planCatalogue(entries, assertCurrent);
      const held = plan.awaiting.get(consumer)?.selection;
      // All three must still hold: the requirement, the revision and the offered coordinate. With
      // nothing awaited for this consumer, `held` is undefined and the choice is refused. A choice
      // shown at revision 4 is refused once the plan is at 5.
      const isShown =
        held?.requirementId === requirementId &&
        held.revision === revision &&
        held.candidates.some((candidate) => candidate.coordinate === coordinate);
      if (!isShown) {
        throw pluginMainServiceRefused('service_selection_stale', 'The catalogue choice is no longer current');
      }
      // Nothing is awaited between this check and `choose`, so the caller's standing cannot lapse
      // in between.
      guarded(assertCurrent)();
      // A consumer of a held plugin is held by the same choice, which is the other's to record.
      const { consumerId, digest } = held;
      selections.choose({ consumer: consumerId, id: requirementId, digest, mode: 'user' }, coordinate, null, revision);
      // The promise resolves only after the choice is durable. If the check after it fails, the
      // caller gets an error although the journal has already been given the choice.
      await selections.settled('service', consumerId, requirementId);
      guarded(assertCurrent)();
    },
  };
}

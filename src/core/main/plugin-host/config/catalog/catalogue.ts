/**
 * The one authority over configuration targets: which rows are in force, and, for the host alone, what stands behind
 * each. It says so only for plugins that were admitted under this very plan.
 */
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { passes } from '#core/shared/lifecycle/passes.ts';
import type { ConfigTargetCatalogue } from '../../services/authority/config-ports.ts';
import { codedError } from '../../services/contract.ts';
import type { CapturedConfigAutomation, CapturedConfigDescriptor, ConfigAutomationPlan } from './contract.ts';
import {
  captureConfigDescriptorOrigins,
  freezeHostConfigData,
  readCapturedConfigDescriptors,
  selectorIssue,
  type ConfigDescriptorOrigins,
  type ConfigDescriptorSource,
  type ConfigRuntimeBinding,
  type ConfigTargetIdentity,
  type HeldAutomation,
} from './descriptors.ts';
import { resolveDescriptorConfigLocation } from './locations.ts';
import { isConfigContract } from './operation-contracts.ts';
import {
  admitPluginConfigTargetCataloguePlan,
  catalogueRefusal,
  resolvePluginConfigTargetCatalogue,
  targetKey,
  type ConfigCatalogueAdmission,
  type ConfigCatalogueEntry,
  type ConfigCataloguePlan,
  type ConfigCatalogueRefusal,
} from './plans.ts';

/**
 * Null means that the target has no place at the moment, such as a project row with no project
 * open; resolve() turns it into a refusal.
 */
export type LocationFor = (binding: ConfigRuntimeBinding) => string | null;
type Bindings = ReadonlyMap<string, ConfigRuntimeBinding>;

export interface ConfigTargetQuestion extends ConfigTargetIdentity {
  /** The plan's generation when the plugin was loaded. */
  readonly admittedGeneration: number | null;
  readonly operations: readonly string[];
}

export type ConfigTargetResolution =
  | {
      readonly ok: true;
      readonly generation: number;
      readonly digest: string;
      readonly entry: ConfigCatalogueEntry;
      /** With the file that holds the target now, and the operations that were asked for. */
      readonly binding: ConfigRuntimeBinding;
    }
  | ConfigCatalogueRefusal;

/**
 * For a set of bindings that doesn't fit its plan; `unavailable` below is for a plan that holds
 * but whose target can't be used just now.
 */
const malformed = (message: string): ConfigCatalogueRefusal =>
  catalogueRefusal('config_catalogue_binding_malformed', message);
const unavailable = (message: string): ConfigCatalogueRefusal =>
  catalogueRefusal('config_catalogue_binding_unavailable', message);

/**
 * Answers the first thing wrong, or null. The operations checked are those the public entry
 * offers; extra ones in the binding go unnoticed.
 */
function bindingIssue(entry: ConfigCatalogueEntry, binding: ConfigRuntimeBinding | undefined): string | null {
  if (!binding) return 'a config-target row has no MAIN binding';
  const { location, operations, inspectSelector } = binding;
  if (typeof location !== 'string' || location === '') return 'a MAIN binding needs a location';
  if (inspectSelector) {
    const issue = selectorIssue(inspectSelector);
    if (issue) return issue;
  }
  for (const operation of entry.operations) {
    // Own properties alone count, so an operation named "toString" can't find the one that objects
    // inherit.
    const bound = isRecord(operations) && Object.hasOwn(operations, operation) ? operations[operation] : undefined;
    if (!bound || !isConfigContract(bound.contract)) return `a MAIN binding needs the contract of ${operation}`;
    const issue = selectorIssue(bound.selector);
    if (issue) return issue;
  }
  return null;
}

export const freezeBinding = freezeHostConfigData<ConfigRuntimeBinding>;

/** Ties each row to the binding of its identity. */
export function bind(
  entries: readonly ConfigCatalogueEntry[],
  bindings: unknown,
): { readonly ok: true; readonly bindings: Bindings } | ConfigCatalogueRefusal {
  // Equal counts, with a match demanded for each row below, leave no room for a binding without a
  // row: for rows A and B, the bindings A and A pass this line and then fail at B.
  if (!Array.isArray(bindings) || bindings.length !== entries.length) {
    return malformed('every public config-target row needs one MAIN binding');
  }
  // Entries that aren't objects drop out here and turn up below as a missing binding, so
  // targetKey() isn't handed a null.
  const rows = (bindings as unknown[]).filter(isRecord) as unknown as ConfigRuntimeBinding[];
  const bound = new Map<string, ConfigRuntimeBinding>();
  for (const entry of entries) {
    const binding = rows.find((row) => targetKey(row) === targetKey(entry));
    const issue = bindingIssue(entry, binding);
    // A missing binding already yields an issue; the second test is there for the type checker.
    if (issue || !binding) return malformed(issue ?? '');
    bound.set(targetKey(entry), freezeBinding(binding));
  }
  return { ok: true, bindings: bound };
}

/**
 * Keeps one plan with its bindings, and the descriptors it was read from. The plan changes as a
 * whole through replace(); whether a descriptor still holds is asked at each use, because its
 * origin can retire at any time without the plan changing. Answers for a missing or retired target
 * are null or a refusal, while the assertCurrent() of a capture throws.
 */
export class PluginConfigTargetCatalogue implements ConfigTargetCatalogue {
  readonly #locationFor: LocationFor | undefined;
  readonly #expectedIdentities: readonly ConfigTargetIdentity[];
  /**
   * Set together with #digest and #bindings in replace(), so a plan that isn't null has both.
   */
  #plan: ConfigCataloguePlan | null = null;
  #digest: string | null = null;
  #bindings: Bindings = new Map();
  /**
   * By originKey. An origin is compared by reference, so putting an equal but new one in its place
   * ends the captures made from the old.
   */
  #descriptorOrigins: ConfigDescriptorOrigins = new Map();
  /**
   * Null until descriptors have been adopted; a plan given to the constructor has none, so it is
   * never taken for a renewal.
   */
  #descriptorFingerprint: string | null = null;
  #descriptorAutomations: readonly HeldAutomation[] = [];

  constructor(
    plan?: unknown,
    bindings?: unknown,
    locationFor?: LocationFor,
    expectedIdentities: readonly ConfigTargetIdentity[] = [],
  ) {
    this.#locationFor = locationFor;
    this.#expectedIdentities = expectedIdentities;
    // A refused plan doesn't throw here: the catalogue simply stays empty and generation() answers
    // null.
    if (plan !== undefined && plan !== null) this.replace(plan, bindings);
  }

  /** All of it or nothing. */
  replace(next: unknown, runtimeBindings: unknown): ConfigCatalogueAdmission {
    // Both checks run before the first assignment, so a plan that is admitted but whose bindings
    // don't fit leaves the old state untouched.
    const admission = admitPluginConfigTargetCataloguePlan({ next, current: this.#plan });
    if (!admission.ok) return admission;
    const { generation, entries, digest } = admission;
    const bound = bind(entries, runtimeBindings);
    if (!bound.ok) return bound;
    this.#plan = Object.freeze({ generation, signed: true, entries });
    this.#digest = digest;
    this.#bindings = bound.bindings;
    return admission;
  }

  /** The same descriptors renew their captures; others need a higher generation. Throws for a set that isn't whole. */
  adoptDescriptors(sources: readonly ConfigDescriptorSource[], homeDir: string): ConfigCatalogueAdmission {
    // There is something to renew only after an earlier adoption. The origins now held are passed
    // along, so that those still current can be kept and their captures live on.
    if (this.#plan && this.#digest !== null && this.#descriptorFingerprint !== null) {
      const { origins, fingerprint } = captureConfigDescriptorOrigins(sources, this.#descriptorOrigins);
      if (fingerprint === this.#descriptorFingerprint) {
        // Origins alone change. #bindings keeps its objects, which captureDescriptor() compares by
        // reference, and the generation stays, so plugins admitted under it needn't be admitted
        // again.
        this.#descriptorOrigins = origins;
        const { generation, entries } = this.#plan;
        return Object.freeze({ ok: true, generation, entries, digest: this.#digest });
      }
    }
    const read = readCapturedConfigDescriptors(sources, homeDir, this.#expectedIdentities);
    if (!read) {
      return catalogueRefusal('config_catalogue_unavailable', 'no current product configuration descriptors');
    }
    const admission = this.replace(read.plan, read.bindings);
    if (!admission.ok) return admission;
    // Reached only after replace() has taken the plan; otherwise a refused set would leave its
    // origins beside the old bindings and make their descriptors look retired.
    this.#descriptorOrigins = read.origins;
    this.#descriptorFingerprint = read.fingerprint;
    this.#descriptorAutomations = read.automations;
    return admission;
  }

  descriptorCurrent({ descriptor }: ConfigRuntimeBinding): boolean {
    // Bindings given directly, without descriptors, have no origin that could retire, so they hold
    // as long as the plan does.
    if (!descriptor) return true;
    const origin = this.#descriptorOrigins.get(descriptor.originKey);
    return origin !== undefined && passes(() => origin.assertCurrent());
  }

  captureDescriptor(binding: ConfigRuntimeBinding | undefined): CapturedConfigDescriptor | null {
    const descriptor = binding?.descriptor;
    const origin = descriptor && this.#descriptorOrigins.get(descriptor.originKey);
    // A binding without a descriptor counts as current but can't be captured, hence the test of
    // the origin first.
    if (!origin || !this.descriptorCurrent(binding)) return null;
    const key = targetKey(binding);
    return Object.freeze({
      ...descriptor,
      assertCurrent: () => {
        // Two things can end a capture: another binding under the same identity, or an origin that
        // was replaced or has retired. The first covers a new plan, the second a renewal that
        // leaves the bindings alone.
        if (this.#bindings.get(key) !== binding) throw codedError('config_descriptor_retired');
        this.#assertOrigin(descriptor.originKey, origin);
      },
    });
  }

  providerForAdapter(adapterId: string): CapturedConfigDescriptor | null {
    // If several bindings share an adapter, the first in the order of the plan's rows answers.
    return this.captureDescriptor(this.#first((binding) => binding.adapterId === adapterId));
  }

  descriptorForCoordinate(coordinate: string): CapturedConfigDescriptor | null {
    return this.captureDescriptor(this.#first((binding) => binding.coordinate === coordinate));
  }

  /** "home" answers the file in the home directory also for a target of projects. */
  locationForCoordinate(coordinate: string, scope: string): string | null {
    const binding = this.#first((candidate) => candidate.coordinate === coordinate);
    if (!binding?.descriptor || !this.descriptorCurrent(binding)) return null;
    if (scope === 'home') return binding.location;
    // Any scope but "home" is taken as the project's. A target of the home directory then has no
    // place, and neither has a project target while no project is open.
    return binding.descriptor.scope === 'project' ? (this.#locationFor?.(binding) ?? null) : null;
  }

  /**
   * Both ids must match, as two plugins may each have a recipe called "connect".
   */
  automationFor(pluginId: string, id: string): CapturedConfigAutomation | null {
    const held = this.#descriptorAutomations.find((each) => each.pluginId === pluginId && each.recipe.id === id);
    const origin = held && this.#descriptorOrigins.get(held.originKey);
    if (!origin) return null;
    const captured = {
      recipe: held.recipe,
      assertCurrent: () => this.#assertOrigin(held.originKey, origin),
    };
    // Checked once at capture, and left to the holder from then on: a run that awaits something
    // has to call assertCurrent() again afterwards.
    return passes(() => captured.assertCurrent()) ? Object.freeze(captured) : null;
  }

  automationPlans(): readonly ConfigAutomationPlan[] {
    // Goes through automationFor(), so automations of a retired origin drop out of the list
    // without being removed from #descriptorAutomations; they return once equal descriptors are
    // adopted.
    const plans = this.#descriptorAutomations.flatMap(({ pluginId, recipe }) => {
      const captured = this.automationFor(pluginId, recipe.id);
      return captured ? [Object.freeze({ ...captured, pluginId })] : [];
    });
    return Object.freeze(plans);
  }

  /** Whether a target of that plugin takes the data of a host source. */
  hasSourceConsumer(pluginId: string, sourceId: string, compatibility: unknown): boolean {
    const takes = ({ operations }: ConfigRuntimeBinding): boolean =>
      Object.values(operations).some(({ contract }) =>
        contract.bindings.some(
          (slot) => slot.kind === 'host-source' && slot.source === sourceId && slot.compatibility === compatibility,
        ),
      );
    return [...this.#bindings.values()].some(
      (binding) => binding.descriptor?.pluginId === pluginId && takes(binding) && this.descriptorCurrent(binding),
    );
  }

  generation(): number | null {
    return this.#plan?.generation ?? null;
  }

  digest(): string | null {
    return this.#digest;
  }

  entries(): readonly ConfigCatalogueEntry[] {
    return this.#plan?.entries ?? Object.freeze([]);
  }

  isCurrentLocation(key: string, location: string, admittedGeneration: number | null): boolean {
    // Takes the key of a row and asks for the operations which that row itself offers, so a
    // changed generation or a retired descriptor answers false. For a project target so does a
    // switch: a path saved in project A isn't current while B is open.
    const entry = this.entries().find((row) => targetKey(row) === key);
    const resolution = entry && this.resolve({ ...entry, admittedGeneration });
    return resolution?.ok === true && resolution.binding.location === location;
  }

  /** Never throws. */
  resolve(request: ConfigTargetQuestion): ConfigTargetResolution {
    const { admittedGeneration, coordinate, contractDigest, operations } = request;
    const plan = this.#plan;
    // A plugin loaded while there was no plan has null here and stays refused even once a plan
    // exists.
    if (!plan || admittedGeneration === null) {
      const message = `${coordinate} has no signed config-target catalogue pin`;
      return catalogueRefusal('config_catalogue_unavailable', message);
    }
    // Tested before the row is looked up, so a plugin from generation 1 hears about the change at
    // generation 2 even if its row is still the same.
    if (plan.generation !== admittedGeneration) {
      const message = `${coordinate} was admitted at ${admittedGeneration}, not ${plan.generation}`;
      return catalogueRefusal('config_catalogue_generation_changed', message);
    }
    const question = { catalogue: plan, coordinate, contractDigest, operations, pinnedGeneration: admittedGeneration };
    const row = resolvePluginConfigTargetCatalogue(question);
    if (!row.ok) return row;
    const binding = this.#bindings.get(targetKey(row.entry));
    if (!binding) return unavailable('the admitted target has no MAIN binding');
    if (!this.descriptorCurrent(binding)) return unavailable('the configuration descriptor was retired');
    // Worked out at each call and not stored, since the active project may differ from one to the
    // next. Without a locationFor the path in the binding stands.
    const location = this.#locationFor ? this.#locationFor(binding) : binding.location;
    if (location === null) return unavailable('the target has no active configuration scope');
    // Narrows the binding to what was asked: of a row with replace-owned and remove-owned, a
    // plugin that asked for the first gets that contract alone. The assertion leans on the lookup
    // above for refusing operations that the row lacks, and on bind() for giving the row's own
    // ones a contract.
    const asked = Object.fromEntries(operations.map((operation) => [operation, binding.operations[operation]!]));
    return Object.freeze({
      ok: true,
      generation: plan.generation,
      digest: this.#digest!,
      entry: row.entry,
      binding: Object.freeze({ ...binding, location, operations: Object.freeze(asked) }),
    });
  }

  #first(isMeant: (binding: ConfigRuntimeBinding) => boolean): ConfigRuntimeBinding | undefined {
    return [...this.#bindings.values()].find(isMeant);
  }

  #assertOrigin(originKey: string, origin: ConfigDescriptorSource): void {
    // An origin that was replaced may itself still be current, so being the one held is tested
    // separately from its own answer.
    if (this.#descriptorOrigins.get(originKey) !== origin) throw codedError('config_descriptor_retired');
    origin.assertCurrent();
  }
}

/** The catalogue of the running product. `activeProject` is asked at every resolution. */
export function createProductConfigTargetAuthority(
  homeDir: string,
  activeProject: () => string | null = () => null,
  sources?: readonly ConfigDescriptorSource[],
  expectedIdentities: readonly ConfigTargetIdentity[] = [],
): PluginConfigTargetCatalogue {
  // activeProject() is called inside the function; called outside, it would fix the project that
  // was open at start.
  const locationFor: LocationFor = (binding) => resolveDescriptorConfigLocation(binding, homeDir, activeProject());
  const catalogue = new PluginConfigTargetCatalogue(null, null, locationFor, expectedIdentities);
  // Without sources the catalogue starts empty and waits for adoptDescriptors(). With them a set
  // that isn't whole throws from there, and a refusal is turned into an error below, so no caller
  // starts with a catalogue that was refused.
  const adoption = sources && catalogue.adoptDescriptors(sources, homeDir);
  if (adoption?.ok === false) throw new Error(`Invalid product config-target catalogue: ${adoption.code}`);
  return catalogue;
}

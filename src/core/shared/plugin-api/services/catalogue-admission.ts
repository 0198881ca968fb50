/** Which catalogue is in force, and whether it stocks what a plugin has pinned. */
import { asText } from '#contracts/plugin-api/contracts/own.ts';
import { hostRefusal, type PluginHostRefusal } from '#contracts/plugin-api/services/refusal.ts';
import { isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { PRODUCT_HOST_SERVICE_CATALOGUE_GENERATION } from '../packages/release-compatibility.ts';
import {
  admittedPlanOf,
  pluginServiceCatalogueDigest,
  pluginServiceCatalogueIssue,
  type PluginServiceCatalogueEntry,
  type PluginServiceCataloguePlan,
} from './catalogue.ts';

/**
 * Answers whether a catalogue may be used and whether it stocks a pin, as a frozen success or a
 * refusal object, so callers branch on `ok`. Both exported functions run
 * `pluginServiceCatalogueIssue` first, for the wording of a fault, and then take a frozen copy
 * from `admittedPlanOf`. The class keeps one admitted plan as its only state: `replace` swaps it,
 * and `resolve` looks pins up in it through the same `resolvePin` that serves callers who bring
 * their own catalogue.
 */
export const PLUGIN_SERVICE_CATALOGUE_REFUSALS = Object.freeze({
  catalogueMalformed: 'catalog_malformed',
  catalogueUnsigned: 'catalog_unsigned',
  generationRollback: 'catalog_generation_rollback',
  coordinateUnknown: 'catalog_coordinate_unknown',
  contractUnsupported: 'catalog_contract_unsupported',
  operationUndeclared: 'catalog_operation_undeclared',
} as const);
const REFUSALS = PLUGIN_SERVICE_CATALOGUE_REFUSALS;

/** Of a host that no product has given services. */
export const EMPTY_HOST_SERVICE_CATALOGUE: PluginServiceCataloguePlan = Object.freeze({
  generation: PRODUCT_HOST_SERVICE_CATALOGUE_GENERATION,
  signed: true,
  entries: Object.freeze([]),
});

/**
 * These stay unknown because they are only compared by strict equality with checked entries, so a
 * value of the wrong type matches nothing.
 */
export interface PluginCataloguePin {
  readonly coordinate: unknown;
  readonly contractDigest: unknown;
  readonly operationId: unknown;
}

export interface PluginCatalogueResolution {
  readonly ok: true;
  readonly generation: number;
  readonly entry: PluginServiceCatalogueEntry;
}

export interface PluginCatalogueAdmission {
  readonly ok: true;
  readonly generation: number;
  /**
   * Covers the entries alone, so two generations with the same entries share a digest.
   */
  readonly digest: string;
  readonly entries: readonly PluginServiceCatalogueEntry[];
}

function malformed(detail: string): PluginHostRefusal {
  return hostRefusal(REFUSALS.catalogueMalformed, detail);
}

/**
 * Serves both a catalogue without `signed: true` and a host that has no plan in force.
 */
function unsigned(): PluginHostRefusal {
  return hostRefusal(REFUSALS.catalogueUnsigned, 'this catalogue carries no signature fact');
}

export function resolvePluginServiceCatalogue(
  request: PluginCataloguePin & { readonly catalogue: unknown; readonly pinnedGeneration?: unknown },
): PluginCatalogueResolution | PluginHostRefusal {
  const issue = pluginServiceCatalogueIssue(request.catalogue);
  if (issue) return malformed(issue);
  // A well-formed bare list gets this far, but its copy is marked unsigned and so ends at the next
  // line.
  const plan = admittedPlanOf(request.catalogue);
  if (!plan?.signed) return unsigned();
  // The pin is a lower bound: against generation 3, a pin of 2 passes and a pin of 4 is a
  // rollback. Without a pin the plan's own generation stands in, and the comparison cannot refuse.
  const pinned = request.pinnedGeneration ?? plan.generation;
  if (!isWholeNumber(pinned, 1)) return malformed('a pinned generation is an integer');
  if (plan.generation < pinned) {
    const detail = `this catalogue is at generation ${plan.generation} and the caller is pinned to ${pinned}`;
    return hostRefusal(REFUSALS.generationRollback, detail);
  }
  return resolvePin(plan, request);
}

function resolvePin(
  { generation, entries }: Pick<PluginServiceCataloguePlan, 'generation' | 'entries'>,
  pin: PluginCataloguePin,
): PluginCatalogueResolution | PluginHostRefusal {
  const coordinate = typeof pin.coordinate === 'string' ? pin.coordinate : '';
  // One coordinate may be stocked under several contract digests, so the two lookups are kept
  // apart: an unknown service and a known service at another contract get different refusals.
  const stocked = entries.filter((entry) => entry.coordinate === coordinate);
  if (stocked.length === 0)
    return hostRefusal(REFUSALS.coordinateUnknown, `no entry carries the coordinate ${coordinate}`);
  // At most one entry can match, because the issue check refuses the same coordinate and digest
  // twice.
  const entry = stocked.find(({ contractDigest }) => contractDigest === pin.contractDigest);
  if (!entry) {
    const detail = `${coordinate} is stocked at ${stocked.length} contract(s), none of them ${asText(pin.contractDigest)}`;
    return hostRefusal(REFUSALS.contractUnsupported, detail);
  }
  if (!entry.operations.some((operation) => operation === pin.operationId)) {
    const detail = `${coordinate} at ${entry.contractDigest} does not name the operation ${asText(pin.operationId)}`;
    return hostRefusal(REFUSALS.operationUndeclared, detail);
  }
  return Object.freeze({ ok: true, generation, entry });
}

/** Only a signed plan of a later generation follows the one in force. */
export function admitPluginServiceCataloguePlan(request: {
  readonly next: unknown;
  readonly current?: unknown;
}): PluginCatalogueAdmission | PluginHostRefusal {
  const { next, current = null } = request;
  const issue = pluginServiceCatalogueIssue(next);
  if (issue) return malformed(issue);
  // The issue check accepts a bare list. Without this branch it would be refused as unsigned,
  // which hides that it has no generation either.
  if (Array.isArray(next)) {
    return malformed('a catalogue plan carries a generation and a signature fact, and a bare row list carries neither');
  }
  const plan = admittedPlanOf(next);
  if (!plan?.signed) return hostRefusal(REFUSALS.catalogueUnsigned, 'an unsigned plan is not admitted');
  const { generation, entries } = plan;
  if (current !== null) {
    const currentIssue = pluginServiceCatalogueIssue(current);
    if (currentIssue) return malformed(`the plan in force is not a catalogue: ${currentIssue}`);
    if (Array.isArray(current)) return malformed('the plan in force carries no generation');
    // The cast holds because the checks above leave only a plan with a whole generation of at
    // least 1.
    const inForce = (current as PluginServiceCataloguePlan).generation;
    // An equal generation is refused too: with 3 in force, 4 is the first that passes, so changed
    // entries need a new number.
    if (generation <= inForce) {
      const detail = `generation ${generation} does not follow the generation ${inForce} in force`;
      return hostRefusal(REFUSALS.generationRollback, detail);
    }
  }
  return Object.freeze({ ok: true, generation, digest: pluginServiceCatalogueDigest(entries), entries });
}

export interface PluginHostCatalogueResolution {
  readonly ok: true;
  readonly generation: number;
  readonly digest: string;
  readonly contractVersion: number;
  readonly address: string;
  readonly credential: string;
}

/** Holds the plan in force. A first plan that can't be admitted leaves the host without one. */
export class PluginHostServiceCatalogue {
  #inForce: PluginCatalogueAdmission | null = null;

  constructor(plan?: unknown) {
    // The answer is dropped here, so a refused first plan shows only as `generation()` answering
    // null.
    this.replace(plan);
  }

  generation(): number | null {
    return this.#inForce?.generation ?? null;
  }

  replace(next: unknown): PluginCatalogueAdmission | PluginHostRefusal {
    const held = this.#inForce;
    // An admission has no `signed` field and carries `ok` and `digest`, which the plan field check
    // would refuse, so a plain plan is rebuilt. `signed: true` holds because only signed plans are
    // admitted.
    const current = held && { generation: held.generation, signed: true, entries: held.entries };
    const admission = admitPluginServiceCataloguePlan({ next, current });
    // After a refusal the earlier plan stays in force.
    if (admission.ok) this.#inForce = admission;
    return admission;
  }

  /** A new catalogue never gives a loaded package more than it was admitted with. */
  resolve(
    request: PluginCataloguePin & { readonly admittedGeneration: number | null },
  ): PluginHostCatalogueResolution | PluginHostRefusal {
    const plan = this.#inForce;
    if (!plan) return unsigned();
    // An exact match, unlike the lower bound above: a package admitted at 3 is refused once 4 is
    // in force, even if its entry is unchanged.
    if (request.admittedGeneration !== plan.generation) {
      const detail = `the package was admitted under another catalogue than generation ${plan.generation}`;
      return hostRefusal('host_service_catalogue_generation_changed', detail);
    }
    const resolution = resolvePin(plan, request);
    if (!resolution.ok) return resolution;
    const { contractVersion, address, credential } = resolution.entry;
    return Object.freeze({
      ok: true,
      generation: plan.generation,
      digest: plan.digest,
      contractVersion,
      address,
      credential,
    });
  }
}

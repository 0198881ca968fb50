/** A package, or the product itself, reduced to what an update must know of it. */
import { pluginAgentContributionReferences } from '#contracts/plugin-api/agents/references.ts';
import { canonicalPluginServiceName } from '#contracts/plugin-api/contracts/service-names.ts';
import { pluginMarkdownFences, pluginMarkdownRules } from '#contracts/plugin-api/packages/contributions/markdown.ts';
import { pluginSchemaMigrations, targetFrom } from '#contracts/plugin-api/packages/data-schema.ts';
import { pluginConfigTargets } from '#contracts/plugin-api/packages/dependencies/configuration.ts';
import { pluginHostServices } from '#contracts/plugin-api/packages/dependencies/host-services.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type {
  PluginMigrationDeclaration,
  PluginSchemaTarget,
  PluginStoredSchemas,
} from '#contracts/plugin-api/updates/migrations.ts';
import { pluginMarkdownRequirements } from '#contracts/plugin-api/views/markdown/requirements.ts';
import { digestOf } from './basics.ts';
import { type CapabilityRow, uniqueNeeds, type UpdateNeed, type UpdateOffer } from './capabilities.ts';

/**
 * `target` is what the package's data should be at, `migrations` the steps that it declares for
 * getting there.
 */
export interface CandidateSchema {
  readonly target: PluginSchemaTarget;
  readonly migrations?: readonly PluginMigrationDeclaration[];
}

/** One that leaves out `offers` or `needs` keeps those of the installed package. */
export interface PluginUpdateCandidate extends CapabilityRow {
  readonly installationId?: string;
  readonly removed?: boolean;
  readonly schema?: CandidateSchema;
}

/** An installed package or a row of the product, with the generation of everything that an update could disturb. */
export interface InstallationRow extends CapabilityRow {
  readonly installationId: string;
  readonly activeDigest?: string | null;
  readonly enabled?: boolean;
  readonly consentGeneration?: string | number | null;
  readonly selectionGeneration?: string;
  readonly scheduleGeneration?: string;
  readonly configAutomationGeneration?: string;
  readonly catalogGeneration?: string | number;
  readonly dataRevision?: number;
  /** How many of its dialogs are open. */
  readonly dialogGeneration?: number;
  /** How many of its inputs are unsaved. */
  readonly draftGeneration?: number;
  /**
   * `stored` describes the data on disk, which may differ from the `target` of the installed
   * package.
   */
  readonly schema?: CandidateSchema & { readonly stored?: PluginStoredSchemas | undefined };
  /** Packages that consume this one although no need of theirs says so. */
  readonly consumedBy?: readonly string[];
  /** What its removal keeps unless a person decides. */
  readonly retains?: readonly string[];
}

/** The manifest has been validated. A package that declares no schema is at the first version of each domain. */
export function pluginUpdateCandidate(manifest: PluginManifest): Required<CapabilityRow> & { schema: CandidateSchema } {
  // Offers and needs are set even when the manifest declares none. The empty lists matter: left
  // out, they would keep those of the installed package.
  return {
    pluginId: manifest.id,
    offers: offersOf(manifest),
    needs: uniqueNeeds(needsOf(manifest)),
    schema: { target: targetFrom(manifest.dataSchema), migrations: pluginSchemaMigrations(manifest) },
  };
}

/**
 * Ids must be built just as `needsOf` builds them, since a need finds its offer by kind and id
 * alone. That is why both sides share the canonical service name and `markdownRuleId`.
 */
function offersOf(manifest: PluginManifest): UpdateOffer[] {
  const { id: pluginId, services, contributes } = manifest;
  const markdown = (id: string): UpdateOffer => ({ kind: 'markdown', id });
  return [
    ...(services?.provides ?? []).map(({ name, version, compatibleFrom = 1 }): UpdateOffer => {
      return { kind: 'service', id: canonicalPluginServiceName(name), version, compatibleFrom };
    }),
    ...(contributes?.agentContributions ?? []).map(({ id, kind }) => agentOffer(`${pluginId}/${id}`, kind)),
    ...pluginMarkdownRules(manifest).map(({ id }) => markdown(markdownRuleId(pluginId, id))),
    ...pluginMarkdownFences(manifest).map((language) => markdown(markdownFenceId(language))),
  ];
}

/**
 * References to the package's own agent contributions are left out, as they ask nothing of another
 * package. One service or contribution may be named several times here; `uniqueNeeds` merges these
 * later.
 */
function needsOf(manifest: PluginManifest): UpdateNeed[] {
  return [
    ...(manifest.services?.requires ?? []).map(({ name, minVersion = 1, optional = false }): UpdateNeed => {
      return { kind: 'service', id: canonicalPluginServiceName(name), minVersion, optional };
    }),
    ...pluginAgentContributionReferences(manifest)
      .filter(({ owner }) => owner !== manifest.id)
      .map(({ canonicalId, version }): UpdateNeed => {
        return { kind: 'agent', id: canonicalId, minVersion: version, optional: false };
      }),
    ...pluginMarkdownRequirements(manifest).map(({ provider, ruleId, optional }): UpdateNeed => {
      // Without a minimum version the need asks for version 1, which is also what a markdown offer
      // without versions serves.
      return { kind: 'markdown', id: markdownRuleId(provider.id, ruleId), optional };
    }),
    ...[...pluginHostServices(manifest), ...pluginConfigTargets(manifest)]
      .filter(({ catalog }) => catalog !== '')
      .map(({ catalog, contractDigest, required }): UpdateNeed => {
        // The contract digest is part of the id. A changed contract is thus another capability,
        // and a need for the old one finds no offer at all instead of an offer of the wrong
        // version.
        return { kind: 'product', id: `${catalog}@${contractDigest}`, optional: !required };
      }),
  ];
}

function markdownRuleId(pluginId: string, ruleId: string): string {
  return `rule:${pluginId}/${ruleId}`;
}

/**
 * Names no package, unlike a rule id: two packages that offer the same language offer the same
 * capability.
 */
function markdownFenceId(language: string): string {
  return `fence:${language}`;
}

function agentOffer(id: string, kind: string): UpdateOffer {
  // Takes the version from the digits after the last `@` of the kind: `tool@3` gives 3, `tool`
  // gives 1. No `compatibleFrom` is set, so version 3 serves needs for 1, 2 and 3.
  return { kind: 'agent', id, version: Number(/@(\d+)$/.exec(kind)?.[1] ?? 1) };
}

/** No plugin id begins like these. */
export const PRODUCT_UPDATE_ROW_ID = '@product';
/**
 * These rows stand among those of the packages and are found by id, so each part of the product
 * needs an id of its own.
 */
export const PRODUCT_CONFIG_UPDATE_ROW_ID = '@product-config';
export const PRODUCT_AGENTS_UPDATE_ROW_ID = '@product-agents';

interface CatalogueEntry {
  readonly coordinate: string;
  readonly contractDigest: string;
}

/**
 * Each part may be absent and then counts as empty, which lets `productUpdateRows` pass one part
 * at a time.
 */
export interface ProductCapabilities {
  readonly hostServices?: readonly CatalogueEntry[];
  readonly configTargets?: readonly CatalogueEntry[];
  readonly agents?: readonly { readonly canonicalId: string; readonly kind: string }[];
}

/**
 * Host services and configuration targets share the kind `product` and the form
 * `coordinate@contractDigest`, the one that `needsOf` gives to a need for either.
 */
export function productUpdateOffers(product: ProductCapabilities): UpdateOffer[] {
  const { hostServices = [], configTargets = [], agents = [] } = product;
  return [
    ...[...hostServices, ...configTargets].map(({ coordinate, contractDigest }): UpdateOffer => {
      return { kind: 'product', id: `${coordinate}@${contractDigest}` };
    }),
    ...agents.map(({ canonicalId, kind }) => agentOffer(canonicalId, kind)),
  ];
}

/** The product as three packages, so that each catalogue has a generation of its own. */
export function productUpdateRows(product: ProductCapabilities, catalogGeneration: number | string): InstallationRow[] {
  const { hostServices = [], configTargets = [], agents = [] } = product;
  // The given generation goes to the host services alone. The other two rows use a digest of their
  // offers, so their generation changes when an offer, or the order of the offers, does.
  const row = (id: string, part: ProductCapabilities, generation?: number | string): InstallationRow => {
    const offers = productUpdateOffers(part);
    const ofOffers = `sha256:${digestOf(JSON.stringify(offers))}`;
    return { pluginId: id, installationId: id, offers, catalogGeneration: generation ?? ofOffers };
  };
  return [
    row(PRODUCT_UPDATE_ROW_ID, { hostServices }, catalogGeneration),
    row(PRODUCT_CONFIG_UPDATE_ROW_ID, { configTargets }),
    row(PRODUCT_AGENTS_UPDATE_ROW_ID, { agents }),
  ];
}

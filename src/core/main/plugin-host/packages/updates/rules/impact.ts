/** Everything that a person must be told before an update. They acknowledge the digest of exactly those lines. */
import { targetFrom } from '#contracts/plugin-api/packages/data-schema.ts';
import {
  planPluginSchemaMigration,
  PLUGIN_SCHEMA_ABSENT,
  PLUGIN_SCHEMA_DOMAINS,
  pluginReverseMigrationReach,
  type PluginStoredSchemas,
} from '#contracts/plugin-api/updates/migrations.ts';
import { byPluginId, refusal, shortDigest, sortedDistinct, type UpdateRefusal } from './basics.ts';
import {
  byUpdateLoss,
  type CandidatesAgainstInstalled,
  type PresenceRow,
  type UpdateLoss,
  type UpdateResolution,
} from './candidate-sets.ts';
import type { InstallationRow, PluginUpdateCandidate } from './candidates.ts';

/**
 * Either id will do; the report takes `pluginId` first.
 */
export interface SchemaReach {
  readonly pluginId?: string;
  readonly installationId?: string;
  readonly reversible: boolean;
  /** The domains whose data a return to the previous package can't carry back. */
  readonly loses: readonly string[];
}

export type UpdateImpactCode =
  | 'update_consumer_broken'
  | 'compatibility_impact'
  | 'migration_reverse_absent'
  | 'health_unverified';

export interface UpdateImpact {
  readonly breaks: readonly UpdateLoss[];
  readonly degrades: readonly UpdateLoss[];
  /** The losses of what was there before. */
  readonly takes: readonly UpdateLoss[];
  /**
   * Those of all losses, also of needs that nobody served before.
   */
  readonly consumers: readonly string[];
  readonly irreversible: readonly string[];
  /** Packages whose previous update was never proven. */
  readonly unverified: readonly string[];
  /**
   * True only when there is no loss, no open input, no irreversible step and no unverified
   * package.
   */
  readonly unattended: boolean;
  readonly code: UpdateImpactCode | null;
  readonly lines: readonly string[];
  /** Null when there is nothing that a person may acknowledge. */
  readonly digest: string | null;
}

/** Data of a package that declares no schema is at the first version. */
function storedVersions({ schema }: InstallationRow): PluginStoredSchemas {
  // The versions the data really has come before those that the package declares.
  return schema?.stored ?? schema?.target ?? targetFrom(undefined);
}

export function pluginUpdateSchemaReach({
  candidates,
  installed,
}: CandidatesAgainstInstalled): { readonly ok: true; readonly reverse: readonly SchemaReach[] } | UpdateRefusal {
  const reverse: (SchemaReach & { pluginId: string })[] = [];
  for (const { pluginId, removed, schema } of candidates) {
    const row = installed.find((each) => each.pluginId === pluginId);
    // A removed package, one without a schema, or one not yet installed has no data to move.
    if (removed || !schema || !row) continue;
    const request = { stored: storedVersions(row), target: schema.target, declarations: schema.migrations };
    const forward = planPluginSchemaMigration(request);
    // One impossible migration refuses the whole set, and the refusal names its package.
    if (!forward.ok) return refusal(forward.code, { ...forward, pluginId });
    // Asked only once the way forward is known to exist.
    const { reversible, loses } = pluginReverseMigrationReach(request);
    reverse.push({ pluginId, reversible, loses });
  }
  return Object.freeze({ ok: true, reverse: reverse.toSorted(byPluginId) });
}

/** Whether the update moves stored data to a version that the old package can't read. */
export function pluginUpdateSchemaMoved(
  { schema }: PluginUpdateCandidate,
  installed: InstallationRow | undefined,
): boolean {
  if (!schema || !installed) return false;
  const stored = storedVersions(installed);
  return PLUGIN_SCHEMA_DOMAINS.some((domain) => {
    // A domain without stored data can't be moved. Stored version 1 against target 2 answers true,
    // while an absent domain against target 2 answers false.
    const version = stored[domain] ?? PLUGIN_SCHEMA_ABSENT;
    return version !== PLUGIN_SCHEMA_ABSENT && version !== schema.target[domain];
  });
}

export interface ImpactInput {
  readonly resolution: Pick<UpdateResolution, 'breaks' | 'degrades'>;
  readonly reverse?: readonly SchemaReach[];
  readonly unverified?: readonly string[];
  readonly presence?: readonly PresenceRow[];
}

/**
 * Gathers the findings, names the gravest as the code, and renders the lines from which the digest
 * is taken. Every list is put in a fixed order first, apart from `presence`, whose lines keep the
 * order they arrive in.
 */
export function pluginUpdateImpactReport(input: ImpactInput): UpdateImpact {
  const { resolution, reverse = [], presence = [] } = input;
  const { breaks, degrades } = resolution;
  const losses = [...breaks, ...degrades];
  // A loss without an earlier provider stays out of the lines, but still counts towards the code
  // and the consumers.
  const takes = losses.filter(({ was }) => was !== null).toSorted(byUpdateLoss);
  // Maps each package that can't go back to its lost domains, sorted so that their order can't
  // change the digest. Of two entries with the same id, the later one stands.
  const lostDomains = new Map(
    reverse
      .filter(({ reversible }) => !reversible)
      .map(({ pluginId, installationId, loses }) => [pluginId ?? installationId ?? '', loses.toSorted().join(',')]),
  );
  const irreversible = sortedDistinct(lostDomains.keys());
  const unverified = sortedDistinct(input.unverified ?? []);
  // The order is the precedence: with one degraded consumer and one unverified package the code is
  // `compatibility_impact`, though both get their lines.
  const reasons: readonly [UpdateImpactCode, readonly unknown[]][] = [
    ['update_consumer_broken', breaks],
    ['compatibility_impact', [...degrades, ...presence]],
    ['migration_reverse_absent', irreversible],
    ['health_unverified', unverified],
  ];
  const code = reasons.find(([, found]) => found.length > 0)?.[0] ?? null;
  // These texts are hashed as well as shown, so new wording or another order voids
  // acknowledgements already given. An irreversible package that names no domains would end in a
  // blank, hence the trim.
  const lines = Object.freeze([
    ...takes.map(renderUpdateLoss),
    ...irreversible.map((id) => `irreversible ${id} ${lostDomains.get(id)}`.trimEnd()),
    ...unverified.map((id) => `unverified ${id}`),
    ...presence.map(({ pluginId, dialogs, drafts }) => {
      return `open plugin input ${pluginId}: dialogs=${dialogs}, drafts=${drafts}`;
    }),
  ]);
  // A broken consumer is nothing that a person can agree to.
  const canBeAcknowledged = code !== null && code !== 'update_consumer_broken';
  return Object.freeze({
    breaks,
    degrades,
    takes,
    consumers: sortedDistinct(losses.map(({ consumerId }) => consumerId)),
    irreversible,
    unverified,
    unattended: code === null,
    code,
    lines,
    digest: canBeAcknowledged ? shortDigest(['plugin-update-impact/1', ...lines]) : null,
  });
}

/**
 * The filter on `takes` ensures that `was` is set for every loss that gets here.
 */
function renderUpdateLoss({ consumerId, kind, id, minVersion, was }: UpdateLoss): string {
  return `${consumerId} loses ${kind} ${id} (version ${minVersion}) from ${was?.providerId}`;
}

/** How one agent contribution names another: "owner/local-id@1", where the number is the version of its kind. */
import { isContributionId, isPluginId } from '../contracts/identity.ts';
import { manifestContribution, manifestProperty, manifestRows, manifestValues } from '../packages/manifest-reading.ts';
import { isString } from '../workers/argument-primitives/primitives.ts';

/** The lists of an action's config, one for each role that a dependency can have. */
export const AGENT_ACTION_REF_FIELDS = Object.freeze([
  'context',
  'guidance',
  'tools',
  'verifiers',
  'deliveries',
] as const);

const MAX_REFERENCE_LENGTH = 256;
const AGENT_ACTION_REF_RE = /^([^/]+)\/([^/@]+)@([1-9][0-9]{0,8})$/;

export interface PluginAgentContributionRef {
  readonly owner: string;
  readonly canonicalId: string;
  readonly version: number;
}

export interface PluginAgentManifestReference extends PluginAgentContributionRef {
  readonly slot: (typeof AGENT_ACTION_REF_FIELDS)[number];
  /** As written. */
  readonly reference: string;
}

export function parsePluginAgentContributionRef(value: unknown): PluginAgentContributionRef | null {
  const [, owner, id, version] = (isString(value, MAX_REFERENCE_LENGTH) && AGENT_ACTION_REF_RE.exec(value)) || [];
  if (!isPluginId(owner) || !isContributionId(id)) return null;
  return Object.freeze({ owner, canonicalId: `${owner}/${id}`, version: Number(version) });
}

/** "owner/local-id". */
export function isPluginAgentContributionId(value: unknown): value is string {
  return typeof value === 'string' && parsePluginAgentContributionRef(`${value}@1`) !== null;
}

/** Every reference that the manifest's contributions make. One that does not parse is left out. */
export function pluginAgentContributionReferences(manifest: unknown): readonly PluginAgentManifestReference[] {
  const references = manifestRows(manifestContribution(manifest, 'agentContributions')).flatMap(({ config }) =>
    AGENT_ACTION_REF_FIELDS.flatMap((slot) =>
      manifestValues(manifestProperty(config, slot)).flatMap((reference) => {
        const parsed = parsePluginAgentContributionRef(reference);
        return parsed ? [Object.freeze({ slot, reference: reference as string, ...parsed })] : [];
      }),
    ),
  );
  return Object.freeze(references);
}

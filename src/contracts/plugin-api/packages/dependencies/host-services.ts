/** The services of the product itself that a plugin calls. A row pins a contract; it never says where a service is. */
import { isPluginLocalId } from '../../contracts/identity.ts';
import { asText } from '../../contracts/own.ts';
import { canonicalPluginServiceName, isPluginServiceName } from '../../contracts/service-names.ts';
import { isPluginContractDigest } from '../../services/requirement.ts';
import { isBoolean, isRecord } from '../../workers/argument-primitives/primitives.ts';
import { distinct, listOf, oneOf, optional, shape, type Tested } from '../../workers/argument-primitives/shapes.ts';
import { faultyField, isRepeat, optionalListIssue } from '../contributions/rows.ts';
import { manifestIssue, type PluginManifestIssue } from '../manifest-issue.ts';
import { manifestProperty } from '../manifest-reading.ts';
import { dependenciesOf, textsOf, type PluginDependency } from './configuration.ts';

export const PLUGIN_HOST_SERVICE_LIMITS = Object.freeze({ services: 32, operations: 64 });

export const PLUGIN_HOST_SERVICE_ADDRESS_SOURCES = Object.freeze([
  'own-deployment',
  'user-setting',
  'foreign-source',
] as const);
/** "foreign-app": the call uses a credential that another application has stored. */
export const PLUGIN_HOST_SERVICE_CREDENTIAL_SOURCES = Object.freeze(['none', 'foreign-app'] as const);

/**
 * One table builds the row test through `shape` and is also what `faultyField` searches for the
 * field to name in a refusal, so a field added or changed here reaches both.
 */
const ROW = {
  id: isPluginLocalId,
  catalog: isPluginServiceName,
  contractDigest: isPluginContractDigest,
  operations: distinct(listOf(isPluginLocalId, 1, PLUGIN_HOST_SERVICE_LIMITS.operations)),
  required: optional(isBoolean),
  coordinate: optional(oneOf('host-service-coordinate')),
  address: optional(oneOf(...PLUGIN_HOST_SERVICE_ADDRESS_SOURCES)),
  credential: optional(oneOf(...PLUGIN_HOST_SERVICE_CREDENTIAL_SOURCES)),
  foreignSource: optional(isPluginLocalId),
  configTarget: optional(isPluginLocalId),
  service: optional(isPluginServiceName),
};
const isRow = shape(ROW);
export type PluginHostServiceDeclaration = Tested<typeof isRow>;

/**
 * `coordinate`, `address` and `credential` are present here though a row may omit them, because
 * `pluginHostServices` fills them in.
 */
export interface PluginHostService extends PluginDependency {
  readonly operations: readonly string[];
  readonly coordinate: string;
  readonly address: string;
  readonly credential: string;
  readonly foreignSource?: string;
  /** One of the plugin's own configuration targets, or provided services, to which the row is bound. */
  readonly configTarget?: string;
  readonly service?: string;
}

/** What else the manifest declares. An absent list is empty. */
export interface PluginHostServiceContext {
  readonly capabilities?: readonly string[];
  readonly configTargets?: readonly string[];
  readonly services?: readonly string[];
}

/**
 * Goes from the row's own form to what the rest of the manifest declares, and answers with the
 * first fault, or null. The id is read before the row is tested, so that the refusal of a
 * malformed row can still name it.
 */
export function hostServiceRowIssue(row: unknown, declared: PluginHostServiceContext): PluginManifestIssue | null {
  const id = manifestProperty(row, 'id') ?? '';
  const refuse = (field: string | null) => manifestIssue('hostServiceField', { id, field });
  // A value that is no record has no fields to search, so the fault is put on `id`.
  if (!isRow(row)) return refuse(isRecord(row) ? faultyField(row, ROW) : 'id');
  const { address, credential, foreignSource, configTarget, service } = row;
  const { capabilities = [], configTargets = [], services = [] } = declared;
  const isForeign = credential === 'foreign-app';
  // Another application's credential never goes to an address that a setting names.
  if (isForeign && address === 'user-setting') return refuse('credential');
  // `foreignSource` must be present exactly when the credential or the address is foreign. An
  // `address` of "foreign-source" without a `foreignSource` compares true with false and is
  // refused; a `foreignSource` in a row with nothing foreign compares false with true and is
  // refused as well.
  if ((isForeign || address === 'foreign-source') !== (foreignSource !== undefined)) return refuse('foreignSource');
  const needed = isForeign ? ['host-service', 'external-credential'] : ['host-service'];
  // `find` stops at the first missing name, so a foreign row with neither capability is told of
  // "host-service" first.
  const capability = needed.find((name) => !capabilities.includes(name));
  if (capability) return manifestIssue('hostServiceCapability', { id, capability });
  if (configTarget !== undefined && !configTargets.includes(configTarget)) return refuse('configTarget');
  // Both sides are brought to their canonical form before they are compared, whereas
  // `configTarget` above must match as it is written.
  const provided = services.map(canonicalPluginServiceName);
  return service === undefined || provided.includes(canonicalPluginServiceName(service)) ? null : refuse('service');
}

export function pluginHostServiceDependencyIssue(
  hostServices: unknown,
  declared: PluginHostServiceContext,
): PluginManifestIssue | null {
  const ids = new Set<unknown>();
  const max = PLUGIN_HOST_SERVICE_LIMITS.services;
  return optionalListIssue(hostServices, { invalid: 'hostServices', tooLong: 'hostServicesLimit', max }, (row) => {
    const id = manifestProperty(row, 'id');
    const issue = hostServiceRowIssue(row, declared);
    // The row's own fault comes before a repeated id, and a faulty row does not reach `isRepeat`.
    return issue ?? (isRepeat(ids, id) ? manifestIssue('hostServiceDuplicate', { id }) : null);
  });
}

/**
 * The defaults agree with `hostServiceRowIssue`: neither "own-deployment" nor "none" calls for a
 * `foreignSource`, just as an absent field does not. An optional name that the row lacks is left
 * out of the result, not set to undefined.
 */
export function pluginHostServices(manifest: unknown): PluginHostService[] {
  return dependenciesOf(manifest, 'hostServices', (row) => ({
    operations: textsOf(row['operations']),
    coordinate: asText(row['coordinate'] ?? 'host-service-coordinate'),
    address: asText(row['address'] ?? 'own-deployment'),
    credential: asText(row['credential'] ?? 'none'),
    ...Object.fromEntries(
      ['foreignSource', 'configTarget', 'service']
        .filter((name) => row[name] !== undefined)
        .map((name) => [name, asText(row[name])]),
    ),
  }));
}

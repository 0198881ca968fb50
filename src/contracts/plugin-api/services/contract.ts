/** What a provider promises of one version of a service, and the digest by which manifests pin that promise. */
import { sha256Hex } from '../../shared/json/sha256.ts';
import { canonicalJson } from '../contracts/canonical-json.ts';
import { asText, mapRows } from '../contracts/own.ts';
import {
  isPluginServiceName,
  isPluginServiceOperationName,
  isPluginServiceVersion,
} from '../contracts/service-names.ts';
import { hasOnlyKeys, isRecord } from '../workers/argument-primitives/primitives.ts';
import { shape } from '../workers/argument-primitives/shapes.ts';
import { normalizeServiceOperation, type PluginServiceOperation } from './operation.ts';

export const PLUGIN_SERVICE_CONTRACT_SCHEMA_VERSION = 1;
const DIGEST_FORMAT = 'vorn-service-contract@1';
const SERVICE_CONTRACT_KEYS = ['schemaVersion', 'name', 'version', 'compatibility', 'validateApi', 'operations'];

export interface PluginServiceContract {
  readonly schemaVersion: typeof PLUGIN_SERVICE_CONTRACT_SCHEMA_VERSION;
  readonly name: string;
  readonly version: number;
  /** The versions that consumers may require of it; `to` is its own. */
  readonly compatibility: { readonly from: number; readonly to: number };
  /** Whether an object that a provider offers implements the service. */
  readonly validateApi: (api: unknown) => boolean;
  readonly operations: Readonly<Record<string, PluginServiceOperation>>;
}

const isCompatibility = shape({ from: isPluginServiceVersion, to: isPluginServiceVersion });

/** The name and version of a contract or a requirement; throws for the first that is invalid. */
export function serviceCoordinate(
  name: unknown,
  version: unknown,
): { readonly name: string; readonly version: number } {
  if (!isPluginServiceName(name)) throw new Error(`Invalid plugin service name: ${asText(name)}`);
  if (!isPluginServiceVersion(version)) throw new Error(`Invalid plugin service version: ${asText(version)}`);
  return { name, version };
}

/** A frozen contract made of the checked members alone; throws for the first fault. */
export function normalizePluginServiceContract(value: unknown): PluginServiceContract {
  if (!isRecord(value) || !hasOnlyKeys(value, SERVICE_CONTRACT_KEYS))
    throw new Error('Invalid plugin service contract object');
  const { schemaVersion, compatibility, validateApi, operations } = value;
  if (schemaVersion !== PLUGIN_SERVICE_CONTRACT_SCHEMA_VERSION) {
    throw new Error('Unsupported plugin service contract schema version');
  }
  const { name, version } = serviceCoordinate(value['name'], value['version']);
  const service = `Plugin service ${name}@${version}`;
  if (!isCompatibility(compatibility) || compatibility.from > compatibility.to || compatibility.to !== version) {
    throw new Error(`${service} has an invalid compatibility range`);
  }
  if (typeof validateApi !== 'function') throw new Error(`${service} requires an API validator`);
  if (!isRecord(operations)) throw new Error(`${service} requires operation contracts`);
  return Object.freeze({
    schemaVersion,
    name,
    version,
    compatibility: Object.freeze({ from: compatibility.from, to: compatibility.to }),
    validateApi: validateApi as PluginServiceContract['validateApi'],
    operations: mapRows(operations, (body, operation) => {
      if (!isPluginServiceOperationName(operation)) throw new Error(`${service} has invalid operation ${operation}`);
      return normalizeServiceOperation(body, operation);
    }),
  });
}

/** For a contract written in the program, which needn't name the schema version. */
export function definePluginServiceContract(definition: object): PluginServiceContract {
  return normalizePluginServiceContract({ schemaVersion: PLUGIN_SERVICE_CONTRACT_SCHEMA_VERSION, ...definition });
}

/** No validator enters it, and neither does the order of the operations. */
export function pluginServiceContractDigest({
  name,
  version,
  compatibility,
  operations,
}: PluginServiceContract): string {
  const digested = mapRows(operations, (operation) => ({
    limits: operation.limits,
    timeoutMs: operation.timeoutMs,
    cancellation: operation.cancellation,
    invocation: operation.invocation ?? 'none',
    events: operation.events.map(({ argument, maxBytes }) => ({ argument, maxBytes })),
    handle: operation.handle ?? null,
    opensLocation: operation.opensLocation === true,
    delegatedEffect: operation.delegatedEffect ?? null,
    rootRefs: operation.rootRefs,
  }));
  const preimage = canonicalJson({ format: DIGEST_FORMAT, name, version, compatibility, operations: digested });
  return `sha256:${sha256Hex(preimage)}`;
}

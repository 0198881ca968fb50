/** How a product package describes the Quorvane service: what may be asked of it, and how it is found. */
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { isPluginLocalId } from '#contracts/plugin-api/contracts/identity.ts';
import { isPluginServiceName } from '#contracts/plugin-api/contracts/service-names.ts';
import { assertProductHostRemotePolicy } from '#contracts/plugin-api/services/product-host-remote.ts';
import { isPluginContractDigest } from '#contracts/plugin-api/services/requirement.ts';
import { rootRelativeSegments } from '#contracts/plugin-api/services/root-relative.ts';
import { compileServiceValueSchema } from '#contracts/plugin-api/services/wire/schema.ts';
import { isBoolean, isIdentifier } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  having,
  listOf,
  oneOf,
  optional,
  shape,
  text,
  textLike,
  wholeNumber,
  type Tested,
} from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { hostSourceDigest, isHostDescriptorAddress } from '#core/main/plugin-host/services/host-sources.ts';
import type { PluginServiceCatalogueEntry } from '#core/shared/plugin-api/services/catalogue.ts';

export const PRODUCT_HOST_CONTRACT_SCHEMA = 'product-host-contract@1';

const MAX_OPERATIONS = 64;
const MAX_TIMEOUT_MS = 10 * 60_000;

const isHeaderName = textLike(/^(?!(?:authorization|accept|content-type|host|cookie)$)[a-z][a-z0-9-]{0,63}$/i, 64);
const isPattern = having(text(1, 512), (source) => {
  try {
    return Boolean(new RegExp(source, 'u'));
  } catch {
    return false;
  }
});
const isAnyValue = (_value: unknown): _value is unknown => true;

const isEnvelopeRule = shape({
  status: wholeNumber(100, 599),
  /** Names of members, from the answer's root. */
  path: listOf(text(1, 64), 1, 8),
  equals: isAnyValue,
  envelope: isIdentifier,
});
export type EnvelopeRule = Tested<typeof isEnvelopeRule>;

const isOperation = shape({
  id: isPluginLocalId,
  method: oneOf('GET', 'POST', 'PUT', 'PATCH', 'DELETE'),
  path: textLike(/^\/(?!\/)(?!.*\.\.)[\w./-]*$/, 512),
  timeoutMs: wholeNumber(1, MAX_TIMEOUT_MS),
  effect: oneOf('read', 'idempotent-write', 'write'),
  /** It addresses the project's storage, and refuses a project that has chosen none. */
  storage: optional(isBoolean),
  /** Turns the input into a body, or for GET into a query. Without it there is neither. */
  codecOperation: optional(isIdentifier),
  /** Answers without success that reach the plugin as values. */
  envelopes: optional(listOf(isEnvelopeRule, 1, 16)),
});
export type QuorvaneOperation = Tested<typeof isOperation>;

const isContract = shape({
  coordinate: isPluginServiceName,
  version: wholeNumber(1, 1_000_000),
  operations: listOf(isOperation, 1, MAX_OPERATIONS),
  discovery: having(
    shape({ portFrom: wholeNumber(1, 65_535), portTo: wholeNumber(1, 65_535), protocol: wholeNumber(1, 1_000_000) }),
    ({ portFrom, portTo }) => portFrom <= portTo,
  ),
});
export type ProductHostContract = Tested<typeof isContract>;

const isDeployment = shape({
  /** The schema of what a package says when it asks for the right to deploy. */
  request: isAnyValue,
  actions: listOf(shape({ operation: isPluginLocalId, action: oneOf('acquire', 'release') }), 0, 8),
});
export type DeploymentBinding = Tested<typeof isDeployment>;

const isAdapter = shape({
  transport: shape({
    /** From the home directory. */
    discoveryFile: having(text(1, 1024), (path) => rootRelativeSegments(path) !== null),
    discoveryDomain: isIdentifier,
    discoveryOperation: isIdentifier,
    tokenPattern: isPattern,
    protocolHeader: isHeaderName,
    storageHeader: isHeaderName,
    displayName: text(1, 128),
  }),
  remote: optional(isAnyValue),
  credentialDrafts: optional(
    listOf(shape({ operation: isPluginLocalId, redact: oneOf('always', 'failures') }), 0, MAX_OPERATIONS),
  ),
  project: shape({
    primarySetting: isIdentifier,
    referencesSetting: isIdentifier,
    codecOperation: isIdentifier,
    maxReferences: wholeNumber(0, 256),
    maxSourceChars: wholeNumber(1, 64 * 1024),
    namePattern: isPattern,
  }),
  deployment: isDeployment,
});
export type ProductHostAdapter = Tested<typeof isAdapter>;

const isAsset = shape({
  schema: oneOf(PRODUCT_HOST_CONTRACT_SCHEMA),
  provider: isHostDescriptorAddress,
  contract: isContract,
  adapter: isAdapter,
  /** Of earlier contracts that packages may still pin, since nothing of theirs has changed. */
  formerDigests: optional(listOf(isPluginContractDigest, 0, 16)),
});
export type ProductHostAsset = Tested<typeof isAsset>;

/** Freezes the document and answers it. */
export function compileProductHostContract(document: unknown): ProductHostAsset {
  if (!isAsset(document)) throw new TypeError('product_host_contract_invalid');
  const { adapter, contract } = document;
  if (adapter.remote !== undefined) assertProductHostRemotePolicy(adapter.remote);
  compileServiceValueSchema(adapter.deployment.request);
  const ids = new Set(contract.operations.map(({ id }) => id));
  if (ids.size < contract.operations.length) throw new TypeError('product_host_contract_invalid');
  return freezeTree(document);
}

export function admittedContractDigests({ contract, formerDigests = [] }: ProductHostAsset): readonly string[] {
  return [hostSourceDigest('vorn-product-host-contract@1', contract), ...formerDigests];
}

/** As the catalogue of host services stocks it, once for each digest that packages may pin. */
export function productHostEntries(document: unknown): PluginServiceCatalogueEntry[] {
  const asset = compileProductHostContract(document);
  const { contract, adapter } = asset;
  const operations = [...new Set([...contract.operations, ...adapter.deployment.actions].map(operationOf))];
  return admittedContractDigests(asset).map((contractDigest) => ({
    coordinate: contract.coordinate,
    contractVersion: contract.version,
    contractDigest,
    operations,
    address: 'own-deployment',
    credential: 'none',
  }));
}

function operationOf(row: { readonly id: string } | { readonly operation: string }): string {
  return 'id' in row ? row.id : row.operation;
}

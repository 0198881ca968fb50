/** A product package's description of one flow: which application's credential is read, and the one place it goes to. */
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { isPluginLocalId } from '#contracts/plugin-api/contracts/identity.ts';
import { isPluginServiceName } from '#contracts/plugin-api/contracts/service-names.ts';
import { isPluginContractDigest } from '#contracts/plugin-api/services/requirement.ts';
import { rootRelativeSegments } from '#contracts/plugin-api/services/root-relative.ts';
import { AGENT_USAGE_SNAPSHOT_FORMAT } from '#contracts/plugin-api/services/usage-snapshot.ts';
import { isIdentifier, isLocalizedTextValue } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  having,
  listOf,
  matching,
  oneOf,
  optional,
  recordOf,
  shape,
  text,
  textLike,
  wholeNumber,
  type Tested,
} from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { hostSourceDigest, isHostDescriptorAddress } from '../host-sources.ts';
import { MAX_CREDENTIAL_FILE_BYTES, USAGE_LIMITS } from '../limits.ts';

export const CREDENTIAL_HTTP_SCHEMA = 'credential-http@1';
export const PRODUCT_CREDENTIAL_DOCUMENT = 'product-credential-document';

const LOOPBACK_HOSTS = ['127.0.0.1', '[::1]'];

/** A credential never crosses a network in the clear. */
const isOrigin = having(text(1, 256), (origin) => {
  const url = URL.parse(origin);
  if (url?.origin !== origin) return false;
  return url.protocol === 'https:' || (url.protocol === 'http:' && LOOPBACK_HOSTS.includes(url.hostname));
});

const isOperation = shape({
  id: isPluginLocalId,
  method: oneOf('GET'),
  path: textLike(/^\/[\w.~/?&=%-]*$/, 1024),
  headers: optional(
    recordOf(matching(/^(?!(?:authorization|cookie|host)$)[a-z][a-z0-9-]{0,63}$/), textLike(/^[ -~]*$/, 256), 16),
  ),
  result: oneOf(AGENT_USAGE_SNAPSHOT_FORMAT),
  effect: oneOf('read'),
  timeoutMs: wholeNumber(1, USAGE_LIMITS.timeoutMs),
});
export type CredentialHttpOperation = Tested<typeof isOperation>;

const isContract = shape({
  coordinate: isPluginServiceName,
  version: oneOf(1),
  address: shape({ mode: oneOf('fixed-origin'), origin: isOrigin }),
  credential: shape({ source: oneOf(PRODUCT_CREDENTIAL_DOCUMENT), placement: oneOf('bearer') }),
  operations: listOf(isOperation, 1, 1),
});
export type CredentialHttpContract = Tested<typeof isContract>;

const isAsset = shape({
  schema: oneOf(CREDENTIAL_HTTP_SCHEMA),
  provider: isHostDescriptorAddress,
  contract: isContract,
  source: shape({
    /** From the home directory. */
    relativePath: having(text(1, 1024), (path) => rootRelativeSegments(path) !== null),
    maxBytes: wholeNumber(1, MAX_CREDENTIAL_FILE_BYTES),
    revisionDomain: isIdentifier,
    /** Turns the file into a token. */
    codecOperation: isIdentifier,
  }),
  /** Its operation turns the answer into a usage snapshot. */
  response: shape({ maxBytes: wholeNumber(1, USAGE_LIMITS.captureBytes), codecOperation: isIdentifier }),
  review: shape({
    label: text(1, 128),
    domain: isIdentifier,
    sourceLabel: isLocalizedTextValue,
    extraSourceLabel: isLocalizedTextValue,
    purpose: isLocalizedTextValue,
    disclosure: isLocalizedTextValue,
  }),
  /** The plugin's own host service that is called instead after one of these rejections. */
  fallback: optional(
    shape({
      codes: listOf(isIdentifier, 1, 16),
      localId: isPluginLocalId,
      operation: isPluginLocalId,
      coordinate: isPluginServiceName,
      contractDigest: isPluginContractDigest,
    }),
  ),
});
export type CredentialHttpAsset = Tested<typeof isAsset>;

/** Freezes the document and answers it. */
export function compileCredentialHttpDescriptor(document: unknown): CredentialHttpAsset {
  if (!isAsset(document)) throw new TypeError('credential_http_descriptor_invalid');
  return freezeTree(document);
}

export function credentialHttpContractDigest(contract: CredentialHttpContract): string {
  return hostSourceDigest('vorn-credential-http-contract@1', contract);
}

/** All that one call with another application's credential needs. Nothing of it is kept for the next. */
import { resolveLocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import type { HostServiceGrant } from '../authority/host-service-broker.ts';
import type { HostCodec, HostCodecPool, HostPackageCaptures } from '../contract.ts';
import {
  captureHostSource,
  captureSourceProgram,
  guardedCodec,
  hostSourceDigest,
  type HostSource,
} from '../host-sources.ts';
import {
  compileCredentialHttpDescriptor,
  CREDENTIAL_HTTP_SCHEMA,
  type CredentialHttpAsset,
  type CredentialHttpContract,
  type CredentialHttpOperation,
} from './descriptor.ts';

/** What the person is told of a flow, and what pins it. */
export interface ForeignCredentialBinding {
  readonly origin: string;
  readonly sink: string;
  readonly reviewDomain: string;
  readonly source: string;
  readonly sourceLabel: string;
  readonly extraSourceLabel: string;
  readonly extraAuthorityDigests: readonly string[];
  readonly purpose: string;
  readonly disclosure: string;
  readonly assertCurrent: () => void;
}

/** A recipe that runs nothing: enough to review the flow. */
export interface CredentialHttpMetadata extends HostSource<CredentialHttpAsset> {
  readonly contract: CredentialHttpContract;
  readonly operation: CredentialHttpOperation;
  readonly reviewBinding: ForeignCredentialBinding;
  readonly fallback: CredentialHttpAsset['fallback'];
  readonly codecId: string;
}

export interface CredentialHttpRecipe extends CredentialHttpMetadata {
  readonly codec: HostCodec;
}

export interface CredentialHttpPorts {
  readonly recipe: CredentialHttpRecipe;
  readonly homeDir: string;
}

/** Null for a host service of another kind. */
export function captureCredentialHttpMetadata(
  grant: Pick<HostServiceGrant, 'catalog'>,
  packages: HostPackageCaptures,
): CredentialHttpMetadata | null {
  const serving = packages.composition.credentialHttp?.find(({ identities }) =>
    identities.some(({ coordinate }) => coordinate === grant.catalog),
  );
  if (!serving) return null;
  const { source, asset } = captureHostSource(packages, serving.provider, {
    schema: CREDENTIAL_HTTP_SCHEMA,
    unavailable: 'credential_http_descriptor_unavailable',
    compile: compileCredentialHttpDescriptor,
  });
  const { contract, review, fallback } = asset;
  const operations = [asset.source.codecOperation, asset.response.codecOperation];
  const { codecId, assertCurrent } = captureSourceProgram(
    packages,
    source,
    operations,
    'credential_http_codec_unavailable',
  );
  const operation = contract.operations[0] as CredentialHttpOperation;
  const reviewBinding = Object.freeze({
    origin: contract.address.origin,
    sink: contract.address.origin + operation.path,
    reviewDomain: review.domain,
    source: asset.source.relativePath,
    sourceLabel: resolveLocalizedText(review.sourceLabel),
    extraSourceLabel: resolveLocalizedText(review.extraSourceLabel),
    // The asking plugin's package digest doesn't cover a descriptor in another package.
    extraAuthorityDigests: Object.freeze([hostSourceDigest(CREDENTIAL_HTTP_SCHEMA, asset)]),
    purpose: resolveLocalizedText(review.purpose),
    disclosure: resolveLocalizedText(review.disclosure),
    assertCurrent,
  });
  return Object.freeze({ source, asset, contract, operation, reviewBinding, fallback, codecId, assertCurrent });
}

export function captureCredentialHttp(
  grant: Pick<HostServiceGrant, 'catalog'>,
  packages: HostPackageCaptures,
  pool: HostCodecPool,
): CredentialHttpRecipe | null {
  const metadata = captureCredentialHttpMetadata(grant, packages);
  if (!metadata) return null;
  const codec = guardedCodec(pool(metadata.source.pluginId, metadata.codecId), metadata.assertCurrent);
  metadata.assertCurrent();
  return Object.freeze({ ...metadata, codec });
}

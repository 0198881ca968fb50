/** The exact flow that a person allows: this package, this credential, this address, these operations. */
import { pluginHostServices } from '#contracts/plugin-api/packages/dependencies/host-services.ts';
import type { PluginConsentScope, PluginConsentSubject } from '../../permissions/consent/contract.ts';
import type { HostServiceGrant } from '../authority/host-service-broker.ts';
import type { HostPackageCaptures } from '../contract.ts';
import { hostSourceDigest } from '../host-sources.ts';
import { credentialHttpContractDigest, PRODUCT_CREDENTIAL_DOCUMENT } from './descriptor.ts';
import { captureCredentialHttpMetadata, type CredentialHttpMetadata, type ForeignCredentialBinding } from './recipe.ts';

export interface ForeignCredentialReview {
  readonly localId: string;
  /** Any change of catalogue, contract, source or sink makes another subject, to which no earlier answer applies. */
  readonly subject: PluginConsentSubject;
  readonly scope: Required<PluginConsentScope>;
  readonly sourceLabel: string;
  readonly sink: string;
  readonly binding: ForeignCredentialBinding;
}

/** Null unless the grant is for exactly what the recipe does. */
export function productForeignCredentialBinding(
  grant: HostServiceGrant,
  recipe: CredentialHttpMetadata | null | undefined,
): ForeignCredentialBinding | null {
  if (!recipe) return null;
  recipe.assertCurrent();
  const matches =
    grant.catalog === recipe.contract.coordinate &&
    grant.contractDigest === credentialHttpContractDigest(recipe.contract) &&
    grant.operationId === recipe.operation.id &&
    grant.address === 'foreign-source' &&
    grant.credential === 'foreign-app' &&
    grant.foreignSource === PRODUCT_CREDENTIAL_DOCUMENT;
  return matches ? recipe.reviewBinding : null;
}

export function foreignCredentialReviewOf(input: {
  readonly base: PluginConsentSubject;
  readonly grant: HostServiceGrant;
  readonly operations: readonly string[];
  readonly binding: ForeignCredentialBinding;
}): ForeignCredentialReview | null {
  const { base, grant, operations, binding } = input;
  const { origin, sink, source, sourceLabel } = binding;
  binding.assertCurrent();
  if (!operations.includes(grant.operationId) || !sink.startsWith(`${origin}/`)) return null;
  const authorityDigests = [
    grant.catalogueDigest,
    grant.contractDigest,
    hostSourceDigest('vorn-credential-review@1', [binding.reviewDomain, source, sink]),
    ...binding.extraAuthorityDigests,
  ];
  const { localId } = grant;
  const scope = { origins: [origin], operations: operations.map((name) => `${localId}:${name}`), effects: ['read'] };
  return Object.freeze({ localId, subject: { ...base, authorityDigests }, scope, sourceLabel, sink, binding });
}

/** Its scope covers every operation of the manifest's row, not only the one that is called. */
export function foreignCredentialReviewForManifest(
  manifest: unknown,
  base: PluginConsentSubject | null | undefined,
  grant: HostServiceGrant,
  binding: ForeignCredentialBinding | null | undefined,
): ForeignCredentialReview | null {
  const row = pluginHostServices(manifest).find(({ id }) => id === grant.localId);
  return row && base && binding
    ? foreignCredentialReviewOf({ base, grant, operations: row.operations, binding })
    : null;
}

/** With the flow as its provider describes it now. While that can't be captured there is nothing to allow or to use. */
export function currentForeignCredentialReviewForManifest(
  manifest: unknown,
  base: PluginConsentSubject | null | undefined,
  grant: HostServiceGrant,
  packages: HostPackageCaptures,
): ForeignCredentialReview | null {
  let recipe: CredentialHttpMetadata | null;
  try {
    recipe = captureCredentialHttpMetadata(grant, packages);
  } catch {
    return null;
  }
  return foreignCredentialReviewForManifest(manifest, base, grant, productForeignCredentialBinding(grant, recipe));
}

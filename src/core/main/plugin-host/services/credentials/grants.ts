/** Holding every use of another application's credential to the person's answer. No row counts as no. */
import { hostRefusal } from '#contracts/plugin-api/services/refusal.ts';
import type { PluginConsentRow } from '../../permissions/consent/contract.ts';
import type { PluginConsentJournal } from '../../permissions/consent/journal.ts';
import { authoritySetDigest, consentScopeKey } from '../../permissions/consent/scopes.ts';
import type { HostServiceGrant, HostServiceResolution } from '../authority/host-service-broker.ts';
import type { ForeignCredentialReview } from './review.ts';

export const EXTERNAL_CREDENTIAL = 'external-credential';

export type ReviewOf = (grant: HostServiceGrant) => ForeignCredentialReview | null;

/** What a call was admitted with. It may not run under any other. */
const PINNED_MEMBERS = [
  'pluginId',
  'generation',
  'localId',
  'operationId',
  'catalog',
  'catalogueGeneration',
  'catalogueDigest',
  'contractDigest',
  'contractVersion',
  'address',
  'credential',
  'foreignSource',
] as const;

function isForeign(resolution: HostServiceResolution): resolution is HostServiceGrant {
  return resolution.ok && resolution.credential === 'foreign-app';
}

function isGranted(journal: PluginConsentJournal, review: ForeignCredentialReview, grant: HostServiceGrant): boolean {
  return (
    review.localId === grant.localId &&
    review.subject.pluginId === grant.pluginId &&
    journal.current(review.subject, EXTERNAL_CREDENTIAL, review.scope)?.decision === 'grant'
  );
}

export function enforceForeignCredentialConsent(
  resolution: HostServiceResolution,
  granted: (grant: HostServiceGrant) => boolean,
): HostServiceResolution {
  if (!isForeign(resolution) || granted(resolution)) return resolution;
  const detail = `${resolution.localId} has no current foreign-credential authorization`;
  return hostRefusal('host_service_credential_ungranted', detail);
}

/** Whether the flow is allowed. With `revoke`, it then no longer is. */
export function foreignCredentialGrant(
  journal: PluginConsentJournal,
  resolution: HostServiceResolution,
  reviewOf: ReviewOf,
  revoke = false,
): boolean {
  if (!isForeign(resolution)) return false;
  const review = reviewOf(resolution);
  if (!review || !isGranted(journal, review, resolution)) return false;
  const selector = { capability: EXTERNAL_CREDENTIAL, scopeKey: consentScopeKey(review.scope) };
  if (revoke) journal.revoke(review.subject.installationId, selector);
  return true;
}

/** The consent scope from which a call's flight hangs; null when anything has moved since it was admitted. */
export function foreignCredentialFlightScope(
  journal: PluginConsentJournal,
  captured: HostServiceGrant,
  fresh: HostServiceResolution,
  review: ForeignCredentialReview | null | undefined,
): string | null {
  if (!fresh.ok || !review || !isGranted(journal, review, captured)) return null;
  review.binding.assertCurrent();
  const isSame =
    PINNED_MEMBERS.every((member) => fresh[member] === captured[member]) &&
    fresh.binding?.slot === captured.binding?.slot &&
    fresh.binding?.reference === captured.binding?.reference;
  return isSame ? consentScopeKey(review.scope) : null;
}

/** The plugin manager, as far as a call's consent is asked of it. */
export interface ForeignCredentialManager {
  readonly consent: PluginConsentJournal;
  resolveHostService(
    id: string,
    localId: string,
    operationId: string,
    options: { generation: number },
  ): HostServiceResolution;
  foreignCredentialReview(id: string, grant: HostServiceGrant): ForeignCredentialReview | null;
}

/** Ask right before the dispatch, and again before a fallback. */
export function admittedForeignCredentialFlightScope(
  plugins: ForeignCredentialManager,
  pluginId: string,
  captured: HostServiceGrant,
): string | null {
  const { localId, operationId, generation } = captured;
  const fresh = plugins.resolveHostService(pluginId, localId, operationId, { generation });
  const review = fresh.ok ? plugins.foreignCredentialReview(pluginId, fresh) : null;
  return foreignCredentialFlightScope(plugins.consent, captured, fresh, review);
}

/** The answers that were given for this host service, but to another form of its flow. */
export function rowsOfChangedFlow(journal: PluginConsentJournal, review: ForeignCredentialReview): PluginConsentRow[] {
  const { subject, scope, localId } = review;
  return journal
    .snapshot(subject.installationId)
    .filter((row) => row.capability === EXTERNAL_CREDENTIAL)
    .filter((row) => row.scope.operations?.some((operation) => operation.startsWith(`${localId}:`)))
    .filter(
      (row) =>
        row.packageDigest !== subject.packageDigest ||
        row.authoritySetDigest !== authoritySetDigest(subject.authorityDigests) ||
        row.scopeKey !== consentScopeKey(scope),
    );
}

function grantedScopeKeys(rows: readonly PluginConsentRow[]): Set<string> {
  return new Set(rows.filter(({ decision }) => decision === 'grant').map(({ scopeKey }) => scopeKey));
}

/** Answers whether there was a grant to withdraw. */
export function revokeChangedForeignCredential(
  journal: PluginConsentJournal,
  review: ForeignCredentialReview,
): boolean {
  const { installationId, packageDigest, authorityDigests } = review.subject;
  const valid = { validPackageDigest: packageDigest, validAuthoritySetDigest: authoritySetDigest(authorityDigests) };
  const scopeKeys = grantedScopeKeys(rowsOfChangedFlow(journal, review));
  for (const scopeKey of scopeKeys)
    journal.revoke(installationId, { capability: EXTERNAL_CREDENTIAL, scopeKey, ...valid });
  return scopeKeys.size > 0;
}

/** Withdraws what was allowed to another package of the installation, so that going back to it revives nothing. */
export function retireDisplacedForeignCredentialConsent(
  journal: PluginConsentJournal,
  installationId: string,
  packageDigest: string,
): void {
  const displaced = journal
    .snapshot(installationId)
    .filter((row) => row.capability === EXTERNAL_CREDENTIAL && row.packageDigest !== packageDigest);
  for (const scopeKey of grantedScopeKeys(displaced)) {
    journal.revoke(installationId, { capability: EXTERNAL_CREDENTIAL, scopeKey, validPackageDigest: packageDigest });
  }
}

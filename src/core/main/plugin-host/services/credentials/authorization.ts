/** Asking the person whether a plugin's host service may use another application's credential. */
import { pluginHostServices } from '#contracts/plugin-api/packages/dependencies/host-services.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { CredentialAuthorization } from '#contracts/plugin-api/services/host-service-status.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { MessageBoxOptions, ShellWindow } from '#contracts/shared/shell/index.ts';
import type { PluginConsentJournal } from '../../permissions/consent/journal.ts';
import { pluginLabel, question, type ShowMessageBox } from '../../permissions/disclosure.ts';
import { tellDecisionUnsaved } from '../../permissions/permission-review.ts';
import type { PluginPackageAuthority } from '../authority/package-authority.ts';
import { EXTERNAL_CREDENTIAL, revokeChangedForeignCredential, rowsOfChangedFlow, type ReviewOf } from './grants.ts';
import type { ForeignCredentialReview } from './review.ts';

interface Asking {
  readonly journal: PluginConsentJournal;
  readonly window?: ShellWindow | null | undefined;
  readonly show: ShowMessageBox;
}

/** With its texts resolved. */
type NamedManifest = Pick<PluginManifest, 'name'>;

const DISMISSED = Object.freeze({ outcome: 'dismissed' } as const);

/** "dismissed" when the plugin has no such flow to ask about. */
export async function authorizeForeignHostServiceCredential(
  input: Asking & {
    readonly id: string;
    readonly localId: string;
    readonly manifest: NamedManifest | null | undefined;
    readonly authority: Pick<PluginPackageAuthority, 'ensureLoaded' | 'resolveHostService'>;
    readonly generation: number;
    readonly review: ReviewOf;
  },
): Promise<CredentialAuthorization> {
  const { id, localId, manifest, journal, authority, generation } = input;
  const operation = pluginHostServices(manifest).find((row) => row.id === localId)?.operations[0];
  if (!manifest || operation === undefined) return DISMISSED;
  authority.ensureLoaded(id, generation, manifest, journal.installationFor(id));
  const granted = ['host-service', EXTERNAL_CREDENTIAL];
  const grant = authority.resolveHostService(id, localId, operation, { generation, granted });
  const review = grant.ok && grant.credential === 'foreign-app' ? input.review(grant) : null;
  return review ? reviewForeignHostServiceCredential({ ...input, manifest, review }) : DISMISSED;
}

export async function reviewForeignHostServiceCredential(
  input: Asking & { readonly review: ForeignCredentialReview; readonly manifest: NamedManifest },
): Promise<CredentialAuthorization> {
  const { journal, review, manifest, window = null, show } = input;
  const { subject, scope, binding } = review;
  binding.assertCurrent();
  const changed = revokeChangedForeignCredential(journal, review) || rowsOfChangedFlow(journal, review).length > 0;
  const before = journal.current(subject, EXTERNAL_CREDENTIAL, scope);
  if (before?.decision === 'grant') return { outcome: 'authorized', sourceRevision: before.revision };

  let asked = false;
  const result = await journal.decide(subject, EXTERNAL_CREDENTIAL, scope, async () => {
    asked = true;
    const answer = await show(credentialQuestion(review, manifest, changed), window ?? undefined);
    binding.assertCurrent();
    return {
      subject,
      capability: EXTERNAL_CREDENTIAL,
      scope,
      requested: scope,
      decision: answer === 0 ? 'grant' : 'deny',
      grantSource: 'user',
      userGesture: true,
      ifRevision: before?.revision ?? null,
    };
  });
  if (result.outcome !== 'written') return { outcome: 'cancelled' };
  if (asked && !result.saved) await tellDecisionUnsaved(show, window);
  const { decision, revision } = result.entry;
  return decision === 'grant' ? { outcome: 'authorized', sourceRevision: revision } : { outcome: 'cancelled' };
}

function credentialQuestion(
  review: ForeignCredentialReview,
  manifest: NamedManifest,
  changed: boolean,
): MessageBoxOptions {
  const { subject, scope, binding, sourceLabel, sink } = review;
  return question({
    title: t(changed ? 'dialogs.foreignCredentialChangedTitle' : 'dialogs.foreignCredentialTitle'),
    message: t('dialogs.foreignCredentialMessage', {
      plugin: pluginLabel(subject.pluginId, manifest.name),
      purpose: binding.purpose,
    }),
    detail: t('dialogs.foreignCredentialDetail', {
      source: sourceLabel,
      extraSource: binding.extraSourceLabel,
      sink,
      disclosure: binding.disclosure,
      operations: scope.operations.join(', '),
      digest: subject.packageDigest,
    }),
    buttons: [t('plugins.permissionAllow'), t('dialogs.cancel')],
  });
}

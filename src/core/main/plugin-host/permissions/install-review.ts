/** The questions before a package is installed, and the rows that their answers become. */
import {
  pluginDeclaredCapabilities,
  pluginWorkerCapabilitiesFor,
} from '#contracts/plugin-api/packages/capabilities.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { PluginConsentDecision } from '#contracts/plugin-api/packages/permission-facts.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { ShellWindow } from '#contracts/shared/shell/index.ts';
import { fileError } from '../../filesystem/file-errors.ts';
import type { PluginConsentJournal } from './consent/journal.ts';
import { pluginLabel, pluginPermissionDisclosure, question, type ShowMessageBox } from './disclosure.ts';

/**
 * The digest is the one taken before the first question, so it names the exact content the answers
 * are about. A package that declares no capability gets an empty list of decisions.
 */
export interface PluginInstallAnswer {
  readonly digest: string;
  readonly decisions: readonly { readonly capability: string; readonly decision: PluginConsentDecision }[];
}

export interface PluginInstallReviewPorts {
  readonly show: ShowMessageBox;
  /** The package digest of a folder. */
  readonly digestOf: (directory: string) => Promise<string>;
}

/** What the installer holds between the questions and the end of the installation. */
export interface PluginInstallReview {
  /** Once the package is in place: fails unless it is the one that the person was asked about. Answers its digest. */
  validate(): Promise<string>;
  /** After the displaced package's consent was revoked. */
  commit(): void;
}

/** The person has cancelled the installation. */
export const PLUGIN_PERMISSIONS_DECLINED = 'plugin_permission_review_declined';
/**
 * Raised at two moments: when the folder's digest moved while the questions were open, and when
 * the package in place has another digest than the one asked about.
 */
const CANDIDATE_CHANGED = 'plugin_permission_candidate_changed';
const UNAVAILABLE = 'plugin_permission_review_unavailable';

/**
 * Takes the digest, asks one question for the required capabilities together and one for each
 * optional capability, then takes the digest again. Nothing is recorded here: the answer is plain
 * data for pluginInstallReview, so a refusal or a failure leaves the journal untouched.
 */
export async function reviewPluginCandidatePermissions(
  manifest: PluginManifest,
  directory: string,
  window: ShellWindow | null,
  { show, digestOf }: PluginInstallReviewPorts,
): Promise<PluginInstallAnswer> {
  const digest = await digestOf(directory);
  // Comes before the window check, so a package that declares nothing can be installed where there
  // is no window to ask in.
  if (pluginDeclaredCapabilities(manifest).length === 0) return { digest, decisions: [] };
  if (!window) throw new Error(UNAVAILABLE);
  // A function and not a stored value, because the window can be destroyed while a box is open and
  // must be read again after each answer.
  const isGone = (): boolean => window.destroyed;
  if (isGone()) throw new Error(UNAVAILABLE);
  const name = pluginLabel(manifest.id, manifest.name);
  const disclosure = pluginPermissionDisclosure(manifest);
  const ask = (message: string, detail: string, buttons: readonly string[]): Promise<number> =>
    show(question({ title: t('plugins.permissionsTitle'), message, detail, buttons }), window);

  const { capabilities: required = [], optionalCapabilities = [] } = manifest;
  if (required.length > 0) {
    const detail = `${required.join('\n')}\n\n${disclosure}`;
    const buttons = [t('plugins.permissionAllow'), t('dialogs.cancel')];
    const answer = await ask(t('plugins.requiredPermissions', { name }), detail, buttons);
    // Index 0 is the allow button. Cancel, another index or a window that is gone by now all end
    // the installation as declined, since a package can't be installed without its required
    // capabilities.
    if (answer !== 0 || isGone()) throw fileError(PLUGIN_PERMISSIONS_DECLINED, PLUGIN_PERMISSIONS_DECLINED);
  }
  // The single yes above covers the required capabilities, so each gets a grant row of its own.
  // With none required, the list starts empty.
  const decisions: PluginInstallAnswer['decisions'][number][] = required.map((capability) => ({
    capability,
    decision: 'grant',
  }));
  // A denied optional capability only adds a deny row and the installation goes on. A window lost
  // midway fails the whole review instead, so no half-answered list gets out.
  for (const capability of optionalCapabilities) {
    const offered = pluginWorkerCapabilitiesFor('standard').includes(capability);
    const buttons = [...(offered ? [t('plugins.permissionAllow')] : []), t('plugins.permissionDeny')];
    const answer = await ask(t('plugins.optionalPermission', { name, capability }), disclosure, buttons);
    if (isGone()) throw new Error(UNAVAILABLE);
    // The index alone is not enough: when the capability isn't offered, deny is the only button
    // and sits at index 0. So answer 0 means grant with two buttons and deny with one.
    decisions.push({ capability, decision: offered && answer === 0 ? 'grant' : 'deny' });
  }
  // The boxes may stay open for any length of time, and the folder can change meanwhile. Without
  // this second digest, the answers could be tied to content that was never asked about.
  if ((await digestOf(directory)) !== digest) throw new Error(CANDIDATE_CHANGED);
  return { digest, decisions };
}

/**
 * Holds the answers in a closure until the installer calls validate and then commit. Before commit
 * no decision reaches the journal.
 */
export function pluginInstallReview(
  manifest: PluginManifest,
  { digest, decisions }: PluginInstallAnswer,
  ports: {
    readonly journal: PluginConsentJournal;
    readonly installedDigest: () => Promise<string>;
    readonly onUnsaved: () => void;
  },
): PluginInstallReview {
  const { journal } = ports;
  return {
    async validate() {
      if ((await ports.installedDigest()) !== digest) throw new Error(CANDIDATE_CHANGED);
      return digest;
    },
    commit() {
      const { id: pluginId, version: pluginVersion } = manifest;
      // Looked up at commit and not when the review is made, so the rows belong to the
      // installation that the journal names once the package is in place.
      const installationId = journal.installationFor(pluginId);
      const subject = { installationId, pluginId, pluginVersion, packageDigest: digest, authorityDigests: [] };
      for (const { capability, decision } of decisions) {
        const result = journal.record({
          subject,
          capability,
          scope: {},
          decision,
          grantSource: 'user',
          userGesture: true,
        });
        // An outcome other than 'written' ends the commit at once, and the decisions after it are
        // not recorded.
        if (result.outcome !== 'written') throw new Error(UNAVAILABLE);
      }
      // Told once after the last row, and only if there were decisions that a restart could lose.
      if (decisions.length > 0 && !journal.durable) ports.onUnsaved();
    },
  };
}

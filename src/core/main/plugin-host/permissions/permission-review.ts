/*
 * Lists what a plugin declares along with what was decided about it, and carries out a later grant
 * or denial. The facts carry a package digest and a journal generation, which the caller hands
 * back to decide; if either has moved, the decision is 'stale' and nothing changes. A grant is
 * first confirmed in a box, then both kinds of decision run in an exclusive turn, with the plugin
 * quiesced, and end in the shared consent journal. The capability 'external-credential' has a
 * second stage, in which each flow that still lacks permission is asked about on its own.
 */
import { pluginDeclaredCapabilities } from '#contracts/plugin-api/packages/capabilities.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type {
  PluginConsentDecision,
  PluginPermissionFacts,
  PluginPermissionOutcome,
} from '#contracts/plugin-api/packages/permission-facts.ts';
import type { CredentialAuthorization } from '#contracts/plugin-api/services/host-service-status.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { ShellWindow } from '#contracts/shared/shell/index.ts';
import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import type { PluginCapabilityAuthority } from './capability-authority.ts';
import type { PluginConsentSubject } from './consent/contract.ts';
import type { PluginConsentJournal } from './consent/journal.ts';
import {
  pluginLabel,
  pluginPermissionDisclosure,
  pluginPrivilegedDeclarations,
  question,
  type ShowMessageBox,
} from './disclosure.ts';
import { mutatePluginPermission, type PluginDrainPorts, type PluginQuiesce } from './quiesced-change.ts';

export interface PluginPermissionReview {
  facts(id: string): PluginPermissionFacts | null;
  /** A grant is confirmed in a box of the host. A denial is in force when this answers. */
  decide(
    id: string,
    capability: string,
    decision: PluginConsentDecision,
    digest: string,
    generation: number,
    window: ShellWindow | null,
  ): Promise<PluginPermissionOutcome>;
}

export interface PluginPermissionReviewPorts extends PluginDrainPorts {
  readonly journal: PluginConsentJournal;
  readonly capabilities: Pick<PluginCapabilityAuthority, 'allowsDeclared' | 'servesDeclared'>;
  /** With its texts resolved. */
  readonly manifest: (id: string) => PluginManifest | null;
  /**
   * Null here makes facts answer null and decide answer 'unavailable', just as a missing manifest
   * does.
   */
  readonly consentSubject: (
    id: string,
    manifest: PluginManifest,
    installationId: string,
  ) => PluginConsentSubject | null;
  /** The plugin's host services that still lack the person's word on another application's credential. */
  readonly credentialsToAllow: (id: string) => readonly string[];
  readonly authorizeCredential: (id: string, localId: string, window: ShellWindow) => Promise<CredentialAuthorization>;
  /**
   * Returns nothing, so throwing is its only way to stop a decision. It is called for the facts
   * and again at each check within decide.
   */
  readonly assertCurrent: () => void;
  readonly quiesce: PluginQuiesce;
  readonly show: ShowMessageBox;
  readonly reportFailure: (failure: FailureInput) => void;
}

/** Tells the person that a decision is in force and will be gone after a restart. */
export function tellDecisionUnsaved(show: ShowMessageBox, window: ShellWindow | null): Promise<number> {
  const texts = {
    title: t('plugins.permissionsTitle'),
    message: t('plugins.permissionUnsaved'),
    detail: t('plugins.permissionUnsavedDetail'),
    buttons: [t('dialogs.continue')],
  };
  // A destroyed window is left out instead of passed on, so the notice is still shown, without an
  // owner.
  return show({ ...question(texts), type: 'warning' }, window && !window.destroyed ? window : undefined);
}

export function createPluginPermissionReview(ports: PluginPermissionReviewPorts): PluginPermissionReview {
  const { journal, capabilities, show } = ports;

  // An undefined answer is an error only while draining, where it would mean changing the
  // permission without the plugin having been stopped. In another phase it passes, so that a
  // release doesn't fail for want of an answer.
  const quiesce: PluginQuiesce = async (notice) => {
    const answer = ports.quiesce(notice);
    if (answer === undefined && notice.phase === 'draining') throw new Error('plugin_permission_review_unavailable');
    return answer;
  };
  // Checks twice that the decision is still current: when the exclusive turn begins, since others
  // may have had theirs first, and inside the change, since draining takes time too. If the first
  // check fails, nothing is drained and the result is false.
  const mutate = (id: string, change: () => boolean, current: () => boolean): Promise<boolean> =>
    ports.exclusive(
      async () => current() && mutatePluginPermission(id, () => current() && change(), { ...ports, quiesce }),
    );

  // Needs both the manifest and the subject, and answers null when either is missing, so callers
  // have a single case to handle.
  function subjectOf(id: string): { manifest: PluginManifest; subject: PluginConsentSubject } | null {
    const manifest = ports.manifest(id);
    const subject = manifest && ports.consentSubject(id, manifest, journal.installationFor(id));
    return manifest && subject && { manifest, subject };
  }

  /** To allow the capability only lets the plugin ask: each flow of a credential has a question of its own. */
  const allows = (id: string, capability: string): boolean =>
    capabilities.allowsDeclared(id, capability) &&
    (capability !== 'external-credential' || ports.credentialsToAllow(id).length === 0);

  // Asks one flow after another and stops at the first cancel: with 'quota' and 'usage' open,
  // cancelling 'quota' leaves 'usage' unasked. An empty list answers 'saved', as nothing is left
  // to allow.
  async function allowCredentials(id: string, window: ShellWindow): Promise<PluginPermissionOutcome> {
    for (const localId of ports.credentialsToAllow(id)) {
      const { outcome } = await ports.authorizeCredential(id, localId, window);
      if (outcome === 'cancelled') return outcome;
    }
    return 'saved';
  }

  // In a row, decision is what the journal holds, or null for none, while permitted is what is in
  // force. The two can differ: 'external-credential' may have a grant and still not be permitted,
  // because one of its flows is open.
  function facts(id: string): PluginPermissionFacts | null {
    ports.assertCurrent();
    const found = subjectOf(id);
    if (!found) return null;
    const { manifest, subject } = found;
    return {
      pluginId: id,
      packageDigest: subject.packageDigest,
      generation: journal.generation(subject.installationId),
      rows: pluginDeclaredCapabilities(manifest).map((capability) => ({
        capability,
        optional: manifest.optionalCapabilities?.includes(capability) ?? false,
        available: capabilities.servesDeclared(id, capability),
        permitted: allows(id, capability),
        decision: journal.current(subject, capability)?.decision ?? null,
      })),
      privileged: pluginPrivilegedDeclarations(manifest),
      durable: journal.durable,
    };
  }

  async function confirmGrant(manifest: PluginManifest, capability: string, window: ShellWindow): Promise<boolean> {
    const texts = {
      title: t('plugins.permissionsTitle'),
      message: t('plugins.grantPermission', { name: pluginLabel(manifest.id, manifest.name), capability }),
      detail: pluginPermissionDisclosure(manifest),
      buttons: [t('plugins.permissionAllow'), t('dialogs.cancel')],
    };
    // The window is checked after the answer as well, so an allow from a box whose window has gone
    // doesn't count.
    return (await show(question(texts), window)) === 0 && !window.destroyed;
  }

  // A record that isn't written counts as 'stale', which makes the change report failure. One that
  // is written but not saved is in force for now and becomes 'unsaved', which decide then tells
  // the person.
  function grant(subject: PluginConsentSubject, capability: string): PluginPermissionOutcome {
    const request = {
      subject,
      capability,
      scope: {},
      decision: 'grant',
      grantSource: 'user',
      userGesture: true,
    } as const;
    const result = journal.record(request);
    if (result.outcome !== 'written') return 'stale';
    return result.saved ? 'saved' : 'unsaved';
  }

  /** Both steps take effect even when they can't be written. The second write carries the first. */
  function deny(subject: PluginConsentSubject, capability: string): PluginPermissionOutcome {
    // Catches the error so that a failing record can't keep the revoke after it from running.
    // Without a throw, the result depends on whether the journal is durable.
    const attempt = (step: () => unknown): boolean => {
      try {
        step();
        return journal.durable;
      } catch (error) {
        ports.reportFailure({
          ownerId: `main:plugins:${subject.pluginId}`,
          operationId: 'plugin.permission.decide',
          code: 'plugin_permission_unsaved',
          message: 'A denial is in force but could not be saved',
          error,
        });
        return false;
      }
    };
    const request = {
      subject,
      capability,
      scope: {},
      decision: 'deny',
      grantSource: 'user',
      userGesture: true,
    } as const;
    // This result is dropped on purpose: the revoke below decides between 'saved' and 'unsaved'.
    // That revoke names the capability, so the plugin's other decisions stay out of it.
    attempt(() => journal.record(request));
    return attempt(() => journal.revoke(subject.installationId, { capability })) ? 'saved' : 'unsaved';
  }

  return {
    facts,
    // Runs from cheap checks to costly ones: declared at all, still current, servable, confirmed,
    // and only then the quiesced change. A failed drain rejects the promise instead of giving an
    // outcome.
    async decide(id, capability, decision, digest, generation, window) {
      const found = subjectOf(id);
      if (!found || !pluginDeclaredCapabilities(found.manifest).some((name) => name === capability)) {
        return 'unavailable';
      }
      const { manifest, subject } = found;
      // Compares the installation with the one found at the start, but the digest and generation
      // with what the caller saw. If the facts showed generation 4 and another process has since
      // made it 5, the answer is 'stale'. The journal is loaded first, or the old 4 would still
      // match.
      const current = (): boolean => {
        ports.assertCurrent();
        // The watch may not have told yet what another process decided.
        journal.load();
        const now = subjectOf(id)?.subject;
        const isSame = now?.installationId === subject.installationId && now.packageDigest === digest;
        return isSame && journal.generation(subject.installationId) === generation;
      };
      // Checked before a box opens, so nobody is asked about facts that are already out of date.
      if (!current()) return 'stale';
      // Only a grant needs a window and a capability that can be served. A denial skips this
      // block, so it works without a window too.
      if (decision === 'grant') {
        if (!capabilities.servesDeclared(id, capability)) return 'unavailable';
        if (!window || window.destroyed) throw new Error('plugin_permission_review_unavailable');
        // The capability itself is already allowed, so only its open flows are asked about. No
        // confirmation, drain or new grant row is needed.
        if (capability === 'external-credential' && capabilities.allowsDeclared(id, capability)) {
          return await allowCredentials(id, window);
        }
        if (!(await confirmGrant(manifest, capability, window))) return 'cancelled';
      }
      // Stays 'stale' if mutate never reaches the change, for instance because the facts moved
      // while the confirmation box was open.
      let outcome = 'stale' as PluginPermissionOutcome;
      const change = (): boolean => {
        outcome = (decision === 'grant' ? grant : deny)(subject, capability);
        return outcome !== 'stale';
      };
      await mutate(id, change, current);
      if (outcome === 'unsaved') await tellDecisionUnsaved(show, window);
      // Flows are asked about only after a grant that was saved. An 'unsaved' grant is answered as
      // such, after its notice.
      const isForFlows = capability === 'external-credential' && decision === 'grant' && outcome === 'saved';
      return isForFlows && window ? await allowCredentials(id, window) : outcome;
    },
  };
}

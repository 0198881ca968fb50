/*
 * Connects the removal of plugins to the host by setting ports, which is why the returned feature
 * is empty. The installation receives the steps that settle secrets and buffers, while the manager
 * receives the evidence inspector, the workspace guard and the uninstall itself. Whatever the user
 * must agree to goes through one warning dialog, where only the first button counts as consent. An
 * uninstall calls back into the functions here to disclose its impact, confirm lost data and
 * forget migration leftovers.
 */
import path from 'node:path';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { ShellWindow } from '#contracts/shared/shell/index.ts';
import type { PluginInstallation } from '../../../plugin-host/manager/installation.ts';
import type { UpdateImpact } from '../../../plugin-host/packages/updates/rules/impact.ts';
import {
  finishPluginUninstallBuffers,
  settlePluginUninstallBuffers,
} from '../../../plugin-host/packages/removal/buffer-retention.ts';
import {
  createPluginUninstallEvidenceInspector,
  settlePluginUninstallSecretEvidence,
} from '../../../plugin-host/packages/removal/evidence.ts';
import { explainRemovalFailure } from '../../../plugin-host/packages/removal/refusals.ts';
import { uninstallPluginPackage } from '../../../plugin-host/packages/removal/uninstall.ts';
import type { PluginSchemaRuntime } from '../../../plugin-host/packages/migration/schema-runtime.ts';
import type { PluginPrivateListenerSupervisor } from '../../../plugin-host/runtime/listeners/supervisor.ts';
import { question } from '../../../plugin-host/permissions/disclosure.ts';
import type { HostFeature } from '../../feature.ts';
import type { PluginHostServices } from '../feature.ts';

/** Uninstalls, their recovery, and the room that sessions hold for plugins' documents. */
export function composeRemoval(
  host: PluginHostServices,
  installation: PluginInstallation,
  schemas: PluginSchemaRuntime,
  listeners: PluginPrivateListenerSupervisor,
): HostFeature {
  const { manager, workspaces, secrets, registry, contexts, shell } = host;
  const { machineFile, packageFolds } = secrets;
  // Passed as a function, so that unsaved buffers are counted at the time of an inspection and not
  // at wiring.
  const liveBuffers = (id: string): number => workspaces.documentReservations.dirtyBuffers(id);
  const inspect = createPluginUninstallEvidenceInspector(
    path.dirname(manager.dir),
    machineFile,
    liveBuffers,
    packageFolds,
  );

  // Prefers the window that sent the request, then the first listed one. Null means that there is
  // nobody to ask.
  function askingWindow(): ShellWindow | null {
    const page = contexts.sender();
    return (page && registry.windowFor(page)) ?? registry.list()[0] ?? null;
  }

  // True only for button 0, the action; cancel is button 1. Without a window no dialog is shown
  // and the answer is no.
  async function confirm(message: string, detail: string, action: string): Promise<boolean> {
    const window = askingWindow();
    const asked = question({
      title: t('pluginErrors.removalTitle'),
      message,
      detail,
      buttons: [action, t('dialogs.cancel')],
    });
    return window !== null && (await shell.messageBox({ ...asked, type: 'warning' }, window)) === 0;
  }

  // Consent is given as the digest of the impact that was shown, so it belongs to that impact and
  // not to removal in general. Null means declined.
  async function disclose(id: string, { takes, digest }: UpdateImpact): Promise<string | null> {
    // The inner `id` names the thing that a consumer loses and hides the plugin's own `id` inside
    // this callback.
    const losses = takes.map(
      ({ consumerId: consumer, kind, id }) => `• ${t('dialogs.pluginUpdateImpactLoss', { consumer, kind, id })}`,
    );
    const message = t(takes.length > 0 ? 'pluginErrors.removalImpact' : 'pluginErrors.removalOfOpenInput', { id });
    return (await confirm(message, losses.join('\n'), t('pluginErrors.removeAnyway'))) ? digest : null;
  }

  async function settlePrivateListeners(id: string): Promise<boolean> {
    // Closures are checked again first, so that the user is asked only about those still unknown
    // afterwards.
    await listeners.recheckClosures(id);
    const unseen = listeners.closureUnknown(id);
    // With nobody to ask, the removal is refused.
    if (unseen.length === 0 || !askingWindow()) return true;
    const detail = t('pluginErrors.removalOfListenerDetail');
    if (!(await confirm(t('pluginErrors.removalOfListener', { id }), detail, t('pluginErrors.removeAnyway'))))
      return false;
    // Goes by the list taken before the question, so the consent covers the closures it was asked
    // for.
    for (const closure of unseen) listeners.acknowledgeClosureUnknown(id, closure.id);
    return true;
  }

  // What is left over goes when its time is up, so a failure here must not hold up the removal.
  const forgetMigrations = (id: string): Promise<void> =>
    schemas.forget(id).catch((error: unknown) =>
      host.reportFailure({
        ownerId: `main:plugins:${id}`,
        operationId: 'plugin.uninstall',
        code: 'plugin_migration_backup_kept',
        message: 'What migrations kept of a removed plugin could not be removed',
        error,
      }),
    );

  installation.usePorts({
    settlements: {
      // Uses the same `packageFolds` as the inspector above, so that inspecting and settling go by
      // one rule.
      settleSecrets: (record, userDataDir, buffers) =>
        settlePluginUninstallSecretEvidence(record, userDataDir, buffers, packageFolds),
      settleBuffers: settlePluginUninstallBuffers,
      finishBuffers: finishPluginUninstallBuffers,
      // Not awaited: recovery goes on while the leftovers are deleted. `forgetMigrations` reports
      // its own failure, so no rejection is left unhandled.
      forgetRecovered(id) {
        manager.forgetUninstalled(id);
        void forgetMigrations(id);
      },
    },
  });
  // Read from the disk: an earlier run can have left them, and agents' features may not be loaded.
  manager.onUninstallWorkspaceGuard = async (_id, installationId) => {
    const { agentCapacityStores } = await import('../agents/compose-agent-containment.ts');
    const { heldWorkspaces } = await import('../../../agents/containment/capacity/held.ts');
    const { recoveries } = await heldWorkspaces(agentCapacityStores(host.userDataDirectory));
    // Compared by installation and not by plugin id: a recovery held under another installation id
    // doesn't count for this one.
    return recoveries.some((pending) => pending.installationId === installationId);
  };
  manager.usePorts({
    documentSlots: workspaces,
    settlePrivateListeners,
    uninstallEvidence: { inspect },
    // The `id` is taken out of the options because the callbacks below need it, and is then passed
    // on with the rest.
    uninstallPluginPackage: ({ id, ...options }) =>
      uninstallPluginPackage({
        ...options,
        id,
        installs: installation.installs,
        disclose: (impact) => disclose(id, impact),
        // A separate question from the impact: agreeing to what other plugins lose doesn't yet
        // agree to discarding this plugin's data.
        confirmDiscard: () =>
          confirm(
            t('pluginErrors.dataNotKept', { id }),
            t('pluginErrors.dataNotKeptDetail'),
            t('pluginErrors.removeAndDiscard'),
          ),
        forgetMigrations: () => forgetMigrations(id),
      }).catch((error: unknown) => {
        // Still a failure for the caller, only with the error replaced by its explained form.
        throw explainRemovalFailure(error);
      }),
  });
  return {};
}

/** Installing and removing a package, with the questions and notices around it. */
import type { PluginRetentionChoice } from '#contracts/shared/channels/plugins/plugins.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { canExecutePlugin } from '#core/shared/plugin-api/activation/code-preparation.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import { chooseDialog } from '../../ui/dialogs/choose-dialog.ts';
import { pluginName } from './catalogue-text.ts';
import type { PluginAdministration } from './contract.ts';

/**
 * Never rejects over a failed installation; the person gets a notice instead. If one package of
 * several fails to reload, those before it keep their notices and those after it are not handled.
 */
export async function installPluginPackages(
  kind: 'zip' | 'folder',
  { api, host, notify }: PluginAdministration,
): Promise<void> {
  try {
    const installed = await (kind === 'zip' ? api.pluginsInstallZip() : api.pluginsInstallFolder());
    // Brings the answers to one shape: nothing gives no round, a single entry gives one, and an
    // array is flattened into its entries.
    for (const entry of [installed ?? []].flat()) {
      // A plugin that is already running has to be reloaded, or the window would go on with the
      // code it started before the installation.
      if (host.isActive(entry.id)) await host.reload(entry.id);
      notify(
        t(canExecutePlugin(entry) ? 'plugins.installed' : 'plugins.installedBlocked', { name: pluginName(entry) }),
      );
    }
  } catch (error) {
    notify(t('plugins.installError', { error: pluginErrorText(error) }), true);
  }
}

/** Answers false when the person left one of the two questions, and nothing was asked of the host. */
export async function uninstallPlugin(id: string, { api, host, notify }: PluginAdministration): Promise<boolean> {
  const secrets = await choosePluginUninstallSecretOutcome(id);
  // The second question is put only after the first was answered.
  const buffers = secrets && (await choosePluginUninstallBufferOutcome());
  if (!secrets || !buffers) return false;
  let isRemoved = false;
  try {
    isRemoved = await api.pluginsUninstall(id, secrets, buffers);
  } catch (error) {
    notify(t('plugins.removeError', { error: pluginErrorText(error) }), true);
  }
  // Runs after a failure too. If the call threw or answered false, the plugin is still installed
  // and is reloaded; otherwise the window is synchronized before the removal is announced. An
  // error from either step goes to the caller.
  await (isRemoved ? host.syncEnabled() : host.reload(id));
  if (isRemoved) notify(t('plugins.removed', { name: id }));
  // True means that both questions were answered, not that the plugin is gone.
  return true;
}

function choosePluginUninstallSecretOutcome(id: string): Promise<PluginRetentionChoice | null> {
  return chooseOutcome('Secrets', t('dialogs.removePluginMessage', { id }), t('dialogs.removePluginDetail'));
}

function choosePluginUninstallBufferOutcome(): Promise<PluginRetentionChoice | null> {
  return chooseOutcome('Buffers', t('dialogs.removePluginBuffersMessage'));
}

/**
 * `of` completes the label keys: with `Secrets` the first option reads
 * `dialogs.removePluginRetainSecrets`. Dismissing the dialog gives null, so callers can test the
 * answer for truth.
 */
async function chooseOutcome(
  of: 'Secrets' | 'Buffers',
  question: string,
  hint?: string,
): Promise<PluginRetentionChoice | null> {
  const answer = await chooseDialog<PluginRetentionChoice | 'cancel'>(question, {
    hint,
    options: [
      { id: 'retain', label: t(`dialogs.removePluginRetain${of}`), primary: true },
      { id: 'export', label: t(`dialogs.removePluginExport${of}`) },
      { id: 'discard', label: t(`dialogs.removePluginDiscard${of}`), danger: true },
    ],
    dismissId: 'cancel',
  });
  return answer === 'cancel' ? null : answer;
}

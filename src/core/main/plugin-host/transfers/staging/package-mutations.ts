import type { PluginManager } from '../../manager/plugin-manager.ts';
import type { PluginRemoteStagingJournal } from './journal.ts';

type Plugins = Pick<PluginManager, 'hostServiceEffectSubject' | 'consent' | 'onRemoteStagingMutation'>;

/** Throws while remote stages need the package. Answers what releases the hold. */
export function holdRemoteStagingMutation(
  plugins: Pick<Plugins, 'hostServiceEffectSubject' | 'consent'>,
  journal: PluginRemoteStagingJournal,
  pluginId: string,
  kind: 'update' | 'uninstall',
): () => void {
  let packageDigest: string | undefined;
  try {
    ({ packageDigest } = plugins.hostServiceEffectSubject(pluginId));
  } catch {
    // A plugin that is switched off. Nothing then proves which package the stages belong to.
  }
  return journal.holdInstallationMutation(plugins.consent.installationFor(pluginId), { kind, packageDigest });
}

/** Until the lifecycle ends, no package is removed while one of its uploads is staged remotely. */
export function bindRemoteStagingPackageMutations(
  plugins: Plugins,
  journal: PluginRemoteStagingJournal,
  lifecycle: { own(end: () => void): unknown },
): void {
  plugins.onRemoteStagingMutation = (pluginId, kind) => holdRemoteStagingMutation(plugins, journal, pluginId, kind);
  lifecycle.own(() => {
    plugins.onRemoteStagingMutation = undefined;
    journal.close();
  });
}

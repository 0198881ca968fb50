/*
 * Shows the app's versions in a dialog and saves a support bundle, both by way of the host, of
 * which each function asks for just the methods it uses.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { resourceScopeDiagnosticsSnapshot } from '#core/shared/lifecycle/resource-scope-snapshot.ts';
import { aboutDialog } from '../ui/dialogs/about-dialog.ts';

/** "Chrome/156.0.8078.159" as a name and a version. */
function engineOf(text: string): { readonly name: string; readonly version: string } {
  // A text without a slash gives an empty version, and anything after a second slash is dropped.
  const [name = '', version = ''] = text.split('/');
  return { name, version };
}

export async function showAbout(host: Pick<HostApi, 'appVersions' | 'clipboardWriteText'>): Promise<void> {
  const { version, commit, engine, runtime, platform, arch } = await host.appVersions();
  const components = [engineOf(engine), { name: 'Node.js', version: runtime }];
  await aboutDialog({ version, commit, components, platform, architecture: arch }, (summary) => {
    // The callback returns nothing to wait for, so a failed copy has to be caught here or it would
    // be an unhandled rejection.
    host.clipboardWriteText(summary).catch((error: unknown) => console.error('[about] copying failed:', error));
  });
}

export async function saveSupportBundle(
  host: Pick<HostApi, 'exportSupportBundle'>,
  notify: (message: string) => void,
): Promise<void> {
  const answer = await host.exportSupportBundle({ ...resourceScopeDiagnosticsSnapshot() });
  // Only a saved bundle is announced.
  if (answer.ok) notify(t('about.supportBundleSaved', { path: answer.path }));
}

/*
 * Wires the web preview channels to the host's services and ties their life to the windows. The
 * previews made by the first registration are passed to the second, so the resource channels work
 * on the same set. A window that goes releases its own previews, and the shutdown disposes of the
 * rest.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { registerWebPreviewIpc, registerWebPreviewResourcesIpc } from '../ipc/application/web-preview-channels.ts';
import type { HostFeature, HostServices } from './feature.ts';
import { authorizeWebPreviewConsumer } from './plugin-ports.ts';

/** Shows the pages of local servers in tabs, and hands what a person took from them to an agent's plugin. */
export function composeWebPreview(host: HostServices): HostFeature {
  const { channels, questions, contexts, registry, settings, shell, plugins } = host;
  const previews = registerWebPreviewIpc(channels, {
    questions,
    run: (owner, work) => contexts.run(owner, work),
    windowFor: (owner) => registry.windowFor(owner),
    openExternal: (href) => shell.openExternal(href),
    // One file is handed on: the first path of the answer. No answer or an empty list becomes
    // null.
    chooseFile: async (window) => (await shell.openDialog({ title: t('webPreview.chooseFile') }, window))?.[0] ?? null,
    // Read from the settings at each call, so a changed setting counts without registering again.
    enabled: () => settings.get()['workbench.webPreview'],
  });
  registerWebPreviewResourcesIpc(channels, previews, {
    authorize: (page, principal) => authorizeWebPreviewConsumer(host, page, principal),
    sealImage: (page, principal, png) => plugins.sealWebPreviewImage(page, principal, png),
  });
  return { releaseWindow: (page) => previews.release(page), shutdown: { lifecycle: () => previews.dispose() } };
}

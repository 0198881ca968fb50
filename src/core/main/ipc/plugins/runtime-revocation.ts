/*
 * Binds the plugin manager's two signals to the cleanup of running plugins: a revoked plugin is
 * retired for each current owner page, and a retired product declaration retires all active
 * plugins and stops the containers. Steps are started without waiting, and their failures go to
 * the report. The returned function ends the binding.
 */
import type { Page } from '#contracts/shared/shell/index.ts';

export interface RevocablePlugins {
  onProductDeclarationRetired: (() => void) | undefined;
  attachRevoker(revoker: { revoke(pluginId: string): void }): unknown;
}

export interface RuntimeRevocationPorts {
  readonly report: (error: unknown) => void;
  readonly invalidate: (sender: Page, pluginId: string) => unknown;
  readonly revoke: (sender: Page, pluginId: string) => unknown;
  readonly resources: { owners(): readonly { readonly sender: Page }[] };
  readonly principals: { activePluginIds(sender: Page): readonly string[] };
  readonly stopContainers: () => unknown;
}

/** Retires a plugin in every window when its authority is revoked, and all when the product's packages change. */
export function bindPluginRuntimeRevocation(plugins: RevocablePlugins, ports: RuntimeRevocationPorts): () => void {
  if (plugins.onProductDeclarationRetired) throw new Error('plugin_runtime_revocation_already_bound');
  let active = true;
  const attempt = (step: () => unknown): void => {
    // Turns a synchronous throw into a rejection as well, so one failing step does not keep the
    // next from starting.
    Promise.try(step)
      .catch(ports.report)
      // A report that fails has nobody left to tell.
      .catch(() => {});
  };
  const retire = (sender: Page, pluginId: string): void => {
    attempt(() => ports.invalidate(sender, pluginId));
    attempt(() => ports.revoke(sender, pluginId));
  };
  // Empty after unbinding. The attached revoker is not detached, so this is what makes it do
  // nothing from then on.
  const senders = (): Page[] => (active ? ports.resources.owners().map(({ sender }) => sender) : []);
  const retireAll = (): void => {
    for (const sender of senders()) for (const id of ports.principals.activePluginIds(sender)) retire(sender, id);
    if (active) attempt(ports.stopContainers);
  };
  plugins.attachRevoker({ revoke: (pluginId) => senders().forEach((sender) => retire(sender, pluginId)) });
  plugins.onProductDeclarationRetired = retireAll;
  return () => {
    active = false;
    // Clears the slot only while it still holds this binding's function, so a later binding is not
    // removed.
    if (plugins.onProductDeclarationRetired === retireAll) plugins.onProductDeclarationRetired = undefined;
  };
}

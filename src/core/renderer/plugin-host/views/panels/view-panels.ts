/*
 * Answers a plugin's request to register a side panel by checking the id against the manifest's
 * declared panels and handing the dock's port a registration. Mounting waits until the port calls
 * `render` with a body; `onShow` then tells the plugin through a message that carries the same
 * view id.
 */
import { pluginDeclaredPanels } from '#contracts/plugin-api/views/declarations.ts';
import type { ViewHost, ViewHostFacet } from '../host/contract.ts';

/** The side panels that a running plugin has bound. Each is mounted when the dock first gives it a body. */
export class ViewPanels implements ViewHostFacet {
  readonly messages: NonNullable<ViewHostFacet['messages']> = {
    'panel-register': ({ panelId }) => this.registerPanel(panelId),
  };
  readonly #host: ViewHost;
  readonly #registered = new Set<string>();

  constructor(host: ViewHost) {
    this.#host = host;
  }

  registerPanel(panelId: string): void {
    const host = this.#host;
    const { ports } = host;
    const declared = pluginDeclaredPanels(ports.manifest).find(({ id }) => id === panelId);
    if (!declared) return ports.onViolation(`${ports.pluginId} registered an undeclared side panel: ${panelId}`);
    // A repeated request stops here, before a second view id is minted or a second registration is
    // made.
    if (this.#registered.has(panelId)) return;
    const viewId = host.names.mint(panelId);
    const registration = ports.registerSidePanel({
      id: panelId,
      title: declared.title,
      icon: declared.icon,
      render: (body) => void host.mount(viewId, body, { kind: 'panel', key: panelId }),
      onShow: () => ports.post({ type: 'view-shown', viewId }),
    });
    this.#registered.add(panelId);
    host.register(registration);
  }
}

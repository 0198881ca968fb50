/** The page of one visual session or render, with all that ends with it: its partition, its port and its slots. */
import { PLUGIN_VISUAL_SCHEME } from '#contracts/plugin-api/contracts/schemes.ts';
import { declaredPluginArtifactKinds } from '#contracts/plugin-api/packages/artifacts/references.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import {
  VISUAL_PORT_CHANNEL,
  type VisualHostMessage,
  type VisualSlotUrls,
} from '#contracts/plugin-api/views/visuals/port.ts';
import { isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { IsolatedPage, Port, Session } from '#contracts/shared/shell/index.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { VisualHostPorts, VisualOwner } from './contract.ts';
import { VISUAL_LOAD_TIMEOUT_MS } from './limits.ts';
import { pluginVisualOrigin, pluginVisualRespond, type PluginVisualSlotTable, type VisualSlotFill } from './serving.ts';
import type { VisualPageSetup } from './session-policy.ts';

export interface VisualSurfaceSetup extends VisualPageSetup, VisualOwner {
  /** The id of the session or render. */
  readonly owner: string;
  readonly manifest: PluginManifest;
}

type LoadablePage = IsolatedPage & { load(url: string): Promise<void> };

/** Null for a page that did not load in time, or whose process can't be named. */
export async function loadedVisualPid(
  load: Promise<void>,
  getPid: () => Promise<number | null>,
  clock: Clock,
  timeoutMs = VISUAL_LOAD_TIMEOUT_MS,
): Promise<number | null> {
  const late = Promise.withResolvers<null>();
  const cancel = clock.after(timeoutMs, () => late.resolve(null));
  const pid = await Promise.race([load.then(getPid).catch(() => null), late.promise]);
  cancel();
  return isWholeNumber(pid, 1) ? pid : null;
}

export class VisualSurface<Page extends LoadablePage = LoadablePage> {
  readonly page: Page;
  /** Known once the page has been proved to be alone in it. */
  pid: number | null = null;
  readonly #ports: VisualHostPorts;
  readonly #slots: PluginVisualSlotTable;
  readonly #setup: VisualSurfaceSetup;
  readonly #session: Session;
  #port: Port | undefined;
  #closed = false;

  constructor(
    ports: VisualHostPorts,
    slots: PluginVisualSlotTable,
    setup: VisualSurfaceSetup,
    createPage: (session: Session) => Page,
  ) {
    this.#ports = ports;
    this.#slots = slots;
    this.#setup = setup;
    const { pluginId, windowId } = setup;
    const kinds = declaredPluginArtifactKinds(setup.manifest);
    this.#session = ports.shell.session(setup.partition);
    try {
      this.#session.filter((url) => url.startsWith(`${pluginVisualOrigin(pluginId)}/`));
      this.#session.serve(PLUGIN_VISUAL_SCHEME, ({ url }) =>
        pluginVisualRespond(url, {
          ...setup,
          slots,
          assetKind: (path) => kinds.get(path),
          readAsset: (id, path) => ports.readAsset(id, path),
          async readSlot({ ref, maxBytes }) {
            const bytes = await ports.readResource(windowId, pluginId, ref, maxBytes);
            return bytes === 'too-large' ? null : bytes;
          },
        }),
      );
      this.page = createPage(this.#session);
    } catch (error) {
      this.#session.release();
      throw error;
    }
  }

  get closed(): boolean {
    return this.#closed;
  }

  /** `toServed` gives an address the form in which this page can load it. */
  bind(fills: readonly VisualSlotFill[], toServed: (url: string) => string): VisualSlotUrls {
    const { pluginId, partition, owner } = this.#setup;
    const urlOf = (fill: VisualSlotFill): string => toServed(this.#slots.bind({ ...fill, pluginId, partition, owner }));
    return Object.fromEntries(fills.map((fill) => [fill.slotId, urlOf(fill)]));
  }

  /** Answers the page's process. */
  load(): Promise<number | null> {
    return loadedVisualPid(this.page.load(this.#setup.documentUrl), () => this.page.processId(), this.#ports.clock);
  }

  /** Hands the page its port. `lost` may be told more than once, but never after `close`. */
  connect(receive: (message: unknown) => void, lost: () => void): void {
    const [port, pagePort] = this.#ports.shell.channel();
    const tellLost = (): void => {
      if (!this.#closed) lost();
    };
    this.#port = port;
    this.page.onGone(tellLost);
    this.page.on('destroyed', tellLost);
    port.onClose(tellLost);
    port.onMessage((message, along) => {
      for (const stray of along) stray.close();
      receive(message);
    });
    port.start();
    this.page.sendPorts(VISUAL_PORT_CHANNEL, null, [pagePort]);
  }

  post(message: VisualHostMessage): void {
    this.#port?.post(message);
  }

  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    this.#slots.revoke(this.#setup.owner);
    this.#port?.close();
    this.#session.release();
    this.page.close();
  }
}

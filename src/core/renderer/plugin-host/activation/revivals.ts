interface RevivedHost {
  isActive(pluginId: string): boolean;
  reload(pluginId: string): Promise<void>;
}

/** Starts plugins anew that are down when their work falls due: nobody may be there to ask for another try. */
export class PluginRevivals {
  readonly #host: RevivedHost;
  readonly #running = new Map<string, Promise<void>>();

  constructor(host: RevivedHost) {
    this.#host = host;
  }

  /** Those who ask together share one start: a second would stop the plugin under the work of the first. */
  async revive(pluginId: string): Promise<void> {
    if (this.#host.isActive(pluginId)) return;
    const running =
      this.#running.get(pluginId) ??
      this.#host
        .reload(pluginId)
        .catch(() => undefined)
        .finally(() => this.#running.delete(pluginId));
    this.#running.set(pluginId, running);
    await running;
  }
}

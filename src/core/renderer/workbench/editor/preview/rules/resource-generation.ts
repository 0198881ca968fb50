import { packageSources, type StagedResource } from './registry.ts';

/** What a node tree of one plugin may show. */
export interface DrawingResources {
  imageUrl?(resource: StagedResource): string | undefined;
  /** False once the drawing was replaced. */
  isCurrent?(): boolean;
}

const keyOf = (pluginId: string, { handle, revision }: StagedResource): string =>
  [pluginId, handle, revision].join('\0');

/** What one drawing of an element holds, until the next one takes its place. */
export class MarkdownResourceGeneration {
  readonly #owner = new AbortController();
  readonly signal = this.#owner.signal;
  /** Taken from the plugins' sources when their answers were checked. */
  readonly #described = new Map<string, Blob>();
  /** Several rules of a plugin, or the pages of embeds, may stage the same image. */
  readonly #addresses = new Map<string, { readonly url: string; holders: number }>();

  get isReleased(): boolean {
    return this.signal.aborted;
  }

  release(): void {
    this.#owner.abort();
    this.#described.clear();
  }

  hold(held: { release(): unknown }): void {
    if (this.isReleased) held.release();
    else this.signal.addEventListener('abort', () => void held.release(), { once: true });
  }

  describe(pluginId: string, resource: StagedResource): { readonly bytes: number; readonly mime: string } | undefined {
    const key = keyOf(pluginId, resource);
    const blob = this.#described.get(key) ?? packageSources.get(pluginId)?.source.read(resource);
    if (!blob || this.isReleased) return undefined;
    this.#described.set(key, blob);
    return { bytes: blob.size, mime: blob.type };
  }

  scopeFor(pluginId: string) {
    return {
      reserve: (entry: StagedResource): boolean => {
        const key = keyOf(pluginId, entry);
        const blob = this.#described.get(key);
        if (!blob) return false;
        const address = this.#addresses.get(key) ?? { url: URL.createObjectURL(blob), holders: 0 };
        address.holders += 1;
        this.#addresses.set(key, address);
        return true;
      },
      publish: (): boolean => !this.isReleased,
      close: (entry: StagedResource): void => {
        const key = keyOf(pluginId, entry);
        const address = this.#addresses.get(key);
        if (!address || --address.holders > 0) return;
        this.#addresses.delete(key);
        URL.revokeObjectURL(address.url);
      },
    };
  }

  resourcesFor(pluginId: string): DrawingResources {
    return {
      imageUrl: (resource) => this.#addresses.get(keyOf(pluginId, resource))?.url,
      isCurrent: () => !this.isReleased,
    };
  }
}

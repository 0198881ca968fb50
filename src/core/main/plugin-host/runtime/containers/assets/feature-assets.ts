/*
 * Serves the features that a session declared, at addresses fixed when the session is published. A
 * read looks up its address, passes through `PluginContainerAssetReads`, and only then asks the
 * session for the source, which must fit the size limit and pass the linkage check. After
 * `dispose` no address is found and no read gives a text.
 */
import { pluginFeatureAssetUrl } from '#contracts/plugin-api/features/addresses.ts';
import { PLUGIN_CONTAINER_FRAME_LIMITS } from '#contracts/plugin-api/workers/container.ts';
import { PluginContainerAssetReads } from './asset-reads.ts';

export interface PluginFeatureSources {
  readonly ids: readonly string[];
  readSource(id: string): Promise<string | null> | string | null;
}

/** Null for a module that links to nothing it may not; `builtinStd` is given for a product's plugins only. */
export type ModuleLinkageCheck = (source: string, builtinStd?: string) => string | null;

export interface PluginSessionFeatures {
  readonly origin: string;
  readonly sessionId: string;
  readonly generation: string;
  readonly features: PluginFeatureSources;
  readonly builtinStd?: string | undefined;
  readonly linkageViolation: ModuleLinkageCheck;
}

interface FeaturePin {
  readonly id: string;
  readonly length: number;
}

/** The declared feature entries of one session, served as long as it lives. */
export class PluginSessionFeatureAssets {
  readonly #session: PluginSessionFeatures;
  readonly #pins: ReadonlyMap<string, FeaturePin>;
  readonly #reads: PluginContainerAssetReads;

  constructor(session: PluginSessionFeatures) {
    const { origin, sessionId, generation, features } = session;
    // No size is recorded for a feature, so `length` is an upper limit here, not the exact length
    // that a runtime's pin holds.
    const length = PLUGIN_CONTAINER_FRAME_LIMITS.sourceBytes;
    this.#session = session;
    this.#pins = new Map(
      features.ids.map((id) => [pluginFeatureAssetUrl(origin, sessionId, generation, id), { id, length }]),
    );
    this.#reads = new PluginContainerAssetReads(this.#pins.values());
  }

  has(url: string): boolean {
    return !this.#reads.retired && this.#pins.has(url);
  }

  async read(url: string, current: () => boolean): Promise<string | null> {
    const pin = this.#pins.get(url);
    if (!pin || this.#reads.retired || !current()) return null;
    const { features, builtinStd, linkageViolation } = this.#session;
    return this.#reads.read(pin, this, async (signal) => {
      // Runs on both sides of the wait for the source, since the session can end or the caller
      // retire meanwhile.
      const assertCurrent = (): void => {
        if (signal.aborted || this.#reads.retired || !current()) throw new Error('plugin_feature_retired');
      };
      assertCurrent();
      const source = await features.readSource(pin.id);
      assertCurrent();
      // An empty source counts as a missing one. Size is measured in UTF-8 bytes, which can exceed
      // the number of characters.
      if (!source || Buffer.byteLength(source) > pin.length) return null;
      return linkageViolation(source, builtinStd) === null ? source : null;
    });
  }

  dispose(): void {
    this.#reads.clear();
  }
}

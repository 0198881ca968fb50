import { realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { PluginContainerAssetReads } from './asset-reads.ts';
import { pluginBuiltinStdAssets, pluginBuiltinStdDirectory } from './builtin-library.ts';
import { type ModuleLinkageCheck, type PluginFeatureSources, PluginSessionFeatureAssets } from './feature-assets.ts';
import { type AssetPin, digestOf, readPinnedContainerAsset } from './pinned-reads.ts';
import { capturePluginRuntimePublication, type PluginRuntimeAssets } from './runtime-publication.ts';

export interface PluginContainerAssetSources {
  /** Where the build put the runtimes, and what it recorded of them. */
  readonly runtimeDirectory: string;
  readonly runtimes: PluginRuntimeAssets;
  readonly linkageViolation: ModuleLinkageCheck;
}

/** What one session may load. */
export interface PluginSessionModules {
  readonly sessionId: string;
  readonly generation: string;
  /** The entry module's text. */
  readonly source: string;
  readonly features?: PluginFeatureSources | undefined;
  readonly builtinStd?: string | undefined;
}

interface PinnedFile extends AssetPin {
  readonly directory: string;
  readonly file: string;
}

interface PublishedSession {
  readonly entryUrl: string;
  readonly source: string;
  readonly features: PluginSessionFeatureAssets;
}

const NO_FEATURES: PluginFeatureSources = { ids: [], readSource: () => null };

/** All the modules that one container's origin serves: the runtimes, the built-in library, and those of its sessions. */
export class PluginContainerOriginAssets {
  readonly origin: string;
  readonly #linkageViolation: ModuleLinkageCheck;
  readonly #files = new Map<string, PinnedFile>();
  readonly #reads: PluginContainerAssetReads;
  readonly #sessions = new Set<PublishedSession>();

  /** Throws when the records of the runtimes are inconsistent: no plugin could start in such a container. */
  constructor(origin: string, { runtimeDirectory, runtimes, linkageViolation }: PluginContainerAssetSources) {
    const publication = capturePluginRuntimePublication(origin, runtimes);
    if (!publication) throw new Error('plugin_runtime_identity_invalid');
    for (const entry of publication) this.#files.set(entry.url, { ...entry, directory: runtimeDirectory });
    const directory = pluginBuiltinStdDirectory(runtimeDirectory);
    for (const [url, asset] of pluginBuiltinStdAssets(origin)) this.#files.set(url, { ...asset, directory });
    this.origin = origin;
    this.#linkageViolation = linkageViolation;
    this.#reads = new PluginContainerAssetReads(this.#files.values());
  }

  /** Serves a session's entry, under the digest of its text, and its features. Answers how to end that. */
  publishSession({
    sessionId,
    generation,
    source,
    features = NO_FEATURES,
    builtinStd,
  }: PluginSessionModules): () => void {
    if (this.#reads.retired) return () => {};
    const { origin } = this;
    const linkageViolation = this.#linkageViolation;
    const session: PublishedSession = {
      entryUrl: `${origin}/entry/${sessionId}/${generation}/${digestOf(source)}.mjs`,
      source,
      features: new PluginSessionFeatureAssets({
        origin,
        sessionId,
        generation,
        features,
        builtinStd,
        linkageViolation,
      }),
    };
    this.#sessions.add(session);
    return () => {
      this.#sessions.delete(session);
      session.features.dispose();
    };
  }

  has(url: string): boolean {
    return this.#files.has(url) || this.#sessionOf(url) !== undefined;
  }

  async readAsync(url: string, current: () => boolean): Promise<string | null> {
    if (!current()) return null;
    const pinned = this.#files.get(url);
    if (pinned) return this.#reads.read(pinned, this, (signal) => readFile(pinned, signal, current));
    const session = this.#sessionOf(url);
    if (!session) return null;
    return session.entryUrl === url ? session.source : session.features.read(url, current);
  }

  dispose(): void {
    this.#reads.clear();
    this.#files.clear();
    for (const { features } of this.#sessions) features.dispose();
    this.#sessions.clear();
  }

  #sessionOf(url: string): PublishedSession | undefined {
    return this.#sessions.values().find(({ entryUrl, features }) => entryUrl === url || features.has(url));
  }
}

/** The application itself may lie behind a link; nothing below its directory may. */
async function readFile(pinned: PinnedFile, signal: AbortSignal, current: () => boolean): Promise<string | null> {
  const assertCurrent = (): void => {
    if (!current()) throw new Error('plugin_asset_retired');
  };
  return readPinnedContainerAsset(join(await realpath(pinned.directory), pinned.file), pinned, {
    signal,
    assertCurrent,
  });
}

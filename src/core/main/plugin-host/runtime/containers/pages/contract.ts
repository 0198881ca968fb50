import type { Port } from '#contracts/shared/shell/index.ts';
import type { PluginSessionModules } from '../assets/origin-assets.ts';

/** Describes the page of one failure domain. */
export interface PluginContainerSpawnSpec {
  readonly containerId: string;
  readonly partition: string;
  /** The container's id without its dashes: the host of its origin. */
  readonly host: string;
  readonly product: boolean;
  /** The plugin that caused the start. */
  readonly pluginId?: string | undefined;
  /** The placement's own flag. */
  readonly logicalProduct: boolean;
  readonly containment: string;
}

export interface PluginContainerFacts {
  readonly partition: string;
  readonly sandboxed: boolean;
}

/** A container's page, as its supervisor holds it. */
export interface PluginContainerProcess {
  /** The page's process id, once its loader has announced itself; 0 when that can't be read, which no proof accepts. */
  readonly ready: Promise<number>;
  /** One frame to the loader. Throws when the page is gone. */
  post(message: unknown, ports?: readonly Port[]): void;
  /** Every frame of the loader, unchecked. */
  onMessage(listener: (message: unknown) => void): void;
  /** Once, when the page ends by itself or never starts; not after `kill`. The page is then retired without being told to. */
  onGone(listener: (reason: string) => void): void;
  kill(): void;
  /** Settles when the page's process is gone; rejects when it could not be ended. */
  readonly stopped: Promise<void>;
  /** Serves a session's modules from the container's origin until the answered function is called. */
  publishSession(modules: PluginSessionModules): () => void;
  /** A round trip through the page's main thread; nothing while none can be made. */
  ping(): Promise<void> | undefined;
  facts(): PluginContainerFacts;
  /** Opens the developer tools, once. Absent where they are not allowed. */
  inspect?(): void;
}

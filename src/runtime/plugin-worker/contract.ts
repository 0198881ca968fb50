/** What the system's runtimes hand to a plugin's entry, and what they and the container's loader say to each other. */
import type { PluginMessage } from '#contracts/plugin-api/workers/messages/table.ts';

/** A worker's first message. Its data port and its control port come with it. */
export type PluginWorkerStart = PluginMessage<'init'> & {
  readonly sessionId: string;
  readonly generation: string;
  /** The byte grants of the data lane: toward the host, and toward the worker. */
  readonly lanes: { readonly grant: number; readonly toWorkerGrant: number };
};

export interface PluginLinkMessage {
  readonly protocol: 3;
  readonly type: string;
  readonly [member: string]: unknown;
}

/** The argument of an entry's `activate`. Credit, slots, heartbeats and result chunks stay behind it. */
export interface PluginLink {
  readonly init: PluginMessage<'init'>;
  /** Sends a copy, in order, as soon as the lane has room. Throws for what no lane could carry. */
  send(message: PluginLinkMessage): void;
  /** What came before the first listener is kept for it. Only "compute-port" brings a port. */
  onMessage(listener: (message: PluginLinkMessage, ports: readonly MessagePort[]) => void): () => void;
  /** The exports of a module of the manifest's `featureEntries`: an entry can't load modules by itself. */
  loadFeature(id: string): Promise<unknown>;
}

/** A compute worker's first message. The port to its plugin comes with it. */
export interface ComputeStart {
  readonly source: string;
}

export type ComputeReport = { readonly type: 'ready' } | { readonly type: 'failed'; readonly error: string };

import type { PluginRuntimeKind } from '#contracts/plugin-api/workers/runtime-graph.ts';

/** A web worker, as far as the loader uses one. */
export interface LoaderWorker {
  postMessage(message: unknown, transfer: MessagePort[]): void;
  terminate(): void;
  onmessage: ((event: MessageEvent) => void) | null;
  onmessageerror?: ((event: MessageEvent) => void) | null;
  /** Without a `message` the worker's own script could not be loaded. */
  onerror: ((event: { readonly message?: string; preventDefault?(): void }) => void) | null;
}

/** What the loader needs of its page. */
export interface LoaderPrimitives {
  /** In the container's own scheme. */
  readonly origin: string;
  sha256(bytes: Uint8Array): Promise<string>;
  createChannel(): { readonly port1: MessagePort; readonly port2: MessagePort };
  randomId(): string;
  now(): number;
  /** Starts one of the system's runtimes. */
  createWorker(kind: PluginRuntimeKind, name: string): LoaderWorker;
}

export interface LoaderSource {
  readonly bytes: Uint8Array;
  readonly length: number;
  readonly digest: string;
}

import type { PluginLaneMessage } from '#contracts/plugin-api/workers/lanes/calls.ts';

export interface PluginLanePortEvent {
  readonly data: unknown;
  readonly ports?: readonly unknown[];
}

/** One end of a lane. A page's `MessagePort` is one; its handlers are given a `PluginLanePortEvent`. */
export interface PluginLanePort {
  onmessage: ((event: never) => void) | null;
  onmessageerror?: ((event: never) => void) | null;
  postMessage(message: unknown): void;
  postMessage(message: unknown, transfer: ArrayBuffer[]): void;
  start?(): void;
  close?(): void;
}

export interface PluginLanePorts {
  readonly data: PluginLanePort;
  readonly control: PluginLanePort;
}

/** A message that has passed a lane: it has a type, and nothing else about it is proved. */
export type PluginWireMessage = PluginLaneMessage & { readonly type: string } & Readonly<Record<string, unknown>>;

export function listenOnLanePort(
  port: PluginLanePort,
  receive: (event: PluginLanePortEvent) => void,
  unreadable: () => void,
): void {
  port.onmessage = receive;
  port.onmessageerror = unreadable;
}

export function closeLanePort(port: PluginLanePort): void {
  port.onmessage = null;
  port.onmessageerror = null;
  try {
    port.close?.();
  } catch {
    // A port that can't be closed has no other side any more.
  }
}

import type { Readable, Writable } from 'node:stream';
import type { ConfiguredDebugAdapter } from '#contracts/shared/settings/snapshot.ts';
import type { KillableChild } from '../../platform/process/process-tree.ts';

/** A started adapter with its three pipes; Node's `ChildProcess` has it all. */
export interface AdapterProcess extends KillableChild {
  readonly stdin: Writable;
  readonly stdout: Readable;
  readonly stderr: Readable;
  on(event: 'error', listener: (error: Error) => void): unknown;
  off(event: 'error', listener: (error: Error) => void): unknown;
  once(event: 'close' | 'exit', listener: () => void): unknown;
}

/** An adapter as it is started. Its `env` lies over the launch environment of the workspace root. */
export interface LaunchableAdapter extends ConfiguredDebugAdapter {
  /** Starts a plugin's adapter in the place of `command`, with the arguments as they finally are. */
  readonly spawn?: (args: readonly string[]) => AdapterProcess | Promise<AdapterProcess>;
}

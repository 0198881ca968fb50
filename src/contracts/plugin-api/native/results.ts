/** What the host answers for a plugin's commands and declared operations. */
import type { PluginRef } from '../contracts/refs.ts';
import type { NativeProcessSnapshot } from '../workers/messages/processes.ts';

export interface NativeProjectedEntity {
  readonly kind: string;
  readonly displayName: string;
  readonly hidden: Readonly<Record<string, string>>;
}

/** What a projector made of a tool's output. Its sets and hidden members are for the window, never for the plugin. */
export interface NativeProjectionContent {
  readonly ok: true;
  readonly dto: unknown;
  readonly sets: readonly { readonly name: string; readonly class: string; readonly values: readonly string[] }[];
  readonly entities: readonly NativeProjectedEntity[];
  readonly truncated: Readonly<Record<string, number>>;
}

export interface NativeProjectionRefusal {
  readonly ok: false;
  readonly code: string;
}

export type NativeProjection =
  | (NativeProjectionContent & { readonly projector: string; readonly localDependencyId: string })
  | NativeProjectionRefusal;

export interface NativeExecResult {
  /** -1 for a run that was stopped. */
  readonly code: number;
  readonly stdout: string;
  readonly stderr: string;
  readonly projection?: NativeProjection;
}

export type NativeTerminationCode = NonNullable<NativeProcessSnapshot['terminationCode']>;

export interface NativeRunResult {
  readonly terminationCode: NativeTerminationCode;
  /** Only when it ended by itself. */
  readonly exitCode?: number;
  /** By its declared mode a text, a JSON value, or the ref of a resource or a text stream; else null. */
  readonly stdout: unknown;
  readonly stderr: unknown;
  readonly projection?: NativeProjection;
}

export interface NativeStartAnswer {
  readonly process: PluginRef;
  readonly inputRevision: number;
  /** The text streams of its output. */
  readonly stdout: PluginRef | null;
  readonly stderr: PluginRef | null;
  readonly stateEvents?: true;
}

export interface NativeProcessNotice {
  readonly process: PluginRef;
  readonly snapshot: NativeProcessSnapshot;
}

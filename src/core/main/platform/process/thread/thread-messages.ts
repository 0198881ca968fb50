import type { SpawnOptions } from '../supervised-child.ts';

export type OutputName = 'stdout' | 'stderr';

/** What the host asks of the execution thread; `id` names one child. */
export type ThreadRequest =
  | {
      readonly kind: 'spawn';
      readonly id: number;
      readonly program: string;
      readonly argv: readonly string[];
      readonly options: SpawnOptions;
    }
  | { readonly kind: 'kill'; readonly id: number; readonly signal: NodeJS.Signals }
  /** The host has delivered or dropped that much output. */
  | { readonly kind: 'taken'; readonly id: number; readonly stream: OutputName; readonly bytes: number }
  | { readonly kind: 'write'; readonly id: number; readonly data: Uint8Array }
  | { readonly kind: 'end-input'; readonly id: number }
  | { readonly kind: 'destroy'; readonly id: number; readonly stream: OutputName | 'stdin' };

export type ThreadReport =
  | { readonly kind: 'spawned'; readonly id: number; readonly pid: number }
  | { readonly kind: 'failed'; readonly id: number; readonly message: string; readonly code: string | undefined }
  | { readonly kind: 'output'; readonly id: number; readonly stream: OutputName; readonly data: Uint8Array }
  | { readonly kind: 'output-end'; readonly id: number; readonly stream: OutputName }
  /** The oldest write, or the end of the input, is done; `message` tells why it failed. */
  | { readonly kind: 'written'; readonly id: number; readonly message?: string }
  | {
      readonly kind: 'exit' | 'close';
      readonly id: number;
      readonly code: number | null;
      readonly signal: NodeJS.Signals | null;
    };

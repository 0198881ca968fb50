import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { PTY_HELPER_FRAME_BYTES, PTY_HELPER_FRAME_CHARS } from './limits.ts';

/** Changes with every change of the messages, so that a stale helper is refused. */
export const PTY_HELPER_PROTOCOL = 1;

/** What the helper starts. `args` is one text where the command line is quoted already. */
export interface PtyHelperLaunch {
  readonly file: string;
  readonly args: readonly string[] | string;
  readonly options: {
    readonly name: string;
    readonly cols: number;
    readonly rows: number;
    readonly cwd: string;
    readonly env: Readonly<Record<string, string>>;
    /** The pseudo-terminal is the one that comes with the application; else the system's own. */
    readonly useConptyDll: boolean;
    /** The pseudo-terminal asks the emulator for its cursor before it writes anything. */
    readonly conptyInheritCursor: boolean;
  };
}

export type PtyHelperRequest =
  | { readonly type: 'start'; readonly launch: PtyHelperLaunch }
  | { readonly type: 'write'; readonly data: string }
  | { readonly type: 'resize'; readonly cols: number; readonly rows: number }
  | { readonly type: 'ack'; readonly sequence: number }
  | { readonly type: 'stop' }
  | { readonly type: 'retire' };

const NO_CHILD_REASONS = ['connection-failed', 'spawn-failed', 'conpty-unavailable', 'cancelled-before-start'] as const;
const FAILURES = [
  'pty_helper_protocol',
  'pty_helper_output_budget',
  'pty_helper_startup_unconfirmed',
  'pty_helper_stop_unconfirmed',
] as const;

export type PtyHelperReply =
  | { readonly type: 'hello' }
  | { readonly type: 'ready'; readonly pid: number }
  | { readonly type: 'data'; readonly data: string; readonly sequence: number }
  | {
      readonly type: 'exit';
      readonly code: number;
      readonly pid: number | null;
      readonly noChild: boolean;
      readonly reason: (typeof NO_CHILD_REASONS)[number] | 'process-exit';
    }
  | { readonly type: 'failure'; readonly code: (typeof FAILURES)[number] };

const isId = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) > 0;
const isOneOf = (values: readonly string[], value: unknown): boolean =>
  typeof value === 'string' && values.includes(value);

const REPLIES: Readonly<
  Record<string, { readonly keys: readonly string[]; readonly holds: (reply: Record<string, unknown>) => boolean }>
> = {
  hello: { keys: [], holds: () => true },
  ready: { keys: ['pid'], holds: ({ pid }) => isId(pid) },
  data: {
    keys: ['data', 'sequence'],
    holds: ({ data, sequence }) =>
      isId(sequence) &&
      typeof data === 'string' &&
      data.length <= PTY_HELPER_FRAME_CHARS &&
      Buffer.byteLength(data) <= PTY_HELPER_FRAME_BYTES,
  },
  exit: {
    keys: ['code', 'pid', 'noChild', 'reason'],
    holds: ({ code, pid, noChild, reason }) =>
      Number.isSafeInteger(code) &&
      (noChild === true ? pid === null && isOneOf(NO_CHILD_REASONS, reason) : isId(pid) && reason === 'process-exit') &&
      typeof noChild === 'boolean',
  },
  failure: { keys: ['code'], holds: ({ code }) => isOneOf(FAILURES, code) },
};

/** A message of the helper, or null for anything that is not exactly one. */
export function readPtyHelperReply(message: unknown): PtyHelperReply | null {
  if (!isPlainRecord(message) || message['protocol'] !== PTY_HELPER_PROTOCOL) return null;
  const { type } = message;
  const form = typeof type === 'string' && Object.hasOwn(REPLIES, type) ? REPLIES[type] : undefined;
  if (!form || Object.keys(message).length !== form.keys.length + 2) return null;
  if (!form.keys.every((key) => Object.hasOwn(message, key)) || !form.holds(message)) return null;
  return message as unknown as PtyHelperReply;
}

/** Pieces of a text that fit a message and never split a character. */
export function ptyHelperTextChunks(text: string): string[] {
  const chunks: string[] = [];
  for (let start = 0; start < text.length;) {
    let end = Math.min(text.length, start + PTY_HELPER_FRAME_CHARS);
    if (end < text.length && /[\uD800-\uDBFF]/.test(text.charAt(end - 1))) end -= 1;
    chunks.push(text.slice(start, end));
    start = end;
  }
  return chunks;
}

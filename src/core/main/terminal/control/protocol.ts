/** The words of the control protocol, in which a shell tells the host of its prompts, commands and folders. */
import type { TerminalExit, TerminalHistoryDecision } from '#contracts/shared/terminal/runs.ts';

export const TERMINAL_CONTROL_PROTOCOL = 1;

export const OPAQUE_ID = /^[\w-]{16,64}$/;
export const CAPABILITY = /^[\w-]{43}$/;
export const BARRIER = /^[\w-]{22}$/;
export const FEATURE = /^[a-z][a-z\d-]{0,63}$/;
export const SIGNAL = /^SIG[A-Z\d+-]{1,16}$/;

export const isCommandId = (value: unknown): value is string => typeof value === 'string' && OPAQUE_ID.test(value);

/** A private operating system command: an emulator that gets one shows nothing. */
export const TERMINAL_CONTROL_BARRIER_PREFIX = '\u001B]7717;';
export const TERMINAL_CONTROL_BARRIER_SUFFIX = '\u0007';
export const BARRIER_TOKEN_LENGTH = 22;

export const barrierMarker = (token: string): string =>
  TERMINAL_CONTROL_BARRIER_PREFIX + token + TERMINAL_CONTROL_BARRIER_SUFFIX;

export const TERMINAL_CONTROL_FEATURES: readonly string[] = ['history-decision', 'location', 'input-snapshot'];

export interface ControlPayloads {
  readonly 'prompt.started': Readonly<Record<string, never>>;
  readonly 'prompt.ready': Readonly<Record<string, never>>;
  readonly 'input.snapshot': { readonly value: string; readonly cursor: number };
  readonly 'command.accepted': { readonly commandId: string; readonly command: string };
  readonly 'command.started': { readonly commandId: string };
  readonly 'command.finished': { readonly commandId: string; readonly exit: TerminalExit };
  readonly 'location.changed': { readonly scheme: string; readonly authority: string; readonly path: string };
  readonly 'history.decision': {
    readonly commandId: string;
    readonly decision: TerminalHistoryDecision;
    readonly reason: string;
  };
  readonly 'features.changed': { readonly features: readonly string[] };
}

export type ControlKind = keyof ControlPayloads;

export const FEATURE_BY_KIND: Readonly<Partial<Record<ControlKind, string>>> = {
  'history.decision': 'history-decision',
  'location.changed': 'location',
  'input.snapshot': 'input-snapshot',
};

/** The events whose place in the output matters. Each waits for its marker there. */
export const BARRIER_KINDS: ReadonlySet<ControlKind> = new Set([
  'prompt.started',
  'prompt.ready',
  'command.started',
  'command.finished',
]);

interface Addressed {
  readonly protocol: number;
  readonly sessionId: string;
}

export interface ControlHello {
  readonly protocols: readonly number[];
  readonly shell: string;
  readonly features: readonly string[];
  readonly capability: string;
}

export interface ControlWelcome extends Addressed {
  readonly features: readonly string[];
}

export type ControlEnvelope = {
  readonly [Kind in ControlKind]: Addressed & {
    readonly sequence: number;
    readonly kind: Kind;
    readonly payload: ControlPayloads[Kind];
    readonly barrier?: string;
  };
}[ControlKind];

export interface CommandOpen extends Addressed {
  readonly request: 'command.open';
}

/** The shell will report no more, though it runs on. */
export interface ChannelLeave extends Addressed {
  readonly request: 'channel.leave';
  /** Another program took the shell's place, or its settings leave no room for hooks. */
  readonly reason: 'shell_replaced' | 'shell_settings';
}

export interface CommandGrant extends CommandOpen {
  readonly commandId: string;
}

/** "ready": print the marker now. "consumed": it was seen, and the next frame may come. */
export interface BarrierAnswer extends Addressed {
  readonly barrier: string;
  readonly status: 'ready' | 'consumed';
}

export type HostMessage = ControlWelcome | CommandGrant | BarrierAnswer;

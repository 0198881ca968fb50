/** What travels between a window and the host's debugging. Lines count from 1. */
import type { DebugCapabilities } from './features.ts';

/** Whatever else it holds reaches the adapter untouched. */
export interface DebugLaunchConfiguration {
  readonly name: string;
  /** Empty where the program's extension shall choose the adapter. */
  readonly type: string;
  readonly request: 'launch' | 'attach';
  readonly [field: string]: unknown;
}

/** The member that makes a configuration the launch of a prepared test. */
export const TEST_TOKEN_FIELD = '_vornTestToken';

export interface DebugStartOptions {
  /** The workspace folder that the configuration belongs to. */
  readonly cwd: string;
  readonly admissionId: string;
}

export type DebugSessionStatus = 'starting' | 'running' | 'stopped' | 'terminated' | 'failed';

export interface DebugSessionState {
  readonly sessionId: string;
  readonly configurationName: string;
  readonly adapterId: string;
  readonly status: DebugSessionStatus;
  readonly capabilities: DebugCapabilities;
  readonly stoppedReason?: string;
  /** Some adapters count their threads from 0. */
  readonly stoppedThreadId?: number;
  /** The first failure. */
  readonly error?: string;
}

export type DebugStartAnswer =
  | { readonly ok: true; readonly state: DebugSessionState }
  | { readonly ok: false; readonly error: string };

export interface DebugBreakpointRequest {
  readonly line: number;
  readonly condition?: string;
  readonly hitCondition?: string;
  readonly logMessage?: string;
}

/** One session's verdict. `line` is the one that was asked for, and identifies the breakpoint. */
export interface DebugBreakpointState extends DebugBreakpointRequest {
  readonly filePath: string;
  readonly verifiedLine?: number;
  readonly verified: boolean;
  readonly message?: string;
  readonly enabled: true;
}

/** "ended" is a session's last. Those of a start carry its `admissionId`, also before the start has answered. */
export type DebugSessionEvent = { readonly admissionId?: string } & (
  | { readonly kind: 'state'; readonly state: DebugSessionState }
  | { readonly kind: 'output'; readonly sessionId: string; readonly category: string; readonly text: string }
  /** All of one file. It comes again whenever the adapter changes its mind. */
  | { readonly kind: 'breakpoints'; readonly sessionId: string; readonly breakpoints: readonly DebugBreakpointState[] }
  /** Its program is about to go, and waits a moment for its live profile to be finished. */
  | { readonly kind: 'ending'; readonly sessionId: string }
  | { readonly kind: 'ended'; readonly sessionId: string; readonly error?: string; readonly exitCode?: number }
);

export interface DebugThread {
  readonly id: number;
  readonly name: string;
}

export interface DebugStackFrame {
  readonly id: number;
  readonly name: string;
  /** Absent when the frame has no file on this machine. */
  readonly filePath?: string;
  readonly line: number;
  readonly column: number;
  /** What to show in the place of a file. */
  readonly source?: string;
  /** For the feature request "source". */
  readonly sourceReference?: number;
  readonly instructionPointerReference?: string;
}

export interface DebugScope {
  readonly name: string;
  readonly variablesReference: number;
  readonly expensive: boolean;
}

export interface DebugVariable {
  readonly name: string;
  readonly value: string;
  readonly type?: string;
  /** The expression that names it, where the adapter knows one. */
  readonly evaluateName?: string;
  /** 0 when it has no members. */
  readonly variablesReference: number;
}

export const DEBUG_EVALUATE_CONTEXTS = ['repl', 'hover', 'watch'] as const;
export type DebugEvaluateContext = (typeof DEBUG_EVALUATE_CONTEXTS)[number];

export interface DebugEvaluation {
  readonly result: string;
  readonly truncated: boolean;
  readonly type?: string;
  readonly variablesReference?: number;
}

export interface DebugAttachProcess {
  readonly id: number;
  readonly name: string;
}

export const DEBUG_PROFILE_KINDS = ['cpu', 'heap'] as const;
export type DebugProfileKind = (typeof DEBUG_PROFILE_KINDS)[number];

export function isDebugProfileKind(value: unknown): value is DebugProfileKind {
  return DEBUG_PROFILE_KINDS.some((kind) => kind === value);
}

export interface DebugProfileArtifact {
  readonly kind: DebugProfileKind;
  /** It goes with the session; keep the bytes. */
  readonly path: string;
  readonly bytes: Uint8Array;
}

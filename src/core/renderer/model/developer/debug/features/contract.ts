import type { DebugFeatureRequest, DebugFeatureResult } from '#contracts/shared/debug/features.ts';
import type { DebugScope, DebugSessionState, DebugStackFrame, DebugVariable } from '#contracts/shared/debug/records.ts';
import type { AnswerRecord } from '../answers.ts';
import type { DebugPick, VariableAssignment } from '../contract.ts';

/** The presented session, and the ways to its adapter. */
export interface DebugFeaturePorts {
  readonly session: () => DebugSessionState | undefined;
  readonly frame: () => DebugStackFrame | undefined;
  readonly threadId: () => number | undefined;
  readonly request: (sessionId: string, request: DebugFeatureRequest) => Promise<DebugFeatureResult>;
  readonly scopes: (sessionId: string, frameId: number) => Promise<readonly DebugScope[]>;
  readonly variables: (sessionId: string, reference: number) => Promise<readonly DebugVariable[]>;
  /** Sends the file's own breakpoints, and the line beside them. */
  readonly setLineBreakpoints: (path: string, line?: number) => Promise<void>;
  readonly resume: (sessionId: string, threadId: number | undefined) => Promise<void>;
  readonly changed: () => void;
  /** The stopped program's values were changed from here: what was read of them is stale. */
  readonly valuesChanged: (assignment?: VariableAssignment) => void;
  readonly pick: DebugPick;
}

export interface Verdict {
  readonly verified: boolean;
  readonly message?: string;
}

export interface FunctionBreakpoint {
  readonly name: string;
  readonly condition?: string;
  readonly hitCondition?: string;
}

export interface DataBreakpoint {
  readonly dataId: string;
  readonly name: string;
  readonly accessType?: string;
}

/** What one session was told to stop at, beside lines. */
export interface FeatureConfiguration {
  /** The exception filters that are on, each with its condition. */
  readonly filters: ReadonlyMap<string, string | undefined>;
  readonly functions: readonly (FunctionBreakpoint & Verdict)[];
  readonly data: readonly (DataBreakpoint & Verdict)[];
}

export interface Disassembly {
  readonly sessionId: string;
  readonly reference: string;
  readonly instructions: readonly AnswerRecord[];
}

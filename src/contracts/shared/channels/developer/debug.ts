/*
 * Declares the calls and events that pass between a window and its debug sessions, each call
 * paired with checks for its arguments in the order of its signature. A start begins with
 * debugStartAdmission, whose id travels in the options of debugStart or debugRecordLaunch and is
 * also what debugCancelStart takes. Most later calls name a session by its id. Events come back
 * through onDebugEvent, and the page acknowledges them with debugEventsSeen so that output keeps
 * flowing.
 */
import { isDebugFeatureRequest, type DebugFeatureRequest, type DebugFeatureResult } from '../../debug/features.ts';
import {
  MAX_BREAKPOINT_TEXT_CHARS,
  MAX_DEBUG_ARGUMENT_CHARS,
  MAX_DEBUG_EVALUATE_EXPRESSION_CHARS,
  MAX_DEBUG_ID_CHARS,
  MAX_DEBUG_PATH_CHARS,
  MAX_PERSISTED_BREAKPOINTS_PER_FILE,
  MAX_REQUESTED_BREAKPOINTS,
} from '../../debug/limits.ts';
import type { DebugRecording, DebugRecordingCapability } from '../../debug/recording.ts';
import {
  DEBUG_EVALUATE_CONTEXTS,
  DEBUG_PROFILE_KINDS,
  type DebugAttachProcess,
  type DebugBreakpointRequest,
  type DebugEvaluateContext,
  type DebugEvaluation,
  type DebugLaunchConfiguration,
  type DebugProfileArtifact,
  type DebugProfileKind,
  type DebugScope,
  type DebugSessionEvent,
  type DebugSessionState,
  type DebugStackFrame,
  type DebugStartAnswer,
  type DebugStartOptions,
  type DebugThread,
  type DebugVariable,
} from '../../debug/records.ts';
import { event, oneWay, request } from '../channel.ts';
import { isPlainRecord, list, oneOf, optional, record, text, textLike, wholeNumber, type Check } from '../checks.ts';
import { filePath } from '../file-arguments.ts';

/**
 * Names sessions, temporary breakpoint tasks and recording operations alike. It must not be empty,
 * and beyond its length the form is not looked at.
 */
const identifier = text({ min: 1, max: MAX_DEBUG_ID_CHARS });
/**
 * Shares the ceiling of an identifier but has no lower bound, so an empty text passes.
 */
const revision = text({ max: MAX_DEBUG_ID_CHARS });
/**
 * Refuses an empty text and one with a NUL character, but does not ask whether the path is
 * absolute or exists. The call debugSetBreakpoints uses filePath instead.
 */
const path = textLike(/^[^\0]+$/, 'a path', MAX_DEBUG_PATH_CHARS);
/**
 * Thread ids, frame ids and variable references go through this. It has no range, so zero and
 * negative numbers pass, while 1.5 and numbers beyond the safe integers do not.
 */
const integer = wholeNumber();
/**
 * The form is a UUID in lower case: 8 digits, three groups of 4, then 12, which with the four
 * hyphens makes 36 characters. The same id in capitals is refused.
 */
const admissionId = textLike(/^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/, 'an admission id', 36);
const startOptions: Check<DebugStartOptions> = record({ cwd: path, admissionId });
/**
 * Absent and empty texts both pass, but null does not, and inside a record a member present with
 * the value undefined is refused too.
 */
const breakpointText = optional(text({ max: MAX_BREAKPOINT_TEXT_CHARS }));

export const debugBreakpoint: Check<DebugBreakpointRequest> = record({
  line: wholeNumber({ min: 1 }),
  condition: breakpointText,
  hitCondition: breakpointText,
  logMessage: breakpointText,
});

/**
 * Bounds a value by the length of its JSON text, counted in UTF-16 units and not bytes. Quotes,
 * braces and escapes count as well: a record with the member a set to 1 serializes to 7 units.
 */
function sizeFault(value: unknown, field: string): string | null {
  // JSON.stringify throws on a cycle or a BigInt. For a value such as undefined it answers
  // undefined, and reading the length then throws, so that case ends in the same fault.
  try {
    return JSON.stringify(value).length <= MAX_DEBUG_ARGUMENT_CHARS ? null : `${field} is too large`;
  } catch {
    return `${field} must be JSON`;
  }
}

/**
 * Each step answers null when content, so the chain moves on until the first fault, and the
 * costlier serialization comes last. Unlike record, this lets members other than name, type and
 * request through, since a debug adapter's configuration may carry its own. Those are bounded only
 * by the total size.
 */
const launch: Check<DebugLaunchConfiguration> = (value, field) =>
  isPlainRecord(value)
    ? (text({ max: MAX_DEBUG_PATH_CHARS })(value.name, `${field}.name`) ??
      text({ max: MAX_DEBUG_ID_CHARS })(value.type, `${field}.type`) ??
      oneOf('launch', 'attach')(value.request, `${field}.request`) ??
      sizeFault(value, field))
    : `${field} must be a record`;

/**
 * The type test runs first and its refusal does not say which part was wrong. A request that
 * passes is still measured, so a well-formed one can be refused as too large.
 */
const featureRequest: Check<DebugFeatureRequest> = (value, field) =>
  isDebugFeatureRequest(value) ? sizeFault(value, field) : `${field} must be a feature request`;

/** What ends work must get its answer also while the window changes its project. */
const ALWAYS = { binding: 'window' } as const;

/** Without a thread, the one that stopped. */
function runControl(name: string) {
  // The five run controls differ only in channel name, so their argument checks cannot drift
  // apart. None of them passes ALWAYS, unlike debugStop, so they keep the default binding.
  return request<(sessionId: string, threadId?: number) => void>(name, [identifier, optional(integer)]);
}

/** A window's debug sessions. A call that names a session which has ended rejects, but for `debugStop`. */
export const debugChannels = {
  /** Admits one start or one recorded launch. */
  debugStartAdmission: request<() => string>('debug:start-admit', []),
  /** Rejects only for an admission that is missing or used. */
  debugStart: request<(configuration: DebugLaunchConfiguration, options: DebugStartOptions) => DebugStartAnswer>(
    'debug:start',
    [launch, startOptions],
  ),
  debugCancelStart: request<(admissionId: string) => void>('debug:start-cancel', [admissionId], ALWAYS),
  debugStop: request<(sessionId: string) => void>('debug:stop', [identifier], ALWAYS),
  debugSessions: request<() => readonly DebugSessionState[]>('debug:sessions', []),
  debugProcesses: request<() => readonly DebugAttachProcess[]>('debug:processes', []),
  onDebugEvent: event<readonly DebugSessionEvent[]>('debug:event'),
  /** For each message of them, once it is dealt with: output waits for a window that is behind. */
  debugEventsSeen: oneWay<() => void>('debug:events-seen', [], ALWAYS),

  debugContinue: runControl('debug:continue'),
  debugPause: runControl('debug:pause'),
  debugStepOver: runControl('debug:step-over'),
  debugStepInto: runControl('debug:step-into'),
  debugStepOut: runControl('debug:step-out'),

  /** Replaces the window's breakpoints of a file, for its sessions now and later. Verdicts come as events. */
  debugSetBreakpoints: request<(filePath: string, breakpoints: readonly DebugBreakpointRequest[]) => void>(
    'debug:set-breakpoints',
    [filePath, list(debugBreakpoint, MAX_REQUESTED_BREAKPOINTS)],
    ALWAYS,
  ),
  debugSetTemporaryBreakpoints: request<
    (taskId: string, filePath: string, breakpoints: readonly DebugBreakpointRequest[]) => void
  >('debug:temporary-set', [identifier, path, list(debugBreakpoint, MAX_PERSISTED_BREAKPOINTS_PER_FILE)]),
  debugClearTemporaryBreakpoints: request<(taskId: string) => void>('debug:temporary-clear', [identifier]),

  debugThreads: request<(sessionId: string) => readonly DebugThread[]>('debug:threads', [identifier]),
  debugStackTrace: request<(sessionId: string, threadId: number) => readonly DebugStackFrame[]>('debug:stack-trace', [
    identifier,
    integer,
  ]),
  debugScopes: request<(sessionId: string, frameId: number) => readonly DebugScope[]>('debug:scopes', [
    identifier,
    integer,
  ]),
  debugVariables: request<(sessionId: string, variablesReference: number) => readonly DebugVariable[]>(
    'debug:variables',
    [identifier, integer],
  ),
  debugEvaluate: request<
    (sessionId: string, expression: string, frameId?: number, context?: DebugEvaluateContext) => DebugEvaluation
  >('debug:evaluate', [
    identifier,
    text({ max: MAX_DEBUG_EVALUATE_EXPRESSION_CHARS }),
    optional(integer),
    optional(oneOf(...DEBUG_EVALUATE_CONTEXTS)),
  ]),
  debugFeatureRequest: request<(sessionId: string, request: DebugFeatureRequest) => DebugFeatureResult>(
    'debug:feature-request',
    [identifier, featureRequest],
  ),

  debugProfileStart: request<(sessionId: string, kind: DebugProfileKind) => void>('debug:profile-start', [
    identifier,
    oneOf(...DEBUG_PROFILE_KINDS),
  ]),
  debugProfileStop: request<(sessionId: string) => DebugProfileArtifact>('debug:profile-stop', [identifier]),

  debugRecordingCapability: request<
    (configuration: DebugLaunchConfiguration, root: string) => DebugRecordingCapability
  >('debug:record-capability', [launch, path]),
  debugRecordLaunch: request<
    (
      configuration: DebugLaunchConfiguration,
      options: DebugStartOptions,
      operationId: string,
      revision: string,
    ) => DebugRecording
  >('debug:record-launch', [launch, startOptions, identifier, revision]),
  debugRecordStatements: request<(sessionId: string, operationId: string, revision: string) => DebugRecording>(
    'debug:record-statements',
    [identifier, identifier, revision],
  ),
  debugCancelRecording: request<(operationId: string) => void>('debug:record-cancel', [identifier], ALWAYS),
};

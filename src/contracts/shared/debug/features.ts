import { isPlainRecord } from '../channels/checks.ts';

/**
 * The requests that a window may pass to an adapter as they are, each with the capability that admits it. Null admits
 * always; exception filters are admitted by being announced.
 */
export const DEBUG_FEATURE_CAPABILITY = {
  exceptionInfo: 'supportsExceptionInfoRequest',
  setExceptionBreakpoints: null,
  setFunctionBreakpoints: 'supportsFunctionBreakpoints',
  dataBreakpointInfo: 'supportsDataBreakpoints',
  setDataBreakpoints: 'supportsDataBreakpoints',
  setVariable: 'supportsSetVariable',
  setExpression: 'supportsSetExpression',
  gotoTargets: 'supportsGotoTargetsRequest',
  goto: 'supportsGotoTargetsRequest',
  stepInTargets: 'supportsStepInTargetsRequest',
  stepIn: 'supportsStepInTargetsRequest',
  next: 'supportsSteppingGranularity',
  restartFrame: 'supportsRestartFrame',
  restart: 'supportsRestartRequest',
  completions: 'supportsCompletionsRequest',
  loadedSources: 'supportsLoadedSourcesRequest',
  modules: 'supportsModulesRequest',
  source: null,
  readMemory: 'supportsReadMemoryRequest',
  disassemble: 'supportsDisassembleRequest',
} as const;

export type DebugFeatureMethod = keyof typeof DEBUG_FEATURE_CAPABILITY;

/** The flags that matter without admitting a feature method. */
export const GENERAL_DEBUG_CAPABILITIES = [
  'supportsConfigurationDoneRequest',
  'supportsEvaluateForHovers',
  'supportsStepBack',
  'supportsTerminateRequest',
  'supportsConditionalBreakpoints',
  'supportsHitConditionalBreakpoints',
  'supportsLogPoints',
  'supportsSteppingGranularity',
] as const;

export type DebugCapabilityFlag =
  | (typeof GENERAL_DEBUG_CAPABILITIES)[number]
  | NonNullable<(typeof DEBUG_FEATURE_CAPABILITY)[DebugFeatureMethod]>;

export interface DebugExceptionFilter {
  readonly filter: string;
  readonly label: string;
  readonly default: boolean;
  readonly supportsCondition: boolean;
  readonly description?: string;
  readonly conditionDescription?: string;
}

/** Empty until the adapter has answered. */
export interface DebugCapabilities extends Readonly<Partial<Record<DebugCapabilityFlag, boolean>>> {
  readonly supportsExceptionFilterOptions?: boolean;
  readonly exceptionBreakpointFilters?: readonly DebugExceptionFilter[];
  readonly completionTriggerCharacters?: readonly string[];
}

export interface DebugFeatureRequest {
  readonly method: DebugFeatureMethod;
  readonly args: Readonly<Record<string, unknown>>;
}

/** The adapter's answer, bounded in size and otherwise unchecked. */
export type DebugFeatureResult = Readonly<Record<string, unknown>>;

export function isDebugFeatureRequest(value: unknown): value is DebugFeatureRequest {
  return (
    isPlainRecord(value) &&
    Object.keys(value).length === 2 &&
    typeof value.method === 'string' &&
    Object.hasOwn(DEBUG_FEATURE_CAPABILITY, value.method) &&
    isPlainRecord(value.args)
  );
}

export function supportsDebugFeature(capabilities: DebugCapabilities, method: DebugFeatureMethod): boolean {
  if (method === 'setExceptionBreakpoints') return (capabilities.exceptionBreakpointFilters?.length ?? 0) > 0;
  const flag = DEBUG_FEATURE_CAPABILITY[method];
  return flag === null || capabilities[flag] === true;
}

const MOVING_METHODS: ReadonlySet<DebugFeatureMethod> = new Set(['goto', 'stepIn', 'next', 'restartFrame', 'restart']);

/** After such a request the program runs, and the frames of the stop are gone. */
export function movesExecution(method: DebugFeatureMethod): boolean {
  return MOVING_METHODS.has(method);
}

/** The programs that a window starts for its plugins: services and sidecars, commands, and declared operations. */
import { isAgentWorkspaceLeaseRef } from '../../../plugin-api/agents/refs.ts';
import { isPluginOpaqueRef, type PluginRef } from '../../../plugin-api/contracts/refs.ts';
import { PLUGIN_NATIVE_LIMITS } from '../../../plugin-api/native/operations/vocabulary.ts';
import type { NativeExecResult, NativeRunResult, NativeStartAnswer } from '../../../plugin-api/native/results.ts';
import type {
  ServiceExit,
  ServiceOutput,
  ServiceStartAnswer,
  SidecarReadiness,
  SidecarResponse,
} from '../../../plugin-api/sidecars/answers.ts';
import { isSidecarRequest, type SidecarRequest } from '../../../plugin-api/sidecars/requests.ts';
import {
  isPluginSidecarSecretLanesWire,
  isSidecarRequest as isSidecarSecretRequest,
  type PluginSidecarSecretLanesWire,
} from '../../../plugin-api/sidecars/secret-lanes.ts';
import {
  isNativeLocalId,
  isNativeParameters,
  isNativeRunOptions,
  type NativeRunOptions,
} from '../../../plugin-api/workers/argument-primitives/native-calls.ts';
import { isRecord } from '../../../plugin-api/workers/argument-primitives/primitives.ts';
import {
  isExecOptions,
  isPackageRootSlots,
  isServiceStartOptions,
  type ExecOptions,
  type ServiceStartOptions,
} from '../../../plugin-api/workers/argument-primitives/process-calls.ts';
import {
  isProcessArguments,
  isProcessCommand,
  isWorkingDirectory,
} from '../../../plugin-api/workers/argument-primitives/processes.ts';
import {
  isPluginTextStreamDeclaration,
  type PluginTextStreamDeclaration,
} from '../../../plugin-api/workers/argument-primitives/text-streams.ts';
import { PLUGIN_WORKER_LIMITS } from '../../../plugin-api/workers/limits.ts';
import type { NativeProcessSnapshot } from '../../../plugin-api/workers/messages/processes.ts';
import { event, request } from '../channel.ts';
import { either, nullable, oneOf, optional, text, wholeNumber, type Check } from '../checks.ts';
import { pluginPrincipal as principal, type PluginPrincipal } from '../principal.ts';

/** An operation that goes on as a process has no time limit, and may run in an agent's leased workspace. */
export type NativeStartOptions = Omit<NativeRunOptions, 'timeoutMs'> & { readonly lease?: PluginRef };
export type PackageRootSlots = Readonly<Record<string, { readonly lease: PluginRef }>>;
type Params = Readonly<Record<string, unknown>>;
/** No options: both null and nothing say so. */
type Given<Value> = Value | null | undefined;

function passing<Value>(test: (value: unknown) => value is Value, name: string): Check<Value> {
  return (value, field) => (test(value) ? null : `${field} must be ${name}`);
}

function given<Value>(test: (value: unknown) => value is Value, name: string): Check<Given<Value>> {
  return optional(nullable(passing(test, name)));
}

function isNativeStartOptions(value: unknown): value is NativeStartOptions {
  if (!isRecord(value) || 'timeoutMs' in value) return false;
  const { lease, ...rest } = value;
  const leaseFits = lease === undefined || (isAgentWorkspaceLeaseRef(lease) && !rest['cwd'] && !rest['location']);
  return leaseFits && isNativeRunOptions(rest);
}

const id = text({ min: 1, max: 512 });
const ref = passing(isPluginOpaqueRef, 'a ref');
const command = passing(isProcessCommand, 'a command');
const commandArguments = passing(isProcessArguments, 'a list of arguments');
const sidecarCallOf = (asked: Check<SidecarRequest>) => [id, text({ max: 256 }), asked, id] as const;
const sidecarCall = sidecarCallOf(passing(isSidecarRequest, 'a sidecar request'));
const localId = passing(isNativeLocalId, 'a declared id');
const operation = [localId, localId, passing(isNativeParameters, 'a record of parameters')] as const;
const runOptions = given(isNativeRunOptions, 'the options of a run');
const startOptions = given(isNativeStartOptions, 'the options of a process');
/** What ends something must work also when the window has just left its project. */
const ending = { binding: 'window' } as const;

type SidecarCall<Lanes extends unknown[]> = (
  id: string,
  path: string,
  request: SidecarRequest,
  requestId: string,
  ...rest: [...Lanes, principal: PluginPrincipal]
) => SidecarResponse;

/**
 * A service's output and its end may come before `serviceStart` has answered its id. A service that is not this
 * window's and this plugin's counts as unknown.
 */
export const pluginServiceProcessChannels = {
  /** A declared sidecar (`options.sidecar`) has the empty command. */
  serviceStart: request<
    (
      command: string,
      args: readonly string[],
      options: Given<ServiceStartOptions>,
      principal: PluginPrincipal,
    ) => ServiceStartAnswer
  >('service:start', [
    either(oneOf(''), command),
    commandArguments,
    given(isServiceStartOptions, 'the options of a service'),
    principal,
  ]),
  /** Answers when its whole process group is gone. No `onServiceExit` follows. */
  serviceStop: request<(id: string, principal: PluginPrincipal) => void>('service:stop', [id, principal], ending),
  serviceSidecarReady: request<(id: string, principal: PluginPrincipal) => SidecarReadiness>('service:sidecar-ready', [
    id,
    principal,
  ]),
  serviceSidecarCall: request<SidecarCall<[]>>('service:sidecar-call', [...sidecarCall, principal]),
  serviceSidecarBoundCall: request<SidecarCall<[packageRoots: PackageRootSlots]>>('service:sidecar-bound-call', [
    ...sidecarCall,
    passing(isPackageRootSlots, 'package leases by field'),
    principal,
  ]),
  serviceSidecarSecretCall: request<SidecarCall<[lanes: PluginSidecarSecretLanesWire]>>('service:sidecar-secret-call', [
    ...sidecarCallOf(passing(isSidecarSecretRequest, 'a POST with a body')),
    passing(isPluginSidecarSecretLanesWire, 'secret lanes'),
    principal,
  ]),
  /** The call then fails with "sidecar_request_cancelled". */
  serviceSidecarCancel: request<(id: string, requestId: string, principal: PluginPrincipal) => void>(
    'service:sidecar-cancel',
    [id, id, principal],
    ending,
  ),
  onServiceOutput: event<ServiceOutput>('service:output'),
  /** Also every change of a native process that was started with a receipt id. */
  onServiceExit: event<ServiceExit>('service:exit'),
};

type NativeCall<Options, Rest extends unknown[], Answer> = (
  toolId: string,
  operationId: string,
  params: Params,
  options: Given<Options>,
  principal: PluginPrincipal,
  ...rest: Rest
) => Answer;

export const pluginNativeChannels = {
  /** A cancelled run answers the code -1. */
  exec: request<
    (
      command: string,
      args: readonly string[],
      cwd: Given<string>,
      options: Given<ExecOptions>,
      principal: PluginPrincipal,
      requestId?: string,
    ) => NativeExecResult
  >('exec:run', [
    command,
    commandArguments,
    given(isWorkingDirectory, 'a folder'),
    given(isExecOptions, 'the options of a command'),
    principal,
    optional(id),
  ]),
  execCancel: request<(requestId: string, principal: PluginPrincipal) => void>('exec:cancel', [id, principal], ending),

  nativeRun: request<NativeCall<NativeRunOptions, [runId?: string], NativeRunResult>>('native:run', [
    ...operation,
    runOptions,
    principal,
    optional(id),
  ]),
  nativeCancel: request<(runId: string, principal: PluginPrincipal) => void>('native:cancel', [id, principal], ending),
  nativeStart: request<NativeCall<NativeStartOptions, [receiptId?: string], NativeStartAnswer>>('native:start', [
    ...operation,
    startOptions,
    principal,
    optional(id),
  ]),
  /** Answers the next input revision, once the process's pipe has taken the text. */
  nativeWrite: request<(process: PluginRef, inputRevision: number, text: string, principal: PluginPrincipal) => number>(
    'native:write',
    [ref, wholeNumber({ min: 0 }), text({ max: 2 * PLUGIN_NATIVE_LIMITS.writeBytes }), principal],
  ),
  nativeCloseInput: request<(process: PluginRef, inputRevision: number, principal: PluginPrincipal) => number>(
    'native:close-input',
    [ref, wholeNumber({ min: 0 }), principal],
  ),
  /** At once for a revision that is past, as -1 always is; else at the next change, or after 25 seconds. */
  nativeWatch: request<(process: PluginRef, seenRevision: number, principal: PluginPrincipal) => NativeProcessSnapshot>(
    'native:watch',
    [ref, wholeNumber({ min: -1 }), principal],
  ),
  /** Also lets go of a process that has ended. */
  nativeStop: request<(process: PluginRef, principal: PluginPrincipal) => void>(
    'native:stop',
    [ref, principal],
    ending,
  ),
  /** The token is the `launch` of one `ptyCreate` with the same principal. */
  nativePrepareTerminal: request<
    NativeCall<NativeStartOptions, [], { readonly runToken: string; readonly backgroundOnClose: boolean }>
  >('native:prepare-terminal', [...operation, startOptions, principal]),
};

export interface TextStreamProgress {
  readonly state: string;
  readonly failure: string | null;
  readonly totalBytes: number;
}

/** A text stream that the plugin itself writes. */
export const textStreamProducerChannels = {
  textStreamCreate: request<(declaration: PluginTextStreamDeclaration, principal: PluginPrincipal) => PluginRef>(
    'text-stream:create',
    [passing(isPluginTextStreamDeclaration, 'a stream declaration'), principal],
  ),
  textStreamAppend: request<(stream: PluginRef, text: string, principal: PluginPrincipal) => TextStreamProgress>(
    'text-stream:append',
    [ref, text({ max: PLUGIN_WORKER_LIMITS.stringLength }), principal],
  ),
  /** Answers the state, once every earlier append has landed. */
  textStreamEnd: request<(stream: PluginRef, principal: PluginPrincipal) => string>('text-stream:end', [
    ref,
    principal,
  ]),
  textStreamFail: request<(stream: PluginRef, principal: PluginPrincipal) => void>('text-stream:fail', [
    ref,
    principal,
  ]),
  /** What the stream still holds, as a text resource. */
  textStreamSnapshot: request<(stream: PluginRef, principal: PluginPrincipal) => PluginRef>('text-stream:snapshot', [
    ref,
    principal,
  ]),
};

/** What a window's plugin lifecycle gives to the runtime of one worker, and the transport that the runtime drives. */
import type { PluginWorkerInitialization } from '#contracts/plugin-api/workers/initialization.ts';
import type { BrokerCallEffect } from '#contracts/plugin-api/workers/lanes/call-flights.ts';
import type { PluginMessage, PluginWorkerClientMessage } from '#contracts/plugin-api/workers/messages/table.ts';
import type { PluginServiceInvocation } from '#contracts/plugin-api/workers/service-invocation.ts';
import type { PluginWorkerValue } from '#contracts/plugin-api/workers/values.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { PluginDispatchPolicy } from '../../api/invocation-scopes.ts';

/** Records a failure that no caller is waiting for. `owner` is the plugin's id. */
export type PluginFailureReporter = (
  owner: string,
  operation: string,
  code: string,
  message: string,
  error: unknown,
) => void;

export interface PluginWorkerErrorEvent {
  readonly message?: string;
  preventDefault?(): void;
}

/** The road to one worker, in the manner of a web worker. */
export interface PluginWorkerTransport {
  postMessage(message: object, transfer?: readonly Transferable[]): void;
  terminate(): void;
  onmessage: ((event: { readonly data: unknown }) => void) | null;
  onmessageerror: (() => void) | null;
  onerror: ((event: PluginWorkerErrorEvent) => void) | null;
  /** The container failed, with one of `PLUGIN_CONTAINER_CODES`. */
  onfault: ((code: string, message: string) => void) | null;
  /** The session was idle and has been given back: an end without a failure. */
  onreleased?: (() => void) | null;
  /** Nobody waits for this call any more. */
  retire?(type: string, requestId: string): void;
  /** What the plugin holds may have changed without a message to the worker. */
  holdsChanged?(): void;
}

export type PluginLogLevel = PluginMessage<'log'>['level'];

export interface PluginWorkerReports {
  onCommandFailed(command: string, error: unknown): void;
  onBudgetRefused(reason: string): void;
  onLog(level: PluginLogLevel, text: string): void;
}

type InitFields = Pick<
  PluginWorkerInitialization,
  'hostVersion' | 'language' | 'locale' | 'platform' | 'folders' | 'homeDir' | 'userDataDir' | 'hidden'
> & { devicePixelRatio?: number; settings?: Readonly<Record<string, unknown>>; theme?: unknown };

export type PluginWorkerInitOptions = { readonly [Field in keyof InitFields]?: InitFields[Field] | undefined } & {
  readonly plugin: { readonly id: string; readonly version: string };
  readonly declaredCommands: readonly string[];
  readonly declaredAgentContributions?: readonly string[];
  readonly declaredBackgroundTasks?: readonly string[];
};

export interface PluginWorkerRuntimeOptions extends PluginWorkerInitOptions, Partial<PluginWorkerReports> {
  /** The entry's text where the window holds it, only to be checked; else empty. */
  readonly source: string;
  readonly servedMethods?: Iterable<string> | undefined;
  readonly hostFacets?: readonly string[] | undefined;
  readonly requiredAgentContributions?: readonly string[];
  readonly openWorker?: (() => PluginWorkerTransport) | undefined;
  readonly clock?: Clock;
  readonly activateTimeoutMs?: number | undefined;
  readonly commandTimeoutMs?: number | undefined;
  readonly deactivateTimeoutMs?: number | undefined;

  registerCommand(command: string, handler: () => Promise<void>): { dispose(): void };
  /** Serves the calls that pass the runtime's windows. Without it each is refused. */
  readonly broker?: {
    call(method: string, args: readonly unknown[], invocation: string | undefined, effect: BrokerCallEffect): unknown;
  };
  /** The scopes of commands. A command settles for its caller only when `end` has. */
  readonly invocations?:
    | { bind(requestId: string, policy?: PluginDispatchPolicy): unknown; end(requestId: string): unknown }
    | undefined;
  readonly compute?: { readonly busy: boolean; disposeAll(): void } | undefined;
  /** Gets the worker's publications and its answers to the view host's own requests. */
  readonly views?: { receive(message: PluginWorkerClientMessage): void } | undefined;
  readonly closeGuard?: { settle(requestId: string, error: string | undefined): void } | undefined;
  onSubscriptionControl?(message: PluginMessage<'subscription-control'>): void;
  /** The functions that services have handed to the worker. Without this port each call of one is refused. */
  readonly serviceCallbacks?:
    | { call(callbackId: string, args: readonly PluginWorkerValue[]): unknown; dispose(error: Error): void }
    | undefined;
  /** Answers a declared agent contribution that needs no handler in the worker. */
  answerAgentAction?(contribution: string, operation: string, input: unknown): unknown;
  /** What the worker tells of its services besides answering calls. */
  readonly services?:
    | { receive(message: PluginMessage<'service-emit' | 'service-mirror' | 'service-event-ack'>): void }
    | undefined;
  /** The worker has got the result of a service. */
  onDeliveredServiceResult?(value: PluginWorkerValue): void;
  /** A service's result that nobody waits for any more: what it holds must be closed. */
  onUndeliveredServiceResult?(value: PluginWorkerValue): void;
  /** The worker's own answer to a service call that was over: what it has opened for the call must be closed. */
  onLateServiceAnswer?(value: PluginWorkerValue): void;
  onWorkSucceeded?(work: 'action', origin: 'user'): void;
  /** Once, when the runtime has ended; without an error after a deactivation or an idle release. */
  onTerminated?(error: Error | undefined): void;
}

export interface PluginCallOptions {
  readonly signal?: AbortSignal | undefined;
  readonly deadlineAt?: number | undefined;
}

type ServiceCallMembers = Omit<PluginServiceInvocation, 'requestId' | 'name' | 'version' | 'operation' | 'args'>;

export type PluginServiceCallOptions = PluginCallOptions & {
  readonly [Member in keyof ServiceCallMembers]?: ServiceCallMembers[Member] | undefined;
} & {
  /** Opened for the invocation that carries the call. What it answers closes it with the invocation. */
  readonly permission?: { beforeDispatch(invocation: string): () => void } | undefined;
};

/** Settles when the ready hook has answered, at the latest at `deadlineAt`. */
export type PluginReadyPromise = Promise<void> & { readonly deadlineAt: number };

/*
 * Takes a plugin's worker from opening to termination and carries the host's calls to it.
 * `activate` opens the transport and sends the initialization; the worker's report, which comes in
 * through the inbox, makes the state active, and calls are accepted from then on. Pending calls,
 * inbox and ready request share one clock, one token ledger and one way of posting. Faults,
 * violations and an overrun activation are classified and end in `finish`, which rejects what
 * waits and terminates the worker.
 */
import type { PluginLocalePayload } from '#contracts/plugin-api/workers/initialization.ts';
import { PLUGIN_CONTAINER_CODES } from '#contracts/plugin-api/workers/container.ts';
import { PLUGIN_LINKAGE_REFUSALS, pluginWorkerSourceViolation } from '#contracts/plugin-api/workers/linkage/sources.ts';
import type { PluginScheduleRunDescriptor } from '#contracts/plugin-api/workers/messages/invocations.ts';
import { isPluginWorkerHostMessage } from '#contracts/plugin-api/workers/messages/table.ts';
import {
  type PluginHostAvailability,
  pluginHostAvailability,
} from '#contracts/plugin-api/workers/methods/availability.ts';
import type { PluginWorkerValue } from '#contracts/plugin-api/workers/values.ts';
import { runCleanupSequence } from '#core/shared/lifecycle/cleanup-sequence.ts';
import { type CancelTimer, type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import type { PluginCircuitTrip } from '#core/shared/plugin-api/failures/circuit-breaker.ts';
import { PluginCallTokenLedger } from '#core/shared/plugin-api/failures/token-ledger.ts';
import { startPluginWorkerActivation } from './activation-start.ts';
import type {
  PluginCallOptions,
  PluginReadyPromise,
  PluginServiceCallOptions,
  PluginWorkerRuntimeOptions,
  PluginWorkerTransport,
} from './contract.ts';
import { pluginWorkerInitialization } from './declarations.ts';
import * as failures from './failures.ts';
import { PluginWorkerInbox } from './inbox.ts';
import * as limits from './limits.ts';
import { type PendingCall, PluginPendingCalls } from './pending-calls.ts';
import { PluginWorkerReadyRequest } from './ready-request.ts';
import { PluginWorkerRegistrations } from './registrations.ts';

/**
 * `activate` leads from new to starting, the worker's report to active, and `deactivateOnce` from
 * there to stopping. `finish` leads to stopped from each of the others, and no path leads back.
 */
export type PluginWorkerState = 'new' | 'starting' | 'active' | 'stopping' | 'stopped';

interface Activation {
  resolve(): void;
  reject(error: Error): void;
  timer?: { readonly cancel: CancelTimer; readonly deadlineAt: number; readonly windowMs: number };
}

const protocol = 3;
const NOT_ACTIVE = 'Plugin worker is not active';

/** A window's handle on one activation of one plugin. Every end runs through `finish`; a new start takes a new runtime. */
export class PluginWorkerRuntime {
  readonly availability: PluginHostAvailability;
  readonly tokens = new PluginCallTokenLedger();
  readonly #options: PluginWorkerRuntimeOptions;
  readonly #clock: Clock;
  /**
   * Built and checked in the constructor, so that a bad configuration throws before a worker is
   * opened, and sent during `activate`.
   */
  readonly #init: object;
  readonly #calls: PluginPendingCalls;
  readonly #registrations: PluginWorkerRegistrations;
  readonly #inbox: PluginWorkerInbox;
  readonly #readyRequest: PluginWorkerReadyRequest;
  #state: PluginWorkerState = 'new';
  #worker: PluginWorkerTransport | null = null;
  #activation: Activation | null = null;
  #activationCommitDeadline: number | undefined;
  #deactivation: Promise<void> | null = null;
  /**
   * Stays undefined after an end without an error, though the waiters are rejected with one then
   * too.
   */
  #terminalError: Error | undefined;

  constructor(options: PluginWorkerRuntimeOptions) {
    this.availability = pluginHostAvailability(options.servedMethods, options.hostFacets);
    const violation = pluginWorkerSourceViolation(options.source);
    if (violation) throw new Error(PLUGIN_LINKAGE_REFUSALS[violation]);
    this.#init = pluginWorkerInitialization(options, this.availability);
    if (!isPluginWorkerHostMessage(this.#init)) throw new Error('Invalid v3 plugin Worker configuration');

    const { clock = systemClock } = options;
    const { tokens } = this;
    const post = (message: object): void => this.postHostMessage(message);
    const protocolFailure = (error: Error): void => this.protocolFailure(error);
    const calls = new PluginPendingCalls({
      clock,
      tokens,
      post,
      protocolFailure,
      retire: (type, requestId) => this.retire(type, requestId),
      openCircuit: (trip) => this.openCircuit(trip),
      lateServiceAnswer: (value) => options.onLateServiceAnswer?.(value),
    });
    this.#options = options;
    this.#clock = clock;
    this.#calls = calls;
    this.#registrations = new PluginWorkerRegistrations(options, (command) => this.invoke(command));
    this.#inbox = new PluginWorkerInbox(options, {
      clock,
      tokens,
      calls,
      post,
      protocolFailure,
      wire: this.availability.wire,
      registerCommand: (command) => this.registerWorkerCommand(command),
      registerContribution: (id) => this.#orViolation(() => this.#registrations.addContribution(id, this.#isRunning)),
      activationReported: (error) => this.#activationReported(error),
    });
    this.#readyRequest = new PluginWorkerReadyRequest({
      clock,
      pluginId: () => options.plugin.id,
      active: () => this.active,
      nextId: () => calls.nextId('ready'),
      track: (requestId, resolve, reject, timer) => calls.track(requestId, { kind: 'ready', resolve, reject, timer }),
      take: (requestId) => calls.take(requestId),
      abandon: (requestId) => tokens.abandon(requestId),
      post: (requestId) => post({ protocol, type: 'ready', requestId }),
    });
  }

  get state(): PluginWorkerState {
    return this.#state;
  }

  get active(): boolean {
    return this.#state === 'active';
  }

  get terminalError(): Error | undefined {
    return this.#terminalError;
  }

  /** Only while the activation is open. */
  get activationDeadlineAt(): number | undefined {
    return this.#activation?.timer?.deadlineAt;
  }

  /** The same deadline, kept for what completes an activation after the worker's report. */
  get activationCommitDeadline(): number | undefined {
    return this.#activationCommitDeadline;
  }

  get hasPendingCapacityCall(): boolean {
    // A runtime that is new, starting or stopping counts as pending even without a call; only a
    // stopped one doesn't.
    if (!this.active) return this.#state !== 'stopped';
    return this.#calls.size > 0 || this.#inbox.busy || this.#options.compute?.busy === true;
  }

  get #isRunning(): boolean {
    return this.active || this.#state === 'starting';
  }

  async activate(budgetMs?: number, deadlineAt?: number): Promise<void> {
    if (this.#state !== 'new') throw new Error(`Cannot activate plugin worker from state ${this.#state}`);
    // Set before anything is opened, so that a second `activate` is refused, also while the first
    // still waits.
    this.#state = 'starting';
    const { openWorker, activateTimeoutMs = limits.DEFAULT_ACTIVATE_TIMEOUT_MS } = this.#options;
    return startPluginWorkerActivation({
      clock: this.#clock,
      timeoutMs: activateTimeoutMs,
      budgetMs,
      deadlineAt,
      open: () => {
        if (!openWorker) throw this.containerFault(PLUGIN_CONTAINER_CODES.unavailable, 'No container transport');
        return openWorker();
      },
      openFailed: (error) => {
        this.finish(error as Error);
        throw error;
      },
      own: (worker) => {
        this.#worker = worker;
        // A release by the transport is an end without an error. `finish` clears this handler
        // before it terminates the worker, so its own termination doesn't come back through here.
        worker.onreleased = () => this.finish();
      },
      onFault: (code, message) => this.finish(this.containerFault(code, message)),
      receive: (data) => this.#inbox.receive(data),
      protocolFailure: (error) => this.protocolFailure(error),
      pending: (resolve, reject) => (this.#activation = { resolve, reject }),
      timer: (cancel, deadline, windowMs) => {
        if (this.#activation) this.#activation.timer = { cancel, deadlineAt: deadline, windowMs };
        this.#activationCommitDeadline = deadline;
      },
      onTimeout: (windowMs) => this.#activationOverrun(windowMs),
      postInit: () => {
        try {
          this.postHostMessage(this.#init);
        } catch (error) {
          // A failed post would leave the activation waiting for an answer that can't come; ending
          // the runtime rejects it at once.
          this.#fail(failures.activationFailure(error as Error));
        }
      },
    });
  }

  ready(timeoutMs: number, deadlineAt?: number): PluginReadyPromise {
    return this.#readyRequest.run(timeoutMs, deadlineAt);
  }

  async invoke(command: string): Promise<PluginWorkerValue> {
    const { commandTimeoutMs: timeoutMs = limits.DEFAULT_COMMAND_TIMEOUT_MS, invocations: scope } = this.#options;
    // An inactive runtime skips this check, so that the caller hears from `#call` that the worker
    // is not active, not that a handler is missing.
    if (this.active && !this.#registrations.isInstalled(command)) {
      throw new Error(`Command has no registered handler: ${command}`);
    }
    const message = { type: 'invoke-command', command, deadlineMs: timeoutMs };
    return this.#call({ kind: 'command', subject: `Command ${command}`, timeoutMs, message, scope });
  }

  /** The agent contributions for which the worker has a handler. */
  agentContributions(): string[] {
    return [...this.#registrations.contributions];
  }

  async invokeAgentContribution(
    contribution: string,
    operation: string,
    input: unknown = null,
    { signal, deadlineAt }: PluginCallOptions = {},
  ): Promise<unknown> {
    const options = this.#options;
    if (this.active && !this.#registrations.contributions.has(contribution)) {
      const isAction = options.declaredAgentContributions?.includes(contribution);
      // A declared contribution without a handler in the worker can still be answered through the
      // options. That answer goes past `#call`, so the signal and the deadline don't apply to it
      // here.
      if (isAction && options.answerAgentAction) return options.answerAgentAction(contribution, operation, input);
      throw new Error(`AI contribution has no registered handler: ${contribution}`);
    }
    const timeoutMs = this.#timeLeft(deadlineAt, limits.DEFAULT_AGENT_CONTRIBUTION_TIMEOUT_MS);
    const message = { type: 'invoke-agent-contribution', contribution, operation, input, deadlineMs: timeoutMs };
    return this.#call({ kind: 'agent', subject: `AI contribution ${contribution}`, timeoutMs, signal, message });
  }

  /** One run of a background task. No person waits for it, so it can't ask one. */
  async invokeSchedule(task: string, descriptor: PluginScheduleRunDescriptor, deadlineAt: number): Promise<void> {
    const { invocations } = this.#options;
    const policy = { entrypoint: 'schedule', userInitiated: false };
    const scope = invocations && {
      bind: (requestId: string) => invocations.bind(requestId, policy),
      end: (requestId: string) => invocations.end(requestId),
    };
    const timeoutMs = this.#timeLeft(deadlineAt, 0);
    const message = { type: 'invoke-schedule', task, descriptor, deadlineMs: timeoutMs };
    await this.#call({ kind: 'schedule', subject: `Background task ${task}`, timeoutMs, message, scope });
  }

  invokeService(
    name: string,
    version: number,
    operation: string,
    args: readonly unknown[],
    { signal, deadlineAt, permission, ...members }: PluginServiceCallOptions = {},
  ): Promise<PluginWorkerValue> {
    const { invocations } = this.#options;
    let closePermission: (() => void) | undefined;
    // The permission is opened after the invocation is bound and closed before it is ended, so it
    // lies within the invocation's life. `closePermission` stays undefined without a permission,
    // or if the binding throws first.
    const scope = {
      bind(requestId: string): void {
        invocations?.bind(requestId);
        closePermission = permission?.beforeDispatch(requestId);
      },
      end(requestId: string): unknown {
        closePermission?.();
        return invocations?.end(requestId);
      },
    };
    const given = Object.fromEntries(Object.entries(members).filter(([, value]) => value !== undefined));
    // The given members come first, so that none of them can replace the type, name, version,
    // operation or arguments.
    const message = { ...given, type: 'invoke-service', name, version, operation, args };
    const timeoutMs = this.#timeLeft(deadlineAt, limits.DEFAULT_SERVICE_TIMEOUT_MS);
    return this.#call({ kind: 'service', subject: `Service ${name}.${operation}`, timeoutMs, signal, message, scope });
  }

  /** Calls a function that the worker has handed to a service. */
  invokeServiceCallback(
    callbackId: string,
    args: readonly unknown[],
    { signal, deadlineAt }: PluginCallOptions = {},
  ): Promise<PluginWorkerValue> {
    const message = { type: 'invoke-callback', callbackId, args };
    const timeoutMs = this.#timeLeft(deadlineAt, limits.DEFAULT_SERVICE_TIMEOUT_MS);
    return this.#call({ kind: 'callback', subject: `Service callback ${callbackId}`, timeoutMs, signal, message });
  }

  /** A dialog of a dispatch has opened, or its last one has closed. The time between isn't the command's. */
  dialogWaiting(invocationId: string, isWaiting: boolean): void {
    this.#calls.dialogWaiting(invocationId, isWaiting);
  }

  /** Without a catalogue the plugin is left with none, not with the one of the language before. */
  setLanguage(language: string, sequence?: { epoch: number; seq: number }, locale?: PluginLocalePayload): void {
    // While starting, the worker may not be there yet; the post then throws, and the catch below
    // swallows it.
    if (!this.#isRunning) return;
    const numbers = sequence && { epoch: sequence.epoch, seq: sequence.seq };
    try {
      this.postHostMessage({ protocol, type: 'language-changed', language, ...(locale && { locale }), ...numbers });
    } catch {
      // The plugin keeps the language that it has.
    }
  }

  /** For a transport that carries ports. A container hands them to its worker itself. */
  deliverComputePort(name: string, port: MessagePort): void {
    this.postHostMessage({ protocol, type: 'compute-port', name }, [port]);
  }

  /** Nobody waits for the answer to this call any more. */
  retire(type: string, requestId: string): void {
    this.#worker?.retire?.(type, requestId);
  }

  /** What the plugin holds may have changed without a message to the worker. */
  holdsChanged(): void {
    this.#worker?.holdsChanged?.();
  }

  postHostMessage(message: object, transfer?: readonly Transferable[]): void {
    // Callers must expect a throw, both without a worker and for a message that the protocol check
    // refuses. `setLanguage` swallows it, and `postInit` turns it into an activation failure.
    if (!this.#worker) throw new Error('Plugin worker is stopped');
    if (!isPluginWorkerHostMessage(message)) throw new Error('Refusing to send an invalid plugin worker message');
    this.#worker.postMessage(message, transfer);
  }

  registerWorkerCommand(command: string): void {
    this.#orViolation(() => {
      this.#registrations.addCommand(command, this.#isRunning);
      // While starting, the command is only noted, and `#activationReported` installs it later.
      if (this.active) this.#registrations.installCommands();
    });
  }

  /** Who asks again joins the first. Rejects with the failure itself; the runtime ends with its classified form. */
  deactivateOnce(): Promise<void> {
    // `#deactivate` sets the state to stopping before its first wait, so a second call takes the
    // branch below. A new or starting runtime is ended at once. For a stopped one `finish` does
    // nothing and the caller gets a resolved promise, also if the deactivation had failed.
    if (this.active) return (this.#deactivation = this.#deactivate());
    if (this.#state === 'stopping' && this.#deactivation) return this.#deactivation;
    this.finish(new Error('Plugin worker was revoked before activation completed'));
    return Promise.resolve();
  }

  openCircuit(trip: PluginCircuitTrip): void {
    this.#fail(failures.circuitFailure(this.#options.plugin.id, trip));
  }

  protocolFailure(error: Error): void {
    this.#fail(failures.protocolViolation(error));
  }

  containerFault(code: string, message: string): Error {
    return this.classified(failures.containerFailure(code, message));
  }

  /** A violation is also struck, in a class of its own: a plugin that was only slow never adds up to one. */
  classified(failure: failures.PluginWorkerFailure): Error {
    // The key is made of the state and the calls' `sequence` at this moment, such as `active:12`.
    // So this has to run before `finish` sets the state to stopped, as it does in `#fail`.
    if (failure.failureClass === 'protocol_violation')
      this.tokens.strikeProtocol(`${this.#state}:${this.#calls.sequence}`);
    return failures.classifyPluginWorkerFailure(this.#options.plugin.id, failure);
  }

  /** Settles every waiter and releases all that the plugin holds here. Never throws. */
  finish(error?: Error): void {
    if (this.#state === 'stopped') return;
    const options = this.#options;
    const [activation, worker] = [this.#activation, this.#worker];
    const reason = error ?? new Error('Plugin worker stopped');
    // Set before anything is rejected or cleaned up: code run by those steps can call `finish`
    // again and must find the runtime stopped. The fields are emptied early too, so that nothing
    // more is posted to a worker on its way out.
    this.#state = 'stopped';
    this.#terminalError = error;
    this.#activation = this.#worker = null;
    this.#activationCommitDeadline = undefined;
    activation?.timer?.cancel();
    activation?.reject(reason);
    this.#calls.rejectAll(reason);
    // Unhooked before `terminate`, so that late events of the worker don't reach a stopped
    // runtime.
    if (worker) worker.onmessage = worker.onmessageerror = worker.onerror = worker.onfault = worker.onreleased = null;
    try {
      // `release` runs while this list is built, so the registrations are forgotten before the
      // first step; the disposals that it answers take their place in the order. `onTerminated`
      // comes last, after the step that terminates the worker.
      runCleanupSequence('Plugin worker cleanup', [
        () => options.serviceCallbacks?.dispose(reason),
        () => this.#inbox.close(),
        () => this.tokens.clear(),
        ...this.#registrations.release(),
        () => options.compute?.disposeAll(),
        () => worker?.terminate(),
        () => options.onTerminated?.(error),
      ]);
    } catch (failure) {
      console.error(`[plugin ${options.plugin.id}] worker cleanup failed:`, failure);
    }
  }

  async #deactivate(): Promise<void> {
    const { plugin, deactivateTimeoutMs = limits.DEFAULT_DEACTIVATE_TIMEOUT_MS } = this.#options;
    // From here `active` is false, so `#call` refuses new calls while the worker winds down.
    this.#state = 'stopping';
    try {
      await this.#calls.deactivate(plugin.id, deactivateTimeoutMs);
      this.finish();
    } catch (error) {
      // If something else has ended the runtime during the wait, `#fail` does nothing and the
      // first terminal error stays.
      this.#fail(failures.deactivationFailure(error as Error));
      throw error;
    }
  }

  async #call(call: PendingCall): Promise<PluginWorkerValue> {
    if (!this.active) throw new Error(NOT_ACTIVE);
    return this.#calls.call(call).finally(() => this.holdsChanged());
  }

  #timeLeft(deadlineAt: number | undefined, otherwiseMs: number): number {
    // Rounded down, so that a call isn't given more time than is left: with a deadline of 1500.7
    // and a clock of 1000 the result is 500. A deadline already past gives a negative number,
    // which is passed on as it is.
    return deadlineAt === undefined ? otherwiseMs : Math.floor(deadlineAt - this.#clock.now());
  }

  #activationReported(error: string | undefined): void {
    const activation = this.#activation;
    // A successful report clears `#activation` below, so a second one ends up here and ends the
    // runtime.
    if (!activation?.timer) return this.protocolFailure(new Error('Plugin worker reported its activation twice'));
    const { cancel, deadlineAt, windowMs } = activation.timer;
    // The worker's own error goes before the check of what it registered, and both go before the
    // deadline: a late report with an error ends as an activation failure, not as a timeout.
    const issue = error === undefined ? this.#registrations.activationIssue() : new Error(error);
    if (issue) return this.#fail(failures.activationFailure(issue));
    // The timer may not have fired yet: with a deadline of 5000, a report handled at 5001 is still
    // an overrun.
    if (this.#clock.now() > deadlineAt) return this.#activationOverrun(windowMs);
    // Active before the commands are installed, since a handler called right away needs that state
    // to get through `#call`. If the installing throws, `finish` has already rejected the
    // activation and stopped the runtime when the lines below run.
    this.#state = 'active';
    this.#orViolation(() => this.#registrations.installCommands());
    this.#activation = null;
    cancel();
    activation.resolve();
  }

  #activationOverrun(windowMs: number): void {
    this.#fail(failures.pluginWorkerActivationTimeout(this.#options.plugin.id, windowMs));
  }

  #orViolation(step: () => void): void {
    try {
      step();
    } catch (error) {
      // A throw from a registration counts as the plugin's breach: it ends the runtime and doesn't
      // reach whoever delivered the message.
      this.protocolFailure(error as Error);
    }
  }

  #fail(failure: failures.PluginWorkerFailure): void {
    // The state is checked before `classified` is called, because that can add a strike, and a
    // runtime that has ended gets no more of them.
    if (this.#state !== 'stopped') this.finish(this.classified(failure));
  }
}

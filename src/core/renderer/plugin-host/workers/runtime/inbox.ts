/*
 * Takes in what one worker posts, checks its shape and routes it by type. Answers to the window's
 * own requests go to the pending calls, the worker's requests go to the broker traffic or the
 * service callbacks, and the rest goes to the ports and options that deal with registrations,
 * logs, services, closing and views. A message of the wrong shape is reported as a protocol
 * failure, while an error thrown during routing is only logged. Closing is final: later messages
 * are ignored, and the broker calls and the log budget are reset.
 */
import {
  isPluginWorkerClientMessage,
  type PluginMessage,
  type PluginWorkerClientMessage,
} from '#contracts/plugin-api/workers/messages/table.ts';
import type { PluginWorkerValue } from '#contracts/plugin-api/workers/values.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import { PluginBrokerTraffic, type PluginBrokerTrafficPorts } from './broker-traffic.ts';
import type { PluginWorkerRuntimeOptions } from './contract.ts';
import { describeWorkerMessageFault } from './failures.ts';
import { PluginWorkerLogBudget } from './log-budget.ts';
import type { PluginCallKind, PluginPendingCalls } from './pending-calls.ts';

/**
 * Extends the broker's ports, so the same object is handed on to `PluginBrokerTraffic`.
 */
export interface PluginWorkerInboxPorts extends PluginBrokerTrafficPorts {
  readonly calls: PluginPendingCalls;
  registerCommand(command: string): void;
  registerContribution(id: string): void;
  /** With the worker's own text when it has failed. */
  activationReported(error: string | undefined): void;
}

/**
 * The common shape into which the result messages are brought before they reach the pending calls.
 */
type Answer = { readonly requestId: string } & (
  | { readonly ok: true; readonly value?: PluginWorkerValue }
  | { readonly ok: false; readonly error: string }
);

/** Checks each message of a worker and hands it to whom it concerns. */
export class PluginWorkerInbox {
  readonly #options: PluginWorkerRuntimeOptions;
  readonly #ports: PluginWorkerInboxPorts;
  readonly #broker: PluginBrokerTraffic;
  readonly #logs: PluginWorkerLogBudget;
  /**
   * Service callbacks that are still running. The broker keeps its own count, and `busy` adds the
   * two.
   */
  #callbacks = 0;
  #closed = false;

  constructor(options: PluginWorkerRuntimeOptions, ports: PluginWorkerInboxPorts) {
    this.#options = options;
    this.#ports = ports;
    this.#broker = new PluginBrokerTraffic(options, ports);
    this.#logs = new PluginWorkerLogBudget(() => options, ports.clock);
  }

  /** The worker waits for an answer of this window. */
  get busy(): boolean {
    return this.#broker.calls.active + this.#callbacks > 0;
  }

  receive(message: unknown): void {
    // A worker's messages can still arrive after its end; they must not raise a protocol failure
    // or reach a port then.
    if (this.#closed) return;
    if (!isPluginWorkerClientMessage(message)) {
      const fault = describeWorkerMessageFault(message);
      return this.#ports.protocolFailure(new Error(`Plugin worker sent an invalid message${fault}`));
    }
    try {
      this.#dispatch(message);
    } catch (error) {
      // A fault of the window's, which must neither reach the lanes nor count against the plugin.
      console.error(`[plugin ${this.#options.plugin.id}] "${message.type}" was not handled:`, error);
    }
  }

  close(): void {
    // Set before the resets, so that nothing arriving from here on is dispatched.
    this.#closed = true;
    this.#broker.calls.reset();
    this.#logs.reset();
  }

  #dispatch(message: PluginWorkerClientMessage): void {
    const options = this.#options;
    const ports = this.#ports;
    switch (message.type) {
      case 'command-registered':
        return ports.registerCommand(message.command);
      case 'agent-contribution-registered':
        return ports.registerContribution(message.contribution);
      case 'activated':
        return ports.activationReported(undefined);
      case 'activation-failed':
        return ports.activationReported(message.error);
      case 'ready-result':
        return this.#complete(message, 'ready');
      case 'command-result':
        return this.#complete(message, 'command');
      case 'schedule-result':
        return this.#complete(message, 'schedule');
      case 'agent-contribution-result':
        return this.#complete(message, 'agent');
      case 'service-result':
        return this.#complete(message, 'service');
      case 'service-provider-callback-result':
        return this.#complete(message, 'callback');
      case 'deactivated':
        // The two deactivation messages tell their outcome by type, so the flag is added here to
        // let them settle like other results.
        return this.#complete({ ...message, ok: true }, 'deactivate');
      case 'deactivation-failed':
        return this.#complete({ ...message, ok: false }, 'deactivate');
      case 'deactivate-progress':
        return ports.calls.deactivateProgress(message.requestId);
      case 'broker-call':
        return this.#broker.call(message);
      case 'broker-cancel':
        return this.#broker.calls.cancel(message.requestId);
      case 'service-emit':
      case 'service-mirror':
      case 'service-event-ack':
        return options.services?.receive(message);
      case 'service-callback':
        // Not awaited: the callback may take long, and messages behind it must not wait. Its
        // errors are answered inside the method, as the `try` in `receive` can't catch what
        // happens after an await.
        return void this.#serviceCallback(message);
      case 'log':
        return this.#logs.forward(message.level, message.text);
      case 'subscription-control':
        return options.onSubscriptionControl?.(message);
      case 'prepare-close-result':
        // Only a refusal carries `error`; undefined tells the guard that the worker has agreed.
        return options.closeGuard?.settle(message.requestId, 'error' in message ? message.error : undefined);
      default:
        // The lanes keep their housekeeping to themselves, so all else is about views.
        return options.views?.receive(message);
    }
  }

  #complete(answer: Answer, kind: PluginCallKind): void {
    // A result without a value settles as null, so a caller never sees undefined. For a failure,
    // the error text takes the value's place.
    const value = answer.ok ? (answer.value ?? null) : answer.error;
    this.#ports.calls.completeRequest(answer.requestId, answer.ok, value, kind);
  }

  async #serviceCallback({ requestId, callbackId, args }: PluginMessage<'service-callback'>): Promise<void> {
    const { serviceCallbacks } = this.#options;
    const answer = (members: object): void =>
      this.#ports.post({ protocol: 3, type: 'service-callback-result', requestId, ...members });
    // Counted before the first await, so `busy` is already true when `receive` returns.
    this.#callbacks++;
    try {
      if (!serviceCallbacks) throw new Error(`This plugin holds no service callback named ${callbackId}`);
      // Covers a failing callback and also an answer that can't be posted: both land in the catch,
      // which sends an error instead.
      answer({ ok: true, value: (await serviceCallbacks.call(callbackId, args)) ?? null });
    } catch (error) {
      // After closing, nobody is left to read the error.
      if (!this.#closed) answer({ ok: false, error: pluginErrorText(error) });
    } finally {
      // `close` leaves this count alone, so each callback must take itself off, however it ends.
      this.#callbacks--;
    }
  }
}

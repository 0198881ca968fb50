/*
 * Starts a worker in a fixed order: open the transport, hand it to its owner, attach the handlers,
 * arm the deadline, post the init message. The promise it returns is settled through the functions
 * handed to `pending`, not by the code here.
 */
import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';
import type { PluginWorkerTransport } from './contract.ts';

export interface PluginWorkerActivationPorts {
  readonly clock: Clock;
  open(): PluginWorkerTransport;
  /** Ends the runtime, and throws. */
  openFailed(error: unknown): never;
  own(worker: PluginWorkerTransport): void;
  onFault(code: string, message: string): void;
  receive(data: unknown): void;
  protocolFailure(error: Error): void;
  readonly timeoutMs: number;
  readonly budgetMs?: number | undefined;
  readonly deadlineAt?: number | undefined;
  pending(resolve: () => void, reject: (error: Error) => void): void;
  timer(cancel: CancelTimer, deadlineAt: number, windowMs: number): void;
  onTimeout(windowMs: number): void;
  postInit(): void;
}

/** Wires a fresh transport and arms the deadline. The worker is told to start only after that, and only if it has time. */
export function startPluginWorkerActivation(ports: PluginWorkerActivationPorts): Promise<void> {
  const { clock, timeoutMs, budgetMs = Infinity, deadlineAt = Infinity } = ports;
  let worker: PluginWorkerTransport;
  try {
    worker = ports.open();
  } catch (error) {
    // `openFailed` throws, so the caller meets a direct throw, not a rejected promise.
    return ports.openFailed(error);
  }
  ports.own(worker);
  worker.onfault = (code, message) => ports.onFault(code, message);
  worker.onmessage = ({ data }) => ports.receive(data);
  worker.onmessageerror = () => ports.protocolFailure(new Error('Plugin worker sent an unreadable message'));
  worker.onerror = (event) => {
    event.preventDefault?.();
    ports.protocolFailure(new Error(event.message || 'Plugin worker crashed'));
  };

  const now = clock.now();
  // The shortest limit wins: a timeout of 10000, a budget of 4000 and a deadline 2500 ms away give
  // 2500. An absent budget or deadline counts as Infinity.
  const windowMs = Math.min(timeoutMs, budgetMs, deadlineAt - now);
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  // Comes before the deadline is judged, so even an immediate timeout finds a promise to settle.
  ports.pending(resolve, reject);
  if (Number.isFinite(windowMs) && windowMs > 0) {
    const cancel = clock.after(windowMs, () => ports.onTimeout(windowMs));
    ports.timer(cancel, now + windowMs, windowMs);
    ports.postInit();
  } else {
    // No time is left, or no finite limit exists: the worker gets no init message and no timer is
    // armed.
    ports.onTimeout(0);
  }
  return promise;
}

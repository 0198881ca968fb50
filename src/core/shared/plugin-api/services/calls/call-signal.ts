import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { PluginServiceLifetime } from '#core/shared/plugin-api/services/lifetime.ts';

export interface CallEnds {
  readonly clock: Clock;
  readonly deadlineAt: number;
  /** The consumer's side gave the call up. */
  readonly caller: AbortSignal;
  /** Left out where the call itself fails when its provider ends. */
  readonly provider?: Pick<PluginServiceLifetime, 'onRevoke'>;
  /** Each with a refusal for its reason. */
  readonly others: readonly AbortSignal[];
}

/** One signal for all that can end a call, with the refusal that its consumer is to see. */
export function openCallSignal({ clock, deadlineAt, caller, provider, others }: CallEnds): {
  readonly signal: AbortSignal;
  release(): void;
} {
  const controller = new AbortController();
  const end = (code: string, message: string) => (): void => controller.abort(pluginMainServiceRefused(code, message));
  const cleanUp: (() => void)[] = [];
  const follow = (signal: AbortSignal, ended: () => void): void => {
    if (signal.aborted) return ended();
    signal.addEventListener('abort', ended, { once: true });
    cleanUp.push(() => signal.removeEventListener('abort', ended));
  };
  for (const signal of others) follow(signal, () => controller.abort(signal.reason));
  follow(caller, end('service_call_cancelled', 'The service call was cancelled'));
  if (provider) cleanUp.push(provider.onRevoke(end('service_provider_unavailable', 'The service provider ended')));
  const timedOut = end('service_operation_timeout', 'Service operation timed out');
  cleanUp.push(clock.after(Math.max(0, deadlineAt - clock.now()), timedOut, { background: true }));
  return {
    signal: controller.signal,
    release() {
      for (const undo of cleanUp.splice(0)) undo();
    },
  };
}

/*
 * Holds back the publishing of a worker's services until the host has accepted them. The session
 * and the deadline are checked before the host is asked and again after it answers, with a timer
 * running against the answer in between.
 */
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { PluginServiceUi } from './provider-activation.ts';

/** Runs `publish` once the host has accepted the services that the worker provides, and never after a refusal. */
export async function commitPluginWorkerServices<Value>(
  ui: Pick<PluginServiceUi, 'runtime' | 'control'> | null,
  current: () => boolean,
  deadlineAt: number | undefined,
  publish: () => Value,
  clock: Clock,
): Promise<Value> {
  // Returns the milliseconds left, or throws. The deadline itself is already too late: at 100, a
  // deadline of 100 fails and 101 leaves 1. A missing deadline fails as well.
  const inTime = (): number => {
    if (!current() || ui?.runtime.active === false) throw new Error('invocation_generation_fenced');
    if (deadlineAt === undefined || !Number.isSafeInteger(deadlineAt) || deadlineAt <= clock.now()) {
      throw new Error('plugin_activation_timeout');
    }
    return deadlineAt - clock.now();
  };
  const remainingMs = inTime();
  const control = ui?.control as Partial<PluginServiceUi['control']> | undefined;
  if (!control?.commitServices) throw new Error('plugin_service_control_unavailable');
  const { promise: expiry, reject } = Promise.withResolvers<never>();
  const cancelTimer = clock.after(remainingMs, () => reject(new Error('plugin_activation_timeout')));
  try {
    const isAccepted = await Promise.race([control.commitServices(deadlineAt), expiry]);
    // The worker may have been replaced while the host was answering, so an acceptance for the old
    // one must not publish.
    inTime();
    if (!isAccepted) throw new Error('plugin_service_commit_refused');
    return publish();
  } finally {
    // Runs on refusal and failure too, so no timer outlives the call.
    cancelTimer();
  }
}

import type { DefaultResourceScope } from '#core/shared/lifecycle/resource-scope.ts';

/** Of what ran when the application ended: it may have done its work. */
export const RESTARTED = 'automation_restart_outcome_unknown';

const cancelled = (): Error => new Error('automation_cancelled');

/** Runs it as the scope's. Whoever waits hears at once when the scope ends, also from an operation that goes on. */
export async function observeAutomationOperation<Value>(
  scope: Pick<DefaultResourceScope, 'signal' | 'run'>,
  operation: (signal: AbortSignal) => Promise<Value>,
): Promise<Value> {
  const { signal } = scope;
  if (signal.aborted) throw cancelled();
  const aborted = Promise.withResolvers<never>();
  const abort = (): void => aborted.reject(cancelled());
  signal.addEventListener('abort', abort, { once: true });
  const running = scope.run(operation);
  // Nobody may be left to hear of a failure that comes after the end.
  running.catch(() => undefined);
  try {
    const value = await Promise.race([running, aborted.promise]);
    if (signal.aborted) throw cancelled();
    return value;
  } finally {
    signal.removeEventListener('abort', abort);
  }
}

/** Ends a run's scope after that time, unless it is lifted before. */
export function automationDeadline(scope: Pick<DefaultResourceScope, 'dispose'>, delayMs: number) {
  let isOver = false;
  const expire = (): void => {
    isOver = true;
    scope.dispose().catch(() => undefined);
  };
  const timer = setTimeout(expire, Math.max(0, delayMs));
  timer.unref();
  return { isOver: () => isOver, lift: () => clearTimeout(timer) };
}

/** The code of a failure, where it has one of the given families. */
export function automationFailureCode(error: unknown, otherwise: string, families = /^automation_[a-z_]+$/): string {
  return error instanceof Error && families.test(error.message) ? error.message : otherwise;
}

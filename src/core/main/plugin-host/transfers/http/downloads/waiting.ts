import { lstatSync } from 'node:fs';
import { type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import { errorCode } from '../../../../filesystem/file-errors.ts';
import type { HttpCallControl } from '../requests/flight.ts';
import { HttpTransferError } from '../errors.ts';

/** "absent" for a free name. Any change to the file's content changes it. */
export function existingIdentity(destination: string): string {
  const status = lstatSync(destination, { bigint: true, throwIfNoEntry: false });
  if (!status) return 'absent';
  if (!status.isFile()) throw new HttpTransferError('transfer_target_changed', 'that destination is no file');
  return [status.dev, status.ino, status.size, status.mtimeNs, status.ctimeNs].join(':');
}

function reasonOf({ reason }: AbortSignal): unknown {
  return errorCode(reason) === undefined ? new HttpTransferError('transfer_cancelled', 'its caller has ended') : reason;
}

/** Throws once the plugin, its window or its call that a download lives under has ended. */
export function assertHttpTransferControl({ signal, assertCurrent }: HttpCallControl): void {
  if (signal.aborted) throw reasonOf(signal);
  assertCurrent();
}

/** Settles with the work, or fails when the signal aborts. `late` gets a result that nobody waits for any more. */
export function awaitHttpTransferAbort<Value>(
  work: Promise<Value>,
  signal: AbortSignal,
  late: (value: Value) => void,
): Promise<Value> {
  const { promise, resolve, reject } = Promise.withResolvers<Value>();
  let isOver = false;
  const abort = (): void => {
    isOver = true;
    reject(reasonOf(signal));
  };
  signal.addEventListener('abort', abort, { once: true });
  if (signal.aborted) abort();
  work.then(
    (value) => (isOver ? late(value) : resolve(value)),
    (error: unknown) => reject(error),
  );
  return promise.finally(() => signal.removeEventListener('abort', abort));
}

/** Ends at the next wake, or when the time is over. */
export async function waitHttpTransferRevision(
  waiters: Set<() => void>,
  windowMs: number,
  control: HttpCallControl,
  clock: Clock = systemClock,
): Promise<void> {
  assertHttpTransferControl(control);
  const woken = Promise.withResolvers<void>();
  const stopTimer = clock.after(windowMs, woken.resolve, { background: true });
  waiters.add(woken.resolve);
  try {
    await awaitHttpTransferAbort(woken.promise, control.signal, () => {});
  } finally {
    waiters.delete(woken.resolve);
    stopTimer();
  }
  assertHttpTransferControl(control);
}

/*
 * Makes the errors of debug starts and of the manager. Those from `codedError` carry a `code`,
 * which stays the same when the translated message changes.
 */
import { t } from '#contracts/shared/i18n/translation.ts';

export function codedError(code: string, message: string): Error {
  return Object.assign(new Error(message), { code });
}

export function debugStartCancelled(): Error {
  return codedError('VORN_DEBUG_START_CANCELLED', t('debug.startCancelled'));
}

export function throwIfStartCancelled(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw debugStartCancelled();
}

export function managerDisposed(): Error {
  return new Error('The debug manager is disposed');
}

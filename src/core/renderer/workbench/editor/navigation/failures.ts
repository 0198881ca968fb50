import { t } from '#contracts/shared/i18n/translation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';

/** Tells a person why a question about the code has no answer. What was cancelled is no failure. */
export function reportNavigationFailure(notify: (message: string, isError?: boolean) => void, error: unknown): void {
  if (error instanceof Error && error.name === 'AbortError') return;
  const message = failureText(error);
  notify(error instanceof NavigationRefusal ? message : t('navigation.failed', { error: message }), true);
}

/** A reason of our own, which reads as it stands. */
export class NavigationRefusal extends Error {}

export function cancellation(message: string): Error {
  return new DOMException(message, 'AbortError');
}

/*
 * Builds the errors with which secrets are refused, and checks keys and values against their
 * limits. The assertions throw through `secretRefusal`, so callers can tell refusals apart by
 * code, whatever the language of the message.
 */
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import type { MessageVariables } from '#contracts/shared/i18n/message-format.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { isSecretKey, MAX_SECRET_KEY_LENGTH } from '#contracts/shared/settings/secret-keys.ts';
import { fileError } from '../../filesystem/file-errors.ts';
import { MAX_SECRET_ENTRIES, MAX_SECRET_VALUE_LENGTH } from './limits.ts';

/** A refusal that the person reads in their language; its code is the message's key. */
export function secretRefusal(key: MessageKey, variables?: MessageVariables, cause?: unknown): Error {
  return fileError(key, t(key, variables), cause);
}

/**
 * Only builds the error; the caller has to throw it.
 */
export function storeFull(): Error {
  return secretRefusal('ipcErrors.secretStoreFull', { max: MAX_SECRET_ENTRIES });
}

/**
 * The length counts UTF-16 units, not bytes: 65,536 units pass, 65,537 do not.
 */
export function isSecretValue(value: unknown): value is string {
  return typeof value === 'string' && value.length <= MAX_SECRET_VALUE_LENGTH;
}

export function assertSecretKey(key: string): void {
  if (!isSecretKey(key)) throw secretRefusal('ipcErrors.secretKeyInvalid', { max: MAX_SECRET_KEY_LENGTH });
}

export function assertSecretValue(value: string): void {
  if (!isSecretValue(value)) throw secretRefusal('ipcErrors.secretValueTooLarge', { max: MAX_SECRET_VALUE_LENGTH });
}

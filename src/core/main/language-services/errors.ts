import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import type { MessageVariables } from '#contracts/shared/i18n/message-format.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { LSP_NEEDS_DOCUMENT } from '#contracts/shared/lsp/records.ts';

/** A failure for the person to read, with a code for programs. */
export function lspError(code: string | number, key: MessageKey, variables?: MessageVariables, cause?: unknown): Error {
  return Object.assign(new Error(t(key, variables), cause === undefined ? undefined : { cause }), { code });
}

/** The code of a server that would run code of a project whose person has not allowed that. */
export const PROJECT_CODE_WITHHELD = 'VORN_PROJECT_CODE_WITHHELD';

export function codeOf(error: unknown): string | number | undefined {
  const code = (error as { code?: unknown } | null | undefined)?.code;
  return typeof code === 'string' || typeof code === 'number' ? code : undefined;
}

/** The refusal of a request without text; the window then asks again, with the text. */
export function needsDocument(): Error {
  return Object.assign(new Error('Language server does not hold this document'), { code: LSP_NEEDS_DOCUMENT });
}

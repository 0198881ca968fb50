import { PLUGIN_SIDECAR_TRANSFER_REFUSALS } from '#contracts/plugin-api/sidecars/refusals.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';

/** Neither its code nor its message holds a path: a plugin may learn both. */
export class PluginTransferError extends Error {
  override readonly name = 'PluginTransferError';
  readonly code: string;

  constructor(key: keyof typeof PLUGIN_SIDECAR_TRANSFER_REFUSALS, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = PLUGIN_SIDECAR_TRANSFER_REFUSALS[key];
  }
}

const FALLBACK = 'transfer_failed';

/** An error whose message and code are the same text. */
export function transferFault(code: string, options?: ErrorOptions): Error & { readonly code: string } {
  return Object.assign(new Error(code, options), { code });
}

/** What a plugin learns of the failure of a run: a code in small letters, never a message. */
export function transferFailureCode(error: unknown): string {
  const code = errorCode(error);
  return code !== undefined && /^[a-z][a-z0-9_]{0,63}$/.test(code) ? code : FALLBACK;
}

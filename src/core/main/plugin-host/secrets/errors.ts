import type { PluginSensitiveRefusalCode } from '#contracts/plugin-api/secrets/refusals.ts';

export type PluginSecretErrorCode =
  | PluginSensitiveRefusalCode
  | 'consent_required'
  | 'invalid_secret_draft_ref'
  | 'resource_too_large'
  | 'secret_binding_capacity'
  | 'secret_draft_staged'
  | 'secret_echo_detected'
  | 'secret_import_declined'
  | 'secret_import_format_invalid';

/** Its text begins with its code. Neither ever holds a value or a path: a plugin may learn both. */
export class PluginSecretError extends Error {
  override readonly name = 'PluginSecretError';
  readonly code: PluginSecretErrorCode;

  constructor(code: PluginSecretErrorCode, message: string) {
    super(`${code}: ${message}`);
    this.code = code;
  }
}

/** An answer holds a secret that its request carried, and so must not reach the plugin. */
export function pluginSecretEchoError(): PluginSecretError {
  return new PluginSecretError('secret_echo_detected', 'the answer holds a secret of its request');
}

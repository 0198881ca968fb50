import { request } from './channel.ts';
import { oneOf } from './checks.ts';

/** Whether a plugin may use the login of the person's agent tool to read their quota. */
export const productCompatibilityChannels = {
  /** Refused with "product_credential_unavailable" while no package of the product reads it. */
  zuzuCredentialGranted: request<() => boolean>('core:zuzu-credential-granted', []),
  /** Answers whether there was a grant to withdraw. */
  zuzuCredentialRevoke: request<(reason: 'revoke-zuzu-credential') => boolean>('core:zuzu-credential-revoke', [
    oneOf('revoke-zuzu-credential'),
  ]),
};

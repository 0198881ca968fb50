/*
 * Turns the bearer that a page presents into a plugin id, or throws an error that tells the caller
 * why it can't. The weaker check asks only whether the bearer is live; the stronger one runs it
 * first and then asks whether the plugin can run now. Both share the registry, whose revocation
 * records also count refusals. A plugin refused at runtime loses its bearer, while one that
 * couldn't be checked keeps it and may try again.
 */
import { BoundaryError, createBoundaryCorrelationId } from '#contracts/shared/boundary/index.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { PluginPrincipalRegistry } from './registry.ts';

export const PRINCIPAL_OPERATION_ID = 'ipc.plugin.principal';

export type PrincipalRefusal = { readonly pluginId: string } & (
  | { readonly branch: 'revoked'; readonly revokedBy: string; readonly refusals: number }
  | { readonly branch: 'runtime-refused' | 'runtime-unavailable' }
);

export interface PrincipalPolicyPorts {
  /** The error for a bearer that nobody issued to this window. */
  readonly denied: () => Error;
  readonly runtime: (pluginId: string) => 'executable' | 'unavailable' | 'refused';
  readonly refused?: (owner: Page, refusal: PrincipalRefusal) => void;
}

/** Whoever ends a plugin's work takes this for "the plugin is gone", and not for a failure. */
export function revokedPrincipal(): BoundaryError {
  return new BoundaryError({
    code: 'plugin_revoked',
    category: 'cancelled',
    message: 'Plugin is no longer active',
    retryable: false,
    operationId: PRINCIPAL_OPERATION_ID,
    correlationId: createBoundaryCorrelationId(),
  });
}

/**
 * Marked retryable, unlike a revocation, because the bearer stays live and a later call may
 * succeed.
 */
function runtimeUnavailable(): BoundaryError {
  return new BoundaryError({
    code: 'plugin_runtime_unavailable',
    category: 'unavailable',
    message: 'The plugin’s package could not be checked just now',
    retryable: true,
    operationId: PRINCIPAL_OPERATION_ID,
    correlationId: createBoundaryCorrelationId(),
  });
}

export function createPluginPrincipalPolicy(principals: PluginPrincipalRegistry, ports: PrincipalPolicyPorts) {
  function resolveIssued(owner: Page, bearer: PluginPrincipal): string {
    const pluginId = principals.resolve(owner, bearer);
    if (pluginId !== null) return pluginId;
    // Looked up only after the live bearers, to tell a bearer that has ended from one unknown to
    // this window.
    const revocation = principals.revocationOf(owner, bearer);
    if (!revocation) throw ports.denied();
    // Changes the record held by the registry, so the count lasts from call to call.
    revocation.refusals += 1;
    const { refusals, reason: revokedBy } = revocation;
    // Reports the first refusal only: a third call raises the count to 3 and throws without
    // another report.
    if (refusals === 1)
      ports.refused?.(owner, { branch: 'revoked', pluginId: revocation.pluginId, revokedBy, refusals });
    throw revokedPrincipal();
  }

  function resolveEnabled(owner: Page, bearer: PluginPrincipal): string {
    const pluginId = resolveIssued(owner, bearer);
    const availability = ports.runtime(pluginId);
    if (availability === 'executable') return pluginId;
    if (availability === 'unavailable') {
      ports.refused?.(owner, { branch: 'runtime-unavailable', pluginId });
      throw runtimeUnavailable();
    }
    // Revokes before throwing, so the next call with this bearer already fails in `resolveIssued`,
    // with `runtime-refused` as the reason.
    principals.revoke(owner, pluginId, 'runtime-refused');
    ports.refused?.(owner, { branch: 'runtime-refused', pluginId });
    throw revokedPrincipal();
  }

  return Object.freeze({ resolveIssued, resolveEnabled });
}

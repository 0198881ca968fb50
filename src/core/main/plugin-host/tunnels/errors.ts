/** How a tunnel fails: an error whose message and code are one of these, which its plugin may learn. */

/** For whatever a provider did wrong and nobody can act on. */
export const TUNNEL_FAILED = 'tunnel_failed';

export class TunnelError extends Error {
  override readonly name = 'TunnelError';
  readonly code: string;

  constructor(code: string, message = code, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

/** The codes that a provider's program may answer, and that reach the plugin as they are. */
const PROVIDER_FAILURES: ReadonlySet<unknown> = new Set([
  'tunnel_target_unavailable',
  'tunnel_identity_relink_required',
  'tunnel_identity_invalid',
  'tunnel_interaction_required',
  'tunnel_host_key_refused',
  'tunnel_authentication_refused',
  'tunnel_readiness_invalid',
  'tunnel_start_failed',
  'tunnel_tool_missing',
  'tunnel_tool_refused',
]);

export function providerFailure(code: unknown, cause?: unknown): TunnelError {
  const known = typeof code === 'string' && PROVIDER_FAILURES.has(code) ? code : TUNNEL_FAILED;
  return new TunnelError(known, known, cause === undefined ? {} : { cause });
}

/** Throws when a start has lost its plugin, its caller or its time. That counts before any other failure of a step. */
export interface TunnelCurrency {
  readonly signal: AbortSignal;
  readonly assertCurrent?: (() => void) | undefined;
}

export function assertTunnelCurrent({ signal, assertCurrent }: TunnelCurrency): void {
  signal.throwIfAborted();
  assertCurrent?.();
}

import type { PluginTunnelRequest } from '#contracts/plugin-api/tunnels/request.ts';
import type { TunnelDelegationPort, TunnelTokenStore } from '../tunnels.ts';
import type { DelegatedTunnelToken } from './delegated-tunnels.ts';

/** What pays for the tunnels that one generation opens for others: each once, in the invocation that it came with. */
export class TunnelDelegations implements TunnelDelegationPort, TunnelTokenStore<DelegatedTunnelToken> {
  /** From the host, for the calls that it carries. */
  readonly #proofs = new Map<string, unknown>();
  /** From this window, for the calls that it carries itself. */
  readonly #tokens = new Map<string, DelegatedTunnelToken>();
  readonly #started = new WeakMap<DelegatedTunnelToken, string>();

  /** Answers what ends it. */
  openService(invocation: string, proof: unknown): () => void {
    this.#proofs.set(invocation, proof);
    return () => void this.#proofs.delete(invocation);
  }

  open(token: DelegatedTunnelToken, invocation: string): () => void {
    this.#tokens.set(invocation, token);
    return () => void this.#tokens.delete(invocation);
  }

  takeService(invocation: string | undefined): unknown {
    const proof = this.#proofs.get(invocation ?? '');
    this.#proofs.delete(invocation ?? '');
    return proof;
  }

  take({ localToolId, operationId }: PluginTunnelRequest, invocation: string | undefined): unknown {
    const token = this.#tokens.get(invocation ?? '');
    if (token?.localToolId !== localToolId || token.catalogOperationId !== operationId) return undefined;
    this.#tokens.delete(invocation ?? '');
    return token;
  }

  recordStart(token: DelegatedTunnelToken, handle: string): void {
    this.#started.set(token, handle);
  }

  startedFor(token: DelegatedTunnelToken): string | undefined {
    return this.#started.get(token);
  }
}

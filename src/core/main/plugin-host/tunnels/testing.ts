/** For tests alone. */
import { productTunnelContractDigest } from '#contracts/plugin-api/tunnels/plan.ts';
import type { HostCodec } from '../services/contract.ts';

const DIGEST = `sha256:${'0'.repeat(64)}`;

/**
 * Agrees with `sampleTunnelRow` in its package and source kind, so a change to one may need the
 * same in the other. The source pattern takes a single digit: `profile-1` matches, `profile-10`
 * does not.
 */
export const SAMPLE_TUNNEL_PROVIDER = {
  format: 'vorn.tunnel-provider@1',
  packageId: 'ssh',
  tool: { tool: 'ssh', versionArgs: ['-V'], versionPattern: 'OpenSSH_(\\d+)', minimumMajor: 7 },
  catalog: {
    schemaVersion: 2,
    maxItems: 4,
    projection: { id: true, identityFile: 'presence', forwards: { id: true } },
  },
  consumerProjection: { sshTunnelConnectionId: true, host: true, port: true },
  environment: 'minimal-headless',
  readiness: { channel: 'stderr', maxChars: 8, retain: 'tail' },
  queryTimeoutMs: 15_000,
  source: { kind: 'ssh-profile', pattern: '^profile-\\d$' },
} as const;

/**
 * The digest is computed after the changes are laid over the row, so it fits the changed row. A
 * `contractDigest` among the changes replaces the computed one, which gives a row whose digest
 * does not fit.
 */
export function sampleTunnelRow(changes: object = {}) {
  const row = {
    packageId: 'ssh',
    localToolId: 'ssh',
    operationId: 'open',
    nativeOperationId: 'forward',
    class: 'local-forward',
    targetIds: ['saved'],
    addressFamilies: ['ipv4', 'ipv6'],
    bindScopes: ['loopback', 'interface'],
    sourceKind: 'ssh-profile',
    launcher: 'ssh',
    targetResolver: 'profile',
    targetCatalog: 'profiles.json',
    authorization: 'direct-action',
    nativeAuthorityDigests: { linux: DIGEST },
    ...changes,
  };
  return { contractDigest: productTunnelContractDigest(row), ...row };
}

/**
 * Has the form of `changes` for `sampleTunnelRow`: it turns `open` into `dial`, narrows the
 * families to IPv4 and adds the consumer catalogs.
 */
export const DELEGATED_TUNNEL = {
  operationId: 'dial',
  authorization: 'delegated-service',
  sourceKind: 'none',
  addressFamilies: ['ipv4'],
  bindScopes: ['loopback'],
  consumerCatalogs: [{ packageId: 'database', catalog: 'connections.json', schemaVersion: 1 }],
};

/** A provider's program that answers with what the function makes of a task. */
export function codecOf(
  answer: (operation: string, input: never) => unknown,
): HostCodec & { readonly replies: Uint8Array[] } {
  // Holds the very arrays that callers receive, in order, so a later change to their bytes shows
  // here.
  const replies: Uint8Array[] = [];
  return {
    replies,
    // Bytes from the function go out untouched, which allows replies that are not JSON. If it
    // throws, the run rejects and no reply is recorded.
    async run({ operation, bytes }) {
      const value = await answer(operation, JSON.parse(new TextDecoder().decode(bytes)) as never);
      const reply = value instanceof Uint8Array ? value : new TextEncoder().encode(JSON.stringify(value));
      replies.push(reply);
      return { ok: true, facts: {}, bytes: reply };
    },
  };
}

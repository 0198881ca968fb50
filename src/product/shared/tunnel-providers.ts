/** The command-line tools through which the product's own packages open tunnels. */

const PROJECTED = { sshTunnelConnectionId: true, host: true, port: true };
/**
 * Fifteen seconds, the same for both providers below. Their patterns are strings, hence the
 * doubled backslashes. Each version pattern has one capturing group, for major and minor together:
 * "OpenSSH_for_Windows_9.5" gives "9.5", because the optional part does not capture, and its 9
 * lies above the minimum of 7. The kubectl pattern takes either of two spellings, "Client Version:
 * v1.30" or `GitVersion:"v1.30`, and gives "1.30" for both. The source patterns are anchored at
 * both ends, so an id with anything before or behind it does not match, nor does one with capital
 * hex digits.
 */
const QUERY_TIMEOUT_MS = 15_000;

/** As members of the plugin host's composition; the tunnel catalogue admits them. */
export const PRODUCT_TUNNEL_PROVIDER_ASSETS: readonly object[] = Object.freeze([
  {
    format: 'vorn.tunnel-provider@1',
    packageId: 'ssh',
    tool: {
      tool: 'ssh',
      versionArgs: ['-V'],
      versionPattern: 'OpenSSH_(?:for_Windows_)?(\\d+\\.\\d+)',
      minimumMajor: 7,
    },
    catalog: {
      schemaVersion: 2,
      maxItems: 256,
      projection: {
        id: true,
        host: true,
        port: true,
        user: true,
        identity: true,
        proxyJump: true,
        hostKeyPolicy: true,
        identityFile: 'presence',
        forwards: {
          id: true,
          kind: true,
          bindHost: true,
          localPort: true,
          remoteHost: true,
          remotePort: true,
          localHost: true,
        },
      },
    },
    consumerProjection: PROJECTED,
    environment: 'minimal-headless',
    readiness: { channel: 'stderr', maxChars: 8192, retain: 'tail' },
    queryTimeoutMs: QUERY_TIMEOUT_MS,
    source: { kind: 'ssh-profile', pattern: '^profile-[0-9a-f]{12}-[0-9a-f]{12}$' },
  },
  {
    format: 'vorn.tunnel-provider@1',
    packageId: 'kubernetes',
    tool: {
      tool: 'kubectl',
      versionArgs: ['version', '--client'],
      versionPattern: '(?:Client Version:\\s*v|GitVersion:"v)(\\d+\\.\\d+)',
      minimumMajor: 1,
    },
    catalog: {
      schemaVersion: 1,
      maxItems: 32,
      projection: {
        id: true,
        context: true,
        namespace: true,
        kind: true,
        name: true,
        uid: true,
        remotePort: true,
        localPort: true,
      },
    },
    consumerProjection: PROJECTED,
    environment: 'login',
    readiness: { channel: 'stdout', maxChars: 4096, retain: 'head' },
    queryTimeoutMs: QUERY_TIMEOUT_MS,
    source: { kind: 'kube-forward', pattern: '^forward-[0-9a-f]{24}$' },
  },
]);

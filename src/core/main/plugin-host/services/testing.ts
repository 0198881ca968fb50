/** A product package that describes one credential flow and one usage probe, with codecs that run in the test. */
import type { HostCodecPool, HostCodecResult, HostCodecTask, HostPackageCaptures } from './contract.ts';
import { compileCredentialHttpDescriptor, credentialHttpContractDigest } from './credentials/descriptor.ts';
import { compileNativeUsageDescriptor, nativeUsageContractDigest } from './usage/descriptor.ts';

const RESULT = { result: 'agent-usage-snapshot@1', effect: 'read', timeoutMs: 15_000 };

/**
 * runCodec copies the bytes of a usage operation through, so this object, sent as JSON, comes back
 * from the codec unchanged.
 */
export const USAGE_SNAPSHOT = {
  state: 'ready',
  fetchedAt: 1,
  source: 'sample',
  message: '',
  windows: [{ id: 'day', label: 'Day', remainingPercent: 40, resetsAt: null }],
};

/**
 * Compiled while the module loads: an edit that breaks the schema throws on import, before a test
 * has run.
 */
export const USAGE_DESCRIPTOR = compileNativeUsageDescriptor({
  schema: 'native-usage@1',
  provider: { pluginId: 'product', descriptorId: 'tool' },
  probes: [
    {
      label: 'Sample tool',
      codecOperations: { ready: 'ready', usage: 'usage' },
      tool: { versionArgs: ['--version'], versionPattern: 'v(\\d+)', versionPatternFlags: 'i' },
      contracts: [
        {
          coordinate: 'sample.tool',
          version: 1,
          address: { mode: 'fixed-native-cli', executable: 'sample-tool', discovery: 'user-tool-path' },
          credential: { source: 'native-cli-session', placement: 'process-private' },
          operations: [{ id: 'read', argv: ['usage'], input: '', captureBytes: 1024, ...RESULT }],
        },
      ],
    },
  ],
});

/**
 * Only the origin varies between calls. The names under `codecOperation` have to be among those
 * that captureHostCodec lists below, and `token` is also the one that runCodec treats differently.
 */
export function credentialDescriptor(origin: string) {
  return compileCredentialHttpDescriptor({
    schema: 'credential-http@1',
    provider: { pluginId: 'product', descriptorId: 'http' },
    contract: {
      coordinate: 'sample.http',
      version: 1,
      address: { mode: 'fixed-origin', origin },
      credential: { source: 'product-credential-document', placement: 'bearer' },
      operations: [{ id: 'read', method: 'GET', path: '/usage', ...RESULT }],
    },
    source: { relativePath: 'token.json', maxBytes: 1024, revisionDomain: 'sample', codecOperation: 'token' },
    response: { maxBytes: 256, codecOperation: 'usage' },
    review: {
      label: 'Sample account',
      domain: 'sample',
      sourceLabel: '~/token.json',
      extraSourceLabel: 'nothing else',
      purpose: 'read your quota',
      disclosure: 'it gets the token',
    },
  });
}

function runCodec({ operation, bytes }: HostCodecTask): HostCodecResult {
  // A copy, because `project` overwrites the input once the codec has answered; handing back the
  // same array would clear the result too. The facts are empty, so `ready` carries no `ready` fact
  // either.
  if (operation !== 'token') return { ok: true, facts: {}, bytes: bytes.slice() };
  // What the document says beside its token wins over the defaults below.
  // `{"token":"abc","expiresAt":5}` gives the bytes of "abc" and the facts expiresAt 5,
  // hasRefreshToken false and tokenBytes 3.
  const { token, ...facts } = JSON.parse(new TextDecoder().decode(bytes)) as { token: string };
  return {
    ok: true,
    facts: { expiresAt: 0, hasRefreshToken: false, tokenBytes: token.length, ...facts },
    bytes: new TextEncoder().encode(token),
  };
}

export function createSampleProduct(origin: string) {
  const http = credentialDescriptor(origin);
  // Read at the time of each call, so a test can change it after the product was made: `retired`
  // makes captures refuse, `http` swaps the document and `duringCodec` runs inside a codec call.
  const state = { retired: false, http, duringCodec: (): void => {} };
  /** Everything that went into a codec or came out of one. */
  const buffers: Uint8Array[] = [];
  const assertCurrent = (): void => {
    if (state.retired) throw new Error('retired');
  };
  const packages: HostPackageCaptures = {
    composition: {
      credentialHttp: [{ provider: http.provider, identities: [{ coordinate: 'sample.http' }] }],
      nativeUsage: { provider: USAGE_DESCRIPTOR.provider, identities: [{ coordinate: 'sample.tool' }] },
    },
    captureHostDescriptor(pluginId, descriptorId) {
      // Any id other than "http" gets the usage descriptor. The digests in `stocked` stay those of
      // the first http document, even after `state.http` was replaced.
      const document = descriptorId === 'http' ? state.http : USAGE_DESCRIPTOR;
      const bytes = new TextEncoder().encode(JSON.stringify(document));
      return { pluginId, descriptor: { schema: document.schema, codecId: 'codec' }, bytes, assertCurrent };
    },
    captureHostCodec: () => ({ operations: ['token', 'ready', 'usage'], assertCurrent }),
  };
  const pool: HostCodecPool = () => ({
    async run(task) {
      const result = runCodec(task);
      // The arrays themselves and not copies, so a test can see later whether they were
      // overwritten.
      buffers.push(task.bytes, ...(result.ok ? [result.bytes] : []));
      // Runs when the result exists but has not been returned, the moment at which a test can
      // abort or retire a call under way.
      state.duringCodec();
      return result;
    },
  });
  // The digests are computed from the compiled contracts, so a grant made from these rows passes
  // the comparison in captureNativeUsage.
  const stocked = [
    {
      coordinate: 'sample.http',
      contractDigest: credentialHttpContractDigest(http.contract),
      address: 'foreign-source',
      credential: 'foreign-app',
    },
    {
      coordinate: 'sample.tool',
      contractDigest: nativeUsageContractDigest(USAGE_DESCRIPTOR.probes[0]!.contracts[0]!),
      address: 'own-deployment',
      credential: 'none',
    },
  ].map((entry) => ({ ...entry, operations: ['read'] }));
  // Derived from the rows that also fill the catalogue, so the two agree on digest, address and
  // operations. `coordinate` becomes `catalog`, and the row without a credential gets the id
  // "tool".
  const hostServices = stocked.map(({ coordinate, ...row }) => ({
    ...row,
    catalog: coordinate,
    ...(row.credential === 'none'
      ? { id: 'tool' }
      : { id: 'account', required: true, foreignSource: 'product-credential-document' }),
  }));
  return {
    state,
    buffers,
    packages,
    pool,
    catalogue: { generation: 1, signed: true, entries: stocked.map((entry) => ({ ...entry, contractVersion: 1 })) },
    manifest: { name: 'Quota', capabilities: ['host-service', 'external-credential'], dependencies: { hostServices } },
  };
}

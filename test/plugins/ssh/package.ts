import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { productTunnelContractDigest } from '#contracts/plugin-api/tunnels/plan.ts';
import { bundleSamplePlugin } from '../bundle.ts';

const DIGEST = `sha256:${'0'.repeat(64)}`;

function operation(operationId: string, changes: object) {
  const row = {
    packageId: 'ssh',
    localToolId: 'ssh',
    operationId,
    nativeOperationId: 'forward',
    class: 'local-forward',
    targetIds: ['saved'],
    addressFamilies: ['ipv4'],
    bindScopes: ['loopback'],
    sourceKind: 'ssh-profile',
    launcher: 'ssh',
    targetResolver: 'profile',
    targetCatalog: 'profiles.json',
    authorization: 'direct-action',
    nativeAuthorityDigests: { linux: DIGEST, darwin: DIGEST },
    ...changes,
  };
  return {
    format: 'vorn.tunnel-operation@1',
    operation: { ...row, contractDigest: productTunnelContractDigest(row) },
  };
}

const OPERATIONS = {
  open: operation('ssh.open', {}),
  publish: operation('ssh.publish', { class: 'remote-forward' }),
  dial: operation('ssh.dial', {
    sourceKind: 'none',
    authorization: 'delegated-service',
    consumerCatalogs: [{ packageId: 'sample.dialler', catalog: 'connections.json', schemaVersion: 1 }],
  }),
};

export const SSH_TUNNEL_ASSETS: readonly object[] = Object.values(OPERATIONS);

/** The package with the tunnels that the product lets it open. Answers its folder. */
export async function bundleSsh(parent: string): Promise<string> {
  const { folder } = await bundleSamplePlugin('ssh', parent);
  mkdirSync(join(folder, 'tunnels'));
  for (const [name, asset] of Object.entries(OPERATIONS)) {
    writeFileSync(join(folder, 'tunnels', `${name}.json`), JSON.stringify(asset));
  }
  return folder;
}

/** What the host knows of the native programs that the product's own plugins run. */
import type { NativeCatalogueRows } from '#core/shared/plugin-api/native/catalogues.ts';
import type { LegacyCredentialPathRow } from '#core/shared/plugin-api/native/legacy-credential-paths.ts';
import type {
  NativeNetworkProcessRow,
  NativeNetworkSidecarRow,
} from '#core/shared/plugin-api/native/network-catalogues.ts';
import type { PluginNativeOutputRow } from '#core/shared/plugin-api/native/output-catalogue.ts';

/**
 * A sidecar need not have its package's name: the one of "databases" is "bridge". The test beside
 * this file expects a repeated row to be refused.
 */
export const PRODUCT_NATIVE_NETWORK_SIDECAR_CATALOGUE: readonly NativeNetworkSidecarRow[] = [
  { packageId: 'kafka', sidecarId: 'kafka', operation: 'open', extractor: 'kafka-open' },
  { packageId: 's3', sidecarId: 's3', operation: 'open', extractor: 's3-open' },
  { packageId: 'databases', sidecarId: 'bridge', operation: 'open', extractor: 'database-open' },
];

/**
 * These rows are keyed by the executable, where the ones above name a sidecar and its operation.
 */
export const PRODUCT_NATIVE_NETWORK_PROCESS_CATALOGUE: readonly NativeNetworkProcessRow[] = [
  { packageId: 'git', executable: 'git', extractor: 'git-argv' },
  { packageId: 'ssh', executable: 'ssh', extractor: 'ssh-argv' },
];

/** Each operation has the name of its projector. */
function projected(packageId: string, operations: readonly string[]): PluginNativeOutputRow[] {
  // For "docker" and "inspect" this gives the coordinate "process.exec.inspect" and the projector
  // "docker.inspect@1". The package is only in the projector's name, not in the coordinate.
  return operations.map((operation) => ({
    packageId,
    operation,
    coordinate: `process.exec.${operation}`,
    projectorId: `${packageId}.${operation}@1`,
  }));
}

/**
 * Sixteen rows, and the names must agree with the projector table in both directions, as the test
 * demands. "contexts" stands under both packages: the two rows share a coordinate and differ in
 * package and projector.
 */
export const PRODUCT_NATIVE_OUTPUT_CATALOGUE: readonly PluginNativeOutputRow[] = [
  ...projected('docker', [
    'container-details',
    'inspect',
    'inspect-redacted',
    'container-shell',
    'contexts',
    'compose-projects',
  ]),
  ...projected('kubernetes', ['resources', 'resource', 'watch-events', 'version', 'contexts']),
  ...projected('kubernetes', ['secrets', 'secret-lines', 'secret-metadata', 'secret-reveal', 'secret-reveal-decoded']),
];

/**
 * One array serves both rows below, so a name added here counts for both packages.
 */
const catalogs = ['connections.json', 'connections.backup.json'];

/**
 * The field that holds the path and the key under `relink` differ in each row: "identityFile" goes
 * with "identity", "sslrootcert" with "caCertificate". The relink value is not free text, since
 * the test expects "kept" to be refused.
 */
export const PRODUCT_LEGACY_CREDENTIAL_PATH_ROWS: readonly LegacyCredentialPathRow[] = [
  { packageId: 'ssh', catalogs, field: 'identityFile', relink: { key: 'identity', value: 'relink-required' } },
  {
    packageId: 'databases',
    catalogs,
    field: 'sslrootcert',
    relink: { key: 'caCertificate', value: 'relink-required' },
  },
];

/** As members of the plugin host's composition. */
export const PRODUCT_NATIVE_CATALOGUES: NativeCatalogueRows = {
  nativeNetworkSidecarCatalogue: PRODUCT_NATIVE_NETWORK_SIDECAR_CATALOGUE,
  nativeNetworkProcessCatalogue: PRODUCT_NATIVE_NETWORK_PROCESS_CATALOGUE,
  nativeOutputCatalogue: PRODUCT_NATIVE_OUTPUT_CATALOGUE,
  legacyCredentialPathRows: PRODUCT_LEGACY_CREDENTIAL_PATH_ROWS,
};

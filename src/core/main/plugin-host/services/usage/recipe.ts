/*
 * Resolves a grant into what one usage reading needs. The granted name is looked up in the
 * composition, then probe, contract and operation are picked from the captured descriptor, and
 * last the codec is captured and guarded by the same `assertCurrent` that the recipe carries.
 */
import type { HostServiceGrant } from '../authority/host-service-broker.ts';
import { codedError, type HostCodec, type HostCodecPool, type HostPackageCaptures } from '../contract.ts';
import { captureSourceProgram, guardedCodec } from '../host-sources.ts';
import {
  captureNativeUsageMetadata,
  nativeUsageContractDigest,
  type NativeUsageContract,
  type NativeUsageOperation,
  type NativeUsageProbe,
} from './descriptor.ts';

/** All that one reading of a tool's usage needs. */
export interface NativeUsageRecipe {
  readonly probe: NativeUsageProbe;
  readonly contract: NativeUsageContract;
  readonly operation: NativeUsageOperation;
  readonly codec: HostCodec;
  readonly assertCurrent: () => void;
}

/** Null for a host service of another kind. */
export function captureNativeUsage(
  grant: Pick<HostServiceGrant, 'catalog' | 'contractDigest' | 'operationId'>,
  packages: HostPackageCaptures,
  pool: HostCodecPool,
): NativeUsageRecipe | null {
  const isAsked = ({ coordinate }: { readonly coordinate: string }): boolean => coordinate === grant.catalog;
  // The only way to null. Once the composition lists the name, a mismatch further down is an
  // error.
  if (!packages.composition.nativeUsage?.identities.some(isAsked)) return null;
  const { source, asset } = captureNativeUsageMetadata(packages);
  const probe = asset.probes.find(({ contracts }) => contracts.some(isAsked));
  // The digest is compared within the first probe that has the name. A grant made for different
  // contract content finds nothing here and ends in `native_usage_grant_invalid`.
  const contract = probe?.contracts.find(
    (row) => isAsked(row) && nativeUsageContractDigest(row) === grant.contractDigest,
  );
  const operation = contract?.operations.find(({ id }) => id === grant.operationId);
  if (!probe || !contract || !operation) throw codedError('native_usage_grant_invalid');
  // Both `ready` and `usage` are asked for, though one reading may not need both.
  const operations = Object.values(probe.codecOperations);
  const { codecId, assertCurrent } = captureSourceProgram(
    packages,
    source,
    operations,
    'native_usage_codec_unavailable',
  );
  const codec = guardedCodec(pool(source.pluginId, codecId), assertCurrent);
  return Object.freeze({ probe, contract, operation, codec, assertCurrent });
}

/** Capturing what a product package says of a host service, for the length of one call. */
import { canonicalJson } from '#contracts/plugin-api/contracts/canonical-json.ts';
import { isPluginId, isPluginLocalId } from '#contracts/plugin-api/contracts/identity.ts';
import { shape } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { parseStrictJson, sha256Hex } from '#contracts/shared/json/index.ts';
import {
  codedError,
  type CapturedHostCodecProgram,
  type CapturedHostDescriptor,
  type HostCodec,
  type HostDescriptorAddress,
  type HostPackageCaptures,
} from './contract.ts';
import { PRODUCT_HOST_SOURCE_PARSE_LIMITS } from './limits.ts';

export const isHostDescriptorAddress = shape({ pluginId: isPluginId, descriptorId: isPluginLocalId });

export function hostSourceDigest(domain: string, value: unknown): string {
  return `sha256:${sha256Hex(`${domain}\0${canonicalJson(value)}`)}`;
}

export interface HostSource<Asset> {
  readonly source: CapturedHostDescriptor;
  readonly asset: Asset;
  readonly assertCurrent: () => void;
}

/** Throws `unavailable` unless the descriptor is there, of that schema, and says of itself that it stands there. */
export function captureHostSource<Asset extends { readonly provider: HostDescriptorAddress }>(
  packages: HostPackageCaptures,
  address: HostDescriptorAddress | undefined,
  kind: { readonly schema: string; readonly unavailable: string; compile(document: unknown): Asset },
): HostSource<Asset> {
  const source = address && packages.captureHostDescriptor(address.pluginId, address.descriptorId);
  if (!address || !source || source.descriptor.schema !== kind.schema) throw codedError(kind.unavailable);
  source.assertCurrent();
  const asset = kind.compile(parseStrictJson(source.bytes, PRODUCT_HOST_SOURCE_PARSE_LIMITS));
  const { pluginId, descriptorId } = asset.provider;
  if (pluginId !== address.pluginId || descriptorId !== address.descriptorId) throw codedError(kind.unavailable);
  return Object.freeze({ source, asset, assertCurrent: () => source.assertCurrent() });
}

/** The descriptor's program, and a test that both still stand. Throws `unavailable` unless it offers the operations. */
export function captureSourceProgram(
  packages: HostPackageCaptures,
  source: CapturedHostDescriptor,
  operations: readonly string[],
  unavailable: string,
): { readonly codecId: string; readonly assertCurrent: () => void } {
  const { codecId = '' } = source.descriptor;
  const program: CapturedHostCodecProgram | null | undefined = packages.captureHostCodec(source.pluginId, codecId);
  if (!program || !operations.every((name) => program.operations.includes(name))) throw codedError(unavailable);
  const assertCurrent = (): void => {
    source.assertCurrent();
    program.assertCurrent();
  };
  assertCurrent();
  return { codecId, assertCurrent };
}

/** A codec whose result is wiped and withheld when its package was retired while it ran. */
export function guardedCodec(codec: HostCodec, assertCurrent: () => void): HostCodec {
  return Object.freeze<HostCodec>({
    async run(task) {
      assertCurrent();
      const result = await codec.run(task);
      try {
        assertCurrent();
      } catch (error) {
        if (result.ok) result.bytes.fill(0);
        throw error;
      }
      return result;
    },
  });
}

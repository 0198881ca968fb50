/** A product package's description of how the quota of an installed agent tool is read. The host runs the tool. */
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { isPluginLocalId } from '#contracts/plugin-api/contracts/identity.ts';
import { isPluginServiceName } from '#contracts/plugin-api/contracts/service-names.ts';
import { AGENT_USAGE_SNAPSHOT_FORMAT } from '#contracts/plugin-api/services/usage-snapshot.ts';
import { isIdentifier, isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  having,
  listOf,
  oneOf,
  optional,
  shape,
  text,
  textLike,
  wholeNumber,
  type Tested,
} from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import type { HostPackageCaptures } from '../contract.ts';
import { captureHostSource, hostSourceDigest, isHostDescriptorAddress, type HostSource } from '../host-sources.ts';
import { USAGE_LIMITS } from '../limits.ts';

export const NATIVE_USAGE_SCHEMA = 'native-usage@1';

/**
 * The system ends a process argument at a NUL character, so text holding one is refused here. An
 * empty text passes.
 */
const withoutNul = (max: number) => having(text(0, max), (value) => !value.includes('\0'));
const isArgv = listOf(withoutNul(1024), 0, USAGE_LIMITS.argv);

const isOperation = shape({
  id: isPluginLocalId,
  argv: isArgv,
  input: withoutNul(16 * 1024),
  result: oneOf(AGENT_USAGE_SNAPSHOT_FORMAT),
  effect: oneOf('read'),
  timeoutMs: wholeNumber(1, USAGE_LIMITS.timeoutMs),
  captureBytes: wholeNumber(1, USAGE_LIMITS.captureBytes),
});
export type NativeUsageOperation = Tested<typeof isOperation>;

/**
 * Most fields allow one value, so a document asking for another mode is refused and not read
 * loosely. The name of the executable starts with a letter or digit and holds no slash:
 * "sample-tool" passes, "-x" and "../tool" do not. Exactly one operation is allowed.
 */
const isContract = shape({
  coordinate: isPluginServiceName,
  version: oneOf(1),
  address: shape({
    mode: oneOf('fixed-native-cli'),
    /** A bare name: it is looked up on the search path and nowhere else. */
    executable: textLike(/^[A-Za-z0-9][\w.-]*$/, 64),
    discovery: oneOf('user-tool-path'),
    cwd: optional(oneOf('active-project-or-home')),
  }),
  credential: shape({ source: oneOf('native-cli-session'), placement: oneOf('process-private') }),
  invocation: optional(oneOf('explicit-permission')),
  operations: listOf(isOperation, 1, 1),
});
export type NativeUsageContract = Tested<typeof isContract>;

export function assertContract(contract: unknown): asserts contract is NativeUsageContract {
  if (!isContract(contract)) throw new TypeError('native_usage_contract_invalid');
}

/**
 * captureNativeUsage compares this digest with the one in a grant, which ties the grant to the
 * contract's content and not just to its name.
 */
export function nativeUsageContractDigest(contract: NativeUsageContract): string {
  return hostSourceDigest('vorn-native-usage-contract@1', contract);
}

/**
 * The flags leave out `g` and `y`, which would make a RegExp remember its position between tests.
 */
const isToolCheck = having(
  shape({
    versionArgs: isArgv,
    versionPattern: text(1, 512),
    versionPatternFlags: optional(textLike(/^[imsu]*$/, 4)),
    minimumMajor: optional(wholeNumber()),
  }),
  ({ versionPattern, versionPatternFlags }) => {
    try {
      // A RegExp object is always truthy, so false comes from the catch alone. Flags "ii" pass the
      // character test above but throw here, as a flag may not be repeated. nativeUsageToolSpec
      // relies on this trial when it builds the pattern again.
      return Boolean(new RegExp(versionPattern, versionPatternFlags));
    } catch {
      return false;
    }
  },
);

/**
 * Contracts are tested merely as records here; compileNativeUsageDescriptor checks them in full,
 * so that a bad contract gets an error code of its own.
 */
const isProbe = shape({
  label: text(1, 128),
  contracts: listOf(isRecord, 1, 8),
  /** `ready` says when the tool may be given its input; `usage` turns its output into a snapshot. */
  codecOperations: shape({ ready: isIdentifier, usage: isIdentifier }),
  tool: isToolCheck,
});
export type NativeUsageProbe = Omit<Tested<typeof isProbe>, 'contracts'> & {
  readonly contracts: readonly NativeUsageContract[];
};

const isAsset = shape({
  schema: oneOf(NATIVE_USAGE_SCHEMA),
  provider: isHostDescriptorAddress,
  probes: listOf(isProbe, 1, 16),
});
export type NativeUsageAsset = Omit<Tested<typeof isAsset>, 'probes'> & {
  readonly probes: readonly NativeUsageProbe[];
};

/** Freezes the document and answers it. */
export function compileNativeUsageDescriptor(document: unknown): NativeUsageAsset {
  if (!isAsset(document)) throw new TypeError('native_usage_descriptor_invalid');
  // Needs the shape check before it, which makes sure that `probes` and `contracts` are lists. The
  // assertion narrows one contract at a time and not the document, hence the cast below. Freezing
  // comes last, after both checks.
  for (const contract of document.probes.flatMap(({ contracts }) => contracts)) assertContract(contract);
  return freezeTree(document) as NativeUsageAsset;
}

export function captureNativeUsageMetadata(packages: HostPackageCaptures): HostSource<NativeUsageAsset> {
  return captureHostSource(packages, packages.composition.nativeUsage?.provider, {
    schema: NATIVE_USAGE_SCHEMA,
    unavailable: 'native_usage_descriptor_unavailable',
    compile: compileNativeUsageDescriptor,
  });
}

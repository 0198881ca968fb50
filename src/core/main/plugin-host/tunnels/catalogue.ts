/** What the product's packages may open, and with which programs. Nothing that a plugin sends changes it. */
import { isPluginId, isPluginLocalId } from '#contracts/plugin-api/contracts/identity.ts';
import { canonicalJson } from '#contracts/plugin-api/contracts/canonical-json.ts';
import { isPackageArtifactPath } from '#contracts/plugin-api/packages/artifacts/inventory.ts';
import { isPluginContractDigest } from '#contracts/plugin-api/services/requirement.ts';
import {
  isAddressFamily,
  isPluginTunnelClassScope,
  isTunnelClass,
  productTunnelContractDigest,
  type PluginTunnelBindScope,
} from '#contracts/plugin-api/tunnels/plan.ts';
import { isPluginTunnelToken, PLUGIN_TUNNEL_LIMITS } from '#contracts/plugin-api/tunnels/request.ts';
import { isRecord, isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  distinct,
  having,
  listOf,
  nonEmpty,
  oneOf,
  optional,
  recordOf,
  shape,
  text,
  type Test,
  type Tested,
  wholeNumber,
} from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { sha256Hex } from '#contracts/shared/json/sha256.ts';
import { TunnelError } from './errors.ts';
import { TUNNEL_PROVIDER_LIMITS as LIMITS } from './limits.ts';
import { isTunnelProjection } from './projection.ts';

const OPERATION_FORMAT = 'vorn.tunnel-operation@1';
const PROVIDER_FORMAT = 'vorn.tunnel-provider@1';
/**
 * Goes in front of the hashed fields in `tunnelRuntimeAuthorityDigest`. Changing it changes the
 * digest of every operation, even if its authority stays the same.
 */
const RUNTIME_AUTHORITY_TAG = 'vorn.tunnel.runtime-authority.v1';
const NO_SOURCE = 'none';
const { declaredEntries } = PLUGIN_TUNNEL_LIMITS;

const schemaVersion = wholeNumber(1);
const isToken: Test<string> = isPluginTunnelToken;
const isPackageId: Test<string> = isPluginId;
const isPath: Test<string> = isPackageArtifactPath;
const isBindScope = oneOf('loopback', 'interface');
/**
 * At least one entry, a bounded number, and no duplicates.
 */
const listed = <Value>(test: Test<Value>): Test<readonly Value[]> =>
  distinct(listOf(test, 1, declaredEntries) as Test<readonly Value[]>);

const isConsumerCatalog = shape({ packageId: isPackageId, catalog: isPath, schemaVersion });

/**
 * Tests the form of the fields one by one. How they must agree with each other is left to
 * `isSoundRow`. The keys of `nativeAuthorityDigests` are platform names as `process.platform`
 * gives them.
 */
const isRowShape = shape({
  packageId: isPackageId,
  localToolId: isToken,
  operationId: isToken,
  nativeOperationId: isPluginLocalId as Test<string>,
  contractDigest: isPluginContractDigest,
  class: isTunnelClass,
  targetIds: listed(isToken),
  addressFamilies: listed(isAddressFamily),
  bindScopes: listed(isBindScope),
  sourceKind: isToken,
  launcher: isToken,
  targetResolver: isToken,
  targetCatalog: isPath,
  authorization: oneOf('direct-action', 'delegated-service'),
  nativeAuthorityDigests: nonEmpty(recordOf(isToken, isPluginContractDigest, declaredEntries)),
  consumerCatalogs: optional(listOf(isConsumerCatalog, 1, declaredEntries)),
});
export type TunnelOperationRow = Tested<typeof isRowShape>;

/** A tunnel that a consumer's call pays for is the narrowest there is: nobody chose where it listens. */
function followsItsAuthorization(row: TunnelOperationRow): boolean {
  const { authorization, sourceKind, consumerCatalogs } = row;
  // A direct action must name a source and list no consumers. For the delegated kind below,
  // joining the list demands exactly one entry: `['ipv4', 'ipv6']` becomes `ipv4,ipv6` and fails.
  if (authorization === 'direct-action') return sourceKind !== NO_SOURCE && consumerCatalogs === undefined;
  return (
    row.class === 'local-forward' &&
    sourceKind === NO_SOURCE &&
    row.addressFamilies.join() === 'ipv4' &&
    row.bindScopes.join() === 'loopback' &&
    consumerCatalogs !== undefined
  );
}

/**
 * The shape comes first, so the second test can rely on the fields. The digest is computed afresh
 * from the row, so a row edited without a new digest is refused.
 */
const isSoundRow = having(
  isRowShape,
  (row) =>
    row.bindScopes.every((scope) => isPluginTunnelClassScope(row.class, scope)) &&
    followsItsAuthorization(row) &&
    productTunnelContractDigest(row) === row.contractDigest,
);

/**
 * The value may be anything, and reading it or computing its digest may throw. That counts as a
 * refusal, not as a failure of the caller.
 */
export function isOperationRow(row: unknown): row is TunnelOperationRow {
  try {
    return isSoundRow(row);
  } catch {
    return false;
  }
}

function isPattern(value: string): boolean {
  try {
    // Uses the same `u` flag as `compileTunnelCatalogue`, so a source pattern that passes here
    // also compiles there.
    return new RegExp(value, 'u') instanceof RegExp;
  } catch {
    return false;
  }
}

const isPatternText = having(text(1, LIMITS.readinessChars), isPattern);
/**
 * An argument may be empty, but a NUL can't be passed to a program within an argument.
 */
const isVersionArgument = having(text(0, LIMITS.readinessChars), (argument) => !argument.includes('\0'));

const isProviderShape = shape({
  format: oneOf(PROVIDER_FORMAT),
  packageId: isPackageId,
  tool: shape({
    tool: isToken,
    versionArgs: listOf(isVersionArgument, 1, declaredEntries),
    versionPattern: isPatternText,
    minimumMajor: schemaVersion,
  }),
  catalog: shape({ schemaVersion, maxItems: wholeNumber(1, LIMITS.catalogItems), projection: isTunnelProjection }),
  consumerProjection: isTunnelProjection,
  environment: oneOf('minimal-headless', 'login'),
  readiness: shape({
    channel: oneOf('stdout', 'stderr'),
    maxChars: wholeNumber(1, LIMITS.readinessChars),
    retain: oneOf('head', 'tail'),
  }),
  queryTimeoutMs: wholeNumber(1, LIMITS.queryTimeoutMs),
  source: shape({ kind: isToken, pattern: isPatternText }),
});
export type TunnelProvider = Tested<typeof isProviderShape>;

export function isProvider(value: unknown): value is TunnelProvider {
  try {
    return isProviderShape(value);
  } catch {
    return false;
  }
}

/** The host's own copy, tested again: an asset may answer differently the second time. */
function ownCopy<Value>(value: Value, test: (copy: unknown) => copy is Value, issue: string): Value {
  // The trip through JSON text leaves plain data that shares no object with the asset, so later
  // changes to the asset have no effect.
  const copy: unknown = JSON.parse(canonicalJson(value));
  if (!test(copy)) throw new TypeError(issue);
  return freezeDeeply(copy);
}

/**
 * Members are frozen before their parent. The recursion ends because parsed JSON has no cycles.
 */
function freezeDeeply<Value>(value: Value): Value {
  if (typeof value !== 'object' || value === null) return value;
  for (const member of Object.values(value)) freezeDeeply(member);
  return Object.freeze(value);
}

export function compileProductTunnelOperationAsset(asset: unknown): TunnelOperationRow {
  const issue = 'tunnel_operation_invalid';
  const isAsset = shape({ format: oneOf(OPERATION_FORMAT), operation: isOperationRow });
  if (!isAsset(asset)) throw new TypeError(issue);
  return ownCopy(asset.operation, isOperationRow, issue);
}

export function compileProductTunnelProviders(assets: unknown): readonly TunnelProvider[] {
  const issue = 'tunnel_provider_invalid';
  if (!Array.isArray(assets)) throw new TypeError(issue);
  // `Array.from` visits a hole in a sparse array as undefined, which then fails the test. `map`
  // would skip it.
  const providers = Array.from<unknown, TunnelProvider>(assets, (asset) => {
    if (!isProvider(asset)) throw new TypeError(issue);
    return ownCopy(asset, isProvider, issue);
  });
  // Providers are looked up by package, and source patterns are keyed by kind. A duplicate of
  // either would silently hide another provider or its pattern.
  for (const keyOf of [({ packageId }: TunnelProvider) => packageId, ({ source }: TunnelProvider) => source.kind]) {
    if (new Set(providers.map(keyOf)).size !== providers.length) throw new TypeError(issue);
  }
  return Object.freeze(providers);
}

/** What a tunnel may do, apart from the package that does it: an update that changes none of it keeps the digest. */
const AUTHORITY_FIELDS = [
  'packageId',
  'localToolId',
  'operationId',
  'nativeOperationId',
  'contractDigest',
  'nativeAuthorityDigest',
  'class',
  'targetIds',
  'addressFamilies',
  'bindScopes',
  'sourceKind',
  'authorization',
] as const;

/**
 * The row holds a digest for each platform, while an authority holds the one that was picked, so
 * that field is declared separately.
 */
type RowFields = Exclude<(typeof AUTHORITY_FIELDS)[number], 'nativeAuthorityDigest'>;

export interface TunnelAuthority extends Pick<TunnelOperationRow, RowFields> {
  /** Of the platform that was asked for. */
  readonly nativeAuthorityDigest: string;
}

export interface TunnelOperation extends TunnelAuthority {
  readonly packageDigest: string;
  readonly runtimeAuthorityDigest: string;
}

/**
 * Takes just the listed fields, so a whole `TunnelOperation` gives the same digest as its bare
 * authority. Adding a field to the list changes the digests of existing operations.
 */
export function tunnelRuntimeAuthorityDigest(operation: TunnelAuthority): string {
  const authority = Object.fromEntries(AUTHORITY_FIELDS.map((field) => [field, operation[field]]));
  return `sha256:${sha256Hex(`${RUNTIME_AUTHORITY_TAG}\0${canonicalJson(authority)}`)}`;
}

export interface TunnelAssets {
  readonly tunnelOperationAssets?: readonly unknown[] | undefined;
  readonly tunnelProviderAssets?: readonly unknown[] | undefined;
}

export interface TunnelCatalogue {
  readonly PRODUCT_TUNNEL_OPERATIONS: readonly TunnelOperationRow[];
  readonly PRODUCT_TUNNEL_PROVIDERS: readonly TunnelProvider[];
  /** By the kind of the source. */
  readonly TUNNEL_SOURCE_ID_PATTERNS: Readonly<Record<string, RegExp>>;
  productTunnelRow(operationId: unknown): TunnelOperationRow | null;
  productTunnelProvider(packageId: string): TunnelProvider | null;
  /** `digestOf` answers the digest of a builtin package, and nothing for any other. */
  productTunnelOperation(
    operationId: unknown,
    digestOf: (packageId: string) => string | null | undefined,
    platform?: string,
  ): TunnelOperation | null;
}

/**
 * Throws at the first asset that doesn't fit, so a catalogue exists either whole or not at all.
 */
export function compileTunnelCatalogue(composition: TunnelAssets): TunnelCatalogue {
  const rows = Object.freeze((composition.tunnelOperationAssets ?? []).map(compileProductTunnelOperationAsset));
  const providers = compileProductTunnelProviders(composition.tunnelProviderAssets ?? []);
  const productTunnelRow = (operationId: unknown) => rows.find((row) => row.operationId === operationId) ?? null;
  const productTunnelProvider = (packageId: string) =>
    providers.find((provider) => provider.packageId === packageId) ?? null;
  // A row with source kind `ssh-profile` needs a provider from its own package whose source has
  // that kind and whose tool is the row's launcher. Without such a provider the tool is undefined,
  // which differs from any launcher, so the row fails even if it needs no source.
  for (const { packageId, launcher, sourceKind } of rows) {
    const provider = productTunnelProvider(packageId);
    const hasSource = sourceKind === NO_SOURCE || sourceKind === provider?.source.kind;
    if (provider?.tool.tool !== launcher || !hasSource) throw new TypeError('tunnel_catalogue_invalid');
  }
  return Object.freeze<TunnelCatalogue>({
    PRODUCT_TUNNEL_OPERATIONS: rows,
    PRODUCT_TUNNEL_PROVIDERS: providers,
    TUNNEL_SOURCE_ID_PATTERNS: Object.freeze(
      Object.fromEntries(providers.map(({ source }) => [source.kind, new RegExp(source.pattern, 'u')])),
    ),
    productTunnelRow,
    productTunnelProvider,
    productTunnelOperation(operationId, digestOf, platform = process.platform) {
      const row = productTunnelRow(operationId);
      const digests = row?.nativeAuthorityDigests ?? {};
      // Looks at own keys only, so a platform name such as `constructor` doesn't pick up an
      // inherited member.
      const nativeAuthorityDigest = Object.hasOwn(digests, platform) ? digests[platform] : undefined;
      if (!row || nativeAuthorityDigest === undefined) return null;
      if (productTunnelContractDigest(row) !== row.contractDigest) return null;
      const packageDigest = digestOf(row.packageId);
      if (!packageDigest) return null;
      // The fields are named one by one, so that the launcher, the resolver, the catalogue paths
      // and the digests of other platforms stay out of what callers get.
      const authority: TunnelAuthority = {
        packageId: row.packageId,
        localToolId: row.localToolId,
        operationId: row.operationId,
        nativeOperationId: row.nativeOperationId,
        contractDigest: row.contractDigest,
        nativeAuthorityDigest,
        class: row.class,
        targetIds: row.targetIds,
        addressFamilies: row.addressFamilies,
        bindScopes: row.bindScopes,
        sourceKind: row.sourceKind,
        authorization: row.authorization,
      };
      // Computed before the package digest is added, which lets an update of the package keep its
      // authority.
      const runtimeAuthorityDigest = tunnelRuntimeAuthorityDigest(authority);
      return Object.freeze({ ...authority, packageDigest, runtimeAuthorityDigest });
    },
  });
}

export interface TunnelRoute {
  readonly class: TunnelOperationRow['class'];
  readonly bindScope: PluginTunnelBindScope;
  readonly family: 'ipv4' | 'ipv6';
  /** Null when the host or the provider's program chooses it, and for a forward toward the remote side. */
  readonly localPort: number | null;
}

/** Where programs on this computer reach a tunnel. */
export const TUNNEL_LOOPBACK = Object.freeze({ ipv4: '127.0.0.1', ipv6: '::1' } as const);

export const isTunnelPort = (value: unknown): value is number => isWholeNumber(value, 1, 65_535);

export function routeAdmitted(
  operation: Pick<TunnelOperation, 'class' | 'bindScopes' | 'addressFamilies'>,
  route: unknown,
): route is TunnelRoute {
  // The route may come from anywhere, so its fields are tested for form before they are looked up
  // in the operation's lists. Null passes as a port for any class; a number needs a class other
  // than `remote-forward` and a value from 1 to 65535.
  if (!isRecord(route)) return false;
  const { bindScope, family, localPort } = route;
  return (
    route['class'] === operation.class &&
    isPluginTunnelClassScope(operation.class, bindScope) &&
    operation.bindScopes.includes(bindScope) &&
    isAddressFamily(family) &&
    operation.addressFamilies.includes(family) &&
    (localPort === null || (operation.class !== 'remote-forward' && isTunnelPort(localPort)))
  );
}

/** The one answer for whatever the catalogue or the saved connections don't hold. */
export const TUNNEL_TARGET_UNAVAILABLE = Object.freeze({ ok: false, code: 'tunnel_target_unavailable' } as const);

export function targetUnavailable(): TunnelError {
  return new TunnelError(TUNNEL_TARGET_UNAVAILABLE.code);
}

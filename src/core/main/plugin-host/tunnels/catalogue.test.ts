/*
 * Exercises the catalogue from single rows up to the compiled whole, using a sample provider and a
 * sample row that each case alters by a few fields. The first test puts rows through
 * `isOperationRow` alone. The next two compile assets, first to see mismatches refused, then to
 * derive an operation for a platform and a package. The last one checks routes against a row.
 */
import { expect, test } from 'vitest';
import { PRODUCT_TUNNEL_PROVIDER_ASSETS } from '#product/shared/tunnel-providers.ts';
import { compileTunnelCatalogue, isOperationRow, isProvider, routeAdmitted, type TunnelRoute } from './catalogue.ts';
import { DELEGATED_TUNNEL, SAMPLE_TUNNEL_PROVIDER as PROVIDER, sampleTunnelRow as row } from './testing.ts';

const asset = (changes?: object) => ({ format: 'vorn.tunnel-operation@1', operation: row(changes) });
const compile = (operations: object[], providers: object[] = [PROVIDER]) =>
  compileTunnelCatalogue({ tunnelOperationAssets: operations, tunnelProviderAssets: providers });
/**
 * Serves both as a contract digest that doesn't match its row and as the digest of a builtin
 * package.
 */
const digestOf = () => `sha256:${'1'.repeat(64)}`;

test.each([
  ['a plain one', {}, true],
  ['one for consumers', DELEGATED_TUNNEL, true],
  ['one for consumers with two families', { ...DELEGATED_TUNNEL, addressFamilies: ['ipv4', 'ipv6'] }, false],
  ['one for consumers that other computers reach', { ...DELEGATED_TUNNEL, bindScopes: ['interface'] }, false],
  ['one for consumers with a source', { ...DELEGATED_TUNNEL, sourceKind: 'ssh-profile' }, false],
  ['one for no consumer', { ...DELEGATED_TUNNEL, consumerCatalogs: [] }, false],
  ['a direct one without a source', { sourceKind: 'none' }, false],
  ['a direct one with consumers', { consumerCatalogs: DELEGATED_TUNNEL.consumerCatalogs }, false],
  ['a proxy that other computers reach', { class: 'dynamic-forward' }, false],
  ['one with a field too many', { extra: 1 }, false],
  ['one with another digest', { contractDigest: digestOf() }, false],
  ['a path out of the package', { targetCatalog: '../secrets.json' }, false],
])('an operation is admitted by its whole form: %s', (_, changes, admitted) => {
  expect(isOperationRow(row(changes))).toBe(admitted);
});

test("the product's own providers are admitted, and the catalogue refuses what doesn't fit together", () => {
  expect(PRODUCT_TUNNEL_PROVIDER_ASSETS.map(isProvider)).toEqual([true, true]);
  // The row names a program other than its provider's tool, so it fails in the comparison of rows
  // with providers.
  expect(() => compile([asset({ launcher: 'kubectl' })])).toThrow('tunnel_catalogue_invalid');
  expect(() => compile([asset({ sourceKind: 'kube-forward' })])).toThrow('tunnel_catalogue_invalid');
  // The package ids differ, but both providers claim the same kind of source, which must be unique
  // too.
  expect(() => compile([], [PROVIDER, { ...PROVIDER, packageId: 'other' }])).toThrow('tunnel_provider_invalid');
  // An opening bracket alone is acceptable text but no regular expression.
  const broken = { ...PROVIDER, source: { kind: 'any', pattern: '(' } };
  expect(() => compile([], [broken])).toThrow('tunnel_provider_invalid');
  expect(compile([]).productTunnelRow('open')).toBeNull();
});

test('an operation stands for one platform and one builtin package, and an update keeps its authority', () => {
  const catalogue = compile([asset(), asset(DELEGATED_TUNNEL)]);
  const operation = catalogue.productTunnelOperation('open', digestOf, 'linux');
  expect(operation).toMatchObject({ operationId: 'open', packageDigest: digestOf() });
  expect(operation).not.toHaveProperty('targetCatalog');
  expect(catalogue.productTunnelOperation('open', digestOf, 'win32')).toBeNull();
  // No digest means that the package isn't a builtin one, so there is no operation.
  expect(catalogue.productTunnelOperation('open', () => null, 'linux')).toBeNull();
  // Only the package digest differs here, and that isn't among the fields that the authority
  // digest covers.
  const updated = catalogue.productTunnelOperation('open', () => 'sha256:later', 'linux');
  expect(updated?.runtimeAuthorityDigest).toBe(operation?.runtimeAuthorityDigest);
  expect(catalogue.TUNNEL_SOURCE_ID_PATTERNS['ssh-profile']?.test('profile-1')).toBe(true);
});

test('a route is admitted only as the operation allows it', () => {
  const route: TunnelRoute = { class: 'local-forward', bindScope: 'loopback', family: 'ipv4', localPort: null };
  const admits = (changes: object, operation: object = {}) =>
    routeAdmitted(row(operation) as never, { ...route, ...changes });
  // Null leaves the choice of port open, whereas 0 is refused because ports start at 1.
  expect([admits({}), admits({ localPort: 5432 }), admits({ localPort: 0 })]).toEqual([true, true, false]);
  expect(admits({ family: 'ipv6' }, { addressFamilies: ['ipv4'] })).toBe(false);
  expect(admits({ bindScope: 'interface' }, { bindScopes: ['loopback'] })).toBe(false);
  // A remote forward has no local port to choose, so even a valid number is refused.
  const remote = { class: 'remote-forward' };
  expect([admits(remote, remote), admits({ ...remote, localPort: 1 }, remote)]).toEqual([true, false]);
});

/*
 * Pins down the sentences, refusal codes and digests that the tunnel contract answers with. One
 * request, one declaration and one granted effect agree with each other, and each table row swaps
 * some of their members by a shallow spread, so the outcome can be traced to that change. Requests
 * are first checked alone, then planned against the declaration and the effect.
 */
import { expect, test } from 'vitest';
import { hostileValues, withHostileMembers } from '../workers/testing/hostile-values.ts';
import { declarationIssue, planPluginTunnel, productTunnelContractDigest } from './plan.ts';
import { pluginTunnelRequestIssue } from './request.ts';

const names = { localToolId: 'ssh', operationId: 'forward' };
const request = { ...names, targetId: 'db', params: { addressFamily: 'ipv4' } };
/**
 * The lists are as narrow as they can be: "ipv6" is already an undeclared value, and with no
 * binding ids each slot a request names is undeclared.
 */
const declaration = {
  ...names,
  class: 'local-forward',
  bindScope: 'loopback',
  targetIds: ['db'],
  bindingIds: [],
  params: [{ id: 'addressFamily', values: ['ipv4'] }],
} as const;
const effect = {
  effect: 'network-tunnel',
  binding: { localToolId: 'ssh', catalogOperationId: 'forward' },
  refusal: null,
};
const input = { effect, request, declaration, nowMs: 1 };

// The first row breaks two rules at once, which fixes their order: the forbidden field is reported
// before the empty operationId.
test.each([
  [{ localPort: 80, operationId: '' }, 'a tunnel request cannot name localPort: the host chooses the local side'],
  [{ params: { bindAddress: 'any' } }, 'a tunnel request cannot name bindAddress: the host chooses the local side'],
  [{ operationId: '-oProxyCommand' }, 'a tunnel request needs a local operationId'],
  [{ bindings: { at: { entity: {}, extra: 1 } } }, 'a tunnel binding is a native entity: at'],
  [{ params: { fast: 1 } }, 'a tunnel param value must be a declared token: fast'],
])('a request with %j: %s', (change, sentence) => {
  expect(pluginTunnelRequestIssue({ ...request, ...change })).toBe(sentence);
});

// The row with operation "other" changes only the effect, so it shows that agreeing with the
// declaration is not enough.
test.each([
  [{}, null],
  [{ effect: { refusal: 'delegated_effect_not_bound' } }, 'delegated_effect_not_bound'],
  [{ effect: { effect: null, refusal: null } }, 'tunnel_effect_missing'],
  [
    { effect: { ...effect, binding: { localToolId: 'ssh', catalogOperationId: 'other' } } },
    'tunnel_operation_undeclared',
  ],
  [{ request: { ...request, targetId: 'other' } }, 'tunnel_target_undeclared'],
  [{ request: { ...request, params: { addressFamily: 'ipv6' } } }, 'tunnel_param_undeclared'],
  [{ request: { ...request, bindings: { at: { entity: {} } } } }, 'tunnel_binding_undeclared'],
])('a plan with %j: %s', (change, refusal) => expect(planPluginTunnel({ ...input, ...change }).refusal).toBe(refusal));

test('a declaration is named by its first faulty field, and nothing makes the planner throw', () => {
  expect(declarationIssue({ ...declaration, params: [{ id: 'a', values: [] }] })).toBe('params');
  // There is no expectation here: the loop passes as long as no call throws.
  for (const value of withHostileMembers(input, hostileValues())) planPluginTunnel(value as never);
});

test("a row's digest changes with each of its promises, and not with their order", () => {
  const row = {
    ...names,
    packageId: 'ssh',
    class: 'local-forward',
    targetIds: ['a', 'b'],
    addressFamilies: ['ipv4'],
    bindScopes: ['loopback'],
    sourceKind: 'none',
    authorization: 'direct-action',
  };
  const digest = productTunnelContractDigest(row);
  expect(productTunnelContractDigest({ ...row, targetIds: ['b', 'a'] })).toBe(digest);
  // Each field in turn becomes "x" or ["x"], values that the row doesn't hold, so a field left out
  // of the hash would fail here.
  for (const [field, value] of Object.entries(row)) {
    expect(productTunnelContractDigest({ ...row, [field]: Array.isArray(value) ? ['x'] : 'x' })).not.toBe(digest);
  }
});

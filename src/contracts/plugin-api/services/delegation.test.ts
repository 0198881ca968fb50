/*
 * Pins down the refusals and the order in which they win over one another, for delegation plans,
 * delegated effects and room for an answer, together with the forms of root-relative paths and of
 * the remote endpoint. The delegation cases share one binding, one operation and one request that
 * is granted as it stands. Each failing case changes a part of these, so a change to the shared
 * values touches all of the cases built on them.
 */
import { describe, expect, it } from 'vitest';
import {
  PLUGIN_SERVICE_DELEGATION_REFUSALS as REFUSALS,
  pluginServiceDelegationPlanIssue,
  resolvePluginServiceDelegatedEffect,
} from './delegation.ts';
import { assertProductHostRemotePolicy, productHostRemoteOrigin } from './product-host-remote.ts';
import { reservePluginServiceResponse } from './reservation.ts';
import { rootRelativeSegments } from './root-relative.ts';

/**
 * Has the form of a real digest, the prefix and 64 hex digits, because bindings with any other
 * form are turned down before the rules under test are reached.
 */
const digest = `sha256:${'a'.repeat(64)}`;
const effect = 'network-tunnel';
const binding = {
  contractDigest: digest,
  effect,
  operationId: 'open',
  localToolId: 'ssh',
  catalogOperationId: 'forward',
};
/**
 * Matches the binding in both id and effect; the cases break one of the two at a time.
 */
const operation = { id: 'open', delegatedEffect: effect };

describe('a delegated effect', () => {
  // The third row differs only in its tool and still counts as a repeat, as bindings are told
  // apart by digest and operation. The fourth names an operation that exists, but under another
  // digest, and so finds none.
  it.each([
    [[binding], null],
    [[], 'operation open declares network-tunnel and is not bound'],
    [[binding, { ...binding, localToolId: 'other' }], 'two effect bindings name operation open'],
    [[{ ...binding, contractDigest: `sha256:${'b'.repeat(64)}` }], 'an effect binding names an unknown operation open'],
    [[{ ...binding, operationId: 'list' }], 'operation list does not declare the effect network-tunnel'],
  ])('is bound once in plan %#', (effectBindings, issue) => {
    // "list" declares no effect: it needs no binding, and a binding that names it is an error.
    const contracts = [{ digest, operations: [operation, { id: 'list' }] }];
    expect(pluginServiceDelegationPlanIssue({ effectBindings, contracts })).toBe(issue);
  });

  const provider = { tier: 'product', capabilities: [effect], effectBindings: [binding] };
  const consumer = { capabilities: [effect], delegatedEffects: [effect] };
  // Everything agrees here, so that a refusal further down can only come from the change made in
  // its row.
  const request = { contractDigest: digest, operation, provider, consumer, actionSlots: ['service-gesture'] };

  it('is granted when all agree', () => {
    expect(resolvePluginServiceDelegatedEffect(request)).toEqual({ effect, binding, refusal: null });
  });

  // The first row has neither effect nor refusal, since the operation asks for nothing. The third
  // lacks both the consumer's declaration and the gesture, and shows that the missing declaration
  // is reported first.
  it.each([
    [{ operation: { id: 'open' } }, null],
    [{ operation: { id: 'open', delegatedEffect: 'exec' } }, REFUSALS.effectNotPermitted],
    [{ consumer: { capabilities: [effect] }, actionSlots: [] }, REFUSALS.effectNotDeclared],
    [{ provider: { ...provider, effectBindings: [binding, binding] } }, REFUSALS.effectNotBound],
    [{ provider: { ...provider, tier: 'standard' } }, REFUSALS.effectNotPermitted],
    [{ provider: { ...provider, capabilities: [] } }, REFUSALS.effectNotPermitted],
    [{ consumer: { delegatedEffects: [effect] } }, REFUSALS.effectNotPermitted],
    [{ actionSlots: ['dialog'] }, REFUSALS.gestureRequired],
  ])('is not granted with %j', (change, refusal) => {
    // The spread is shallow: a row that gives "consumer" or "provider" replaces it whole, which is
    // how the third row loses delegatedEffects.
    expect(resolvePluginServiceDelegatedEffect({ ...request, ...change })).toEqual({
      effect: null,
      binding: null,
      refusal,
    });
  });
});

describe('room for an answer', () => {
  // One handle of 3 is already held, so 2 more fit and 3 do not.
  const room = {
    available: { refs: { RootRef: 2 }, bytes: 10 },
    handles: { declared: { maxPerConsumer: 3 }, held: { pair: 1 } },
  };

  // The last two rows both ask for 11 bytes where 10 are available. The kind of ref that can't be
  // delegated is reported before the size.
  it.each([
    [{ RootRef: 2, ServiceHandleRef: 2 }, 10, { granted: true, refs: { RootRef: 2 }, handles: 2, bytes: 10 }],
    [{ RootRef: 3 }, 10, { refusal: REFUSALS.refCapacity, kind: 'RootRef' }],
    [{ ServiceHandleRef: 3 }, 10, { refusal: REFUSALS.handleCapacity, kind: 'ServiceHandleRef' }],
    [{ SecretDraftRef: 1 }, 11, { refusal: REFUSALS.refNotDelegable }],
    [{ RootRef: 1 }, 11, { granted: false, refusal: REFUSALS.responseTooLarge, kind: null, bytes: 0 }],
  ])('for %j and %i bytes', (refs, bytes, answer) => {
    // Compares only the members that a row lists, so an answer may hold more than these.
    expect(reservePluginServiceResponse({ ...room, worstCase: { refs, bytes } })).toMatchObject(answer);
  });

  it('is never found for an operation without a byte limit', () => {
    expect(reservePluginServiceResponse({ ...room, operation: {} }).refusal).toBe(REFUSALS.responseTooLarge);
  });
});

it('splits a path below a root, and no other', () => {
  // Both slashes separate, and empty and "." parts fall away.
  expect(['a//b/./c', 'a\\b'].map(rootRelativeSegments)).toEqual([
    ['a', 'b', 'c'],
    ['a', 'b'],
  ]);
  for (const path of ['', './', 'a/../b', 'C:x', '/a', '\\a', 'a\0', 'a'.repeat(4097), 1]) {
    expect(rootRelativeSegments(path)).toBeNull();
  }
});

it('takes a bare HTTPS origin as the remote endpoint', () => {
  // The host comes back in lower case and without the final slash, but the port stays.
  expect(productHostRemoteOrigin('https://Example.test:8443/')).toBe('https://example.test:8443');
  for (const value of [
    'http://a.test',
    'https://a.test/b',
    'https://me@a.test',
    'https://a.test/?q',
    'https://a.test/#f',
    'a',
    null,
  ]) {
    expect(() => productHostRemoteOrigin(value)).toThrow('remote_endpoint_invalid');
  }
  const policy = {
    modeSetting: 'a',
    endpointSetting: 'b',
    credentialKey: 'c',
    originScopeId: 'd',
    protocol: 'https',
    auth: 'principal-bearer',
  };
  // Passes by not throwing; the next line changes "auth" alone to show that its value is checked.
  assertProductHostRemotePolicy(policy);
  expect(() => assertProductHostRemotePolicy({ ...policy, auth: 'basic' })).toThrow('product_host_contract_invalid');
});

/*
 * Checks how a provider lends a network tunnel to a consumer: entering the dispatch, binding it to
 * one invocation, and claiming the tunnel from the answer. `setUp` builds a provider and a
 * consumer that agree on everything, and each case then spoils or repeats one thing. The mocks for
 * the gesture, the token and the location are counted, because what matters is how often and in
 * which order things are spent and closed. Entries that share a provider also share its turn gate,
 * so an entry left open blocks the next one.
 */
import { describe, expect, it, vi } from 'vitest';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import {
  claimDelegatedAnswer,
  enterDelegatedDispatch,
  joinServiceInvocationPermissions,
  type ProviderDispatchContext,
  ProviderTurnGate,
} from './delegated-tunnels.ts';
import { delegationFor, serviceCallTicket } from './tickets.ts';

const contractDigest = `sha256:${'a'.repeat(64)}`;
const effect = {
  contractDigest,
  effect: 'network-tunnel',
  operationId: 'dial',
  localToolId: 'ssh',
  catalogOperationId: 'forward',
};
/**
 * Compares only the code of a refusal, so its message may change freely.
 */
const coded = (code: string) => expect.objectContaining({ code });

/**
 * The defaults pass every check; `changes` replaces single members of the provider's side.
 */
function setUp(changes: Partial<ProviderDispatchContext> = {}) {
  const closeToken = vi.fn();
  const tunnels = { open: vi.fn(() => closeToken), claim: vi.fn(() => async () => ({}) as never) };
  const provider: ProviderDispatchContext = {
    service: 'acme.tunnels',
    contractDigest,
    contract: { operations: { dial: { delegatedEffect: 'network-tunnel' }, read: {} } },
    manifest: {
      capabilities: ['network-tunnel'],
      services: { provides: [{ name: 'acme.tunnels', version: 1, effectBindings: [effect] }] },
    } as unknown as PluginManifest,
    tier: 'product',
    tunnels,
    turns: new ProviderTurnGate(),
    ...changes,
  };
  const consume = vi.fn(() => 0);
  const consumer = {
    manifest: {
      capabilities: ['network-tunnel'],
      services: { requires: [{ id: 'dialler', name: 'Acme.Tunnels', delegatedEffects: ['network-tunnel'] }] },
    } as unknown as PluginManifest,
    pluginId: 'boat',
    principal: 'boat principal' as PluginPrincipal,
    actions: { consume },
    invocation: 'h:1',
    requirementId: 'dialler',
    service: 'acme.tunnels',
  };
  return { provider, tunnels, closeToken, consume, consumer, ticket: serviceCallTicket(consumer) };
}

describe('a provider that opens a tunnel for its consumer', () => {
  it('does it in one dispatch, for one gesture, and for one consumer at a time', async () => {
    const { provider, tunnels, closeToken, consume, ticket } = setUp();
    const selector = { connectionId: 'home' };
    const first = await enterDelegatedDispatch(provider, 'dial', ticket, [selector]);
    // Not awaited yet: its turn comes only when the first is closed, so waiting here would never
    // end.
    const second = enterDelegatedDispatch(provider, 'dial', ticket, [selector]);
    await Promise.resolve();
    expect(consume.mock.calls).toEqual([['service-gesture', { invocation: 'h:1' }]]);

    const closeLocation = vi.fn();
    const permission = joinServiceInvocationPermissions({ beforeDispatch: () => closeLocation }, first)!;
    const close = permission.beforeDispatch('t:1');
    expect(tunnels.open).toHaveBeenCalledWith(
      expect.objectContaining({
        consumerPluginId: 'boat',
        localToolId: 'ssh',
        delegation: expect.objectContaining({ selector }),
      }),
      't:1',
    );
    // The location is opened before the tunnel refuses the second binding, so the refusal has to
    // close it again, which is the one call counted next.
    expect(() => permission.beforeDispatch('t:2')).toThrow(coded('tunnel_delegation_absent'));
    expect(closeLocation).toHaveBeenCalledTimes(1);
    close();
    first!.close();
    first!.close();
    // The token closes once, however often `close` is called. The location closes twice: once for
    // the refused `t:2` and once for `t:1`.
    expect([closeToken.mock.calls.length, closeLocation.mock.calls.length]).toEqual([1, 2]);
    // Closing the first has released the turn, so the second now goes on and spends a gesture of
    // its own, which makes two.
    (await second)!.close();
    expect(consume).toHaveBeenCalledTimes(2);
    // The operation `read` declares no delegated effect, so it gets null without waiting for a
    // turn.
    expect(await enterDelegatedDispatch(provider, 'read', ticket, [])).toBeNull();
  });

  it.each([
    ['is not of the product', { tier: 'standard' }, 'delegated_effect_not_permitted'],
    ['has no way to open one', { tunnels: undefined }, 'delegated_effect_not_bound'],
    ['serves by another contract', { contractDigest: `sha256:${'b'.repeat(64)}` }, 'delegated_effect_not_bound'],
  ])('is refused when it %s', async (_, change, code) => {
    const { provider, ticket, consume } = setUp(change);
    await expect(enterDelegatedDispatch(provider, 'dial', ticket, [])).rejects.toThrow(coded(code));
    // These refusals come before the turn and the gesture, so the person's gesture isn't used up.
    expect(consume).not.toHaveBeenCalled();
  });

  it('hands over its tunnel only to whoever has paid, and lets the next have its turn after a failure', async () => {
    const { provider, consumer, consume, ticket } = setUp();
    const release = vi.fn();
    // The tunnel itself is taken out of the answer, and the other members reach the consumer.
    expect(claimDelegatedAnswer(provider, 'dial', ticket, { tunnel: {}, release, port: 1 })).toEqual({
      release,
      port: 1,
    });
    // The endpoint now lies on the ticket. The lease stays open, because the ticket isn't settled.
    expect([typeof ticket.endpoint, release.mock.calls.length]).toEqual(['function', 0]);
    // Without a ticket nobody can use the tunnel, so its lease is released before the refusal is
    // thrown.
    const unpaid = () => claimDelegatedAnswer(provider, 'dial', undefined, { tunnel: {}, release });
    expect(unpaid).toThrow(coded('delegated_effect_not_permitted'));
    expect(release).toHaveBeenCalledTimes(1);
    const undeclared = { ...consumer, requirementId: 'other' };
    expect(() => delegationFor(undeclared, 'network-tunnel', {})).toThrow(coded('delegated_effect_not_declared'));

    // Fails once, after the turn has been taken. If the turn weren't given back, the last entry
    // would wait forever.
    consume.mockImplementationOnce(() => {
      throw new Error('action_context_required');
    });
    await expect(enterDelegatedDispatch(provider, 'dial', ticket, [])).rejects.toThrow('action_context_required');
    (await enterDelegatedDispatch(provider, 'dial', ticket, []))!.close();
  });
});

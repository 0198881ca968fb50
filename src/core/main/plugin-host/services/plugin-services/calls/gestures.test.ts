/*
 * Plays the consumer's window in order to follow a user gesture through one service call. The
 * `send` stub keeps track of which gesture is unspent and answers each phase, while `asked`
 * records the phases in order. A provider and a consumer plugin share this control, so both
 * plugins' phases land in the one list.
 */
import { expect, test } from 'vitest';
import type { PluginServiceControlResponse } from '#contracts/plugin-api/services/control.ts';
import { compileServiceWireContract } from '#contracts/plugin-api/services/wire/contract.ts';
import { createTestClock, failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import {
  createPluginServiceControlComposition,
  type PluginServiceControlComposition,
} from '../../control/composition.ts';
import { createServiceWorld, settle } from '../testing.ts';

failOnLeaks();

const operation = {
  effect: 'external',
  request: { type: 'string' },
  response: { type: 'string' },
  limits: { requestBytes: 64, responseBytes: 64 },
  timeoutMs: 30_000,
};
/**
 * The two operations differ in their effect and in `userGesture`, so a difference in what the
 * window is asked comes from those.
 */
const STAMPS = compileServiceWireContract({
  schemaVersion: 1,
  name: 'sample.stamps',
  consumerVersion: 1,
  operations: { stamp: { ...operation, userGesture: true }, look: { ...operation, effect: 'read' } },
});

test('a gesture pays for one call, before the provider hears of it; other calls ask the window nothing', async () => {
  const asked: string[] = [];
  /** By invocation: whether its gesture is unspent. */
  const gestures = new Map([['click', true]]);
  // The invocation is noted per ticket at "hold", because "spend" looks it up by ticket alone.
  const tickets = new Map<string, string>();
  const clock = createTestClock();
  const controls: PluginServiceControlComposition = createPluginServiceControlComposition({
    clock,
    send(page, request) {
      const { ticket, phase, pluginId, sessionId, generation } = request;
      asked.push(`${pluginId} ${phase}`);
      const identity = { ticket, pluginId, sessionId, generation, phase };
      // Answers arrive after `send` has returned, as they would from a real window.
      const answer = (more: object): void =>
        queueMicrotask(() => controls.answer(page, { ...identity, ...more } as PluginServiceControlResponse));
      if (phase === 'hold') {
        const invocation = 'invocationId' in request ? (request.invocationId ?? '') : '';
        tickets.set(ticket, invocation);
        // An unknown invocation isn't held, and neither is one whose gesture was spent.
        const isHeld = gestures.get(invocation) === true;
        answer({ ok: true, held: isHeld, ...(isHeld && { expiresAt: clock.now() + 5000 }) });
      } else if (phase === 'spend') {
        gestures.set(tickets.get(ticket)!, false);
        answer({ ok: true });
      } else if (phase !== 'release') answer({ ok: true });
    },
  });
  const world = createServiceWorld({ controls, clock });
  const provides = [{ asset: STAMPS, operations: { stamp: () => 'stamped', look: () => 'seen' } }];
  const provider = await world.run({ id: 'provider', provides });
  const requires = [{ id: 'stamps', name: 'sample.stamps', version: 1, contractDigest: STAMPS.digest }];
  const consumer = await world.run({ id: 'consumer', requires });
  await settle();
  // Drops what the window was asked while the two plugins started.
  asked.length = 0;
  const use = (name: string, invocation?: string) =>
    consumer
      .call('services.call', ['stamps', 1, name, ['a']], new AbortController().signal, invocation)
      .catch(({ code }) => code);

  expect([await use('look'), asked]).toEqual(['seen', []]);
  expect(await use('stamp')).toBe('action_context_required');
  // The refusal came before the dispatch: the provider heard of no `stamp`.
  expect(provider.heard.filter(({ operation: name }) => name === 'stamp')).toEqual([]);
  asked.length = 0;
  expect(await use('stamp', 'click')).toBe('stamped');
  // "hold" and "spend" both stand before the provider's scope opens, and the consumer's gesture is
  // released last.
  expect(asked).toEqual([
    'consumer hold',
    'consumer spend',
    'provider scope-open',
    'provider scope-close',
    'provider release',
    'consumer release',
  ]);
  // The first call set "click" to spent, so the same click doesn't pay twice.
  expect(await use('stamp', 'click')).toBe('action_context_required');
  world.root.dispose();
  await settle();
  // Neither the call deadlines nor the hold's 5 seconds may leave a timer behind.
  expect(clock.pendingTimers).toBe(0);
});

/*
 * Runs the draft store together with a real ref registry, the host ingress and the container's
 * secret ingress, against a fake host API and a test clock. `bound` wires them up and records what
 * reaches the host as short strings of sequence, handle and value or type. The tests then play the
 * host through `hooks`: `gate` is what runs before a dispatch, `state` and `settings` deliver the
 * host's messages.
 */
import { expect, test, vi } from 'vitest';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import { isPluginSecretDraftIngress } from '#contracts/plugin-api/secrets/drafts.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { createPluginRefApplicationBudget } from '../../api/ref-budget.ts';
import { PluginRefRegistry } from '../../api/ref-registry.ts';
import { bindPluginSecretDraftIngress, PluginContainerSecretIngress } from '../container/secret-ingress.ts';
import { PluginHostDraftIngress } from './host-ingress.ts';
import { PluginSecretDraftStore } from './store.ts';

/**
 * The session and the default messages share this generation; a message with another one belongs
 * to a different session.
 */
const generation = 'a'.repeat(32);

/** A store bound to the host, as an open session binds it. */
function bound(host: () => Promise<void> = async () => {}) {
  const clock = createTestClock();
  const refs = new PluginRefRegistry('sample', createPluginRefApplicationBudget(), () => {});
  const store = new PluginSecretDraftStore(refs, new PluginHostDraftIngress(100, clock));
  const session = { sessionId: 's', generation };
  const sent: string[] = [];
  const changed = vi.fn();
  // Empty until the ingress registers its gate and its listeners, so a test may use the hooks only
  // after `bound` has returned.
  const hooks = {} as { gate(): Promise<unknown>; state(value: object): void; settings(value: object): void };
  const subscribe = (name: 'state' | 'settings') => (listener: (value: never) => void) => {
    // The spread comes last, so a test can override the plugin id or the generation to send a
    // message meant for somebody else.
    hooks[name] = (value) => listener({ pluginId: 'sample', generation, ...value } as never);
    return () => {};
  };
  const ingress = new PluginContainerSecretIngress({
    pluginId: 'sample',
    principal: 'p',
    session: () => session,
    beforeDispatch: (gate) => (hooks.gate = gate),
    api: () => ({
      onPluginSecretDraftState: subscribe('state'),
      onPluginStorageSettings: subscribe('settings'),
      pluginSecretDraftIngress(_principal, _generation, update) {
        expect(isPluginSecretDraftIngress(update)).toBe(true);
        // Recorded before the host answers, so a send shows up here even if its answer never
        // comes.
        sent.push(`${update.sequence} ${update.handle} ${update.type === 'typed' ? update.value : update.type}`);
        return host();
      },
    }),
  });
  bindPluginSecretDraftIngress(store, ingress, { current: () => ({ a: 1, b: [1] }), adopt() {}, changed });
  return { clock, refs, store, sent, hooks, changed };
}

test('the host has what a field shows before a command runs, and the plugin learns none of it', async () => {
  const { store, sent, hooks } = bound();
  const field = { value: '' };
  store.attach('token', field, 'trim');
  // The empty text from `attach` is already in flight here, so each of these states replaces the
  // one before it in the queue.
  for (const text of ['h', 'hu', ' hunter2 ']) {
    field.value = text;
    store.ref('token');
  }
  // No call to the store follows this change. The gate itself has to read the field.
  field.value = ' hunter22 ';
  await hooks.gate();
  // Four texts after the empty one end in a single send, number 2. The host gets the raw text with
  // its spaces; trimming happens only when the value is used.
  expect(sent).toEqual(['1 token ', '2 token  hunter22 ']);
  expect(store.ref('token')).toEqual({ handle: 'token', generation: 0, present: true, length: 'short', changed: true });
  expect(store.use('token', (value) => value)).toBe('hunter22');
});

test('a form that is painted again gets its text back; the end of the plugin wipes it', () => {
  const { store, refs } = bound();
  const [first, second] = [{ value: 'secret' }, { value: '' }];
  const before = store.attach('token', first);
  store.detach(first);
  // `attach` runs before `second.value` is read, so the pair shows both the unchanged ref and the
  // text put back into the new field.
  expect([store.attach('token', second), second.value]).toEqual([before, 'secret']);
  refs.dispose();
  // Closing the refs reaches the store through `onClose`, which removes the draft and empties the
  // field attached to it.
  expect([store.ref('token'), second.value]).toEqual([null, '']);
});

test('a staged draft is refused until its own session hears that it has returned', () => {
  const { store, hooks } = bound();
  store.adoptTyped('prompt-1', 'secret');
  store.markStaged('prompt-1');
  // The foreign generation makes this message count for nothing, and the draft stays staged.
  hooks.state({ handle: 'prompt-1', state: 'returned', generation: 'b'.repeat(32) });
  expect(() => store.use('prompt-1', String)).toThrow('secret_draft_staged');
  hooks.state({ handle: 'prompt-1', state: 'returned' });
  expect(store.use('prompt-1', String)).toBe('secret');
  hooks.state({ handle: 'prompt-1', state: 'released' });
  expect(() => store.use('prompt-1', String)).toThrow('This plugin holds no secret draft named prompt-1');
});

test('an imported draft has no value here, and closes once', async () => {
  const { store, sent, hooks } = bound();
  const closed = vi.fn();
  store.adoptImported('imported-1', { handle: mintPluginRefHandle(), bytes: 20 }, closed);
  expect(() => store.use('imported-1', String)).toThrow('has no value in this realm');
  expect(() => store.adoptTyped('imported-1', '')).toThrow('that draft handle is taken');
  store.release('imported-1');
  // The second release finds no draft, so it neither closes the ref nor sends anything.
  store.release('imported-1');
  await hooks.gate();
  // The import was in flight when the release came, so the release couldn't replace it and both
  // are sent.
  expect([closed.mock.calls.length, sent]).toEqual([1, ['1 imported-1 imported', '2 imported-1 release']]);
});

test('a host that never answers fails every flush from then on', async () => {
  const { store, clock, hooks } = bound(() => new Promise(() => {}));
  store.adoptTyped('prompt-1', 'secret');
  // The rejection is caught at once, because the flush fails while the test is still busy with the
  // clock.
  const flushed = hooks.gate().catch(({ message }) => message);
  // The timer exists only once the send has begun, a microtask later. Advancing the clock before
  // that would not trigger it.
  await expect.poll(() => clock.pendingTimers).toBe(1);
  await clock.advance(100);
  expect(await flushed).toBe('secret_draft_ingress_timeout');
  // No clock moves here: the stored failure answers.
  await expect(hooks.gate()).rejects.toThrow('secret_draft_ingress_timeout');
});

test("of the host's settings only those that differ are announced", () => {
  const { hooks, changed } = bound();
  // `b` is a new array with the same content, so only `a`, from 1 to 2, is announced. The next
  // message names another plugin and is ignored.
  hooks.settings({ settings: { a: 2, b: [1] } });
  hooks.settings({ settings: { a: 3 }, pluginId: 'other' });
  expect(changed.mock.calls).toEqual([['a', 2]]);
});

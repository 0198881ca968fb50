/*
 * Exercises the document buffer store, and its editor binding, as a whole. One test drives random
 * opens, closes, replacements and restarts against a plain model of three tabs, and compares store
 * and model by key. The others pin single cases: a spent quota, a slot that no longer fits, a
 * rolled back replacement and converted line ends. The helpers go through `attach` and then
 * `apply`, because an edit needs a buffer that is already open.
 */
import { pluginDocumentBufferKey as keyOf } from '#contracts/plugin-api/views/documents/address.ts';
import { PLUGIN_DOCUMENT_BUFFER_LIMITS as LIMITS } from '#contracts/plugin-api/views/documents/limits.ts';
import { documentAddress, SAMPLE_SLOT as slot } from '#contracts/plugin-api/views/testing.ts';
import { runRandomSteps } from '#core/shared/testing/random-steps.ts';
import { expect, test, vi } from 'vitest';
import { bindOwnDocument } from './binding.ts';
import { PluginDocumentBufferStore } from './buffer-store.ts';

const START = { line: 0, character: 0 };

/**
 * Reads the current revision just before the edit, so the edit is not refused as stale. The empty
 * range at 0:0 inserts without replacing.
 */
function prepend(store: PluginDocumentBufferStore, key: string, text: string): void {
  store.apply(key, store.require(key).revision, [{ range: { start: START, end: START }, text }]);
}

/**
 * The text arrives by one edit on a fresh buffer, which is why the tests below meet it at revision
 * 1.
 */
function storeWith(text: string) {
  const store = new PluginDocumentBufferStore();
  const address = documentAddress();
  store.attach([{ address, slot }]);
  prepend(store, keyOf(address), text);
  return { store, address, key: keyOf(address) };
}

test('random steps leave every text where a naive model has it', async () => {
  await runRandomSteps({
    start: () => ({
      store: new PluginDocumentBufferStore(),
      tabs: Array.from({ length: 3 }, () => ({
        address: documentAddress(),
        isOpen: false,
        text: undefined as string | undefined,
        retained: undefined as string | undefined,
      })),
    }),
    steps: {
      open({ store, tabs }, random) {
        const tab = random.pick(tabs);
        store.attach([{ address: tab.address, slot }]);
        // A tab that was closed with its text kept goes on from that text; one without a text
        // starts empty.
        Object.assign(tab, { isOpen: true, text: tab.text ?? '' });
        // Every text differs from the one that is retained.
        const typed = `${random.below(1e9)} `;
        // The store does not reopen a stored text that equals the retained copy. Without a fresh
        // prefix such a tab would open empty while the model still held its text.
        prepend(store, keyOf(tab.address), typed);
        tab.text = typed + tab.text;
      },
      close({ store, tabs }, random) {
        const [tab, keep] = [random.pick(tabs), random.chance(0.7)];
        store.release(tab.address, keep);
        // Releasing a tab that is not open changes nothing in the store, so the model must not
        // drop the kept text then.
        if (tab.isOpen && !keep) tab.text = undefined;
        tab.isOpen = false;
      },
      replace({ store, tabs }, random) {
        const [tab, retain, committed] = [random.pick(tabs), random.chance(0.5), random.chance(0.5)];
        store.quarantine(tab.address, retain, 'op');
        // The operation ends within its step, so the id `op` can serve again in the next one.
        store.finishReplacement('op', committed);
        if (committed) Object.assign(tab, { isOpen: false, text: undefined, retained: retain ? tab.text : undefined });
      },
      restart(world) {
        const { store: before, tabs } = world;
        world.store = new PluginDocumentBufferStore();
        // The clones keep the two stores from sharing record objects, much as a session that was
        // written and read again.
        world.store.hydrate(structuredClone(before.persistable()));
        world.store.hydrateRetained(structuredClone(before.retained()));
        for (const tab of tabs) tab.isOpen = false;
      },
    },
    check({ store, tabs }) {
      for (const { address, isOpen, text, retained } of tabs) {
        const key = keyOf(address);
        const isRemoved = store.removedActive().some((each) => keyOf(each) === key);
        expect(store.get(key) !== undefined).toBe(isOpen);
        expect(store.persistable().find((record) => keyOf(record) === key)?.text).toBe(text);
        expect(store.retainedRecord(key)?.text).toBe(retained);
        // A text that the session saves must not also stand among those that it asks to forget.
        expect(isRemoved && text !== undefined).toBe(false);
      }
    },
  });
});

test("the recovery budget of a project counts all its plugins, and a refusal attaches none of a tab's slots", () => {
  const store = new PluginDocumentBufferStore();
  const large = () => ({ address: documentAddress(), slot: { ...slot, maxBytes: LIMITS.maxSlotBytes } });
  const ofAnother = Array.from({ length: 7 }, large);
  store.attach(ofAnother.map((it) => ({ ...it, address: { ...it.address, installationId: 'other' } })));
  // The second request is measured with the first already staged. Whichever is refused, neither
  // becomes live, so the seven earlier buffers remain the whole count.
  expect(() => store.attach([large(), large()])).toThrow('document_recovery_quota_exceeded');
  expect(store.persistable()).toHaveLength(7);
});

test('a kept text that its slot no longer opens refuses the tab, and stays', () => {
  const { store, address } = storeWith('kept');
  store.release(address, true);
  const changed = { ...slot, dirty: 'ephemeral' } as const;
  expect(() => store.attach([{ address, slot: changed }])).toThrow('document_recovery_incompatible');
  // The refused attach threw before it touched the stored record, so the original slot still finds
  // it.
  expect(store.attach([{ address, slot }])).toMatchObject([{ text: 'kept', revision: 1, dirty: true }]);
});

test('after a replacement is rolled back, an editor follows its text, and the stored copy is taken back', () => {
  const { store, address, key } = storeWith('a');
  const listener = vi.fn();
  store.subscribe(key, listener);
  store.quarantine(address, true, 'op');
  store.finishReplacement('op', false);
  prepend(store, key, 'b');
  expect(listener).toHaveBeenCalledWith(expect.objectContaining({ text: 'ba' }));
  // There was no retained copy before the operation, so the rollback lists the address for
  // removal.
  expect(store.removedRetained()).toEqual([address]);
});

test('an editor edits a text with other line ends at the places that it shows', () => {
  const { store, key } = storeWith('one\r\ntwo\r\n');
  const binding = bindOwnDocument(store, key)!;
  expect(binding.text).toBe('one\ntwo\n');
  // Offset 7 in the shown text follows `two`. In the stored text that place is offset 8, because
  // the first line end takes two characters there, and the inserted line end becomes `\r\n` too.
  binding.apply([{ from: 7, to: 7, insert: '!\n' }], binding.revision);
  expect(store.require(key).text).toBe('one\r\ntwo!\r\n\r\n');
  expect(binding.current()!.text).toBe('one\ntwo!\n\n');
});

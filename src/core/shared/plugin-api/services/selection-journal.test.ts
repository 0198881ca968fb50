/*
 * Runs selection journals against an in-memory store that does the same compare-and-swap on
 * revisions that the commits rely on. Journals opened one after another on a store play successive
 * starts; two opened before either commits play a race. Resolving and choosing change a journal at
 * once, while the commits run behind, so the tests wait for `settled` before they look at the
 * records.
 */
import { describe, expect, it, vi } from 'vitest';
import type { PluginSelectionRecord } from '#contracts/plugin-api/services/selection-records.ts';
import { PluginServiceSelectionJournal } from './selection-journal.ts';

const USER = { consumer: 'editor', id: 'spell', digest: 'one', mode: 'user' } as const;
const SINGLE = { ...USER, mode: 'single' } as const;
/**
 * offer('b', 3) is the coordinate 'b@3' of family 'b'.
 */
const offer = (family: string, rank = 1) => ({ coordinate: `${family}@${rank}`, family, rank, available: true });
const [A, B] = [offer('a'), offer('b')];

function createStore() {
  const records = new Map<string, PluginSelectionRecord>();
  const commit = vi.fn(async (key: string, base: number | null, record: PluginSelectionRecord) => {
    const held = records.get(key) ?? null;
    // The base must be the revision held, or null when there is none. A refusal hands back the
    // record that stands, from which the journal learns who won.
    if ((held?.selectionRevision ?? null) !== base) return { ok: false, record: held };
    records.set(key, record);
    return { ok: true, record };
  });
  function open() {
    const journal = new PluginServiceSelectionJournal();
    // The journal starts from the records as they are at this moment; later commits by others
    // reach it only through refusals.
    journal.attachStore({ commit }, Object.fromEntries(records));
    return journal;
  }
  return { records, commit, open };
}
const settled = (journal: PluginServiceSelectionJournal) => journal.settled('service', 'editor', 'spell');

describe('selecting a provider', () => {
  // Two equal offers are ambiguous for 'single' until a pin narrows them, and a pin that matches
  // neither leaves none. 'user' wants a choice even with one offer, and 'all' leaves out what
  // isn't available.
  it.each([
    [SINGLE, [], [], 'provider_unavailable'],
    [SINGLE, [A], ['a@1'], null],
    [SINGLE, [A, B], [], 'provider_ambiguous'],
    [{ ...SINGLE, pinFamily: 'b' }, [A, B], ['b@1'], null],
    [{ ...SINGLE, pin: 'c@1' }, [A, B], [], 'provider_unavailable'],
    [USER, [A], [], 'provider_selection_required'],
    [{ ...USER, mode: 'all' as const }, [A, B, { ...offer('c'), available: false }], ['a@1', 'b@1'], null],
  ])('without a stored choice, case %#', (requirement, offers, providers, reason) => {
    expect(createStore().open().resolve(requirement, offers)).toMatchObject({ providers, reason });
  });

  it('keeps a choice across starts, follows its plugin to a newer version, and drops it with the requirement', async () => {
    const store = createStore();
    const first = store.open();
    // Fills the catalogue, from which `choose` below takes its rows because it is given undefined.
    first.resolve(USER, [A, B], { catalogue: true });
    first.choose(USER, 'b@1', undefined, 0);
    await settled(first);
    const next = store.open();
    expect(next.resolve(USER, [A, B])).toMatchObject({ providers: ['b@1'], selectionRevision: 1 });
    // b@1 is gone, so its family decides, and the higher rank wins: b@3. The changed coordinate
    // raises the revision from 1 to 2, and the new digest then raises it to 3 with the choice
    // emptied.
    expect(next.resolve(USER, [A, offer('b', 2), offer('b', 3)])).toMatchObject({
      providers: ['b@3'],
      selectionRevision: 2,
    });
    const changed = { ...USER, digest: 'two' };
    expect(next.resolve(changed, [A, B])).toMatchObject({
      reason: 'provider_selection_required',
      selectionRevision: 3,
    });
    await settled(next);
    expect([...store.records.values()]).toMatchObject([{ digest: 'two', providers: [], selectionRevision: 3 }]);
  });

  it('lets no view of what runs undo the plan', async () => {
    const store = createStore();
    const journal = store.open();
    journal.resolve(SINGLE, [A], { catalogue: true });
    // A live view raises the availability revision from 0 to 1 but neither replaces a@1 with b@1
    // nor commits. The resolution with another digest leaves the entry's choice alone too, and its
    // offers are the same, so both revisions stay at 1.
    expect(journal.resolve(SINGLE, [B], { live: true })).toMatchObject({
      reason: 'provider_unavailable',
      availabilityRevision: 1,
    });
    journal.resolve({ ...SINGLE, digest: 'of an older session' }, [B], { live: true });
    expect(journal.resolve(SINGLE, [A, B], { catalogue: true })).toMatchObject({
      providers: ['a@1'],
      selectionRevision: 1,
      availabilityRevision: 1,
    });
    await settled(journal);
    expect(store.commit).toHaveBeenCalledTimes(1);
  });

  // The cases follow the order of the checks: the mode, then the expected revision, then the
  // offer. A fresh journal stands at 0, so expecting 1 is stale.
  it.each([
    [SINGLE, 'a@1', 0, 'service_selection_not_user'],
    [USER, 'a@1', 1, 'service_selection_stale'],
    [USER, 'c@1', 0, 'service_provider_unavailable'],
    [{ ...USER, pinFamily: 'b' }, 'a@1', 0, 'service_provider_unavailable'],
  ])('refuses choice %#', (requirement, provider, revision, code) => {
    expect(() => createStore().open().choose(requirement, provider, [A, B], revision)).toThrow(code);
  });
});

describe('committing', () => {
  it('gives the loser of a race the winning record, and tells it only once', async () => {
    const store = createStore();
    const [winner, loser] = [store.open(), store.open()];
    const heard = vi.fn();
    // Comes first on purpose: the listener after it must hear of the adoption all the same.
    loser.onAdopted(() => expect.fail('a listener that throws'));
    loser.onAdopted(heard);
    winner.choose(USER, 'a@1', [A, B], 0);
    loser.choose(USER, 'b@1', [A, B], 0);
    await expect(settled(loser)).rejects.toMatchObject({ code: 'service_selection_stale' });
    expect(heard.mock.calls).toEqual([['service', 'editor', 'spell']]);
    expect(loser.resolve(USER, [A, B]).providers).toEqual(['a@1']);
    // The failure went to those who waited for that commit. It isn't kept, so asking again
    // succeeds.
    await settled(loser);
  });

  it('counts losing to an equal record as success', async () => {
    const store = createStore();
    const journals = [store.open(), store.open()];
    for (const journal of journals) journal.resolve(SINGLE, [A]);
    await Promise.all(journals.map(settled));
    // Both journals try, each with base null. The second is refused, but the record that comes
    // back equals its own, so it doesn't fail.
    expect(store.commit).toHaveBeenCalledTimes(2);
  });

  it('tries a failed write again', async () => {
    const store = createStore();
    const journal = store.open();
    store.commit.mockRejectedValueOnce(new Error('disk full'));
    journal.resolve(SINGLE, [A]);
    await expect(settled(journal)).rejects.toThrow('disk full');
    // The same record as before. It is only tried again because a failed commit clears the text
    // that marks it as queued.
    journal.resolve(SINGLE, [A]);
    await settled(journal);
    expect(store.records.size).toBe(1);
  });

  it('commits anew after an update has removed the record unannounced', async () => {
    const store = createStore();
    const journal = store.open();
    journal.choose(USER, 'a@1', [A, B], 0);
    await settled(journal);
    store.records.clear();
    // The new digest takes the revision from 1 to 2, which is what the caller must expect, and the
    // choice makes it 3. The commit of 2 still has base 1 and is refused without a record, so it
    // is repeated with base null; 3 then follows on 2.
    journal.choose({ ...USER, digest: 'two' }, 'b@1', [A, B], 2);
    await settled(journal);
    expect([...store.records.values()]).toMatchObject([{ providers: ['b@1'], selectionRevision: 3 }]);
  });

  it('records agents in their order, and nothing until there is something to record', async () => {
    const store = createStore();
    const journal = store.open();
    const set = { ...USER, mode: 'set' } as const;
    expect(journal.agentSelection(set)).toEqual({ providers: null, selectionRevision: 0 });
    expect(() => journal.chooseAgent(SINGLE, ['a'], 0)).toThrow('agent_requirement_not_choosable');
    journal.chooseAgent(set, ['a', 'b'], 0);
    // The same list keeps revision 1, while another order counts as a change and gives 2.
    expect(journal.chooseAgent(set, ['a', 'b'], 1).selectionRevision).toBe(1);
    expect(journal.chooseAgent(set, ['b', 'a'], 1).selectionRevision).toBe(2);
    expect(() => journal.chooseAgent(set, ['a'], 1)).toThrow('agent_selection_stale');
    expect(journal.agentSelection({ ...set, digest: 'two' })).toEqual({ providers: null, selectionRevision: 3 });
    await journal.settled('agent', 'editor', 'spell');
    // The repeated choice is queued again, but its revision 1 is no higher than the one confirmed,
    // so it never reaches the store. Revision 0 is not recorded at all.
    expect(store.commit.mock.calls.map(([, , record]) => record.selectionRevision)).toEqual([1, 2, 3]);
  });
});

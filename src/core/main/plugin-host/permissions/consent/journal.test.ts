/*
 * Exercises the consent journal in three settings: alone in memory, over its file, and as two
 * instances that share one file. The helpers open a journal, get a subject from it and build an
 * answer, so a test states only what differs from a plain user grant. Tests of the file open a
 * further journal on the same folder to stand for a restart, since that one knows only what was
 * saved.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { targetFrom } from '#contracts/plugin-api/packages/data-schema.ts';
import { seededRandom } from '#core/shared/testing/random-steps.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { createPluginSchemaStateStore } from '../../packages/migration/state-store.ts';
import type { PluginConsentRequest, PluginConsentStore, PluginConsentSubject } from './contract.ts';
import { PluginConsentJournal } from './journal.ts';
import { WHOLE_SCOPE_KEY } from './scopes.ts';
import { createPluginConsentJournalStore } from './store.ts';

/** Unless told to watch, it sees another instance's writes only when it changes or loads. */
function open(folder?: string, change: Partial<PluginConsentStore> = { watch: () => ({ dispose() {} }) }) {
  // `change` is laid over the real store, so the default silences `watch`, while passing `{}`
  // keeps the real one. Without a folder the journal has no store at all, and `journal.store` must
  // not be used.
  const store = folder === undefined ? undefined : Object.assign(createPluginConsentJournalStore(folder), change);
  const journal = new PluginConsentJournal(store ? { store } : {});
  onTestFinished(() => journal.dispose());
  return Object.assign(journal, { store: store! });
}

/**
 * Asking for the installation id gives the plugin one if it has none. Some tests below call this
 * for another plugin just to make the journal write its file.
 */
function subjectIn(journal: PluginConsentJournal, pluginId = 'notes', packageDigest = 'a'): PluginConsentSubject {
  const installationId = journal.installationFor(pluginId);
  return { installationId, pluginId, pluginVersion: '1', packageDigest, authorityDigests: [] };
}

/**
 * The defaults make a grant of the whole capability by the user; `more` is spread last and
 * replaces any of them.
 */
function answer(subject: PluginConsentSubject, more: Partial<PluginConsentRequest> = {}): PluginConsentRequest {
  return { subject, capability: 'exec', scope: {}, decision: 'grant', grantSource: 'user', userGesture: true, ...more };
}

/**
 * Registers a live resource that hangs from the capability, and returns its `close` spy so that a
 * test can see whether a decision closed it.
 */
function derive(journal: PluginConsentJournal, { installationId }: PluginConsentSubject, capability = 'exec') {
  const close = vi.fn();
  journal.registerDerived({ installationId, capability, scopeKey: WHOLE_SCOPE_KEY, resourceClass: 'tunnel', close });
  return close;
}

describe('one journal', () => {
  it.each<[Partial<PluginConsentRequest>, string]>([
    [{ scope: { paths: [] } as never }, 'unknown consent scope member: paths'],
    [{ scope: { operations: ['a/b'] } }, 'operations: a consent scope member is not a path'],
    [{ scope: { origins: ['https://a.example/x'] } }, 'origins: not a canonical origin'],
    [
      { scope: { effects: ['write'] }, requested: { effects: ['read'] } },
      'a consent scope is a subset of the manifest request',
    ],
    [{ userGesture: false }, 'a user grant needs the gesture that made it'],
  ])('refuses %j', (more, reason) => {
    const journal = open();
    const subject = subjectIn(journal);
    expect(journal.record(answer(subject, more))).toEqual({ outcome: 'refused', reason });
    // The plugin already has an installation id here, but a refused answer must not leave the
    // installation tracked.
    expect(journal.tracks(subject.installationId)).toBe(false);
  });

  it('lets only the person overturn the person’s denial, and only from the revision they saw', () => {
    const journal = open();
    const subject = subjectIn(journal);
    journal.record(answer(subject, { decision: 'deny' }));
    expect(journal.record(answer(subject, { grantSource: 'product' })).outcome).toBe('refused');
    // `ifRevision: null` claims that no row was seen, but the denial is there, so the answer
    // conflicts. With the denial's own revision the same grant goes through.
    expect(journal.record(answer(subject, { ifRevision: null })).outcome).toBe('conflict');
    journal.record(answer(subject, { ifRevision: journal.current(subject, 'exec')!.revision }));
    expect(journal.permits(subject, 'exec')).toBe(true);
    // A grant belongs to the package digest it was given for, so it does not carry over from `a`
    // to `b`.
    expect(journal.permits({ ...subject, packageDigest: 'b' }, 'exec')).toBe(false);
  });

  it.each([
    ['exec', false],
    ['external-credential', true],
  ])('a denied part of %s leaves the rest: %s', (capability, isLeft) => {
    const journal = open();
    const subject = subjectIn(journal);
    // The denial names just the `read` operation, while `permits` asks for the capability as a
    // whole: `exec` is lost by it, `external-credential` is not.
    journal.record(answer(subject, { capability, scope: { operations: ['read'] }, decision: 'deny' }));
    expect(journal.permits(subject, capability)).toBe(isLeft);
  });

  it('asks once, and drops an answer that a revocation overtook', async () => {
    const journal = open();
    const subject = subjectIn(journal);
    // The question stays open until `resolve`, which lets the revocation fall between asking and
    // answering. Both callers wait on the one `ask`.
    const { promise, resolve } = Promise.withResolvers<PluginConsentRequest>();
    const ask = vi.fn(() => promise);
    const both = Promise.all([1, 2].map(() => journal.decide(subject, 'exec', {}, ask)));
    journal.revoke(subject.installationId);
    resolve(answer(subject));
    expect((await both).map(({ outcome }) => outcome)).toEqual(['refused', 'refused']);
    expect(ask).toHaveBeenCalledOnce();
    // The promise is resolved by now, so the same answer arrives with no revocation in between and
    // is written.
    expect((await journal.decide(subject, 'exec', {}, ask)).outcome).toBe('written');
  });

  it('closes only what hangs from the revoked rows, and can keep the rows', () => {
    const journal = open();
    const subject = subjectIn(journal);
    journal.record(answer(subject));
    const [exec, http] = [derive(journal, subject), derive(journal, subject, 'http')];
    // With `retainEntries` the tunnel of `exec` closes and the generation rises from 0 to 1, yet
    // the grant itself still permits. The `http` tunnel is outside the selector and stays open.
    const revoked = journal.revoke(subject.installationId, { capability: 'exec', retainEntries: true });
    expect(revoked).toEqual({ generation: 1, closed: ['tunnel'], entries: 1 });
    expect([exec.mock.calls.length, http.mock.calls.length, journal.permits(subject, 'exec')]).toEqual([1, 0, true]);
  });

  it('ends a grant at its time, also beyond the longest timer', () => {
    // The clock has to be faked before the grant is recorded, or its timer would be a real one.
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const journal = open();
    const subject = subjectIn(journal);
    // 30 days are 2,592,000,000 ms, more than the 2,147,483,647 that `setTimeout` can hold, so the
    // wait has to be made in stages.
    const month = 30 * 86_400_000;
    journal.record(answer(subject, { expiresAt: Date.now() + month }));
    const close = derive(journal, subject);
    vi.advanceTimersByTime(month - 1);
    expect([close.mock.calls.length, journal.permits(subject, 'exec')]).toEqual([0, true]);
    vi.advanceTimersByTime(1);
    // The timer count of 0 shows that the ended grant does not set the timer again.
    expect([close.mock.calls.length, journal.permits(subject, 'exec'), vi.getTimerCount()]).toEqual([1, false, 0]);
  });
});

describe('the file', () => {
  it.each([
    ['{"schemaVersion":0}', true],
    ['{"schemaVersion":2}', false],
    ['{"sche', true],
    ['', true],
  ])('%j is kept, and what it said has to be decided again, also after a restart', (text, isReplaced) => {
    const folder = temporaryFolder();
    const file = path.join(folder, 'plugin-consent.json');
    writeFileSync(file, text);
    const journal = open(folder);
    const subject = subjectIn(journal);
    expect(journal.record(answer(subject))).toMatchObject({ outcome: 'written', saved: isReplaced });
    expect(journal.current(subject, 'exec')?.decision).toBe('grant');
    // A replaced file lives on under `.damaged`; one with the schema version 2 stays in its place,
    // and the answer is then not saved.
    expect(readFileSync(isReplaced ? `${file}.damaged` : file, 'utf8')).toBe(text);

    for (const each of [journal, open(folder)]) {
      expect([each.decisionsLost, each.awaitsDecision('notes', ['exec', 'files'])]).toEqual([true, true]);
      // The running journal has its answer for `exec` in memory. The reopened one lacks it just
      // where the file could not be replaced; `files` was never answered in either.
      expect(each.awaitsDecision('notes', ['exec'])).toBe(each !== journal && !isReplaced);
    }
    // Even without the new file, the next start must still know that decisions were lost.
    if (isReplaced) rmSync(file);
    expect(open(folder).decisionsLost).toBe(true);
  });

  it.each([
    ['gone', rmSync],
    ['damaged', (file: string) => writeFileSync(file, '{"sche')],
  ])('that is %s has to be decided again, and each plugin keeps the identity by which its data goes', (_, lose) => {
    const folder = temporaryFolder();
    const before = open(folder);
    const [installationId, removed] = ['notes', 'removed'].map((id) => before.installationFor(id));
    before.forget('removed');
    // Another file of the profile names the installation of `notes`, from which the journal can
    // recover the id. Nothing there names `removed`, so that plugin has to get a fresh id.
    createPluginSchemaStateStore(folder).update((state) => ({
      ...state,
      rows: { 'notes@project': { installationId: installationId!, versions: targetFrom(undefined), updatedAt: 1 } },
    }));
    expect(open(folder).decisionsLost).toBe(false);
    before.dispose();
    lose(path.join(folder, 'plugin-consent.json'));
    for (const journal of [open(folder), open(folder)]) {
      expect([journal.decisionsLost, journal.installationFor('notes')]).toEqual([true, installationId]);
      expect([installationId, removed]).not.toContain(journal.installationFor('removed'));
    }
  });

  it.each([
    ['"deny"', '"dexy"'],
    ['"entries": [', '"entries": [7, '],
    [/"notes": "[^"]+"/, '"notes": 7'],
  ])('with %s made %s keeps the rest, and what can’t be read there has to be decided again', (part, damage) => {
    const folder = temporaryFolder();
    const file = path.join(folder, 'plugin-consent.json');
    const before = open(folder);
    const other = subjectIn(before, 'other');
    before.record(answer(other, { decision: 'grant' }));
    before.record(answer(subjectIn(before), { decision: 'deny' }));
    before.dispose();
    // A string pattern replaces the first match only, so the damage stays in one place and the
    // grant of `other` must survive it.
    writeFileSync(file, readFileSync(file, 'utf8').replace(part, damage));
    const journal = open(folder);
    subjectIn(journal);
    // The second journal reads the file again, which shows that the loss is not forgotten after
    // the first one has used it.
    for (const each of [journal, open(folder)]) {
      expect([each.decisionsLost, each.current(other, 'exec')?.decision]).toEqual([true, 'grant']);
    }
  });

  it('is written anew from memory when it is damaged under a running application', () => {
    const folder = temporaryFolder();
    const journal = open(folder);
    const subject = subjectIn(journal);
    journal.record(answer(subject, { decision: 'deny' }));
    writeFileSync(path.join(folder, 'plugin-consent.json'), '{"sche');
    // This write meets the damaged file. Memory still holds the denial, so nothing is lost and the
    // restarted journal must not report a loss.
    subjectIn(journal, 'other');
    const restarted = open(folder);
    expect([restarted.decisionsLost, restarted.current(subject, 'exec')?.decision]).toEqual([false, 'deny']);
  });

  it.each(['write', 'hold'] as const)(
    'when %s throws a grant is undone, and a denial stands and is saved later',
    (step) => {
      const folder = temporaryFolder();
      const journal = open(folder);
      const subject = subjectIn(journal);
      journal.record(answer(subject));
      // The journal holds this same store object, so the spy makes its own saving fail.
      const failing = vi.spyOn(journal.store, step).mockImplementation(() => {
        throw new Error('ENOSPC');
      });
      expect(() => journal.record(answer(subject, { capability: 'http' }))).toThrow('ENOSPC');
      expect(() => journal.revoke(subject.installationId, { capability: 'exec' })).toThrow('ENOSPC');
      // The file still has the grant of `exec`; reading it again must not overwrite the denial
      // that could not be saved.
      journal.load();
      expect([journal.current(subject, 'http'), journal.permits(subject, 'exec')]).toEqual([null, false]);
      failing.mockRestore();
      // The next write that succeeds also carries the denial held back until now.
      subjectIn(journal, 'other');
      expect(open(folder).permits(subject, 'exec')).toBe(false);
    },
  );
});

describe('two instances', () => {
  it('closes in one what was denied in the other', async () => {
    const folder = temporaryFolder();
    // Only the second instance really watches the file, and it hears of the change later, hence
    // the wait below.
    const [first, second] = [open(folder), open(folder, {})];
    const subject = subjectIn(second);
    const close = derive(second, subject);
    first.record(answer(subject, { decision: 'deny' }));
    await vi.waitFor(() => expect(close).toHaveBeenCalledOnce(), 10_000);
  });

  it('agree with one journal in memory, whoever writes and however stale the other is', () => {
    const folder = temporaryFolder();
    const instances = [open(folder), open(folder)];
    const model = new Map<string, boolean>();
    // The fixed seed repeats the same 120 steps on each run, so a failure can be reproduced.
    const random = seededRandom(21);
    for (let step = 0; step < 120; step += 1) {
      const journal = random.pick(instances);
      const [pluginId, capability] = [random.pick(['a', 'b']), random.pick(['exec', 'http'])];
      const action = random.pick(['grant', 'grant', 'deny', 'deny', 'forget'] as const);
      if (action === 'forget') {
        journal.forget(pluginId);
        for (const key of model.keys()) if (key.startsWith(pluginId)) model.delete(key);
        // Both instances load after a removal, so that neither goes on with the removed
        // installation. After grants and denials they stay stale on purpose.
        for (const other of instances) other.load();
      } else {
        journal.record(answer(subjectIn(journal, pluginId), { capability, decision: action }));
        model.set(`${pluginId} ${capability}`, action === 'grant');
      }
      // A fresh journal is compared with the model after each step, so the check covers what
      // reached the file and not what an instance remembers.
      const restarted = open(folder);
      const rows = ['a', 'b'].flatMap((id) => restarted.snapshot(restarted.knownInstallation(id) ?? ''));
      expect(new Map(rows.map((row) => [`${row.pluginId} ${row.capability}`, row.decision === 'grant']))).toEqual(
        model,
      );
    }
  });

  it('does not bring back an installation that the other removed', () => {
    const folder = temporaryFolder();
    const [first, second] = [open(folder), open(folder)];
    const subject = subjectIn(first);
    first.record(answer(subject));
    // The second instance must know the installation first, or it would have nothing to bring
    // back.
    second.load();
    const close = derive(second, subject);
    first.forget('notes');
    // Writing for another plugin makes the second instance take in the removal: it closes the
    // tunnel and leaves the old installation out of the file.
    second.record(answer(subjectIn(second, 'other')));
    expect(close).toHaveBeenCalledOnce();
    expect(open(folder).installationFor('notes')).not.toBe(subject.installationId);
  });
});

/*
 * Runs a test session host against a real search index in a temporary folder and checks that words
 * are found again after damage, an interrupted turn or a deleted task. A helper plays whole turns
 * through the host, and what it returns lets a test speak, search and restart. The host's
 * callbacks and the search share one variable, so after a restart new turns reach the newly opened
 * index. The tests compare snippets together with the degraded count, so an incomplete index fails
 * them even when the words are there.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { LEDGER_OWNER, LEDGER_PROJECT } from '#contracts/shared/ai-tasks/ledger/testing.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { SELECTION, testSessionHost } from '../host/testing.ts';
import { createSessionSearch, type SessionSearch } from './session-search.ts';

/** A session whose words are searched. `restart` opens the indexes again, as the next start does. */
async function start() {
  const folder = temporaryFolder();
  const reports: string[] = [];
  let search: SessionSearch;
  // The callbacks read the variable when they are called, not now, so it may still be unset here
  // and may change with each restart.
  const session = await testSessionHost({
    texts: { index: (...turn) => search.index(...turn), degraded: (record) => search.degraded(record) },
  });
  const { host, bridge, admitted, tools } = session;
  const restart = (): void => {
    search?.close();
    search = createSessionSearch(folder, {
      // The ledger is read anew at each call, so a test can change it between two searches.
      tasksOf: (ownerId, projectKey) => bridge.readOptional({ ownerId, projectKey })?.records ?? [],
      transcript: host.transcript,
      report: (code) => reports.push(code),
    });
  };
  restart();
  // This closes whichever search is open at the end, not the first one.
  onTestFinished(() => search.close());
  await host.start(admitted(), new AbortController().signal);
  const tool = tools[0]!;
  let turn = 0;
  return {
    ...session,
    folder,
    reports,
    restart,
    async say(text: string, { isEnded = true } = {}) {
      turn += 1;
      await host.input(admitted(), 'Go', SELECTION);
      tool.say('turn-start', { turnId: `turn-${turn}` });
      // An odd length loses nothing, as slice cuts fractions off: "first words" has 11 characters,
      // half is 5.5, and both cuts fall at 5. The two parts have the same message id and must be
      // joined to one text.
      const half = text.length / 2;
      for (const part of [text.slice(0, half), text.slice(half)]) tool.message(part, `m${turn}`);
      if (isEnded) tool.endTurn(`turn-${turn}`);
      await host.exact(admitted()).tail;
    },
    async found(query: string) {
      // The index promises no order of its hits, so the snippets are sorted before they are
      // compared.
      const { hits, degraded } = await search.search(LEDGER_OWNER, LEDGER_PROJECT, query);
      return { snippets: hits.map(({ snippet, turnId }) => `${turnId}: ${snippet}`).toSorted(), degraded };
    },
  };
}

const garbage = (file: string): void => writeFileSync(file, 'x'.repeat(20_000));

test.each<{ readonly what: string; damage(file: string): void }>([
  { what: 'overwritten', damage: garbage },
  {
    what: 'damaged in its middle',
    damage(file) {
      const bytes = readFileSync(file);
      // The first 4096 bytes stay, and with them the header by which SQLite knows its files.
      writeFileSync(file, bytes.fill(0x5a, 4096));
    },
  },
  { what: 'deleted', damage: (file) => rmSync(file) },
  {
    what: 'a folder',
    damage(file) {
      rmSync(file, { recursive: true });
      mkdirSync(file);
    },
  },
])('an index that is $what is made anew, and the session goes on', async ({ damage }) => {
  const { folder, restart, say, found, stored, reports } = await start();
  await say('first words');
  // The first round damages the file while the index has it open, the second after a restart and
  // before its next use.
  for (const isOpen of [true, false]) {
    if (!isOpen) restart();
    const files = readdirSync(folder).toSorted();
    // The database sorts before its -shm and -wal files, whose names begin with its own.
    damage(join(folder, files[0]!));
    for (const file of files.slice(1)) if (!isOpen) rmSync(join(folder, file), { force: true });
    await say(`next words ${isOpen}`);
    expect(stored()).toMatchObject({ state: 'awaiting-input' });
  }
  restart();
  const snippets = ['turn-1: first words', 'turn-2: next words true', 'turn-3: next words false'];
  expect(await found('words')).toEqual({ snippets, degraded: 0 });
  expect(reports).not.toContain('session_search_index_failed');
});

test('the words of a turn that was cut off are found after the next start', async () => {
  const { host, bridge, admitted, say, found, restart, stored } = await start();
  await say('first words');
  await say('half a turn, few words', { isEnded: false });
  const record = stored()!;
  // Nothing ended the second turn, so its words have to come from the transcript once the
  // session's state is final.
  const interrupted = { ...record, revision: record.revision + 1, state: 'interrupted' } as const;
  await bridge.sessions.compareAndSwap(admitted(), record.revision, interrupted);
  restart();
  const snippets = ['turn-1: first words', 'turn-2: half a turn, few words'];
  expect(await found('words')).toEqual({ snippets, degraded: 0 });
  await host.close().catch(() => undefined);
});

test('a task that was deleted while its index was closed is not found again', async () => {
  const { bridge, say, found, restart } = await start();
  await say('some words');
  expect(await found('words')).toEqual({ snippets: ['turn-1: some words'], degraded: 0 });
  // The record is taken out of the ledger directly. The search compares the index with the ledger
  // before it looks, and so drops the session.
  await bridge.mutate({ ownerId: LEDGER_OWNER, projectKey: LEDGER_PROJECT }, (document) => ({
    ...document,
    records: [],
  }));
  restart();
  expect(await found('words')).toEqual({ snippets: [], degraded: 0 });
});

/*
 * Tests the mutation journal against crashes and shared use in two ways. The first drives two
 * journals over one folder through random steps, mirrors each in a map of rows, and compares both
 * journals with that map. The second cuts one fixed change short and opens a fresh journal on the
 * same folder to see what is left. In both, death of a process is played through `instances`:
 * `claim` puts a name on a row, `abandoned` tells which rows lost their owner.
 */
import { writeFileSync, existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import { runRandomSteps } from '#core/shared/testing/random-steps.ts';
import { crashBeforeEachStep } from '../../../../filesystem/testing/crash-steps.ts';
import { temporaryFolder } from '../../../../filesystem/testing/temporary-folder.ts';
import { PLUGIN_CONFIG_STAGE_PREFIX } from '../receipts.ts';
import { mintPluginConfigSlotRevision } from '../staged-file.ts';
import { type PluginConfigMutationRecord, PluginConfigMutationJournal } from './mutation-journal.ts';
import { recoveryResultOf } from './record.ts';
import { createPluginConfigMutationJournalStore } from './store.ts';
import { absentReceiptOf, appliedResultOf, subjectOf } from './testing.ts';

const DAY = 24 * 60 * 60 * 1000;

interface ModelRow {
  state: string;
  updatedAt: number;
  process: number;
  revision: string;
  staged: string[];
}

/** Two processes on one profile. One that "dies" comes back under another name. */
function world() {
  const folder = temporaryFolder();
  const rows = new Map<string, ModelRow>();
  const alive = new Set<number>();
  let processes = 0;
  const clock = { now: 1_000_000 };
  const start = () => {
    // Numbers are never given out twice, so a restarted host can't pass for the dead one: hosts
    // begin as 0 and 1, and the first restart is 2.
    const process = processes++;
    alive.add(process);
    const journal = new PluginConfigMutationJournal({
      store: createPluginConfigMutationJournalStore(folder),
      now: () => clock.now,
      instances: {
        claim: (row) => ({ ...row, instance: `${process}` }),
        // A row counts as left behind once its number is gone from `alive`, so a crash needs no
        // more than a delete from that set.
        abandoned: (found) => found.filter(({ instance }) => !alive.has(Number(instance))),
      },
    });
    return { process, journal, open: new Map<string, PluginConfigMutationRecord>() };
  };
  return { folder, rows, alive, clock, start, hosts: [start(), start()] };
}

test('random changes, restarts and settlements by two processes agree with a naive model', async () => {
  await runRandomSteps({
    start: world,
    stepsPerRun: 80,
    seeds: [1, 2, 3],
    steps: {
      begin({ hosts, rows, clock, folder }, random) {
        const host = random.pick(hosts);
        const key = `key${random.below(6)}`;
        const row = rows.get(key);
        const start = host.journal.begin(subjectOf(key));
        if (!row) {
          expect(start.outcome).toBe('started');
          if (start.outcome !== 'started') return '';
          const staged = path.join(folder, PLUGIN_CONFIG_STAGE_PREFIX + mintPluginConfigSlotRevision());
          // The path goes into the journal before the file exists. A crash in between then leaves
          // a note without a file, rather than a file that no record names.
          host.journal.noteStaged(start.record, staged);
          writeFileSync(staged, 'staged');
          const revision = start.record.mutationRevision;
          rows.set(key, {
            state: 'reservation',
            updatedAt: clock.now,
            process: host.process,
            revision,
            staged: [staged],
          });
          host.open.set(key, start.record);
        } else {
          // The other host may have begun this key. A change that is over answers with a replay,
          // one still in reservation or intent is pending, whoever asks.
          expect(start.outcome).toBe(row.state === 'settled' || row.state === 'recovery' ? 'replay' : 'pending');
        }
        return `${key} by ${host.process}`;
      },
      move({ hosts, rows, clock }, random) {
        const host = random.pick(hosts);
        const open = [...host.open];
        if (open.length === 0) return '';
        const [key, record] = random.pick(open);
        // There is a row for every open record: `wait` removes only settled rows, and a crashed
        // host takes its `open` map with it.
        const row = rows.get(key)!;
        const next = random.pick(['intent', 'settled', 'recovery', 'abandon']);
        if (next === 'abandon') {
          if (row.state === 'reservation') {
            host.journal.abandon(record);
            rows.delete(key);
            host.open.delete(key);
          } else expect(() => host.journal.abandon(record)).toThrow('can be abandoned');
        } else if (next === 'intent') {
          host.journal.markIntent(record);
          // A second intent changes nothing in the model, not even `updatedAt`. `open` still holds
          // the record that `begin` gave, so later calls hand the journal that older copy.
          if (row.state === 'reservation') Object.assign(row, { state: 'intent', updatedAt: clock.now });
        } else {
          const finish = () =>
            next === 'settled'
              ? host.journal.settle(record, appliedResultOf(record))
              : host.journal.requireRecovery(record);
          if (row.state === 'reservation') expect(finish).toThrow('no durable intent');
          else {
            finish();
            Object.assign(row, { state: next, updatedAt: clock.now });
            host.open.delete(key);
          }
        }
        return `${key} to ${next}`;
      },
      resolve({ hosts, rows, clock }, random) {
        const { journal } = random.pick(hosts);
        const waiting = journal.recoveryAll();
        if (waiting.length === 0) return;
        const record = random.pick(waiting);
        journal.discardRecovery(record);
        // Either host may discard a recovery. It counts as settled from now on, so its day of
        // keeping starts here.
        Object.assign(rows.get(record.idempotencyKey)!, { state: 'settled', updatedAt: clock.now });
      },
      wait({ clock, rows }, random) {
        clock.now += random.below(3) * DAY;
        for (const [key, row] of rows) {
          // Only settled rows expire, and only after more than a day: one settled at 1,000,000 is
          // still there when the clock has moved by exactly one `DAY`, and gone after two.
          if (row.state === 'settled' && row.updatedAt < clock.now - DAY) rows.delete(key);
        }
      },
      crash(state, random) {
        const index = random.below(state.hosts.length);
        const dead = state.hosts[index]!.process;
        // Must come before `start()` and the reads below, which would otherwise still find the
        // dead process among the living.
        state.alive.delete(dead);
        for (const [key, row] of state.rows) {
          if (row.process !== dead) continue;
          // A reservation touched no target and vanishes with its process. An intent might have,
          // so it is kept for recovery. Settled rows and earlier recoveries stay as they are.
          if (row.state === 'reservation') state.rows.delete(key);
          if (row.state === 'intent') Object.assign(row, { state: 'recovery', updatedAt: state.clock.now });
        }
        state.hosts[index] = state.start();
        for (const record of state.hosts.flatMap(({ journal }) => journal.all())) {
          expect(record.instance).not.toBe(`${dead}`);
        }
        return `of ${dead}`;
      },
    },
    check({ hosts, rows }) {
      const expected = [...rows].map(
        ([key, { state }]) => `${key} ${state === 'recovery' ? 'recovery-required' : state}`,
      );
      for (const { journal } of hosts) {
        expect(journal.isAvailable()).toBe(true);
        const found = journal.all().map(({ idempotencyKey, state }) => `${idempotencyKey} ${state}`);
        expect(new Set(found)).toEqual(new Set(expected));
      }
    },
  });
});

/**
 * Fixed, so that `verify` can look for the file without anything handed over from `operate`.
 */
const STAGED = PLUGIN_CONFIG_STAGE_PREFIX + '0'.repeat(32);

test('a crash before any step leaves no staged file, and every touched target in recovery', async () => {
  await crashBeforeEachStep({
    prepare: (folder) => folder,
    operate(folder) {
      const journal = new PluginConfigMutationJournal({
        store: createPluginConfigMutationJournalStore(folder),
        instances: { claim: (row) => ({ ...row, instance: 'dead' }), abandoned: () => [] },
      });
      const start = journal.begin(subjectOf('key'));
      if (start.outcome !== 'started') return;
      const staged = path.join(folder, STAGED);
      journal.noteStaged(start.record, staged);
      writeFileSync(staged, 'staged');
      const recoveryReceipts = start.record.targetIds.map((targetId) => absentReceiptOf(start.record, targetId));
      const record = journal.markIntent(start.record, { planDigest: start.record.requestDigest, recoveryReceipts });
      writeFileSync(path.join(folder, 'target'), 'touched');
      journal.settle(record, appliedResultOf(record));
    },
    verify(folder, crashed) {
      const journal = new PluginConfigMutationJournal({
        store: createPluginConfigMutationJournalStore(folder),
        instances: { claim: (row) => ({ ...row, instance: 'next' }), abandoned: (rows) => [...rows] },
      });
      const [record] = journal.all();
      expect(journal.isAvailable()).toBe(true);
      // No record is fine only if the run was cut off and the staged file is gone too. Once there
      // is a record, a crash must show as recovery and a full run as settled.
      if (!record) expect([existsSync(path.join(folder, STAGED)), crashed]).toEqual([false, true]);
      else expect(record.state).toBe(crashed ? 'recovery-required' : 'settled');
      // The target is written after `markIntent`, so a touched target without a record would mean
      // that a change was lost.
      if (existsSync(path.join(folder, 'target'))) expect(record).toBeDefined();
      if (crashed && record) expect(record.result).toEqual(recoveryResultOf(record));
      const key = { ...subjectOf('next'), idempotencyKey: mintPluginRefHandle() };
      expect(journal.begin(key).outcome).toBe('started');
      expect(readFileSync(path.join(folder, 'plugin-config-mutations.json'), 'utf8')).toContain('"next"');
    },
  });
});

/*
 * Checks a shared journal from three sides: two real processes that write at once, files it must
 * refuse, and random runs of claims, restarts and recoveries held against a model. The model maps
 * a row's id to the instance that claimed it, and a recovery drops the ids whose instance is no
 * longer in `live`. Journal and model must list the same ids.
 */
import { execFile } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { beforeEach, expect, test } from 'vitest';
import { runRandomSteps } from '#core/shared/testing/random-steps.ts';

import { ApplicationInstances, type InstanceRow } from '../../workspace/instances.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { useFileLeaseDirectory } from './lease-file.ts';
import { SharedJournal } from './shared-journal.ts';

interface Journal {
  readonly schemaVersion: number;
  readonly rows: readonly (InstanceRow & { readonly id: number })[];
}

const journalAt = (file: string) =>
  new SharedJournal<Journal>({
    file,
    maxBytes: 65_536,
    schema: { version: 1, parse: (text) => JSON.parse(text) as Journal },
    empty: { schemaVersion: 1, rows: [] },
  });

beforeEach(() => useFileLeaseDirectory(temporaryFolder()));

test('two processes that write at once keep all rows', async () => {
  const folder = temporaryFolder();
  const writer = fileURLToPath(new URL('../testing/journal-writer.ts', import.meta.url));
  await Promise.all(['a', 'b'].map((name) => promisify(execFile)(process.execPath, [writer, folder, name])));
  // The set counts distinct rows, so one lost to an overlapping write would leave fewer than 100.
  expect(new Set(JSON.parse(readFileSync(path.join(folder, 'journal.json'), 'utf8')) as string[]).size).toBe(100);
});

test.each([
  ['{"schemaVersion":1,', 'document_unreadable'],
  ['{"schemaVersion":2}', 'document_future_schema'],
])('%s is refused and stays, and the lease is given back', (text, code) => {
  const file = path.join(temporaryFolder(), 'journal.json');
  writeFileSync(file, text);
  const change = () => journalAt(file).change(() => ({ schemaVersion: 1, rows: [] }));
  // A lease kept by the first change would make the second fail with another code.
  for (const attempt of [change, change, () => journalAt(file).read()]) {
    expect(attempt).toThrow(expect.objectContaining({ code }));
  }
  expect(readFileSync(file, 'utf8')).toBe(text);
});

test('a recovery takes what dead instances left, and nothing else', () =>
  runRandomSteps({
    stepsPerRun: 60,
    start() {
      const folder = temporaryFolder();
      const start = () => new ApplicationInstances(folder, () => false);
      const model = new Map<number, ApplicationInstances>();
      return { start, journal: journalAt(path.join(folder, 'journal.json')), live: [start(), start()], model };
    },
    steps: {
      begin({ journal, live, model }, random) {
        // A repeated id would give two rows but one model key; with 2 ** 30 values that is very
        // unlikely within 60 steps.
        const [instance, id] = [random.pick(live), random.below(2 ** 30)];
        journal.change((now) => ({ ...now, rows: [...now.rows, instance.claim({ id })] }));
        model.set(id, instance);
      },
      restart({ live, start }, random) {
        // The rows of the replaced instance stay in journal and model until a later `recover`
        // removes them.
        live.splice(random.below(live.length), 1, start())[0]!.dispose();
      },
      recover({ journal, live, model }, random) {
        journal.change((now) => {
          // Asked inside the change, so the answer rests on the rows just read. The filter
          // compares by identity and needs the very row objects back.
          const left = random.pick(live).abandoned(now.rows);
          return { ...now, rows: now.rows.filter((row) => !left.includes(row)) };
        });
        for (const [id, instance] of model) if (!live.includes(instance)) model.delete(id);
      },
    },
    // A Map keeps insertion order and `begin` appends, so the order of the rows is compared too.
    check: ({ journal, model }) => expect(journal.read().rows.map(({ id }) => id)).toEqual([...model.keys()]),
    end: ({ live }) => live.forEach((instance) => instance.dispose()),
  }));

/*
 * Tries the crash trial on both kinds of writer: two atomic ones that must pass at each step, and
 * one that empties the file first and must be caught.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import { expect, test } from 'vitest';

import { atomicWriteTextFile, atomicWriteTextFileSync } from '../durable/atomic-write.ts';
import { crashBeforeEachStep } from './crash-steps.ts';

function prepare(folder: string): string {
  const file = path.join(folder, 'a.txt');
  writeFileSync(file, 'old');
  return file;
}

test.each([atomicWriteTextFile, atomicWriteTextFileSync])(
  'a crash leaves what a dead process would: %o',
  async (write) => {
    const found = new Set<string>();
    const steps = await crashBeforeEachStep({
      prepare,
      operate: (file) => write(file, 'new'),
      // Records the text and the number of files: `old 2` means a second file lay beside the
      // untouched one. The set keeps the order of first sight, so the expected list follows the
      // steps.
      verify: (file) => found.add(`${readFileSync(file, 'utf8')} ${readdirSync(path.dirname(file)).length}`),
    });
    expect(steps.map((step) => step.split(' ')[0])).toEqual(expect.arrayContaining(['create', 'writev', 'rename']));
    expect([...found]).toEqual(['old 1', 'old 2', 'new 1']);
  },
);

test('a write that is not atomic is found, with its step', async () => {
  const trial = crashBeforeEachStep({
    prepare,
    async operate(file, step) {
      await writeFile(file, '');
      // Before step 1 the file still says `old`; before this second step it is empty, which
      // `verify` refuses.
      step('commit');
      await writeFile(file, 'new');
    },
    verify: (file) => expect(['old', 'new']).toContain(readFileSync(file, 'utf8')),
  });
  await expect(trial).rejects.toThrow('before step 2, commit');
});

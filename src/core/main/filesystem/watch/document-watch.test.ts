/*
 * Checks that the watch of a document recovers when a folder above it is swapped while the thread
 * pool is full.
 */
import { pbkdf2 } from 'node:crypto';
import { mkdirSync, renameSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { promisify } from 'node:util';

import { expect, onTestFinished, test, vi } from 'vitest';

import { temporaryFolder } from '../testing/temporary-folder.ts';
import { DocumentWatch } from './document-watch.ts';

test('a document is followed into a folder that came while the machine was too busy to look at the old one', async () => {
  const dist = path.join(temporaryFolder(), 'dist');
  const file = path.join(dist, 'out', 'open.txt');
  const write = (text: string): void => {
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, text);
    // A fixed old time keeps the file from counting as just changed; the texts of one, two and
    // three characters still differ by size.
    utimesSync(file, 1, 1);
  };
  write('1');
  const changed = vi.fn();
  const watch = new DocumentWatch({ changed, unavailable: () => {} });
  onTestFinished(() => watch.dispose());

  // What reads files without blocking waits behind these.
  const busy = Array.from({ length: 16 }, () => promisify(pbkdf2)('', '', 100_000, 64, 'sha512'));
  const followed = watch.follow(new Map([[file, file]]));
  // The watch has begun by now, since `follow` starts it before its first wait, and it stays in
  // the moved folder.
  renameSync(dist, `${dist}.old`);
  write('22');
  await Promise.all([followed, ...busy]);
  watch.changedAround([dist]);
  write('333');
  await vi.waitFor(() => expect(changed).toHaveBeenCalledWith({ path: file, kind: 'changed' }), 20_000);
});

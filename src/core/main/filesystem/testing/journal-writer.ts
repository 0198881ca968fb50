/*
 * Appends rows to a journal file under a lease whose files lie in the same folder, so that several
 * processes can be given one journal.
 */
import path from 'node:path';

import { useFileLeaseDirectory } from '../durable/lease-file.ts';
import { SharedJournal } from '../durable/shared-journal.ts';

/** Adds fifty rows to a journal, one by one: `journal-writer.ts <folder> <name>`. */
const [folder = '', name = ''] = process.argv.slice(2);
useFileLeaseDirectory(path.join(folder, 'leases'));

const journal = new SharedJournal<string[]>({
  file: path.join(folder, 'journal.json'),
  maxBytes: 65_536,
  schema: { version: 1, parse: (text) => JSON.parse(text) as string[] },
  empty: [],
  lease: { maxWaitMs: 50_000 },
});
// With the name `a` the rows are `a0` to `a49`; each joins the rows that the callback gets.
for (let index = 0; index < 50; index += 1) journal.change((rows) => [...rows, `${name}${index}`]);

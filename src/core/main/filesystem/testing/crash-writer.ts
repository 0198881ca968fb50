import path from 'node:path';

import { atomicWriteTextFile, atomicWriteTextFileSync } from '../durable/atomic-write.ts';
import { useFileLeaseDirectory } from '../durable/lease-file.ts';
import { VersionedDocumentStore } from '../durable/versioned-document-store.ts';

/** Writes numbered versions of three files until it is killed: `crash-writer.ts <folder>`. */
const [folder = ''] = process.argv.slice(2);
useFileLeaseDirectory(path.join(folder, 'leases'));

const counter = new VersionedDocumentStore<{ count: number }>({
  file: path.join(folder, 'counter.json'),
  maxBytes: 1024,
  schema: { version: 1, parse: (text) => JSON.parse(text) as { count: number } },
});

for (let version = 1; ; version += 1) {
  const text = `${version}\n${String(version % 10).repeat(20_000)}\n${version}\n`;
  await atomicWriteTextFile(path.join(folder, 'later.txt'), text);
  atomicWriteTextFileSync(path.join(folder, 'now.txt'), text);
  process.stdout.write('..');
  const before = counter.read();
  const count = (before.value?.count ?? 0) + 1;
  const result = await counter.commit(before.digest, JSON.stringify({ schemaVersion: 1, count }));
  // Each plus says that one more update of the shared counter is durable.
  if (result.ok) process.stdout.write('+');
}

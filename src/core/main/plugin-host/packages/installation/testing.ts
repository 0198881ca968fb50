import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { zipFixture } from '../../../platform/zip/testing.ts';
import { writePackage } from '../admission/testing.ts';

/** An entry must answer "ready" itself: a window waits for a silent one until its deadline. */
export const READY_ENTRY = `export function activate(link) {
  link.onMessage(({ type, requestId }) => {
    if (type === 'ready') link.send({ protocol: 3, type: 'ready-result', requestId, ok: true });
  });
}`;

/** A package whose every file says its version, so that a mixture of two shows. */
export function versionOf(id: string, version: string, manifest: object = {}, main = ''): string {
  return writePackage(
    id,
    { version, build: { packageData: ['data/note.txt'] }, ...manifest },
    { 'main.js': `${main || READY_ENTRY} // ${version}`, 'data/note.txt': version },
  );
}

/** By relative path. */
export function filesOf(folder: string): Record<string, string> {
  const entries = existsSync(folder) ? readdirSync(folder, { recursive: true, withFileTypes: true }) : [];
  const files = entries.filter((entry) => entry.isFile()).map((entry) => path.join(entry.parentPath, entry.name));
  return Object.fromEntries(files.map((file) => [path.relative(folder, file), readFileSync(file, 'utf8')]));
}

export function zipOf(files: Readonly<Record<string, string>>, prefix = ''): string {
  const file = path.join(temporaryFolder(), 'plugin.zip');
  writeFileSync(file, zipFixture(Object.entries(files).map(([name, content]) => ({ name: prefix + name, content }))));
  return file;
}

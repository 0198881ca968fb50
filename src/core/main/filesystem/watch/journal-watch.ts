import { type FSWatcher, mkdirSync, watch } from 'node:fs';
import path from 'node:path';

/**
 * Tells when any process has replaced a journal. Where nothing can be watched it stays silent: each change reads the
 * journal anew, so nothing is lost, only noticed later.
 */
export function watchJournal(file: string, changed: () => void): { dispose(): void } {
  const directory = path.dirname(file);
  let pending: NodeJS.Immediate | undefined;
  let watcher: FSWatcher | undefined;
  try {
    mkdirSync(directory, { recursive: true, mode: 0o700 });
    // A replacement is a rename, which a watch on the file itself would miss.
    watcher = watch(directory, { persistent: false }, (_kind, name) => {
      if (name !== path.basename(file)) return;
      pending ??= setImmediate(() => {
        pending = undefined;
        changed();
      });
    });
    watcher.on('error', () => watcher?.close());
  } catch {
    // No folder, or no more watchers to be had.
  }
  return {
    dispose() {
      clearImmediate(pending);
      watcher?.close();
    },
  };
}

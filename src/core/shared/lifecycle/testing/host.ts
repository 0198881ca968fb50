import { createHook } from 'node:async_hooks';
import { failOnLeaks } from '../testing.ts';
import { type LeakWatch, ownOrigin } from './leaks.ts';

const HANDLES: Readonly<Record<string, string>> = {
  DIRHANDLE: 'open directory',
  FILEHANDLE: 'open file',
  FSEVENTWRAP: 'file watcher',
  PROCESSWRAP: 'child process',
  STATWATCHER: 'file watcher',
  TCPSERVERWRAP: 'server',
  TCPWRAP: 'connection',
  PIPESERVERWRAP: 'server',
  WORKER: 'worker thread',
};

/** `failOnLeaks` that also sees processes, files, watchers, sockets and worker threads. */
export function failOnHostLeaks(): void {
  failOnLeaks(watchHandles);
}

function watchHandles(): LeakWatch {
  const live = new Map<number, { what: string; origin: string; resource: { readonly fd?: number } }>();
  const hook = createHook({
    init(id, type, _, resource) {
      const what = HANDLES[type];
      // The system answers an open file later, when no caller is left on the stack.
      const origin = what && (ownOrigin() ?? (type === 'FILEHANDLE' ? '    (opened asynchronously)' : undefined));
      if (what && origin) live.set(id, { what, origin, resource });
    },
    destroy(id) {
      live.delete(id);
    },
  }).enable();
  return {
    // A closed file's record goes only when its memory does.
    leaks: () => [...live.values()].filter(({ resource }) => resource.fd === undefined || resource.fd >= 0),
    stop: () => void hook.disable(),
  };
}

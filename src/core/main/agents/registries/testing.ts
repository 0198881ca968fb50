/** A window with a project, whose plugin "agents" edits the registries. */
import type { Page } from '#contracts/shared/shell/index.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import type { SecretsStore } from '../../settings/secrets/secrets-store.ts';
import { WindowWorkspaceContexts } from '../../workspace/contexts.ts';

export const PAGE = { id: 1 } as Page;
export const PRINCIPAL = 'bearer' as never;

/**
 * The blobs map holds the number of the write instead of the value: writing "x" twice under one
 * key gives the blob "1", then "2", while `values` stays "x". A caller that compares blobs sees
 * the second write as a change.
 */
type Secrets = Pick<SecretsStore, 'get' | 'set' | 'delete' | 'storedEntries'>;

/** Stores nothing on disk. A value's stored form is another at every writing. */
export function memorySecrets(): Secrets & { readonly values: Map<string, string> } {
  const values = new Map<string, string>();
  let writes = 0;
  const blobs = new Map<string, string>();
  return {
    values,
    get: (key) => values.get(key) ?? null,
    async set(key, value, _scope, beforeCommit) {
      // Runs before either map is touched, so a callback that throws leaves the old value and the
      // old blob in place.
      beforeCommit?.();
      values.set(key, value);
      blobs.set(key, String((writes += 1)));
    },
    async delete(key) {
      values.delete(key);
      blobs.delete(key);
    },
    storedEntries: (_location, prefix) =>
      Array.from(blobs, ([key, blob]) => ({ key, blob })).filter(({ key }) => key.startsWith(prefix)),
  };
}

export function registryWorld(folder: string | null = '/project') {
  // The ports read this object at the time of the call, so a test can change the plugin or the
  // installation midway. With a null folder the project's key is "none".
  const world = { installation: 'first', plugin: 'agents' };
  const contexts = new WindowWorkspaceContexts({ initialFolder: () => folder, projectKey: (path) => path ?? 'none' });
  return {
    world,
    contexts,
    ports: {
      dataDirectory: temporaryFolder(),
      contexts,
      authorize: () => world.plugin,
      installation: () => world.installation,
      provider: () => 'agents',
      assertProduct(id: string) {
        if (id !== 'agents') throw new Error('denied');
      },
    },
  };
}

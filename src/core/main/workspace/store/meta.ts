import { stat } from 'node:fs/promises';
import path from 'node:path';
import { jsonVersion } from '../../filesystem/durable/json-version.ts';
import { VersionedDocumentStore } from '../../filesystem/durable/versioned-document-store.ts';
import { MAX_META_BYTES } from './limits.ts';

/** Which project a state directory belongs to, and by what its folder can be known after a move. */
export interface WorkspaceMeta {
  readonly version?: number;
  readonly path?: unknown;
  readonly dev?: unknown;
  readonly ino?: unknown;
  readonly repository?: unknown;
  readonly name?: unknown;
  readonly lastOpenedAt?: unknown;
}

export function workspaceMetaDocument(file: string): VersionedDocumentStore<WorkspaceMeta> {
  const parse = (text: string): WorkspaceMeta | null => {
    const value: unknown = JSON.parse(text);
    return typeof value === 'object' && value !== null && !Array.isArray(value) ? value : null;
  };
  return new VersionedDocumentStore({
    file,
    maxBytes: MAX_META_BYTES,
    schema: { version: 1, storedVersion: jsonVersion, parse },
    setsDamagedAside: true,
    mode: 0o600,
    directoryMode: 0o700,
  });
}

export async function describeFolder(folder: string, repository: string | null): Promise<WorkspaceMeta> {
  const status = await stat(folder).catch(() => null);
  return {
    version: 1,
    path: folder,
    ...(status && status.ino !== 0 ? { dev: status.dev, ino: status.ino } : {}),
    ...(repository === null ? {} : { repository, name: path.basename(folder) }),
    lastOpenedAt: Date.now(),
  };
}

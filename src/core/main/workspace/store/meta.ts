import type { BigIntStats } from 'node:fs';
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
  readonly born?: unknown;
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

/** By what the system knows a folder wherever it moves; empty where it can't tell. */
export async function folderIdentity(folder: string): Promise<Pick<WorkspaceMeta, 'dev' | 'ino' | 'born'>> {
  const status = await stat(folder, { bigint: true }).catch(() => null);
  if (!status || status.ino === 0n) return {};
  const born = birthOf(status);
  return { dev: Number(status.dev), ino: Number(status.ino), ...(born && { born }) };
}

/** A time in whole seconds names no folder: the first ones of two new disks may have the same. */
function birthOf({ birthtimeNs }: BigIntStats): string | null {
  return birthtimeNs % 1_000_000_000n === 0n ? null : String(birthtimeNs);
}

export async function describeFolder(folder: string, repository: string | null): Promise<WorkspaceMeta> {
  return {
    version: 1,
    path: folder,
    ...(await folderIdentity(folder)),
    ...(repository === null ? {} : { repository, name: path.basename(folder) }),
    lastOpenedAt: Date.now(),
  };
}

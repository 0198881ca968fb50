/** Changes as the difference of two looks at the same files. */
import { hash } from 'node:crypto';
import { isUtf8 } from 'node:buffer';
import path from 'node:path';
import { canonicalJson } from '#contracts/plugin-api/contracts/canonical-json.ts';
import {
  AGENT_CHANGE_SET_FORMAT,
  type AgentChange,
  type AgentChangeSet,
  type AgentFileImage,
} from '#contracts/shared/ai-tasks/changes/change-set.ts';
import type { ManifestEntry, WorkspaceSnapshot } from './contract.ts';

/** A file that is new or differs. */
export interface ChangedFile extends ManifestEntry {
  readonly isText: boolean;
}

export function changedFile(entry: ManifestEntry, bytes: Uint8Array): ChangedFile {
  return { path: entry.path, ...imageOf(entry), isText: entry.link !== true && isUtf8(bytes) };
}

/**
 * The changes in the order of their paths. A removed file whose bytes stand under a new name is a rename, where
 * `mayRename` allows that.
 */
export function composeChanges(
  before: ReadonlyMap<string, ManifestEntry>,
  changed: readonly ChangedFile[],
  removed: readonly string[],
  mayRename: (from: string, to: string) => boolean = () => true,
): AgentChange[] {
  const sources = new Map<string, string[]>();
  for (const name of removed) {
    const key = contentKey(before.get(name)!);
    sources.set(key, [...(sources.get(key) ?? []), name]);
  }
  const moved = new Set<string>();
  const changes = changed.map((file): AgentChange => {
    const after = imageOf(file);
    const content = file.isText ? 'text' : 'opaque';
    const old = before.get(file.path);
    if (old) {
      const modeChanged = old.executable !== file.executable;
      return { kind: 'replace', path: file.path, from: null, content, before: imageOf(old), after, modeChanged };
    }
    // Empty files are alike without being one another.
    const candidates = file.size === 0 ? [] : (sources.get(contentKey(file)) ?? []);
    const free = candidates.filter((name) => !moved.has(name) && mayRename(name, file.path));
    const from = free.find((name) => path.posix.basename(name) === path.posix.basename(file.path)) ?? free[0];
    if (from === undefined) {
      return { kind: 'create', path: file.path, from: null, content, before: null, after, modeChanged: false };
    }
    moved.add(from);
    return {
      kind: 'rename',
      path: file.path,
      from,
      content,
      before: imageOf(before.get(from)!),
      after,
      modeChanged: false,
    };
  });
  for (const name of removed) {
    if (moved.has(name)) continue;
    const old = imageOf(before.get(name)!);
    changes.push({
      kind: 'delete',
      path: name,
      from: null,
      content: 'none',
      before: old,
      after: null,
      modeChanged: false,
    });
  }
  return changes.sort((left, right) => (left.path < right.path ? -1 : 1));
}

const contentKey = ({ digest, executable, link }: ManifestEntry): string => `${digest} ${executable} ${link}`;

function imageOf({ digest, size, executable, link }: AgentFileImage): AgentFileImage {
  return { digest, size, executable, ...(link && { link }) };
}

/** A change set over these entries, with its digest. */
export function changeSetOf(
  { layout, baselineCommit }: Pick<WorkspaceSnapshot, 'layout' | 'baselineCommit'>,
  attemptId: string,
  entries: readonly AgentChange[],
): AgentChangeSet {
  return sealChangeSet({
    format: AGENT_CHANGE_SET_FORMAT,
    attemptId,
    generationId: layout.id,
    baselineCommit,
    entries,
  });
}

/** Gives a change set the digest of all that it says. */
export function sealChangeSet(facts: Omit<AgentChangeSet, 'digest'>): AgentChangeSet {
  return Object.freeze({ ...facts, digest: `sha256:${hash('sha256', canonicalJson(facts), 'hex')}` });
}

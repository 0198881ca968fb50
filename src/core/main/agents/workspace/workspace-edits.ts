/** What tools read and change in a lease's workspace, one file at a time. */
import { isUtf8 } from 'node:buffer';
import { lstatSync, statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import path from 'node:path';
import { validateAgentActionGraph } from '#contracts/shared/ai-tasks/graph.ts';
import { matchesAnyPattern } from '#contracts/shared/ai-tasks/changes/patterns.ts';
import { type AgentChangePolicy, changePermission } from '#contracts/shared/ai-tasks/changes/policy.ts';
import type { LeaseAnswer, LeaseFile, LeaseResourceEdit } from '#contracts/shared/ai-tasks/leases.ts';
import { portablePathIssue } from '#contracts/shared/files/portable-path.ts';
import { hasExactKeys, isRecord } from '#contracts/shared/records/members.ts';
import { headOf } from '../containment/snapshot/origin-listing.ts';
import { isExecutable } from '../containment/snapshot/regular-file.ts';
import type { SnapshotGit } from '../../platform/process/tools/snapshot-git.ts';
import { GENERATION_GONE, leaseFailure, leaseSuccess, refuseLease, wrongState } from './answers.ts';
import type { LeaseOwner, LeaseRecord } from './contract.ts';
import type { LeaseCore } from './core.ts';
import { currentLeaseDigest, LeaseFileError, parentNoFollow, readLeaseFile, writeLeaseFile } from './lease-files.ts';
import { AGENT_WORKSPACE_LEASE_LIMITS } from './limits.ts';
import { isMutableBeforeScan, isReadable } from './states.ts';

const { fileBytes } = AGENT_WORKSPACE_LEASE_LIMITS;

/**
 * The public methods do their work inside `ownedSerial`, on the record it hands over. A refusal
 * either is returned as a `leaseFailure` or leaves a helper through `refuseLease`, which doesn't
 * come back. So the code after an assertion may rely on what it checked.
 */
export class LeaseWorkspaceEdits {
  readonly #core: LeaseCore;

  constructor(core: LeaseCore) {
    this.#core = core;
  }

  async readFile(owner: LeaseOwner, leaseId: string, file: string): Promise<LeaseAnswer<LeaseFile>> {
    return await this.#core.ownedSerial(owner, leaseId, async (record) => {
      if (record.backend === 'contained') {
        return leaseFailure('workspace_lease_state', 'a contained lease is read by its run');
      }
      if (!isReadable(record.state)) return wrongState(record.state);
      assertReadPath(record, file);
      // A direct lease reads the origin directory itself and not a copy. It is checked again for
      // each read, because a checkout between two reads would otherwise mix files of two commits.
      if (record.mode === 'direct') await assertDirectCurrent(record, this.#core.git());
      const bytes = await readLeaseFile(await this.#treeOf(record), file, fileBytes);
      // `toString` would put replacement characters for invalid bytes without an error, and a tool
      // that wrote the text back would then damage the file.
      if (!isUtf8(bytes)) return leaseFailure('workspace_file_not_text', 'the file is not strict UTF-8');
      return leaseSuccess({ path: file, content: bytes.toString('utf8') });
    });
  }

  async writeFile(
    owner: LeaseOwner,
    leaseId: string,
    { path: file, content }: LeaseFile,
  ): Promise<LeaseAnswer<{ readonly created: boolean }>> {
    return await this.#core.ownedSerial(owner, leaseId, async (record) => {
      assertMutable(record, 'writes require a mutable isolated snapshot');
      // A write needs both: the path must lie in the read scope, and the change policy must allow
      // the operation.
      assertReadPath(record, file);
      const tree = await this.#treeOf(record);
      // Without a change policy this is null and the test below fails, so a lease with no policy
      // accepts no writes.
      const permission = record.changePolicy && changePermission(record.changePolicy, file);
      // The tree as it is now decides which operation this is. If the policy allows only `replace`
      // for a path, writing to it is refused while no file is there.
      const isNew = (await digestAt(tree, file)) === null;
      if (!permission?.operations.includes(isNew ? 'create' : 'replace')) {
        return leaseFailure('workspace_path_outside_policy', 'the write is outside the admitted policy');
      }
      // Comes after the refusals above, so a refused write leaves the record as it was. The record
      // returned here is the one that the next `core.write` must build on.
      const started = await this.#started(record);
      const { created } = await writeLeaseFile(tree, file, Buffer.from(content), { maxBytes: fileBytes });
      // Counted once the file is in place. If writing it throws, `writes` keeps its old value.
      await this.#core.write(started, { writes: started.writes + 1 });
      return leaseSuccess({ created });
    });
  }

  async mutateSnapshotFile(
    owner: LeaseOwner,
    leaseId: string,
    edit: LeaseResourceEdit,
  ): Promise<LeaseAnswer<{ readonly mutated: true }>> {
    return await this.#core.ownedSerial(owner, leaseId, async (record) => {
      assertMutable(record, 'resource edits require a mutable isolated snapshot');
      if (!isResourceEdit(edit)) {
        return leaseFailure('workspace_path_invalid', 'invalid snapshot resource edit');
      }
      // A move touches two names, and both must be in the read scope. One name inside and one
      // outside is refused.
      const names = edit.kind === 'rename' ? [edit.path, edit.newPath] : [edit.path];
      if (!names.every((name) => matchesAnyPattern(record.readScope, name))) {
        return leaseFailure('workspace_path_denied', 'resource edit is outside the admitted read scope');
      }
      const tree = await this.#treeOf(record, 'snapshot generation is gone');
      const started = await this.#started(record);
      await mutateIdeSnapshotFile(tree, edit, record.changePolicy);
      await this.#core.write(started, { writes: started.writes + 1 });
      return leaseSuccess({ mutated: true });
    });
  }

  /**
   * The first change takes a lease from `ready` to `running`. In another state the record comes
   * back unwritten, so later edits cost no further state change.
   */
  async #started(record: LeaseRecord): Promise<LeaseRecord> {
    return record.state === 'ready' ? await this.#core.write(record, { state: 'running' }) : record;
  }

  /**
   * A direct lease works in the origin, any other in the workspace of its snapshot. `gone` is the
   * detail given when there is no snapshot any more.
   */
  async #treeOf(record: LeaseRecord, gone = GENERATION_GONE.detail): Promise<string> {
    if (record.mode === 'direct') return record.originRoot;
    const snapshot = await this.#core.snapshot(record);
    return snapshot?.layout.workspace ?? refuseLease('workspace_snapshot_failed', gone);
  }
}

/**
 * Three conditions must hold together: an isolated lease, on the host, in a state before the scan.
 * A contained lease is therefore refused even if it is isolated.
 */
function assertMutable({ mode, backend, state }: LeaseRecord, detail: string): void {
  if (mode !== 'isolated' || backend !== 'host' || !isMutableBeforeScan(state)) {
    refuseLease('workspace_lease_state', detail);
  }
}

/**
 * Checks the type at runtime too, hence `unknown`. The portable form is tested before the scope,
 * so the patterns are matched against well-formed relative paths only.
 */
function assertReadPath({ readScope }: LeaseRecord, file: unknown): void {
  if (typeof file !== 'string' || portablePathIssue(file) !== null) {
    refuseLease('workspace_path_invalid', 'the path is not a portable lease-relative path');
  }
  if (!matchesAnyPattern(readScope, file)) {
    refuseLease('workspace_path_denied', 'the path is outside the admitted read scope');
  }
}

/**
 * Digest of the file, or null if there is none. Callers read null as a free name.
 */
async function digestAt(tree: string, file: string): Promise<string | null> {
  const segments = file.split('/');
  try {
    return await currentLeaseDigest(path.join(await parentNoFollow(tree, segments, false), segments.at(-1)!));
  } catch (error) {
    // Only a missing file becomes null. Any other error goes on to the caller, or else a file that
    // can't be read would pass for a free name.
    if (error instanceof LeaseFileError && error.code === 'workspace_file_missing') return null;
    throw error;
  }
}

/** Whether a direct lease still is on the directory and the commit that it was opened on. */
export async function assertDirectCurrent(record: LeaseRecord, git: SnapshotGit | null): Promise<void> {
  const { originRoot, originIdentity, baseCommit } = record;
  // A missing directory gives no status, and the text `undefined` then differs from a recorded
  // number, so it is refused like a replaced one. `bigint` keeps large inode numbers exact, which
  // a plain number may round.
  const status = statSync(originRoot, { bigint: true, throwIfNoEntry: false });
  if (String(status?.dev) !== originIdentity.dev || String(status?.ino) !== originIdentity.ino) {
    refuseLease('workspace_input_stale', 'the workspace is not the directory the lease was opened on');
  }
  // No git and no head both end as null. Such a folder passes only if the lease was opened without
  // a base commit as well.
  const head = git && (await headOf(git, originRoot));
  if ((head || null) !== baseCommit) {
    refuseLease('workspace_input_stale', 'the workspace HEAD moved off the pinned base revision');
  }
}

/**
 * Looks at the value itself and doesn't rely on its declared type. The keys must match exactly: a
 * `create` that carries `newPath` is refused, and so is a `rename` that lacks it.
 */
function isResourceEdit(edit: unknown): edit is LeaseResourceEdit {
  if (!isRecord(edit) || !validateAgentActionGraph(edit, fileBytes)) return false;
  const { kind, path: source, newPath } = edit;
  const isPortable = (name: unknown): boolean => portablePathIssue(name) === null;
  if (kind === 'rename')
    return hasExactKeys(edit, ['kind', 'path', 'newPath']) && isPortable(source) && isPortable(newPath);
  return (kind === 'create' || kind === 'delete') && hasExactKeys(edit, ['kind', 'path']) && isPortable(source);
}

/** Creates, removes or moves a file of a private copy, as its policy allows. */
export async function mutateIdeSnapshotFile(
  tree: string,
  edit: LeaseResourceEdit,
  policy: AgentChangePolicy | null,
): Promise<void> {
  // Tested for the source path and the kind of edit. No policy means no permission.
  const permission = policy && changePermission(policy, edit.path);
  if (!permission?.operations.includes(edit.kind)) {
    refuseLease('workspace_path_outside_policy', 'Resource operation is outside the admitted policy');
  }
  if (edit.kind === 'create') {
    // Makes an empty file. Content may follow through `writeFile`, which by then finds a file and
    // needs the `replace` operation.
    await writeLeaseFile(tree, edit.path, Buffer.alloc(0), { maxBytes: fileBytes, expectedDigest: null });
    return;
  }
  // Done for a delete as well: whatever makes this read fail stops the edit before anything is
  // changed.
  const bytes = await readLeaseFile(tree, edit.path, fileBytes);
  const source = path.join(tree, ...edit.path.split('/'));
  assertNoLink(tree, edit.path);
  if (edit.kind === 'rename') {
    const target = policy && changePermission(policy, edit.newPath);
    // Both names must have the same rules for content and the executable bit. Otherwise a move
    // could carry a file to a place where its content or mode wouldn't have been allowed.
    const isAlike = target?.content === permission.content && target.executable === permission.executable;
    if (!target?.operations.includes('rename') || !isAlike) {
      refuseLease('workspace_path_outside_policy', 'Move destination has incompatible policy');
    }
    if ((await digestAt(tree, edit.newPath)) !== null) {
      refuseLease('workspace_apply_conflict', 'Move destination already exists');
    }
    // The destination is a new file written from bytes and inherits no mode, so the bit is read
    // from the source while that still exists.
    const executable = isExecutable(lstatSync(source, { bigint: true }));
    await writeLeaseFile(tree, edit.newPath, bytes, { maxBytes: fileBytes, expectedDigest: null, executable });
  }
  // Removal comes last. If writing the destination fails, the source is still there; if the
  // removal fails, both files exist, but no content is lost.
  await rm(source);
}

/**
 * Checks each step of the way down, since a linked folder leads out of the tree as well as a
 * linked file. For `a/b/c.txt` these are `a`, `a/b` and `a/b/c.txt`; the tree's own root isn't
 * checked. A missing component makes `lstatSync` throw.
 */
function assertNoLink(tree: string, name: string): void {
  let place = tree;
  for (const component of name.split('/')) {
    place = path.join(place, component);
    if (lstatSync(place).isSymbolicLink()) refuseLease('workspace_path_escapes_lease', 'Resource path contains a link');
  }
}

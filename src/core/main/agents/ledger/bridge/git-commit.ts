/** What a commit changed, as far as agents' reviewed turns are concerned. */
import { hash } from 'node:crypto';
import type { SnapshotGit } from '../../../platform/process/tools/snapshot-git.ts';
import type { CommitReview } from './contract.ts';

/** More files than anybody reviews turn by turn. */
const MAX_FILES = 1000;

const LF = 0x0a;

export interface CommitRepository {
  readonly git: Pick<SnapshotGit, 'run'>;
  readonly root: string;
  readonly signal: AbortSignal;
}

async function lines({ git, root, signal }: CommitRepository, args: readonly string[]): Promise<string> {
  return Buffer.from(await git.run(args, { cwd: root, signal })).toString();
}

/** Null before the first commit. */
export async function headCommit(repository: CommitRepository): Promise<string | null> {
  const head = await lines(repository, ['rev-list', '-n', '1', '--ignore-missing', 'HEAD', '--']);
  return head.trim() || null;
}

/** The blob of each path below the root that differs between two commits; null for a removed file. */
async function changedBlobs(repository: CommitRepository, before: string | null, after: string) {
  const trees = before === null ? ['--root', '--no-commit-id', after] : [before, after];
  const raw = await lines(repository, ['diff-tree', '-r', '-z', '--no-renames', '--relative', ...trees]);
  const fields = raw.split('\0');
  const blobs = new Map<string, string | null>();
  for (let at = 0; at + 1 < fields.length; at += 2) {
    const [, , , blob = '', status] = fields[at]!.split(' ');
    blobs.set(fields[at + 1]!, status === 'D' ? null : blob);
  }
  return blobs;
}

/** The digests and sizes of blobs, which Git writes one after another: a line about each, its bytes, a line feed. */
async function readBlobs({ git, root, signal }: CommitRepository, blobs: readonly string[]) {
  const found = new Map<string, { readonly digest: string; readonly size: number }>();
  if (blobs.length === 0) return found;
  const output = Buffer.from(
    await git.run(['cat-file', '--batch'], { cwd: root, signal, input: `${blobs.join('\n')}\n` }),
  );
  for (let at = 0; at < output.length;) {
    const end = output.indexOf(LF, at);
    const [blob = '', kind, size] = output.toString('latin1', at, end).split(' ');
    at = end + 1;
    if (kind !== 'blob') continue;
    const bytes = output.subarray(at, at + Number(size));
    found.set(blob, { digest: `sha256:${hash('sha256', bytes)}`, size: bytes.length });
    at += bytes.length + 1;
  }
  return found;
}

/** What `after` has that `before` had not, at the paths that somebody asks about. */
export async function reviewCommit(
  repository: CommitRepository,
  before: string | null,
  after: string,
  isWanted: (path: string) => boolean,
): Promise<CommitReview> {
  const changed = [...(await changedBlobs(repository, before, after))].filter(([path]) => isWanted(path));
  if (changed.length > MAX_FILES) return { entries: [], truncated: true };
  const contents = await readBlobs(repository, [...new Set(changed.flatMap(([, blob]) => blob ?? []))]);
  const entries = changed.map(([path, blob]) => {
    const content = blob === null ? undefined : contents.get(blob);
    return { path, afterDigest: content?.digest ?? null, size: content?.size ?? 0 };
  });
  return { entries, truncated: false };
}

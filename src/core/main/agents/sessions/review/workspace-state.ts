/** What a workspace is at the moment, as far as reviews need to know it. */
import path from 'node:path';
import type { AgentChange, AgentFileImage } from '#contracts/shared/ai-tasks/changes/change-set.ts';
import { imageOf } from '../../containment/apply/operations.ts';
import { matchesImage, type ObservedImage, presentImage } from '../../containment/apply/targets.ts';
import type { CaptureOptions } from '../../containment/snapshot/contract.ts';
import { isCommitId, nulRecords, snapshotGitWithSignal } from '../../containment/snapshot/git-text.ts';
import { headOf, withOwnExcludes } from '../../containment/snapshot/origin-listing.ts';
import type { ComparedWorkspace } from './contract.ts';

/**
 * How to look at the workspace now. Its lease knows the commit that it began with, but people and agents commit while
 * a session goes on.
 */
export async function presentCapture(
  { capture }: Pick<ComparedWorkspace, 'capture'>,
  signal: AbortSignal | undefined = capture.signal,
): Promise<CaptureOptions> {
  const git = snapshotGitWithSignal(capture.git, signal);
  const found = await headOf(git, capture.originRoot);
  signal?.throwIfAborted();
  const baseCommit = isCommitId(found) ? found : capture.baseCommit;
  return { ...capture, baseCommit, hasLinks: true, ...(signal && { signal }) };
}

/** Files and folders that Git ignores; folders end with "/". */
export async function ignoredPaths({ git: plain, originRoot, signal }: CaptureOptions): Promise<ReadonlySet<string>> {
  const git = await withOwnExcludes(snapshotGitWithSignal(plain, signal), originRoot);
  const args = ['ls-files', '-z', '--others', '--ignored', '--exclude-standard', '--directory', '--full-name'];
  const config = git.excludesFile === null ? {} : { 'core.excludesFile': git.excludesFile };
  return new Set(nulRecords(await git.run(args, { cwd: originRoot, config }), true));
}

function isAmong(paths: ReadonlySet<string>, name: string): boolean {
  if (paths.has(name)) return true;
  for (let end = name.lastIndexOf('/'); end > 0; end = name.lastIndexOf('/', end - 1)) {
    if (paths.has(name.slice(0, end + 1))) return true;
  }
  return false;
}

/**
 * Whether a turn really made or removed a file. One that only came into sight, or went out of it, because other names
 * are ignored now would be deleted or written over when the turn is undone.
 */
export async function isMadeByTurn(
  { kind, path: name }: Pick<AgentChange, 'kind' | 'path'>,
  originRoot: string,
  ignoredBefore: ReadonlySet<string>,
): Promise<boolean> {
  if (kind === 'create') return !isAmong(ignoredBefore, name);
  return kind !== 'delete' || !isFile(await presentImage(originRoot, name));
}

const isFile = (observed: ObservedImage): boolean => observed !== null && observed !== 'other';

export function isPresent(observed: ObservedImage, image: AgentFileImage | null): boolean {
  return matchesImage(observed, imageOf(image));
}

export function filePathIn(root: string, name: string): string {
  return path.join(root, ...name.split('/'));
}

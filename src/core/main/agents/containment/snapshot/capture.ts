/** Measures projects and copies them into generations. */
import { chmodSync, lstatSync, mkdirSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import { isWholeNumber } from '#contracts/shared/records/members.ts';
import { buildBaseline, snapshotIndependenceIssues } from './baseline-repository.ts';
import { BlobBatch } from './blob-store.ts';
import { type CapturedFile, capturePass } from './capture-pass.ts';
import type {
  CaptureLimits,
  CaptureOptions,
  GenerationLayout,
  GenerationReceipt,
  SnapshotAdmission,
  SnapshotManifest,
  WorkspaceSnapshot,
} from './contract.ts';
import { createGeneration, discardGeneration, freeze } from './generations.ts';
import { snapshotGitWithSignal } from './git-text.ts';
import { SNAPSHOT_BACKEND_CATALOGUE, SNAPSHOT_LIMITS } from './limits.ts';
import { checkSnapshotCancellation, isCaptureRace, refuseSnapshot, WorkspaceSnapshotError } from './snapshot-errors.ts';

/**
 * Taken from the constant, so a limit added there is also checked and lowered here.
 */
const LIMIT_KEYS = Object.keys(SNAPSHOT_LIMITS) as (keyof CaptureLimits)[];

/** The least of what was asked for, what was reserved and what is possible. */
export function snapshotLimitsWithin(
  requested: CaptureLimits = SNAPSHOT_LIMITS,
  reserved: CaptureLimits = SNAPSHOT_LIMITS,
): CaptureLimits {
  // Both sets are checked before they are combined, because `Math.min` would turn a missing or
  // malformed member into NaN, and comparisons with NaN are always false.
  for (const limits of [requested, reserved]) {
    const areNumbers = LIMIT_KEYS.every((key) => isWholeNumber(limits[key]));
    // The number of tries must lie between 1 and the greatest possible. Other limits may be 0, and
    // those above what is possible are lowered below and not refused.
    if (!areNumbers || !isWholeNumber(limits.captureAttempts, 1, SNAPSHOT_LIMITS.captureAttempts)) {
      refuseSnapshot('failed', 'snapshot capture limits are not valid bounded integers');
    }
  }
  const least = LIMIT_KEYS.map((key) => [key, Math.min(requested[key], reserved[key], SNAPSHOT_LIMITS[key])] as const);
  return Object.freeze(Object.fromEntries(least) as unknown as CaptureLimits);
}

/** Tries again, after `reset`, while the project changes under the capture. */
export async function retrySnapshotCapture<Result>(
  limits: Pick<CaptureLimits, 'captureAttempts'>,
  attempt: () => Promise<Result>,
  reset: () => unknown,
  signal?: AbortSignal,
): Promise<Result> {
  // Has no end condition of its own: each round returns, throws or goes on to `reset`. With two
  // admitted tries, a second race is thrown as it is.
  for (let count = 1; ; count += 1) {
    try {
      checkSnapshotCancellation(signal);
      const result = await attempt();
      // An abort during the last step of an attempt must not yield a result.
      checkSnapshotCancellation(signal);
      return result;
    } catch (error) {
      // A cancellation often shows as some other error, so it is looked for first. It is then
      // reported as itself and not tried again.
      checkSnapshotCancellation(signal);
      // At the first try a wrong base is the caller's mistake and passes unchanged. Later it means
      // that HEAD moved since the race before. The refusal leaves the loop from here, so it is not
      // retried although its reason is a race.
      if (count > 1 && error instanceof WorkspaceSnapshotError && error.reason === 'historical-base') {
        refuseSnapshot('capture-race', 'HEAD moved during capture');
      }
      if (!isCaptureRace(error) || count >= limits.captureAttempts) throw error;
    }
    // Runs only between tries, so the caller clears up after the last failure. An error of `reset`
    // itself ends the loop.
    await reset();
  }
}

/** The same look at a project as a capture's, of which only the manifest is kept. */
export async function measureOrigin(options: CaptureOptions): Promise<SnapshotManifest> {
  const limits = snapshotLimitsWithin(options.limits);
  // The pass gets no callback and so copies nothing, which leaves nothing to reset.
  const { manifest } = await retrySnapshotCapture(
    limits,
    () => capturePass(options, limits),
    () => {},
    options.signal,
  );
  return manifest;
}

/** Copies a project into a new generation. Nothing is left of one that fails. */
export async function snapshotCaptureFor(admission: SnapshotAdmission): Promise<WorkspaceSnapshot> {
  const { storeRoot, attemptId, now, signal } = admission;
  const limits = snapshotLimitsWithin(admission.limits);
  let made: GenerationReceipt | null = null;
  const discard = async (): Promise<void> => {
    const receipt = made;
    // Forgotten before the removal is tried, so that the `catch` below does not repeat a removal
    // that already failed as a reset.
    made = null;
    if (receipt && !(await discardGeneration(storeRoot, receipt))) {
      refuseSnapshot('failed', 'the generation of a failed capture could not be removed');
    }
  };
  const attempt = async (): Promise<WorkspaceSnapshot> => {
    const { layout, receipt } = await createGeneration(storeRoot, 'snapshot', attemptId, now);
    // Noted before the generation is filled, so that a failure halfway can still find what to
    // remove.
    made = receipt;
    return await fillGeneration(admission, limits, layout, receipt);
  };
  try {
    return await retrySnapshotCapture(limits, attempt, discard, signal);
  } catch (error) {
    try {
      await discard();
    } catch (failure) {
      // Keeps both errors, since the first explains the failure and the second why something may
      // remain in the store.
      throw new AggregateError([error, failure], 'A capture failed, and so did the removal of what it had made');
    }
    throw error;
  }
}

async function fillGeneration(
  admission: SnapshotAdmission,
  limits: CaptureLimits,
  layout: GenerationLayout,
  receipt: GenerationReceipt,
): Promise<WorkspaceSnapshot> {
  const { signal, originRoot, isReadOnly = false } = admission;
  const git = snapshotGitWithSignal(admission.git, signal);
  const blobs = new BlobBatch(layout.baseline, signal);
  const inodes = new Set<string>();
  const folders = new Set<string>();
  // Read as big integers, because inode numbers can be greater than a plain number holds exactly.
  const { dev, ino } = lstatSync(originRoot, { bigint: true });
  // Files are copied while the pass still runs, so a race found later leaves a partial copy. The
  // next try starts with a new generation and does not mend this one.
  const { manifest, excludes } = await capturePass(admission, limits, async (file) => {
    inodes.add(file.inode);
    await copyFile(layout, folders, file, signal);
    await blobs.store(file.digest, file.bytes);
  });
  // Waits for the end of the pass, as it needs the complete manifest and the files in the
  // workspace.
  const baselineCommit = await buildBaseline(git, layout, manifest);
  // For the agent's own Git, and beyond the agent's reach for the scan of its work.
  for (const place of [path.join(layout.gitDir, 'info', 'exclude'), excludesFileOf(layout)]) {
    await writeFile(place, excludes, { mode: 0o600 });
  }
  // Gets the inodes of the files that were read, so that a copy sharing storage with the project
  // can be recognised.
  const issues = await snapshotIndependenceIssues(git, layout, manifest, inodes, signal);
  // Names at most eight issues, which keeps the message short however many there are.
  if (issues.length > 0) refuseSnapshot('not-independent', issues.slice(0, 8).join('; '));
  // Comes last, since nothing can be added to the workspace afterwards.
  if (isReadOnly) await freeze(layout.workspace, signal);
  return Object.freeze({ layout, receipt, manifest, baselineCommit, identities: { origin: `${dev}:${ino}` } });
}

/** What the project ignored beside its `.gitignore` files when it was captured. */
export function excludesFileOf({ root }: Pick<GenerationLayout, 'root'>): string {
  return path.join(root, 'excludes');
}

async function copyFile(
  { workspace }: GenerationLayout,
  folders: Set<string>,
  { path: name, bytes, executable }: CapturedFile,
  signal: AbortSignal | undefined,
): Promise<void> {
  // Names in a capture are separated by `/` on every system, so they are split and joined anew for
  // this one.
  const target = path.join(workspace, ...name.split('/'));
  const folder = path.dirname(target);
  // The set is shared by all files of one generation and saves a call for each further file in a
  // folder.
  if (!folders.has(folder)) {
    mkdirSync(folder, { recursive: true, mode: 0o755 });
    folders.add(folder);
  }
  const mode = executable ? 0o755 : 0o644;
  // `wx` fails when the target exists. Two names that a file system takes for the same one thus
  // end in an error and not in a lost file.
  await writeFile(target, bytes, { flag: 'wx', mode, signal });
  // The mask of the process may have taken the owner's execute permission away, never that to read and write.
  if (executable) chmodSync(target, mode);
}

/** Whether a stored snapshot has the form that this version makes. */
export function isAdmittedSnapshotBackend(value: unknown): boolean {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return false;
  const given = value as Readonly<Record<string, unknown>>;
  const expected = Object.entries(SNAPSHOT_BACKEND_CATALOGUE);
  // With equal counts and each expected member matched, there is no room for an additional key.
  return Object.keys(given).length === expected.length && expected.every(([key, member]) => given[key] === member);
}

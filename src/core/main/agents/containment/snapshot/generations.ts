/** The private directories in which agents work: made under a receipt, and removed only while it holds. */
import { randomBytes } from 'node:crypto';
import { type BigIntStats, chmodSync, lstatSync } from 'node:fs';
import { chmod, mkdir, readdir, readFile, rm, rmdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { hasExactKeys, isRecord } from '#contracts/shared/records/members.ts';
import { PRIVATE_DIRECTORY_MODE } from '../../../filesystem/durable/limits.ts';
import type { GenerationLayout, GenerationReceipt } from './contract.ts';
import { checkSnapshotCancellation } from './snapshot-errors.ts';
import { SnapshotIo } from './snapshot-io.ts';

/**
 * Gives each agent workspace a directory of its own under a random id and ties it to a receipt
 * that records the directory's device and inode. Creation writes the receipt before any
 * subdirectory, and reading accepts it only while id, device and inode still match what is on
 * disk. Discarding depends on that check, then makes the tree writable again before deleting,
 * since a frozen tree would resist removal. Release adds a check of the holder and copes with
 * directories that have no valid receipt.
 */
export const GENERATION_RECEIPT_FORMAT = 'agent-workspace-generation@1';

/**
 * 16 random bytes in hex give the 32 digits. With no dot or separator allowed, an id joined to the
 * store root cannot lead out of it.
 */
const GENERATION_ID = /^g-[0-9a-f]{32}$/;
const RECEIPT_KEYS = ['format', 'id', 'kind', 'attemptId', 'createdAt', 'dev', 'ino'];

export function isGenerationId(value: unknown): value is string {
  return typeof value === 'string' && GENERATION_ID.test(value);
}

/**
 * Computes paths without touching the disk. It throws a TypeError on a malformed id, which
 * readGenerationReceipt turns into null but releaseGeneration passes on to its caller.
 */
export function generationLayout(storeRoot: string, id: string): GenerationLayout {
  if (!isGenerationId(id)) throw new TypeError('generation id is not a store id');
  const root = path.join(storeRoot, id);
  const workspace = path.join(root, 'workspace');
  return Object.freeze({
    id,
    root,
    workspace,
    home: path.join(root, 'home'),
    temp: path.join(root, 'tmp'),
    baseline: path.join(root, 'baseline'),
    staged: path.join(root, 'staged'),
    gitDir: path.join(workspace, '.git'),
  });
}

const RECEIPT = 'receipt.json';
const receiptFile = (layout: GenerationLayout): string => path.join(layout.root, RECEIPT);

export async function createGeneration(
  storeRoot: string,
  kind: GenerationReceipt['kind'],
  attemptId: string,
  now: () => string,
): Promise<{ readonly layout: GenerationLayout; readonly receipt: GenerationReceipt }> {
  await mkdir(storeRoot, { recursive: true, mode: PRIVATE_DIRECTORY_MODE });
  const layout = generationLayout(storeRoot, `g-${randomBytes(16).toString('hex')}`);
  // Not recursive on purpose: an id that already exists fails here instead of being shared.
  await mkdir(layout.root, { mode: PRIVATE_DIRECTORY_MODE });
  // Read as bigint because an inode can exceed 2^53, where a number would round and two
  // directories could compare equal. JSON has no bigint, hence the decimal texts.
  const { dev, ino } = lstatSync(layout.root, { bigint: true });
  const receipt: GenerationReceipt = Object.freeze({
    format: GENERATION_RECEIPT_FORMAT,
    id: layout.id,
    kind,
    attemptId,
    createdAt: now(),
    dev: String(dev),
    ino: String(ino),
  });
  // The flag "wx" refuses to overwrite an existing receipt. Written before the subdirectories, so
  // a crash between these steps still leaves a directory that can be identified and discarded.
  await writeFile(receiptFile(layout), JSON.stringify(receipt), { flag: 'wx', mode: 0o400 });
  for (const directory of [layout.workspace, layout.home, layout.temp, layout.baseline, layout.staged]) {
    await mkdir(directory, { mode: PRIVATE_DIRECTORY_MODE });
  }
  return { layout, receipt };
}

/** Null also for a directory that was moved in, or made anew under the same name. */
export async function readGenerationReceipt(storeRoot: string, id: string): Promise<GenerationReceipt | null> {
  try {
    const layout = generationLayout(storeRoot, id);
    const root = lstatSync(layout.root, { bigint: true });
    if (!root.isDirectory()) return null;
    const receipt: unknown = JSON.parse(await readFile(receiptFile(layout), 'utf8'));
    const isValid =
      isRecord(receipt) &&
      hasExactKeys(receipt, RECEIPT_KEYS) &&
      receipt['format'] === GENERATION_RECEIPT_FORMAT &&
      receipt['id'] === id &&
      receipt['dev'] === String(root.dev) &&
      receipt['ino'] === String(root.ino) &&
      (receipt['kind'] === 'snapshot' || receipt['kind'] === 'verification') &&
      typeof receipt['attemptId'] === 'string';
    return isValid ? (Object.freeze(receipt) as unknown as GenerationReceipt) : null;
  } catch {
    // A missing directory, an unreadable receipt, broken JSON and a malformed id all end here as
    // null.
    return null;
  }
}

/** Answers false, and touches nothing, once the directory is another than the receipt's. */
export async function discardGeneration(
  storeRoot: string,
  receipt: Pick<GenerationReceipt, 'id' | 'dev' | 'ino'>,
): Promise<boolean> {
  const current = await readGenerationReceipt(storeRoot, receipt.id);
  // The stored receipt matching its directory is not enough: the caller's receipt may describe an
  // earlier directory of the same id.
  if (!current || current.dev !== receipt.dev || current.ino !== receipt.ino) return false;
  const { root } = generationLayout(storeRoot, receipt.id);
  await restoreWritable(root);
  const options = { recursive: true, maxRetries: 8, retryDelay: 100 } as const;
  // The receipt goes last: after a crash nobody could prove without it whose the rest is.
  for (const name of await readdir(root)) if (name !== RECEIPT) await rm(path.join(root, name), options);
  await rm(root, options);
  return true;
}

/** For the one who holds a directory by its id. Answers whether nothing of it is left. */
export async function releaseGeneration(storeRoot: string, id: string, holder: string): Promise<boolean> {
  const receipt = await readGenerationReceipt(storeRoot, id);
  // Another holder gets false and nothing is touched. A discard that fails also answers false,
  // though part of the content may be gone by then.
  if (receipt) return receipt.attemptId === holder && (await discardGeneration(storeRoot, receipt).catch(() => false));
  const { root } = generationLayout(storeRoot, id);
  // A crash can leave it empty.
  await rmdir(root).catch(() => {});
  // Since rmdir removes only empty directories, one with content but no valid receipt stays and
  // yields false. One that never existed yields true.
  return lstatSync(root, { throwIfNoEntry: false }) === undefined;
}

/** Gives a tree's owner all rights to it again. It stops at a file that also has a name elsewhere. */
export async function restoreWritable(directory: string): Promise<void> {
  if (!lstatSync(directory).isDirectory()) return;
  const io = new SnapshotIo(0);
  chmodSync(directory, PRIVATE_DIRECTORY_MODE);
  // Goes down level by level, as a directory must get its rights back before it can be listed.
  // Symbolic links are neither directory nor file here, so they are skipped and their targets keep
  // their modes.
  for (let level = [directory]; level.length > 0;) {
    const below: string[] = [];
    for (const parent of level) {
      await io.each(await readdir(parent, { withFileTypes: true }), async (entry) => {
        const place = path.join(parent, entry.name);
        if (entry.isDirectory()) {
          if (!lstatSync(place).isDirectory()) throw new Error('generation directory changed during cleanup');
          await chmod(place, PRIVATE_DIRECTORY_MODE);
          below.push(place);
        } else if (entry.isFile()) {
          const { nlink, isFile } = statusOf(place);
          // A mode belongs to the inode, so with a second hard link the chmod below would also
          // change the file outside the generation.
          if (!isFile || nlink !== 1n) throw new Error('generation holds a linked or replaced file');
          await chmod(place, 0o600);
        }
      });
    }
    level = below;
  }
}

function statusOf(file: string): { readonly nlink: bigint; readonly isFile: boolean } {
  const status: BigIntStats = lstatSync(file, { bigint: true });
  return { nlink: status.nlink, isFile: status.isFile() };
}

/** Takes everybody's right to write from a tree. */
export async function freeze(directory: string, signal?: AbortSignal): Promise<void> {
  const io = new SnapshotIo(0, signal);
  const directories = [directory];
  // The array grows while it is walked, and the loop also reaches the directories appended on the
  // way. Parents therefore always stand before their children.
  for (const parent of directories) {
    await io.each(await readdir(parent, { withFileTypes: true }), async (entry) => {
      const place = path.join(parent, entry.name);
      if (entry.isDirectory()) directories.push(place);
      else if (entry.isFile()) await chmod(place, 0o444);
    });
  }
  // Reversed, so children lose write permission before their parents and the root comes last.
  // Cancelling midway leaves the tree partly frozen, which restoreWritable can undo.
  for (const found of directories.toReversed()) {
    checkSnapshotCancellation(signal);
    await chmod(found, 0o555);
  }
}

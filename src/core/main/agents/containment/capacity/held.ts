/** What agents' workspaces hold, counted anew from the disk each time: others write there too, and crashes leave things. */
import { lstatSync, statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { isRecord } from '#contracts/shared/records/members.ts';
import { generationLayout, isGenerationId, readGenerationReceipt } from '../snapshot/generations.ts';
import { type HeldGeneration, type PendingRecovery, UNKNOWN_OWNER } from './ceilings.ts';
import { footprint, names } from './footprint.ts';

/** The leases', or the contained attempts'. */
export interface CapacityStore {
  /**
   * The directory that holds both the records' directory and "generations".
   */
  readonly root: string;
  /** The name of the directory with its records. */
  readonly records: string;
}

export interface HeldWorkspaces {
  readonly generations: readonly (HeldGeneration & { readonly generationId: string })[];
  readonly recoveries: readonly PendingRecovery[];
}

/**
 * Parsed JSON of which nothing is known but that it is a record, so members are checked where they
 * are read.
 */
type AgentRecord = Readonly<Record<string, unknown>>;

/** Owns the unfinished applies of contained attempts. */
export const CONTAINED_INSTALLATION = 'contained-route';
const JOURNAL_END = '.apply.json';

/** Equal exactly for two records, or two descriptions, of one directory. */
export function originKey({ dev, ino }: { readonly dev: string | bigint; readonly ino: string | bigint }): string {
  // Device and inode together name a directory whatever path leads to it. Strings from JSON and
  // bigints from stat give the same text.
  return `${dev}:${ino}`;
}

/**
 * Prefers the identity that was recorded, and otherwise looks up the directory as it is now. A
 * root that is gone or unreadable gives the unknown owner, which charges the copy to whoever asks.
 */
function originOf({ originIdentity, originRoot }: AgentRecord): string {
  if (isRecord(originIdentity)) return originKey(originIdentity as { dev: string; ino: string });
  if (typeof originRoot !== 'string') return UNKNOWN_OWNER;
  try {
    // Bigint keeps large inode numbers exact. Rounded ones could make two directories look like
    // one.
    return originKey(statSync(originRoot, { bigint: true }));
  } catch {
    return UNKNOWN_OWNER;
  }
}

function installationOf({ owner }: AgentRecord): string | null {
  return isRecord(owner) && typeof owner['installationId'] === 'string' ? owner['installationId'] : null;
}

/**
 * These two states mean that an apply has begun and isn't settled. The reservation of an apply may
 * be released once its record says so.
 */
export function isUnresolvedApply({ state }: { readonly state?: unknown }): boolean {
  return state === 'applying' || state === 'recovery-required';
}

const sizeOf = (file: string): number => lstatSync(file, { throwIfNoEntry: false })?.size ?? 0;

export async function heldWorkspaces(stores: readonly CapacityStore[]): Promise<HeldWorkspaces> {
  // One store that can't be counted fails the whole count, so callers never see a total that is
  // too low for that reason.
  const held = await Promise.all(stores.map(heldIn));
  return {
    generations: held.flatMap(({ generations }) => generations),
    recoveries: held.flatMap(({ recoveries }) => recoveries),
  };
}

async function heldIn(store: CapacityStore): Promise<HeldWorkspaces> {
  const directory = path.join(store.root, store.records);
  const generationsRoot = path.join(store.root, 'generations');
  const files = await names(directory);
  const records = await readRecords(directory, files);
  // Other names and anything that isn't a directory are skipped. A symbolic link is not followed,
  // so it doesn't count either.
  const ids = (await names(generationsRoot)).filter(
    (id) => isGenerationId(id) && lstatSync(path.join(generationsRoot, id), { throwIfNoEntry: false })?.isDirectory(),
  );
  // Records without a generation end up under a key that no id equals, so they match nothing.
  const byGeneration = new Map([...records.values()].map((record) => [record['generationId'], record]));
  const generations = ids.map((generationId) => {
    const record = byGeneration.get(generationId);
    // Only a lease can be read-only. A copy without a record, or with a record that has no
    // leaseId, counts as writable, which is the stricter reading.
    const readOnly = record?.['leaseId'] !== undefined && record['mode'] !== 'isolated';
    return { generationId, origin: record ? originOf(record) : UNKNOWN_OWNER, readOnly };
  });

  const recoveries: PendingRecovery[] = [];
  // First the applies that a record declares unresolved, whether or not their journal exists.
  for (const [id, record] of records) {
    if (!isUnresolvedApply(record)) continue;
    const installationId = installationOf(record) ?? CONTAINED_INSTALLATION;
    const bytes = await recoveryBytes(
      record['generationId'],
      generationsRoot,
      path.join(directory, `${id}${JOURNAL_END}`),
    );
    recoveries.push({ installationId, bytes });
  }
  // Then the journals that no unresolved record accounts for, such as one whose record is missing,
  // unreadable or in another state.
  for (const name of files.filter((file) => file.endsWith(JOURNAL_END))) {
    const id = name.slice(0, -JOURNAL_END.length);
    const record = records.get(id);
    // The first loop has counted this one together with its journal.
    if (record && isUnresolvedApply(record)) continue;
    let bytes = sizeOf(path.join(directory, name));
    for (const generationId of ids) {
      const receipt = await readGenerationReceipt(generationsRoot, generationId);
      // No record tells reliably which copy belongs to the journal, so the receipts are asked. A
      // copy without a receipt can't be ruled out and is added too: the sum may be too high, but
      // leaves no candidate out.
      if (!receipt || receipt.attemptId === id) bytes += await footprint(path.join(generationsRoot, generationId));
    }
    // Unlike above, a missing installation becomes the unknown owner here, so the journal weighs
    // on whoever asks.
    recoveries.push({ installationId: (record && installationOf(record)) ?? UNKNOWN_OWNER, bytes });
  }
  return { generations, recoveries };
}

async function readRecords(directory: string, files: readonly string[]): Promise<ReadonlyMap<string, AgentRecord>> {
  const records = new Map<string, AgentRecord>();
  for (const name of files) {
    // Journals and snapshot files end in .json too and must not pass for records.
    if (!name.endsWith('.json') || name.endsWith(JOURNAL_END) || name.endsWith('.snapshot.json')) continue;
    try {
      const record: unknown = JSON.parse(await readFile(path.join(directory, name), 'utf8'));
      // The key is the file name without its ending, which is also what a journal's name begins
      // with: "wl-1.json" belongs to "wl-1.apply.json".
      if (isRecord(record)) records.set(name.slice(0, -'.json'.length), record);
    } catch {
      // Its generation counts as nobody's, and so for everybody.
    }
  }
  return records;
}

/**
 * Without a valid generation id the journal alone counts, and a missing journal adds 0.
 */
async function recoveryBytes(generationId: unknown, generationsRoot: string, journalFile: string): Promise<number> {
  const held = isGenerationId(generationId) ? await footprint(generationLayout(generationsRoot, generationId).root) : 0;
  return held + sizeOf(journalFile);
}

interface LeaseRecord {
  readonly leaseId: string;
  readonly state: string;
  readonly owner: { readonly installationId: string };
  readonly generationId: string | null;
}

/** The unresolved applies of leases, for a host of leases that shares its capacity with nobody. */
export async function pendingRecoveries(
  records: Iterable<LeaseRecord>,
  generationsRoot: string,
  journalFile: (leaseId: string) => string,
): Promise<PendingRecovery[]> {
  const pending: PendingRecovery[] = [];
  for (const { leaseId, state, owner, generationId } of records) {
    // Settled leases are passed over before their tree is measured, which would mean walking all
    // of it.
    if (!isUnresolvedApply({ state })) continue;
    const bytes = await recoveryBytes(generationId, generationsRoot, journalFile(leaseId));
    pending.push({ installationId: owner.installationId, bytes });
  }
  return pending;
}

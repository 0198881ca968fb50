/** Runs the verification of an inventory on a thread, and checks the shape of what comes back. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import {
  isPackageArtifactDigest,
  isPackageArtifactPath,
  isPackageArtifactRecord,
  PACKAGE_INVENTORY_SCHEMA_VERSION,
  type PackageInventory,
} from '#contracts/plugin-api/packages/artifacts/inventory.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { runParserWorker } from '#core/shared/lifecycle/parser-worker.ts';
import { PACKAGE_INVENTORY_MAX_BYTES } from '../cache/limits.ts';
import { INVENTORY_REFUSAL_CODES } from '../records.ts';
import type { VerifiedInventory } from './inventory-signature.ts';
import { INVENTORY_WORKER_LIMITS, ROWS_PER_STEP } from './limits.ts';

/**
 * `raw` and `signature` are whole file texts, and `key` takes no part in the verification. The
 * worker sends it back unchanged, which lets the host match a reply to the texts it was made from.
 */
export interface InventoryPolicyTask {
  readonly raw: string;
  readonly signature: string | null;
  readonly policy: unknown;
  readonly key: string;
}

export interface InventoryPolicyEnvelope {
  readonly key: string;
  readonly value: VerifiedInventory;
}

/** No row of an inventory's text takes fewer than two bytes. */
const MAX_RECORDS = PACKAGE_INVENTORY_MAX_BYTES / 2;

/**
 * The exact count matters as much as the names the callers look up: a value with one member too
 * many is refused instead of being passed on.
 */
function hasMembers(value: unknown, count: number): value is Readonly<Record<string, unknown>> {
  return isRecord(value) && Object.keys(value).length === count;
}

/**
 * Looks at the outer shape alone: a value with one member has to be a known refusal code, one with
 * two has to be an inventory. The rows inside `packages` are left to
 * `validateInventoryPolicyAnswer`, which can pause between them.
 */
export function isInventoryPolicyEnvelope(envelope: unknown, expectedKey: string): envelope is InventoryPolicyEnvelope {
  if (!hasMembers(envelope, 2) || envelope['key'] !== expectedKey) return false;
  const { value } = envelope;
  if (hasMembers(value, 1)) return INVENTORY_REFUSAL_CODES.some((code) => code === value['code']);
  if (!hasMembers(value, 2) || value['schemaVersion'] !== PACKAGE_INVENTORY_SCHEMA_VERSION) return false;
  return value['packages'] instanceof Map && value['packages'].size <= MAX_RECORDS;
}

export function runInventoryPolicyWorker(
  task: InventoryPolicyTask,
  signal: AbortSignal,
  deadlineAt: number,
  address: URL,
): Promise<InventoryPolicyEnvelope> {
  return runParserWorker({
    create: () => new Worker(address, { resourceLimits: INVENTORY_WORKER_LIMITS }),
    task,
    signal,
    deadlineAt,
    accepts: (reply) => isInventoryPolicyEnvelope(reply, task.key),
  });
}

/**
 * `current` throws once the answer is no longer wanted. It runs first, after each pause and at the
 * end, since the state it looks at can change during any wait.
 */
export async function validateInventoryPolicyAnswer(
  { value }: InventoryPolicyEnvelope,
  current: () => void,
): Promise<void> {
  current();
  if ('code' in value) return;
  let steps = 0;
  for (const isValid of checksOf(value)) {
    if (!isValid) throw new TypeError('invalid inventory policy answer');
    // Checks are counted across packages and artifacts alike: a walk of 300 pauses after 128 and
    // 256.
    if (++steps % ROWS_PER_STEP !== 0) continue;
    await nextTurn();
    current();
  }
  current();
}

/**
 * The consumer stops at the first false, so code after a `yield` may rely on that check:
 * `entry.artifacts` is iterated only once it has been found to be a Map.
 */
function* checksOf({ packages }: PackageInventory): Generator<boolean> {
  let names = 0;
  let records = 0;
  // The sum runs over the whole inventory, not one row, and counts the lengths of ids, versions
  // and paths.
  const fits = (name: string): boolean => (names += name.length) <= PACKAGE_INVENTORY_MAX_BYTES;
  for (const [id, entry] of packages) {
    yield (
      typeof id === 'string' &&
      hasMembers(entry, 4) &&
      entry.id === id &&
      typeof entry.version === 'string' &&
      isPackageArtifactDigest(entry.inventoryDigest) &&
      entry.artifacts instanceof Map &&
      fits(id + entry.version)
    );
    for (const [path, record] of entry.artifacts) {
      yield ++records <= MAX_RECORDS && isPackageArtifactPath(path) && isPackageArtifactRecord(record) && fits(path);
    }
  }
}

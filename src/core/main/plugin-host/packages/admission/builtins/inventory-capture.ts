/** One package's rows of the builtin inventory, with the proofs that they still hold. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { PackageArtifactRecord } from '#contracts/plugin-api/packages/artifacts/inventory.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { isThenable } from '#core/shared/lifecycle/thenable.ts';
import { PluginPackageCacheError } from '../cache/contract.ts';
import type { CapturedArtifact, CapturedPackage } from '../records.ts';
import { inventoryRefused, PACKAGE_ABSENT_FROM_INVENTORY } from './inventory-files.ts';
import type { VerifiedInventory } from './inventory-signature.ts';
import { ROWS_PER_STEP } from './limits.ts';

export interface OpenedInventory {
  readonly value: VerifiedInventory;
  /** The content of both files, and their identity. */
  readonly key: string;
  readonly signed: boolean;
}

type ReadOpened = () => OpenedInventory | null;
type KeyProof = (key: string, current: () => void) => Promise<boolean>;

function changed(): Error {
  return new PluginPackageCacheError('captured builtin inventory changed');
}

/** Lets all reads of one synchronous task see one inventory, and fails the task when the files moved under it. */
export class BuiltinInventoryObservation {
  readonly #fresh: ReadOpened;
  readonly #identity: () => string;
  /**
   * Null outside `run`. Inside, an empty frame until the first read fills `seen`.
   */
  #active: { seen?: { opened: OpenedInventory | null; identity: string } } | null = null;

  constructor(fresh: ReadOpened, identity: () => string) {
    this.#fresh = fresh;
    this.#identity = identity;
  }

  read(): OpenedInventory | null {
    if (!this.#active) return this.#fresh();
    // The identity is taken before the files are opened, so a change between the two shows up in
    // the comparison on the next line.
    const seen = (this.#active.seen ??= { identity: this.#identity(), opened: this.#fresh() });
    if (this.#identity() !== seen.identity) throw changed();
    return seen.opened;
  }

  /**
   * A nested call shares the frame of the outer one and leaves the closing check to it, so the
   * whole outer task sees one inventory.
   */
  run<Value>(task: () => Value): Value {
    const outer = this.#active;
    const frame = (this.#active ??= {});
    try {
      const value = task();
      // A promise would go on after the frame is gone, and its later reads would no longer be held
      // to the same inventory.
      if (isThenable(value)) throw new TypeError('Inventory observation requires a synchronous callback');
      if (outer || !frame.seen) return value;
      // The fresh read stands between two calls of `read`, each of which compares the identity, so
      // files that move during this check are noticed too. The value is compared by reference: an
      // equal inventory in a new object counts as changed.
      const before = this.read();
      const now = this.#fresh();
      this.read();
      if (now?.key !== before?.key || now?.value !== before?.value || now?.signed !== before?.signed) throw changed();
      return value;
    } finally {
      this.#active = outer;
    }
  }
}

/**
 * Yields after every `ROWS_PER_STEP` rows so that its driver can let other work run. Answers null
 * when there is no inventory, and throws when the inventory is refused or doesn't list the
 * package.
 */
export function* captureInventorySteps(
  id: string,
  read: ReadOpened,
  proveKeyUnchanged?: KeyProof,
  initial?: OpenedInventory,
  proveIdentityUnchanged?: (key: string) => boolean,
): Steps<CapturedPackage | null> {
  const opened = initial ?? read();
  if (!opened) return null;
  const { value, key, signed } = opened;
  if ('code' in value) throw inventoryRefused(value.code);
  const entry = value.packages.get(id);
  if (!entry) throw new PluginPackageCacheError(PACKAGE_ABSENT_FROM_INVENTORY);
  const records = entry.artifacts;
  const { size } = records;
  // Other code may run at each yield, so this makes sure the entry and its map are still the same
  // objects with as many rows. A row replaced by another leaves the size alone, which is why the
  // second pass passes in its own comparison.
  const assertGraph = (holds = true): void => {
    if (holds && value.packages.get(id) === entry && entry.artifacts === records && records.size === size) return;
    throw new PluginPackageCacheError('captured builtin inventory graph changed');
  };

  const taken: (readonly [string, PackageArtifactRecord])[] = [];
  for (const [path, record] of records) {
    // `push` returns the new length: if the step were 100 rows, the yields would follow rows 100,
    // 200 and so on. Freezing acts on the inventory's own record, so its size and digest can't
    // change between the passes.
    if (taken.push([path, Object.freeze(record)]) % ROWS_PER_STEP !== 0) continue;
    yield;
    assertGraph();
  }
  const artifacts: CapturedArtifact[] = [];
  for (const [path, record] of taken) {
    assertGraph(records.get(path) === record);
    const row = Object.freeze({ path, byteLength: record.size, fileSha256: record.sha256 });
    // No check is needed right after this yield, as the next row or the call after the loop makes
    // it.
    if (artifacts.push(row) % ROWS_PER_STEP === 0) yield;
  }
  assertGraph();

  const assertIdentityCurrent = (): void => {
    // Only an explicit false fails; without a proof function the result is undefined and passes.
    if (proveIdentityUnchanged?.(key) === false) throw changed();
  };
  return Object.freeze({
    signed,
    artifacts: Object.freeze(artifacts),
    assertCurrent() {
      const now = read();
      if (now?.key !== key || 'code' in now.value || now.value.packages.get(id) !== entry) throw changed();
    },
    ...(proveIdentityUnchanged && { assertIdentityCurrent }),
    ...(proveKeyUnchanged && {
      async proveCurrentAsync(current: () => void) {
        // The files may move while the proof is awaited, so their identity is checked once more
        // afterwards.
        if (!(await proveKeyUnchanged(key, current))) throw changed();
        assertIdentityCurrent();
      },
    }),
  });
}

export async function captureBuiltinPackageInventoryAsync(
  parameters: Parameters<typeof captureInventorySteps>,
  current: () => void,
): Promise<CapturedPackage | null> {
  const steps = captureInventorySteps(...parameters);
  try {
    // `current` throws to abandon the capture. It runs before each step and again before the
    // result is handed over.
    for (current(); ; current()) {
      const step = steps.next();
      if (step.done) {
        current();
        return step.value;
      }
      await nextTurn();
    }
  } finally {
    // Closes a capture that was abandoned halfway; on one that has finished it does nothing.
    steps.return(null);
  }
}

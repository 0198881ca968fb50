/** The verified builtin inventory as it is on disk now. Each content is verified once, on whichever path asks first. */
import { hash } from 'node:crypto';
import { join } from 'node:path';
import { finishSteps } from '#core/shared/lifecycle/steps.ts';
import { errorCode } from '../../../../filesystem/file-errors.ts';
import { readRegularFileBoundedSync } from '../../../../filesystem/reads/bounded-read.ts';
import { PluginPackageCacheError } from '../cache/contract.ts';
import { PACKAGE_INVENTORY_MAX_BYTES } from '../cache/limits.ts';
import type { CapturedPackage } from '../records.ts';
import { PACKAGE_INVENTORY_FILE } from './deployment.ts';
import {
  BuiltinInventoryObservation,
  captureBuiltinPackageInventoryAsync,
  captureInventorySteps,
  type OpenedInventory,
} from './inventory-capture.ts';
import {
  builtinInventoryFileIdentity,
  INVENTORY_CHANGED_DURING_CAPTURE,
  type InventoryBytes,
  ObservedBuiltinInventory,
  readBuiltinInventoryByteKey,
  readBuiltinInventorySignatureSync,
} from './inventory-files.ts';
import { runInventoryPolicyWorker, validateInventoryPolicyAnswer } from './inventory-policy-runner.ts';
import { type VerifiedInventory, verifyBuiltinPackageInventory } from './inventory-signature.ts';
import { BuiltinInventoryPolicyOwner } from './proof-owner.ts';

export interface BuiltinSigning {
  /** Without it, deleting the signature would make any inventory count. The product always requires it. */
  readonly required: boolean;
  /**
   * Typed as unknown because the verification parses it itself. A malformed policy refuses a
   * signed inventory as `inventory_signature_invalid`.
   */
  readonly policy: unknown;
  /** The built "plugin-inventory-policy-worker". */
  readonly workerAddress: URL;
}

/**
 * Serves captures on two paths that share `inventoryMemo`. The synchronous one reads and verifies
 * in place; the asynchronous one reads within a slot of `#policyOwner` and verifies on a worker
 * thread. Whichever finishes first fills the memo, and the other then uses its value.
 */
export class BuiltinInventorySource {
  protected readonly builtinDir: () => string;
  /**
   * The key is made from the contents, not from file times, so a file rewritten with the same
   * bytes keeps its verified value. Refusals are remembered as well.
   */
  protected inventoryMemo: { key: string; value: VerifiedInventory; signed: boolean } | null = null;
  readonly #signing: BuiltinSigning;
  readonly #policyOwner = new BuiltinInventoryPolicyOwner();
  readonly #observed: ObservedBuiltinInventory;
  /**
   * Field initialisers run before the constructor's body, when `#observed` has no value yet, so
   * the methods are handed over as closures.
   */
  readonly #inventoryObservation = new BuiltinInventoryObservation(
    () => this.openedInventory(),
    () => this.inventoryFileIdentity(),
  );

  constructor(builtinDir: () => string, signing: BuiltinSigning) {
    this.builtinDir = builtinDir;
    this.#signing = signing;
    this.#observed = new ObservedBuiltinInventory(builtinDir);
  }

  /** Null when there is none and none is required. */
  inventory(): VerifiedInventory | null {
    return this.#observed.inventory(
      () => this.inventoryMemo,
      () => this.readInventory(),
    );
  }

  /**
   * Reads both files on every call, but verifies only when their hashes differ from those in the
   * memo.
   */
  readInventory(): VerifiedInventory | null {
    const { required, policy } = this.#signing;
    const directory = this.builtinDir();
    let raw: string;
    try {
      raw = readRegularFileBoundedSync(join(directory, PACKAGE_INVENTORY_FILE), PACKAGE_INVENTORY_MAX_BYTES).toString();
    } catch (error) {
      // A memo left in place would still vouch for contents that can no longer be read, and
      // `inventoryCaptureIdentityCurrent` would go on comparing with its key.
      this.inventoryMemo = null;
      // Only a file that doesn't exist counts as no inventory, and only when none is required. Any
      // other failure is a refusal.
      return !required && errorCode(error) === 'ENOENT' ? null : UNREADABLE_INVENTORY;
    }
    const signature = readBuiltinInventorySignatureSync(directory, required);
    // The word 'null' can't equal a hash of 64 hex digits, so a missing signature never shares a
    // key with a signature text.
    const key = `${hash('sha256', raw)}:${signature === null ? 'null' : hash('sha256', signature)}`;
    if (this.inventoryMemo?.key !== key) {
      const value = verifyBuiltinPackageInventory(raw, signature, policy);
      this.inventoryMemo = { key, value, signed: signature !== null };
    }
    return this.inventoryMemo.value;
  }

  inventoryFileIdentity(): string {
    return this.#observed.identity(() => builtinInventoryFileIdentity(this.builtinDir()));
  }

  /**
   * Takes the file identity before and after the read. If they differ, the value might belong to
   * other files than the identity in its key, so nothing is answered.
   */
  openedInventory(): OpenedInventory | null {
    const identity = this.inventoryFileIdentity();
    const value = this.inventory();
    if (this.inventoryFileIdentity() !== identity) throw new PluginPackageCacheError(INVENTORY_CHANGED_DURING_CAPTURE);
    const memo = this.inventoryMemo;
    return value && { value, key: `${memo?.key ?? ''}:${identity}`, signed: memo?.signed === true };
  }

  observeInventory<Value>(task: () => Value): Value {
    return this.#inventoryObservation.run(task);
  }

  /**
   * Builds the key just as `openedInventory` does, from the memo and the present identity, and
   * verifies nothing. A changed file or a replaced memo both make a capture outdated.
   */
  inventoryCaptureIdentityCurrent(capturedKey: string): boolean {
    return `${this.inventoryMemo?.key ?? ''}:${this.inventoryFileIdentity()}` === capturedKey;
  }

  /**
   * Runs the capture's steps to their end within this call. No opened inventory is passed, so it
   * comes from `#inventoryObservation`.
   */
  captureCacheInventory(id: string): CapturedPackage | null {
    return finishSteps(captureInventorySteps(...this.#captureParameters(id)));
  }

  /**
   * Reads the bytes, makes sure the memo holds their verified value, then captures the package
   * from it. Since each wait lets files or memo change, the bytes are asserted again after every
   * stage.
   */
  captureCacheInventoryAsync(id: string, assertCurrent: () => void): Promise<CapturedPackage | null> {
    return this.#withBytes(assertCurrent, async (bytes, check, signal, deadlineAt) => {
      if (!bytes) return null;
      const { raw, signature, key, identity } = bytes;
      const signed = signature !== null;
      // This is tested with the slot already held, so a call that waited behind another finds that
      // one's result here and starts no thread.
      if (this.inventoryMemo?.key !== key) {
        const { policy, workerAddress } = this.#signing;
        const answer = await runInventoryPolicyWorker(
          { raw, signature, policy, key },
          signal,
          deadlineAt,
          workerAddress,
        );
        // The rows are checked before the answer can enter the memo, from where the synchronous
        // path would use it unchecked.
        await validateInventoryPolicyAnswer(answer, check);
        bytes.assertCurrent();
        // The synchronous path may have been faster, and captures compare its entries by identity.
        if (this.inventoryMemo?.key !== key) this.inventoryMemo = { key, signed, value: answer.value };
      }
      bytes.assertCurrent();
      const { value } = this.inventoryMemo;
      const parameters = this.#captureParameters(id, { value, key: `${key}:${identity}`, signed });
      const captured = await captureBuiltinPackageInventoryAsync(parameters, check);
      bytes.assertCurrent();
      // Compared by identity: the memo may have been cleared or replaced while the capture waited,
      // and the captured entries would then belong to a value no longer in use.
      if (this.inventoryMemo?.value !== value) throw new PluginPackageCacheError('builtin inventory policy changed');
      return captured;
    });
  }

  /**
   * Reads the files again and compares the keys without verifying a signature. With no inventory
   * on disk the answer is false.
   */
  proveInventoryKeyUnchangedAsync(capturedKey: string, current: () => void): Promise<boolean> {
    return this.#observed.keyProof(capturedKey, current, () =>
      this.#withBytes(current, async (bytes) => {
        bytes?.assertCurrent();
        return bytes !== null && `${bytes.key}:${bytes.identity}` === capturedKey;
      }),
    );
  }

  /**
   * Ends the asynchronous work alone; once closed, the owner refuses whatever comes through
   * `#withBytes`.
   */
  dispose(): Promise<void> {
    return this.#policyOwner.dispose();
  }

  #captureParameters(id: string, initial?: OpenedInventory): Parameters<typeof captureInventorySteps> {
    return [
      id,
      () => this.#inventoryObservation.read(),
      (key, current) => this.proveInventoryKeyUnchangedAsync(key, current),
      initial,
      (key) => this.inventoryCaptureIdentityCurrent(key),
    ];
  }

  /**
   * Fixes the directory once and lets `work` run within a slot of the owner. The fence throws as
   * soon as `builtinDir` answers another folder, so one proof never mixes files of two.
   */
  #withBytes<Value>(
    current: () => void,
    work: (bytes: InventoryBytes | null, check: () => void, signal: AbortSignal, deadlineAt: number) => Promise<Value>,
  ): Promise<Value> {
    const directory = this.builtinDir();
    const fence = (): void => {
      current();
      if (this.builtinDir() !== directory) throw new PluginPackageCacheError('builtin inventory root changed');
    };
    return this.#policyOwner.run(fence, async (check, signal, deadlineAt) =>
      work(await readBuiltinInventoryByteKey(directory, this.#signing.required, check), check, signal, deadlineAt),
    );
  }
}

/**
 * Has the code that `verifyBuiltinPackageInventory` gives for a text it can't parse, so callers
 * treat unreadable and malformed inventories alike.
 */
const UNREADABLE_INVENTORY: VerifiedInventory = Object.freeze({ code: 'package_unlisted' });

/** A storage transaction that the window holds for a plugin. Whenever its ref ends without a commit, it is aborted. */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import {
  PLUGIN_STORAGE_TX_CODES,
  PLUGIN_STORAGE_TX_LIMITS,
  pluginStorageTxError,
} from '#contracts/plugin-api/storage/transactions.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { systemClock, type CancelTimer, type Clock } from '#core/shared/lifecycle/clock.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { endQuietly } from '../../api/facades/contract.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { PluginRefRegistry } from '../../api/ref-registry.ts';

const KIND = 'StorageTxRef';

type StorageApi = Pick<HostApi, 'pluginStorageBegin' | 'pluginStorageCommit' | 'pluginStorageAbort'>;
type TakeDrafts = (handles: readonly string[]) => void;

interface Transaction {
  readonly txId: string;
  /**
   * Undefined until the ref is published, because the timer closes the transaction by that ref.
   */
  cancelTimer: CancelTimer | undefined;
  /**
   * Handles of the drafts staged under this transaction. As a set it keeps a handle noted twice
   * only once, so it is handed over once.
   */
  readonly drafts: Set<string>;
  readonly returnDrafts: TakeDrafts | undefined;
}

/** With these the host has ended the transaction: it no longer knows it, or a setting was meant for the wrong layer. */
const ENDED = /\b(?:invalid_storage_tx_ref|plugin_scope_refused)\b/;

/** A failure loses its class on the way from the host; its code is found again in its text. */
export function normalized(error: unknown): unknown {
  const text = failureText(error);
  // The order of the code list decides, not the place in the text, when a text contains more than
  // one code.
  const code = PLUGIN_STORAGE_TX_CODES.find((known) => text.includes(known));
  if (code === undefined) return error;
  // What follows the code becomes the detail. If the code storage_transaction_busy is found in
  // "Error: storage_transaction_busy: already open", the detail is "already open". When nothing
  // follows, the code itself serves as the message.
  const detail = text.slice(text.indexOf(code) + code.length).replace(/^:\s*/, '');
  return pluginStorageTxError(code, detail || code);
}

async function ask<Result>(request: () => Promise<Result>): Promise<Result> {
  try {
    // The await is needed here: a promise returned without it would reject outside this try, and
    // the error would not be normalized.
    return await request();
  } catch (error) {
    throw normalized(error);
  }
}

/**
 * The set is emptied before the drafts are handed over, so a second call finds nothing. Commit
 * relies on this, as it hands over first and then still runs giveBack. Without a taker the drafts
 * are simply forgotten.
 */
function handOver({ drafts }: Transaction, take: TakeDrafts | undefined): void {
  const handles = [...drafts];
  drafts.clear();
  if (handles.length > 0) take?.(handles);
}

function giveBack(transaction: Transaction): void {
  transaction.cancelTimer?.();
  handOver(transaction, transaction.returnDrafts);
}

export async function beginWorkerStorageTx(
  registry: PluginRefRegistry,
  api: StorageApi,
  principal: PluginPrincipal,
  expectedDataRevision: string,
  options: { readonly deadlineMs?: number; readonly returnDrafts?: TakeDrafts; readonly clock?: Clock } = {},
): Promise<PluginRef> {
  const { deadlineMs = PLUGIN_STORAGE_TX_LIMITS.deadlineMs, returnDrafts, clock = systemClock } = options;
  if (registry.count(KIND) >= PLUGIN_STORAGE_TX_LIMITS.perSession) {
    throw pluginStorageTxError('storage_transaction_busy', 'a transaction is already open in this plugin session');
  }
  const reservation = registry.reserve(KIND);
  try {
    const txId = await ask(() => api.pluginStorageBegin(principal, expectedDataRevision));
    const transaction: Transaction = { txId, cancelTimer: undefined, drafts: new Set(), returnDrafts };
    // Runs when the ref is closed, as the deadline does. The functions below that use release call
    // giveBack themselves.
    const onClose = (): void => {
      void endQuietly(() => api.pluginStorageAbort(principal, txId));
      giveBack(transaction);
    };
    // The registry can end while the host is still opening the transaction. No ref would then be
    // left to end it, so it is aborted at once.
    if (registry.disposed) {
      onClose();
      throw pluginStorageTxError('invalid_storage_tx_ref', 'the plugin generation ended while the transaction began');
    }
    const { dto } = reservation.publish((handle, revision) => ({
      dto: { handle, revision },
      payload: transaction,
      onClose,
    }))[0]!;
    // The deadline counts from the moment the ref exists, not from the request to the host.
    transaction.cancelTimer = clock.after(deadlineMs, () => registry.close(KIND, dto));
    return dto;
  } finally {
    reservation.cancel();
  }
}

export function noteStagedDraft(registry: PluginRefRegistry, ref: unknown, handle: string): void {
  registry.resolve<Transaction>(KIND, ref).payload.drafts.add(handle);
}

export async function underTransaction<Result>(
  registry: PluginRefRegistry,
  ref: unknown,
  call: (txId: string) => Promise<Result>,
): Promise<Result> {
  const { payload } = registry.resolve<Transaction>(KIND, ref);
  try {
    return await ask(() => call(payload.txId));
  } catch (error) {
    // Only an error that says the host has ended the transaction ends it here too; after another
    // error it stays open. The drafts go back only if this call released the ref, not if something
    // else ended it meanwhile. No abort is sent, as the host has nothing left to abort.
    if (ENDED.test(failureText(error)) && registry.release(KIND, ref)) giveBack(payload);
    throw error;
  }
}

/** The transaction is over in the window, whatever the host answers. */
export async function commitWorkerStorageTx(
  registry: PluginRefRegistry,
  api: StorageApi,
  principal: PluginPrincipal,
  ref: unknown,
  options: { readonly releaseDrafts?: TakeDrafts } = {},
): Promise<unknown> {
  const { payload } = registry.resolve<Transaction>(KIND, ref);
  // The ref and the timer end before the host is asked, so the deadline can't abort a transaction
  // in the middle of its commit.
  registry.release(KIND, ref);
  payload.cancelTimer?.();
  try {
    const answer = await ask(() => api.pluginStorageCommit(principal, payload.txId));
    // After a successful commit the drafts go to releaseDrafts, and giveBack below finds the set
    // empty. After a failed one this line is skipped, and giveBack hands them to returnDrafts.
    handOver(payload, options.releaseDrafts);
    return answer;
  } finally {
    giveBack(payload);
  }
}

/** False when the ref names no open transaction. */
export async function abortWorkerStorageTx(
  registry: PluginRefRegistry,
  api: StorageApi,
  principal: PluginPrincipal,
  ref: PluginRef,
): Promise<boolean> {
  // A ref with an unknown handle or another revision changes nothing and tells the host nothing.
  if (registry.records.get(ref.handle)?.revision !== ref.revision) return false;
  const record = registry.release<Transaction>(KIND, ref);
  if (!record) return false;
  // The drafts go back before the host is asked, so a failing abort can't hold them. Its error
  // still reaches the caller.
  giveBack(record.payload);
  await ask(() => api.pluginStorageAbort(principal, record.payload.txId));
  return true;
}

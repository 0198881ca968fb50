/** The refs of one transfer: all of them or none. */
import type { PluginRef, PluginRefRetention } from '#contracts/plugin-api/contracts/refs.ts';
import { PLUGIN_VIEW_TRANSFER_HOST_REFUSALS } from '#contracts/plugin-api/transfers/vocabulary.ts';
import { isRecord, membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { PluginRefRegistry, PluginRefReservation } from '../../api/ref-registry.ts';
import type {
  MintedTransfer,
  MintedTransferRef,
  SpoolReservation,
  TransferBatch,
  TransferIo,
  TransferSnapshotPlan,
} from './contract.ts';

type Kind = MintedTransferRef['refKind'];

export const PLUGIN_TRANSFER_REVOCATION_REASONS = Object.freeze(['cancel', 'leave', 'dispose'] as const);
/**
 * Typed as unknown so that a kind from an unchecked request can be looked up. A TransferSourceRef
 * is not listed and is therefore revoked for every reason, even if it is marked as retained.
 */
export const RETAINABLE_REF_KINDS: readonly unknown[] = Object.freeze(['ResourceRef', 'RootRef']);

export interface TransferMintOptions extends TransferBatch {
  /** What the refs end with, such as the view. */
  readonly scope: string;
  readonly retention: PluginRefRetention;
  readonly plan: TransferSnapshotPlan;
}

/** Something that the host holds for the plugin now. */
interface Taken {
  readonly kind: Kind;
  readonly object: PluginRef;
  close(): void;
}

/**
 * Only sorts the ids; closing is left to the caller. An unknown reason counts as 'cancel', under
 * which nothing is kept, and entries without a usable id are skipped. With 'leave', a retained
 * ResourceRef "a" and a retained TransferSourceRef "b" give retained ["a"] and revoke ["b"];
 * settled is true only when revoke is empty.
 */
export function planPluginTransferRevocation(request: unknown) {
  const { minted, revoked, reason: asked } = membersOf(request);
  const reason = PLUGIN_TRANSFER_REVOCATION_REASONS.find((known) => known === asked) ?? 'cancel';
  const gone = new Set<unknown>(Array.isArray(revoked) ? revoked : []);
  const [revoke, retained]: [string[], string[]] = [[], []];
  for (const { id, kind, retained: isRetained } of Array.isArray(minted) ? minted.filter(isRecord) : []) {
    if (typeof id !== 'string' || id === '' || gone.has(id)) continue;
    const stays = reason !== 'cancel' && isRetained === true && RETAINABLE_REF_KINDS.includes(kind);
    (stays ? retained : revoke).push(id);
  }
  const settled = revoke.length === 0;
  return Object.freeze({ reason, revoke: Object.freeze(revoke), retained: Object.freeze(retained), settled });
}

/** Room is reserved before the host is asked for anything. Whatever fails, all that was taken is given back. */
export async function mintPluginViewTransferRefs(
  registry: PluginRefRegistry,
  io: TransferIo,
  options: TransferMintOptions,
): Promise<MintedTransfer> {
  const { plan, files = [], directories = [], texts = [], images = [], documents = [] } = options;
  const fileKind = plan.access === 'transfer-source' ? 'TransferSourceRef' : 'ResourceRef';
  // A folder becomes a root under either plan. A file without a flag counts as no folder.
  const fileKinds = files.map((_, index): Kind => (directories[index] ? 'RootRef' : fileKind));
  // A Blob turns text into UTF-8, so its size is the number of bytes to reserve. The order of
  // texts, images and documents is relied on again when the refs are handed out.
  const contents = [...texts, ...images, ...documents].map((content) => new Blob([content]));
  const reservations: PluginRefReservation[] = [];
  const spools: SpoolReservation[] = [];
  // What the host has given but no registry record owns yet. After publishing, the record's
  // onClose is responsible, so each object has one owner at a time.
  const unpublished = new Set<Taken>();
  const minted: MintedTransferRef[] = [];
  const revoked: string[] = [];

  // Registers the object as soon as it arrives, so that a failure in a later step still closes it.
  function hold(kind: Kind, object: PluginRef | null | undefined): Taken {
    const pair = granted(object);
    const closers = { RootRef: 'closeRoot', TransferSourceRef: 'closeFile', ResourceRef: 'closeResource' } as const;
    const taken = { kind, object: pair, close: () => io[closers[kind]]?.(pair) };
    unpublished.add(taken);
    return taken;
  }

  async function takeFiles(): Promise<Taken[]> {
    // The files to be copied go to the host in one call, as snapshots are granted all or none.
    // With a document, a folder and a picture, the call gets the document and the picture, and the
    // loop below puts the folder's root back between their copies.
    const copied = files.filter((_, index) => fileKinds[index] === 'ResourceRef');
    const snapshots = copied.length === 0 ? [] : granted(await io.snapshotFiles(copied, plan));
    const copies = snapshots.map((resource) => hold('ResourceRef', resource));
    const taken: Taken[] = [];
    for (const [index, file] of files.entries()) {
      const kind = fileKinds[index]!;
      if (kind === 'ResourceRef') taken.push(granted(copies.shift()));
      else taken.push(hold(kind, await (kind === 'RootRef' ? io.adoptRoot?.(file) : io.adoptFile(file))));
    }
    return taken;
  }

  // Adds the closed ids to the revoked ones, so a second call finds nothing left to close.
  function cancel(): void {
    const entries = minted.map(({ ref, refKind }) => ({ id: ref.handle, kind: refKind }));
    const { revoke } = planPluginTransferRevocation({ minted: entries, revoked, reason: 'cancel' });
    for (const { id, kind } of entries) if (revoke.includes(id)) registry.close(kind, id);
    revoked.push(...revoke);
  }

  try {
    // One reservation for each coming ref, in the order in which the objects are collected,
    // because publishing pairs the two by index.
    for (const kind of [...fileKinds, ...contents.map((): Kind => 'ResourceRef')]) {
      reservations.push(registry.reserve(kind));
    }
    for (const { size } of contents) spools.push(granted(await io.reserveBytes(size)));
    const taken = await takeFiles();
    for (const content of contents) {
      // The spool leaves the list only after its seal has succeeded and the result is held. If
      // sealing fails it is still listed, and the catch aborts it.
      taken.push(hold('ResourceRef', await spools[0]!.seal(await content.bytes())));
      spools.shift();
    }
    for (const [index, each] of taken.entries()) {
      minted.push(publish(reservations[index]!, each, options));
      unpublished.delete(each);
    }
  } catch {
    // Three groups are undone: published refs through the registry, unsealed spools, and objects
    // without a record. The caller gets the same refusal whichever step failed.
    cancel();
    for (const spool of spools) spool.abort();
    for (const each of unpublished) each.close();
    return { ok: false, refusal: PLUGIN_VIEW_TRANSFER_HOST_REFUSALS.capacity };
  } finally {
    // Runs after success too, so cancelling a reservation that has already been published must do
    // no harm.
    for (const reservation of reservations) reservation.cancel();
  }

  // The minted refs lie in one row: files, texts, images, documents. Each call of next cuts its
  // share off the front, so the calls below must keep that order.
  const queue = [...minted];
  const next = ({ length }: readonly unknown[]) => queue.splice(0, length);
  return {
    ok: true,
    refs: next(files),
    sealed: { texts: next(texts), images: next(images), documents: next(documents) },
    cancel,
    bindCall(requestId) {
      for (const { ref, refKind } of minted) registry.rescope(refKind, ref.handle, requestId, 'call');
    },
  };
}

/**
 * Turns the host's null into a throw, so that a single catch can undo everything.
 */
function granted<Answer>(answer: Answer | null | undefined): Answer {
  if (answer === null || answer === undefined) throw new Error('The host has no room for this transfer');
  return answer;
}

/**
 * Ties the life of the host's object to the record: closing the record closes the object. Sealed
 * copies and roots keep the host's own handle, while a picked file gets a new one and its real
 * handle stays in the payload.
 */
function publish(reservation: PluginRefReservation, taken: Taken, options: TransferMintOptions): MintedTransferRef {
  const { scope, retention, plan } = options;
  const pair = { handle: taken.object.handle, revision: taken.object.revision };
  const life = { scope, retention, onClose: () => taken.close() };
  const [record] = reservation.publish<unknown>((handle, revision) =>
    // The plugin never holds the picked file itself: it could then read it, and not just have it uploaded.
    taken.kind === 'TransferSourceRef'
      ? {
          ...life,
          dto: { handle, revision },
          payload: { picked: pair, bound: plan.transferSource, stream: null, ended: false },
        }
      : { ...life, dto: pair, adopted: pair, payload: null },
  );
  return { ref: record!.dto, refKind: taken.kind };
}

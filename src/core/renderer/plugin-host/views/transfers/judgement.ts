/** From what was captured to what the plugin is told, through the one gate. */
import {
  narrowPluginTransferSnapshot,
  type PluginViewTransferAcceptance,
} from '#contracts/plugin-api/transfers/acceptance.ts';
import { refKindsFor, type PluginViewTransferDelivery } from '#contracts/plugin-api/transfers/delivery.ts';
import { matchPluginTransferOffer } from '#contracts/plugin-api/transfers/matching.ts';
import type { PluginTransferEntry } from '#contracts/plugin-api/transfers/offer.ts';
import {
  isMediaType,
  PLUGIN_TRANSFER_REFUSALS,
  PLUGIN_VIEW_TRANSFER_HOST_REFUSALS as HOST_REFUSALS,
} from '#contracts/plugin-api/transfers/vocabulary.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import type { ViewDragDeclaration } from '../surface/contract.ts';
import { pluginViewTransferUri, transferItem, type CapturedTransfer } from './capture.ts';
import type {
  MintedTransferRef,
  SealedTransferRefs,
  TransferBatch,
  TransferSnapshotPlan,
  TransferSourceBinding,
} from './contract.ts';

export type TransferManner = Pick<PluginViewTransferDelivery, 'kind' | 'gesture'>;

/**
 * Documents dragged from another view go out under this manner too, not just what comes from
 * outside the window.
 */
export const EXTERNAL_DROP: TransferManner = Object.freeze({ kind: 'external-drop', gesture: 'pointer' });
/**
 * The fallback plan: plain copies, with no ceiling of its own and no upload bound to them.
 */
export const SEALED_COPIES: TransferSnapshotPlan = Object.freeze({ access: 'snapshot', transferSource: null });

export interface TransferJudgement {
  readonly delivery: PluginViewTransferDelivery;
  /** Null with a refusal. */
  readonly plan: TransferSnapshotPlan | null;
  /**
   * Empty with a refusal. Otherwise its lists follow the order of the delivery's items, because
   * the refs are later paired with the items by order alone.
   */
  readonly batch: TransferBatch;
}

export function refusedPluginViewTransfer(
  { kind, gesture, dropped = [] }: TransferManner & Partial<Pick<PluginViewTransferDelivery, 'dropped'>>,
  refusal: string,
): PluginViewTransferDelivery {
  return { kind, gesture, items: [], dropped, refusal };
}

/**
 * Lists what was captured as entries, lets the matching decide which of them the listener gets,
 * and then collects the contents of the taken ones that may need a ref. Nothing is minted here, so
 * a refusal leaves nothing to give back.
 */
export function judgePluginViewTransfer(
  captured: CapturedTransfer,
  request: TransferManner & {
    readonly acceptance: PluginViewTransferAcceptance | undefined;
    /** A paste needs the view to have the focus. */
    readonly focused: boolean;
    readonly transferSourceBytes?: ((binding: TransferSourceBinding) => number | undefined) | undefined;
  },
): TransferJudgement {
  const { kind, gesture, acceptance, focused } = request;
  const { files, directories, images = [], text = '', uris = [] } = captured;
  // The order of this list matters: an item of the match names its entry by index, and the batch
  // below finds the file or image by that number. Empty text adds no entry, and an address that
  // may not be given is left out without refusing the rest.
  const entries: PluginTransferEntry[] = [
    ...files.map((file, index) => transferItem(file, directories?.[index])),
    ...images.map(({ size, type }) => ({
      type: 'image' as const,
      bytes: size,
      ...(isMediaType(type) && { mime: type }),
    })),
    ...(text === '' ? [] : [{ type: 'plain-text' as const, bytes: utf8Length(text) }]),
    ...uris.flatMap((candidate) => pluginViewTransferUri(candidate) ?? []),
  ];
  if (!acceptance || entries.length === 0) {
    return {
      delivery: refusedPluginViewTransfer(request, PLUGIN_TRANSFER_REFUSALS.noAcceptedItem),
      plan: null,
      batch: {},
    };
  }
  // The policy is narrowed twice. This first pass only finds out whether an upload is bound, since
  // its byte limit can't be asked for without the binding; the pass further down then includes
  // that limit.
  const { transferSource } = narrowPluginTransferSnapshot({ applied: acceptance.files, kind });
  const transferSourceBytes = transferSource ? request.transferSourceBytes?.(transferSource) : undefined;
  const limits = transferSourceBytes === undefined ? {} : { transferSourceBytes };
  const offer = { kind, gesture, focused, items: entries };
  const match = matchPluginTransferOffer({ accepted: acceptance, offer, limits });
  // Inline items carry the text in the delivery itself. For a sealed one the text goes into the
  // batch instead and reaches the plugin behind a ref.
  const items = match.items.map((item) => (item.delivery === 'inline' ? { ...item, text } : item));
  const delivery = { ...match, kind, gesture, items };
  if (match.refusal !== null) return { delivery, plan: null, batch: {} };

  const taken = Object.groupBy(items, ({ type }) => type);
  const policy = narrowPluginTransferSnapshot({ applied: acceptance.files, kind, limits });
  // Images stand right after the files among the entries, so the file count is taken off their
  // index: with two files and one image, the image has index 2 and is images[0]. A folder flag
  // that is unknown becomes false here.
  return {
    delivery,
    plan: policy.refusal === null ? policy : SEALED_COPIES,
    batch: {
      files: taken.files?.map(({ index }) => files[index]!) ?? [],
      directories: taken.files?.map(({ directory }) => directory === true) ?? [],
      images: taken.image?.map(({ index }) => images[index - files.length]!) ?? [],
      texts: items.some((item) => item.delivery === 'sealed') ? [text] : [],
    },
  };
}

/**
 * When this is false the delivery is complete as it stands, and no room has to be reserved for it.
 */
export function pluginViewTransferNeedsMint({ items }: PluginViewTransferDelivery): boolean {
  return items.some((item) => refKindsFor(item) !== undefined);
}

/** Each item that needs a ref takes the next one of its sort. */
export function withPluginViewTransferRefs(
  delivery: PluginViewTransferDelivery,
  refs: readonly MintedTransferRef[],
  sealed: SealedTransferRefs,
): PluginViewTransferDelivery {
  // Copies, because shift empties them while the caller's lists must stay whole.
  const queues: Readonly<Record<string, MintedTransferRef[]>> = {
    files: [...refs],
    image: [...sealed.images],
    'internal-document': [...sealed.documents],
    'plain-text': [...sealed.texts],
  };
  // The kinds are checked before the queue is touched, so an item that needs no ref can't use up
  // the one meant for a later item. If a queue has run out, the item passes through without a ref.
  const items = delivery.items.map((item) => {
    const minted = refKindsFor(item) && queues[item.type]?.shift();
    return minted ? { ...item, ref: { ...minted.ref }, refKind: minted.refKind } : item;
  });
  return { ...delivery, items };
}

export type DraggedDocumentSource =
  | 'undeclared'
  | 'stale'
  | { readonly pluginId: string; readonly document: NonNullable<ViewDragDeclaration['document']> };

/** Another view's document. There is no text with a refusal. */
export function judgePluginViewDocument(request: {
  readonly acceptance: PluginViewTransferAcceptance | undefined;
  readonly receiverPluginId: string;
  readonly source: DraggedDocumentSource;
}): { readonly delivery: PluginViewTransferDelivery; readonly text?: string } {
  const { acceptance, receiverPluginId, source } = request;
  const refuse = (refusal: string) => ({ delivery: refusedPluginViewTransfer(EXTERNAL_DROP, refusal) });
  // Acceptance comes first: a listener that takes no documents gets the same answer whatever state
  // the source is in.
  if (!acceptance?.types.includes('internal-document')) return refuse(PLUGIN_TRANSFER_REFUSALS.noAcceptedItem);
  if (source === 'undeclared') return refuse(HOST_REFUSALS.documentUndeclared);
  if (source === 'stale') return refuse(HOST_REFUSALS.staleSource);
  const { key, text, exportable } = source.document;
  // Within one plugin the flag doesn't matter. Across plugins it must be exactly true, so a
  // document that says nothing about it stays private.
  if (source.pluginId !== receiverPluginId && exportable !== true) return refuse(HOST_REFUSALS.documentNotExported);
  const items = [{ type: 'internal-document', documentKey: key, bytes: utf8Length(text) }] as const;
  const match = matchPluginTransferOffer({ accepted: acceptance, offer: { ...EXTERNAL_DROP, items } });
  // The text travels beside the delivery, and the matching sees only its key and its size in
  // bytes.
  return match.refusal === null ? { delivery: { ...EXTERNAL_DROP, ...match }, text } : refuse(match.refusal);
}

/** The one gate between what was captured and what a listener declared. */
import {
  narrowPluginTransferSnapshot,
  type PluginTransferSnapshotRequest,
  type PluginViewTransferAcceptance,
} from './acceptance.ts';
import type { PluginDeliveredItem, PluginViewTransferDelivery } from './delivery.ts';
import { pluginTransferOfferIssue, type PluginTransferEntry, type PluginTransferOffer } from './offer.ts';
import { PLUGIN_TRANSFER_LIMITS, PLUGIN_TRANSFER_REFUSALS, type PluginTransferDropReason } from './vocabulary.ts';

/**
 * The part of a delivery that the gate decides. `kind` and `gesture` are added from the offer by
 * whoever builds the whole.
 */
export type PluginTransferMatch = Pick<PluginViewTransferDelivery, 'items' | 'dropped' | 'refusal'>;

/** An offered entry as it is delivered. Its ref or inline text is added after minting. */
export function project(
  entry: PluginTransferEntry,
  index: number,
  delivery: 'inline' | 'sealed' | null,
): PluginDeliveredItem {
  // Returned early because a reorder has no `bytes` or `mime` to copy.
  if (entry.type === 'internal-reorder') {
    const { type, zone, sourceKey, targetKey, position } = entry;
    return Object.freeze({ index, type, zone, sourceKey, targetKey, position });
  }
  // Members that don't apply are left out, not set to undefined. `directory` is always written for
  // files, since a delivered file must state it.
  return Object.freeze({
    index,
    type: entry.type,
    bytes: entry.bytes,
    ...(delivery === null ? {} : { delivery }),
    ...(entry.type === 'uri' ? { uri: entry.uri } : {}),
    ...(entry.type === 'internal-document' ? { documentKey: entry.documentKey } : {}),
    ...(entry.type === 'files' ? { displayName: entry.displayName, directory: entry.directory === true } : {}),
    ...(entry.mime === undefined ? {} : { mime: entry.mime }),
  });
}

/**
 * Without a list every file passes, even one without a mime. An empty list takes none, because
 * `some` answers false and `??` replaces only undefined.
 */
function takesMime(mimes: readonly string[] | undefined, mime = ''): boolean {
  const names = [mime, `${mime.split('/')[0]}/*`];
  return mimes?.some((accepted) => names.includes(accepted.toLowerCase())) ?? true;
}

/**
 * Looks at one entry against the declaration alone. Whether there is still room for a file is
 * decided in `matchPluginTransferOffer`, which keeps the count.
 */
function dropReason(
  entry: PluginTransferEntry,
  accepted: PluginViewTransferAcceptance,
): PluginTransferDropReason | null {
  if (!accepted.types.includes(entry.type)) return 'type-not-accepted';
  if (entry.type === 'internal-reorder') {
    // Compared with false so that an absent list, which gives undefined, takes every zone. The
    // same holds for the positions.
    if (accepted.zones?.includes(entry.zone) === false) return 'zone-not-accepted';
    return accepted.positions?.includes(entry.position) === false ? 'position-not-accepted' : null;
  }
  if (entry.type === 'uri') {
    // The constructor doesn't throw here: the offer has passed `pluginTransferOfferIssue`, which
    // refuses links that don't parse.
    return new URL(entry.uri).protocol === 'http:' && accepted.allowHttp !== true ? 'http-not-accepted' : null;
  }
  if (entry.type !== 'files') return null;
  // Directories need an explicit true, and the list of mimes is not applied to them.
  if (entry.directory) return accepted.directories === true ? null : 'directory-not-accepted';
  return takesMime(accepted.mimes, entry.mime) ? null : 'mime-not-accepted';
}

function deliveryOf(entry: PluginTransferEntry): 'inline' | 'sealed' | null {
  if (entry.type !== 'plain-text') return null;
  return entry.bytes <= PLUGIN_TRANSFER_LIMITS.inlineTextBytes ? 'inline' : 'sealed';
}

/** Files are taken in the offer's order, as far as the narrowed files policy has room. */
export function matchPluginTransferOffer(request: {
  readonly accepted: PluginViewTransferAcceptance;
  readonly offer: PluginTransferOffer;
  readonly limits?: PluginTransferSnapshotRequest['limits'];
}): PluginTransferMatch {
  const { accepted, offer, limits = {} } = request;
  const items: PluginDeliveredItem[] = [];
  const dropped: { index: number; reason: PluginTransferDropReason }[] = [];
  // A refusal empties the items but keeps the reasons collected up to then.
  const answer = (refusal: string | null): PluginTransferMatch =>
    Object.freeze({ items: Object.freeze(refusal === null ? items : []), dropped: Object.freeze(dropped), refusal });
  if (pluginTransferOfferIssue(offer) !== null) return answer(PLUGIN_TRANSFER_REFUSALS.offerInvalid);

  // Narrowed even if the listener takes no files. The policy is then refused as missing, which has
  // no effect until an accepted file asks for it.
  const policy = narrowPluginTransferSnapshot({ applied: accepted.files, kind: offer.kind, limits });
  let { maxItems: filesLeft, maxBytes: bytesLeft } = policy;
  for (const [index, entry] of offer.items.entries()) {
    let reason = dropReason(entry, accepted);
    if (reason === null && entry.type === 'files') {
      // A bad policy refuses the whole transfer, including items already accepted, instead of
      // dropping just this file.
      if (policy.refusal !== null) return answer(policy.refusal);
      // The count is tested before the size, so a file that fails both is "too-many". A directory
      // takes one place and no bytes.
      if (filesLeft === 0) reason = 'too-many';
      else if (entry.bytes > bytesLeft) reason = 'too-large';
      else [filesLeft, bytesLeft] = [filesLeft - 1, bytesLeft - entry.bytes];
    }
    if (reason === null) items.push(project(entry, index, deliveryOf(entry)));
    else dropped.push(Object.freeze({ index, reason }));
  }
  // Leaving out some entries is no refusal; leaving out all of them is.
  return answer(items.length === 0 ? PLUGIN_TRANSFER_REFUSALS.noAcceptedItem : null);
}

/** What a plugin learns of a transfer: types, sizes, safe names and refs, never a path. */
import { utf8Length } from '../../shared/json/utf8.ts';
import { isPluginOpaqueRef, type PluginRefKind } from '../contracts/refs.ts';
import { isBoolean } from '../workers/argument-primitives/primitives.ts';
import {
  having,
  listOf,
  nullable,
  oneOf,
  optional,
  shape,
  text,
  wholeNumber,
  type Tested,
} from '../workers/argument-primitives/shapes.ts';
import { displayNameIssue } from './offer.ts';
import {
  isTransferGesture,
  isTransferKind,
  isTransferLocalId,
  isTransferPosition,
  isTransferType,
  MAX_MIME_LENGTH,
  PLUGIN_TRANSFER_DROP_REASONS,
  PLUGIN_TRANSFER_LIMITS,
  PLUGIN_TRANSFER_REFUSALS,
  PLUGIN_VIEW_TRANSFER_HOST_REFUSALS,
} from './vocabulary.ts';

const { items: MAX_ITEMS, uriBytes, inlineTextBytes } = PLUGIN_TRANSFER_LIMITS;
const localId = optional(isTransferLocalId);

/**
 * Only `index` and `type` are required by the form. Which of the others an item must or may not
 * have depends on its type, and `isDeliveredItem` decides that.
 */
const hasItemForm = shape({
  /** Its place in the offer. */
  index: wholeNumber(0, MAX_ITEMS - 1),
  type: isTransferType,
  bytes: optional(wholeNumber()),
  mime: optional(text(0, MAX_MIME_LENGTH)),
  delivery: optional(oneOf('inline', 'sealed')),
  uri: optional(text(0, uriBytes)),
  documentKey: localId,
  zone: localId,
  sourceKey: localId,
  targetKey: localId,
  position: optional(isTransferPosition),
  text: optional(having(text(0, inlineTextBytes), (inline) => utf8Length(inline) <= inlineTextBytes)),
  displayName: optional((name: unknown): name is string => displayNameIssue(name) === null),
  directory: optional(isBoolean),
  ref: optional(isPluginOpaqueRef),
  refKind: optional(oneOf('RootRef', 'ResourceRef', 'TransferSourceRef')),
});
export type PluginDeliveredItem = Tested<typeof hasItemForm>;

/** The kinds of ref that an item is delivered with; nothing for one that carries its content itself. */
export function refKindsFor(
  item: Pick<PluginDeliveredItem, 'type' | 'directory' | 'delivery'>,
): readonly PluginRefKind[] | undefined {
  // A directory is reached through a root; a single file through a snapshot's resource or through
  // a transfer source.
  if (item.type === 'files') return item.directory ? ['RootRef'] : ['ResourceRef', 'TransferSourceRef'];
  // Inline text travels in `text` and needs no ref. Sealed text is too long for that and is
  // fetched through its ref.
  const sealedText = item.type === 'plain-text' && item.delivery === 'sealed';
  return sealedText || item.type === 'image' || item.type === 'internal-document' ? ['ResourceRef'] : undefined;
}

/**
 * Members that the form leaves optional but that these types can't do without. Types that are not
 * listed are held only to the rules on text and refs below.
 */
const REQUIRED: Readonly<Partial<Record<PluginDeliveredItem['type'], readonly (keyof PluginDeliveredItem)[]>>> = {
  'internal-reorder': ['zone', 'sourceKey', 'targetKey', 'position'],
  uri: ['uri'],
  files: ['displayName', 'directory'],
};

/**
 * Holds for an item after minting. What `project` makes of a file, an image or a text does not
 * pass until its ref or its inline text has been added.
 */
export const isDeliveredItem = having(hasItemForm, (item) => {
  if (REQUIRED[item.type]?.some((member) => item[member] === undefined)) return false;
  // Both sides must agree: inline text has `text`, and nothing else has it. Sealed text with
  // `text` fails, and so does inline text without it.
  if ((item.type === 'plain-text' && item.delivery === 'inline') !== (item.text !== undefined)) return false;
  const kinds = refKindsFor(item);
  // An item that carries its content itself may have neither half of a ref.
  if (!kinds) return item.ref === undefined && item.refKind === undefined;
  // The kind must also fit the item: a `RootRef` on a plain file fails, although it is a valid
  // kind in the form.
  return item.ref !== undefined && item.refKind !== undefined && kinds.includes(item.refKind);
});

/**
 * A delivery can be refused by the gate or by the host, so the codes of both are valid in
 * `refusal`.
 */
const REFUSALS: readonly string[] = [
  ...Object.values(PLUGIN_TRANSFER_REFUSALS),
  ...Object.values(PLUGIN_VIEW_TRANSFER_HOST_REFUSALS),
];

/** The `transfer` of a view event. */
export const isPluginViewTransferDelivery = having(
  shape({
    kind: isTransferKind,
    gesture: isTransferGesture,
    refusal: nullable(oneOf(...REFUSALS)),
    items: listOf(isDeliveredItem, 0, MAX_ITEMS),
    dropped: listOf(shape({ index: wholeNumber(), reason: oneOf(...PLUGIN_TRANSFER_DROP_REASONS) }), 0, MAX_ITEMS),
  }),
  ({ refusal, items }) => refusal === null || items.length === 0,
);
export type PluginViewTransferDelivery = Tested<typeof isPluginViewTransferDelivery>;

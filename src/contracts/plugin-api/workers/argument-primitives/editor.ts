/** What a plugin reads of documents, and draws into the workbench's editors. */
import { PLUGIN_WORKER_DECORATION_LIMITS as LIMITS, PLUGIN_WORKER_EDITOR_LIMITS } from '../limits.ts';
import { isDeclaredActionSlots } from './chrome.ts';
import { isBoolean, isIdentifier } from './primitives.ts';
import {
  argumentList,
  having,
  listOf,
  nullable,
  oneOf,
  optional,
  recordOf,
  shape,
  text,
  textLike,
  wholeNumber,
  type Tested,
} from './shapes.ts';

export const PLUGIN_WORKER_DECORATION_KINDS = Object.freeze(['mark', 'hide', 'label'] as const);

export const isDocumentRevision = wholeNumber();
export const isOffset = wholeNumber();
/** Counted from 1, as the editor numbers them. */
export const isLine = wholeNumber(1);

const isPosition = shape({ line: isDocumentRevision, character: isDocumentRevision });

/** One that ends before it starts is refused by the document that it is read from. */
export const isDocumentReadRange = shape({ start: isPosition, end: isPosition });

/** Null stops watching. A type that ends in "*" claims all that begin like it. */
export const isPasteWatchArgs = argumentList(
  nullable(
    shape({ types: listOf(textLike(/^[a-z]+\/[a-z0-9.+*-]*$/, 64), 1, PLUGIN_WORKER_EDITOR_LIMITS.pasteTypes) }),
  ),
);

export const isDecorationClass = textLike(/^[A-Za-z_][\w-]*(?: [A-Za-z_][\w-]*)*$/, 256);
export const isClassList = optional(isDecorationClass);

const shownText = optional(text(0, LIMITS.text));
const flag = optional(isBoolean);
const FACE = { class: isClassList, text: shownText, title: shownText };

export const isGutterMarkerFace = shape(FACE);

export const isGutterSpecArgs = argumentList(
  shape({
    id: isIdentifier,
    class: isClassList,
    /** Sizes the empty column. */
    spacer: optional(isGutterMarkerFace),
    /** Keys that report an action on the caret's line. */
    keys: optional(listOf(textLike(/^[A-Za-z0-9 +-]+$/, 64), 0, PLUGIN_WORKER_EDITOR_LIMITS.keys)),
    actionSlots: isDeclaredActionSlots,
  }),
);
export type GutterSpec = Tested<typeof isGutterSpecArgs>[0];

/** It covers both lines and those between. */
export const isGutterMarker = having(shape({ from: isLine, to: isLine, ...FACE }), ({ from, to }) => to >= from);
export type GutterMarker = Tested<typeof isGutterMarker>;

export const isDecorationSpecArgs = argumentList(
  shape({
    id: isIdentifier,
    revealOnCaret: flag,
    clickable: flag,
    hoverable: flag,
    /** The Markdown rule whose provider answers hover previews. */
    hoverPreview: optional(isIdentifier),
    actionSlots: isDeclaredActionSlots,
  }),
);
export type DecorationSpec = Tested<typeof isDecorationSpecArgs>[0];

export const isDecoration = having(
  shape({
    from: isOffset,
    to: isOffset,
    kind: oneOf(...PLUGIN_WORKER_DECORATION_KINDS),
    ...FACE,
    /** Comes back with clicks and hovers. */
    data: optional(recordOf(isIdentifier, text(0, LIMITS.dataLength), LIMITS.dataKeys)),
  }),
  ({ from, to }) => to >= from,
);
export type PluginDecoration = Tested<typeof isDecoration>;

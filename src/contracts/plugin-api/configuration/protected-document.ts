/** A configuration of another tool that the person edits by hand: what host, bridge and window agree on. */
import { isPluginConfigProtectedDocumentIdentity } from '../views/ids.ts';
import { utf8TextWithin } from '../workers/argument-primitives/primitives.ts';
import {
  either,
  oneOf,
  optional,
  shape,
  type Tested,
  textLike,
  wholeNumber,
} from '../workers/argument-primitives/shapes.ts';

/** Twice the largest file that can be opened, so that there is room to type. Every edit carries the whole text. */
export const PLUGIN_CONFIG_PROTECTED_BUFFER_MAX_BYTES = 2 * 1024 * 1024;
const MAX_TITLE_LENGTH = 256;

/** Fit for a tab: one line that isn't blank, without characters that would make it read as something else. */
export const safeTitle = textLike(/^(?!\s*$)[^\p{Cc}\p{Zl}\p{Zp}\p{Bidi_Control}]+$/u, MAX_TITLE_LENGTH);

export function isPluginConfigProtectedContent(value: unknown): value is string {
  return utf8TextWithin(value, PLUGIN_CONFIG_PROTECTED_BUFFER_MAX_BYTES);
}

export const isPluginConfigProtectedOpenPayload = shape({
  documentId: isPluginConfigProtectedDocumentIdentity,
  title: safeTitle,
  content: isPluginConfigProtectedContent,
  /** The file doesn't hold this text yet: an earlier window has left it. */
  unsaved: optional(oneOf(true)),
});
export type PluginConfigProtectedOpenPayload = Tested<typeof isPluginConfigProtectedOpenPayload>;

/** The revision counts accepted edits, from 0 at the opening. */
export const isPluginConfigProtectedEditResult = either(
  shape({ outcome: oneOf('accepted'), documentRevision: wholeNumber(1) }),
  shape({ outcome: oneOf('unavailable') }),
);
export type PluginConfigProtectedEditResult = Tested<typeof isPluginConfigProtectedEditResult>;

export interface PluginConfigProtectedSaveResult {
  /** "invalid": it does not parse, or is too large. "conflict": the file is no longer the one that was read. */
  readonly outcome: 'saved' | 'invalid' | 'conflict' | 'unavailable' | (string & {});
}

export interface PluginConfigProtectedCloseResult {
  /** "recovered": its unsaved text is kept as a draft. After "unavailable" the host may still hold the document. */
  readonly outcome: 'closed' | 'recovered' | 'unavailable';
}

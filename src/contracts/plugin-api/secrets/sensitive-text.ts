/*
 * Decides whether a sensitive text may have a ref, and answers with the frozen ref and its byte
 * count, or with the first refusal that applies. Checks go from the form of the mint, through the
 * proof that its source needs, to its size and the room that is left. Nothing is kept between
 * calls: the totals so far arrive as `held`, and the count handed back is what this ref adds to
 * them.
 */
import { utf8Length } from '../../shared/json/utf8.ts';
import { isPluginRefHandle } from '../contracts/refs.ts';
import { isRecord, isWholeNumber } from '../workers/argument-primitives/primitives.ts';
import { PLUGIN_SENSITIVE_REF_LIMITS } from './limits.ts';
import { isPluginSensitiveTextClass, type SensitiveTextRef } from './refs.ts';
import { hasRoom, planned, refuse, type Held, type Planned } from './refusals.ts';

export const PLUGIN_SENSITIVE_TEXT_SOURCES = Object.freeze([
  'stored-secret',
  'native-projector',
  'sidecar-classified',
] as const);

/**
 * Plans the ref of a text that only a live view of the plugin may show; the text stays with the caller. The mint has
 * `source`, `class`, `handle`, `revision`, `view`, `secretKind` or `protectedLeaf`, and `text` or `textBytes`.
 */
export function planPluginSensitiveText(
  mint: unknown,
  held?: Held<'refs' | 'bytes' | 'applicationRefs' | 'applicationBytes' | 'nodeRefs'>,
): Planned<{ ref: SensitiveTextRef; bytes: number }> {
  const limits = PLUGIN_SENSITIVE_REF_LIMITS.sensitiveText;
  if (!isRecord(mint)) return refuse('invalidSensitiveTextRef');
  const { source, class: textClass, handle, revision, view, text } = mint;
  if (!PLUGIN_SENSITIVE_TEXT_SOURCES.some((known) => known === source)) return refuse('sensitiveTextSourceUnsupported');
  if (!isPluginSensitiveTextClass(textClass)) return refuse('sensitiveTextClassUnknown');
  if (!isPluginRefHandle(handle) || !isPluginRefHandle(revision)) return refuse('invalidSensitiveTextRef');
  if (typeof view !== 'string' || view === '') return refuse('sensitiveTextViewRequired');
  // Each source brings its own proof. A stored secret must be of the kind "utf8-text", so opaque
  // bytes never get a text ref; the other sources must say `protectedLeaf: true`, and a merely
  // truthy value is refused.
  if (source === 'stored-secret' && mint['secretKind'] !== 'utf8-text') return refuse('secretKindMismatch');
  if (source !== 'stored-secret' && mint['protectedLeaf'] !== true) return refuse('sensitiveTextSourceUnsupported');

  // A string `text` wins and a `textBytes` beside it is ignored. The count is in UTF-8 bytes, not
  // characters: "яя" counts as 4.
  const bytes = typeof text === 'string' ? utf8Length(text) : mint['textBytes'];
  if (!isWholeNumber(bytes)) return refuse('invalidSensitiveTextRef');
  if (bytes > limits.textBytes) return refuse('sensitiveTextTooLarge');
  const fits = hasRoom(held, {
    refs: [1, limits.refsPerGeneration],
    bytes: [bytes, limits.bytesPerGeneration],
    applicationRefs: [1, limits.refsPerApplication],
    applicationBytes: [bytes, limits.bytesPerApplication],
    nodeRefs: [1, limits.projectionsPerNode],
  });
  if (!fits) return refuse('capacity');
  // An empty text is no error: 0 bytes gives `present: false`, though the ref was still counted as
  // one above.
  return planned({ ref: Object.freeze({ handle, revision, present: bytes > 0, class: textClass }), bytes });
}

/** A secret that a person is typing into a plugin's form. The plugin learns that there is one, never what it is. */
import { utf8Length } from '../../shared/json/utf8.ts';
import { isPluginRefHandle } from '../contracts/refs.ts';
import { isBoolean, isString } from '../workers/argument-primitives/primitives.ts';
import {
  distinct,
  either,
  listOf,
  oneOf,
  shape,
  text,
  textLike,
  wholeNumber,
  type Tested,
} from '../workers/argument-primitives/shapes.ts';

export const PLUGIN_SECRET_DRAFT_LIMITS = Object.freeze({
  /** A pasted private key fits. */
  valueLength: 16 * 1024,
  draftsPerPlugin: 32,
});

export const PLUGIN_SECRET_DRAFT_CAPTURE_LIMITS = Object.freeze({
  pointers: 8,
  pointerDepth: 8,
  segmentLength: 64,
  /** The longest answer that a test of a draft reads anything from. */
  bodyLength: 256 * 1024,
  /** A user's name or a version, too short to carry much else. */
  textLength: 256,
});

/** Stands where the drafted secret is to go, in a header or the body of a test request. */
export const SECRET_DRAFT_PLACEHOLDER = '{{vorn-secret-draft}}';

/** Named by the plugin for a field of its form, or minted like a ref handle for a prompt or an import. */
export const isSecretDraftHandle = textLike(/^[A-Za-z0-9_-][A-Za-z0-9_.:-]*$/, 128);

export const SECRET_DRAFT_NORMALIZATIONS = Object.freeze(['none', 'trim'] as const);
export type SecretDraftNormalization = (typeof SECRET_DRAFT_NORMALIZATIONS)[number];
export const isSecretDraftNormalization = oneOf(...SECRET_DRAFT_NORMALIZATIONS);

/** A password may well end in a space. */
export const DEFAULT_SECRET_DRAFT_NORMALIZATION: SecretDraftNormalization = 'none';

export function normalizeSecretDraftValue(value: string, normalization = DEFAULT_SECRET_DRAFT_NORMALIZATION): string {
  return normalization === 'trim' ? value.trim() : value;
}

export const SECRET_DRAFT_LENGTH_CLASSES = Object.freeze(['empty', 'short', 'medium', 'long'] as const);
export type SecretDraftLengthClass = (typeof SECRET_DRAFT_LENGTH_CLASSES)[number];
export const isSecretDraftLengthClass = oneOf(...SECRET_DRAFT_LENGTH_CLASSES);

export function secretDraftLengthClass(bytes: number): SecretDraftLengthClass {
  if (bytes <= 0) return 'empty';
  if (bytes < 16) return 'short';
  return bytes < 128 ? 'medium' : 'long';
}

/** All that a plugin learns of a draft. */
export const isSecretDraftRef = shape({
  handle: isSecretDraftHandle,
  generation: wholeNumber(),
  present: isBoolean,
  length: isSecretDraftLengthClass,
  changed: isBoolean,
});
export type SecretDraftRef = Tested<typeof isSecretDraftRef>;

/** `used` and `clean` are both normalized: the value now, and the one that counts as unchanged. */
export function secretDraftRef(handle: string, used: string, generation: number, clean: string): SecretDraftRef {
  const length = secretDraftLengthClass(utf8Length(used));
  return Object.freeze({ handle, generation, present: used !== '', length, changed: used !== clean });
}

const ORDERED = { sequence: wholeNumber(1), handle: isSecretDraftHandle };

/** What the window tells the host of a draft. A typed one carries the secret: never log it. */
export const isPluginSecretDraftIngress = either(
  shape({ ...ORDERED, type: oneOf('release') }),
  shape({
    ...ORDERED,
    type: oneOf('typed'),
    draftGeneration: wholeNumber(),
    value: text(0, PLUGIN_SECRET_DRAFT_LIMITS.valueLength),
    normalize: isSecretDraftNormalization,
  }),
  shape({ ...ORDERED, type: oneOf('imported'), draftGeneration: wholeNumber(), imported: isPluginRefHandle }),
);
export type PluginSecretDraftIngress = Tested<typeof isPluginSecretDraftIngress>;

const { pointers, pointerDepth, segmentLength } = PLUGIN_SECRET_DRAFT_CAPTURE_LIMITS;
const areCaptureSegments = listOf(textLike(/^(?!\.\.?$)[A-Za-z0-9_.-]+$/, segmentLength), 1, pointerDepth);

/** A path into a JSON answer. It has no escapes, and digits may name an element of a list. */
export function isSecretDraftCapturePointer(value: unknown): value is string {
  if (!isString(value, pointerDepth * (segmentLength + 1)) || !value.startsWith('/')) return false;
  return areCaptureSegments(value.slice(1).split('/'));
}

/** What a plugin may read out of the answer to a test request. */
export const isSecretDraftCaptureDeclaration = shape({
  id: text(1, 128),
  pointers: distinct(listOf(isSecretDraftCapturePointer, 1, pointers)),
});

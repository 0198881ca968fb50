/** The refs by which a plugin holds what it may never see. None of them carries the value or any measure of it. */
import { isSecretKey } from '../../shared/settings/secret-keys.ts';
import { asText, ownRow } from '../contracts/own.ts';
import { isPluginRefHandle, type PluginRef } from '../contracts/refs.ts';
import { hasOnlyKeys, isRecord } from '../workers/argument-primitives/primitives.ts';
import { oneOf, optional, recordOf, shape, type Tested } from '../workers/argument-primitives/shapes.ts';
import { MAX_ENVIRONMENT_SECRETS, MAX_PLUGIN_SECRET_KEY_LENGTH, PLUGIN_SENSITIVE_REF_LIMITS } from './limits.ts';
import {
  PLUGIN_SECRET_SLOT_CARDINALITIES,
  PLUGIN_SECRET_SLOT_KINDS,
  PLUGIN_SECRET_SLOT_SCOPES,
  type PluginSecretKind,
} from './slots.ts';

/** The classes of projected native output and of classified sidecar output are among these. */
export const PLUGIN_SENSITIVE_TEXT_CLASSES = Object.freeze([
  'credential',
  'environment-value',
  'absolute-path',
  'secret-data',
  'connection-string',
  'private-text',
] as const);
export type PluginSensitiveTextClass = (typeof PLUGIN_SENSITIVE_TEXT_CLASSES)[number];

/**
 * Each list is both what a ref may carry and what it must carry, so a name added here at once
 * makes older refs of that kind incomplete.
 */
export const PLUGIN_SENSITIVE_REF_FIELDS = Object.freeze({
  SecretRef: Object.freeze(['handle', 'revision', 'kind']),
  CapturedSecretRef: Object.freeze(['handle', 'revision']),
  HttpTransferRef: Object.freeze(['handle']),
  SensitiveTextRef: Object.freeze(['handle', 'revision', 'present', 'class']),
});

/**
 * These are looked for anywhere in a member's lower-case name, not compared with the whole of it:
 * "byteLength" and "tokenId" are both caught. A field added to the table above must therefore not
 * contain any of these words, or every ref of its kind would be refused.
 */
export const PLUGIN_SENSITIVE_REF_FORBIDDEN_FIELDS = Object.freeze([
  'value',
  'text',
  'secret',
  'token',
  'password',
  'content',
  'length',
  'size',
  'bytes',
  'count',
  'digest',
  'hash',
  'prefix',
  'suffix',
  'preview',
  'mask',
]);

/**
 * The handle and the revision come from PluginRef. The kind is repeated in the ref so that a write
 * can compare it with the slot's kind.
 */
export interface SecretRef extends PluginRef {
  readonly kind: PluginSecretKind;
}
export type CapturedSecretRef = PluginRef;
/**
 * It has no revision and so doesn't extend PluginRef; a ref that carries one is refused as having
 * an unknown field.
 */
export interface HttpTransferRef {
  readonly handle: string;
}
export interface SensitiveTextRef extends PluginRef {
  readonly present: boolean;
  readonly class: PluginSensitiveTextClass;
}

export const isPluginSecretKind = oneOf(...PLUGIN_SECRET_SLOT_KINDS);
export const isPluginSensitiveTextClass = oneOf(...PLUGIN_SENSITIVE_TEXT_CLASSES);

/** Null for a record with exactly the members of its kind, each a text or a flag. */
export function pluginSensitiveRefDisclosureIssue(kind: unknown, value: unknown): string | null {
  const name = asText(kind);
  const fields = ownRow<readonly string[]>(PLUGIN_SENSITIVE_REF_FIELDS, kind);
  if (!fields) return `${name} is not one of the four sensitive ref kinds`;
  if (!isRecord(value)) return `a ${name} must be an object`;
  for (const member of Object.keys(value)) {
    // Forbidden words are tried before the list of fields, so that a disclosing member gets its
    // own sentence and isn't reported as merely unknown.
    const word = PLUGIN_SENSITIVE_REF_FORBIDDEN_FIELDS.find((forbidden) => member.toLowerCase().includes(forbidden));
    if (word) return `a ${name} may never carry ${member}: ${word} is the value or a measurement of it`;
    if (!fields.includes(member)) return `a ${name} has no field ${member}`;
  }
  // By now there are no surplus members, so this pass finds the missing ones and those of the
  // wrong type.
  for (const field of fields) {
    if (!Object.hasOwn(value, field)) return `a ${name} is missing ${field}`;
    // Numbers are refused because they could be a measurement. A flag passes here for any field,
    // even a handle, and the rules of the kind have to reject it.
    if (typeof value[field] !== 'string' && typeof value[field] !== 'boolean') {
      return `a ${name} carries only opaque strings and flags, and ${field} is neither`;
    }
  }
  return null;
}

/**
 * The sentence is the answer when the test fails.
 */
type MemberRule = readonly [member: string, test: (value: unknown) => boolean, sentence: string];

function kindIssue(kind: keyof typeof PLUGIN_SENSITIVE_REF_FIELDS, value: unknown, rules: readonly MemberRule[]) {
  const disclosure = pluginSensitiveRefDisclosureIssue(kind, value);
  // A value that isn't a record already has an issue by this point; the second test only narrows
  // the type for the lookup below.
  if (disclosure !== null || !isRecord(value)) return disclosure;
  // Rules are tried in order and the first failure is reported, so a ref with a bad handle and a
  // bad revision hears only of the handle.
  return rules.find(([member, test]) => !test(value[member]))?.[2] ?? null;
}

export function pluginSecretRefIssue(value: unknown): string | null {
  return kindIssue('SecretRef', value, [
    ['handle', isPluginRefHandle, 'a SecretRef needs a host-minted handle'],
    ['revision', isPluginRefHandle, 'a SecretRef pins a coordinate generation as an opaque revision'],
    ['kind', isPluginSecretKind, `a SecretRef kind must be one of ${PLUGIN_SECRET_SLOT_KINDS.join(', ')}`],
  ]);
}

export function pluginCapturedSecretRefIssue(value: unknown): string | null {
  return kindIssue('CapturedSecretRef', value, [
    ['handle', isPluginRefHandle, 'a CapturedSecretRef needs a host-minted handle'],
    ['revision', isPluginRefHandle, 'a CapturedSecretRef needs an opaque revision'],
  ]);
}

export function pluginHttpTransferRefIssue(value: unknown): string | null {
  return kindIssue('HttpTransferRef', value, [
    ['handle', isPluginRefHandle, 'an HttpTransferRef needs a host-minted handle'],
  ]);
}

/**
 * The guard is exact: a valid ref with one extra member is no longer a SecretRef.
 */
export function isSecretRef(value: unknown): value is SecretRef {
  return pluginSecretRefIssue(value) === null;
}

export function isCapturedSecretRef(value: unknown): value is CapturedSecretRef {
  return pluginCapturedSecretRefIssue(value) === null;
}

export function isHttpTransferRef(value: unknown): value is HttpTransferRef {
  return pluginHttpTransferRefIssue(value) === null;
}

/** No ":", which parts a slot's id from its record's in a secret key. Random base64url may begin with "-". */
const RECORD_ID = /^[A-Za-z0-9_-][A-Za-z0-9._@-]*$/;

/** Whether the selector fits the slot's cardinality. Its `root` is judged where the window's folders are known. */
export function pluginSecretSelectorIssue(slot: unknown, selector: unknown): string | null {
  const { recordIdBytes } = PLUGIN_SENSITIVE_REF_LIMITS.secret;
  if (!isRecord(slot) || !oneOf(...PLUGIN_SECRET_SLOT_CARDINALITIES)(slot['cardinality'])) {
    return 'a secret slot must be declared';
  }
  // Both names may be absent as far as this test goes. Whether recordId is needed is decided by
  // the cardinality below, so { recordId: 'a' } passes for a record slot without a root.
  if (!isRecord(selector) || !hasOnlyKeys(selector, ['recordId', 'root'])) {
    return 'a secret selector has exactly recordId and root';
  }
  const { recordId } = selector;
  // A recordId that is present but undefined counts as absent.
  if (slot['cardinality'] === 'single') return recordId === undefined ? null : 'a single-record slot takes no recordId';
  if (typeof recordId !== 'string' || recordId === '') return 'a record slot needs a recordId';
  // Counting characters is enough for a limit in bytes because the pattern admits ASCII only: 128
  // characters are 128 bytes. Widening the pattern would break that.
  const canonical = recordId.length <= recordIdBytes && RECORD_ID.test(recordId);
  return canonical ? null : `a recordId is canonical ASCII of at most ${recordIdBytes} bytes`;
}

export function isPluginSecretKey(value: unknown): value is string {
  // A key of 256 characters passes and one of 257 doesn't, even if the general rule for secret
  // keys would take it.
  return isSecretKey(value) && value.length <= MAX_PLUGIN_SECRET_KEY_LENGTH;
}

export const isPluginSecretScope = oneOf(...PLUGIN_SECRET_SLOT_SCOPES);

/** A stored secret that the host puts somewhere for the plugin. */
export const isSecretKeyReference = shape({ key: isPluginSecretKey, scope: optional(isPluginSecretScope) });
/**
 * Derived from the guard, so a member added to the shape reaches this type as well.
 */
export type EnvironmentSecretMap = Readonly<Record<string, Tested<typeof isSecretKeyReference>>>;

/** The `envSecrets` option of a launch, which may be absent. */
export function isEnvironmentSecretMap(
  value: unknown,
  isName: (name: string) => boolean,
): value is EnvironmentSecretMap | undefined {
  // The caller supplies the rule for names; this module judges only the references and their
  // number.
  return value === undefined || recordOf(isName, isSecretKeyReference, MAX_ENVIRONMENT_SECRETS)(value);
}

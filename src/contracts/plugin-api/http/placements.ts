/** Where in a request the host may put a secret for a plugin. */
import { utf8Length } from '../../shared/json/utf8.ts';
import { ownRow } from '../contracts/own.ts';
import { hasOnlyKeys, isRecord } from '../workers/argument-primitives/primitives.ts';
import { having, oneOf, textLike, wholeNumber, type Members } from '../workers/argument-primitives/shapes.ts';
import { WIRE_FORBIDDEN_KEYS } from '../workers/limits.ts';
import { PLUGIN_HTTP_SCOPE_LIMITS as LIMITS, PLUGIN_HTTP_SECRET_HEADERS } from './limits.ts';

export type PluginSecretPlacement =
  | { readonly type: 'header'; readonly name: string; readonly scheme: 'raw' | 'bearer' | 'basic' }
  | { readonly type: 'json-string'; readonly pointer: string }
  | { readonly type: 'json-string-items'; readonly pointer: string; readonly member: string; readonly maxItems: number }
  | { readonly type: 'json-object-members'; readonly pointer: string; readonly maxItems: number }
  | { readonly type: 'client-private-key' };

/**
 * A name has to begin with a letter or an underscore, so a key made of digits such as `0` fails
 * here, just as a segment of digits fails in a pointer.
 */
const PLACEMENT_MEMBER_RE = /^[A-Za-z_][A-Za-z0-9_.-]*$/;

/** A member of a JSON object that a secret may fill. */
export const isPluginHttpObjectMemberKey = having(
  textLike(PLACEMENT_MEMBER_RE, 128),
  (key) => !WIRE_FORBIDDEN_KEYS.has(key),
);

/** A JSON pointer that names members of objects only. Null, or what is wrong with it. */
export function pluginSecretPointerIssue(pointer: unknown): string | null {
  if (typeof pointer !== 'string' || !pointer.startsWith('/')) return 'a pointer starts with /';
  // The limit counts UTF-8 bytes and not characters, so a short text of non-Latin letters can
  // reach it first.
  if (utf8Length(pointer) > LIMITS.pointerBytes) return 'a pointer is at most 1 KiB';
  // Dropping the leading slash first keeps it from making an empty segment of its own: `/a/b`
  // gives `a` and `b`.
  const segments = pointer.slice(1).split('/');
  if (segments.length > LIMITS.pointerDepth) return 'a pointer is at most 16 segments deep';
  for (const segment of segments) {
    if (segment === '') return 'a pointer has no empty segment';
    // `12` is refused while `a1` passes, since a segment of digits could also be read as a
    // position in an array.
    if (/^[0-9]+$/.test(segment)) return 'a pointer names objects, never an array index';
    // In a JSON pointer `~0` spells a tilde and `~1` a slash. The lookahead also catches a tilde
    // that ends the segment.
    if (/~(?![01])/.test(segment)) return 'a pointer escapes only ~0 and ~1';
    if (/\p{Cc}/u.test(segment)) return 'a pointer has no control characters';
  }
  return null;
}

const pointer = (value: unknown): boolean => pluginSecretPointerIssue(value) === null;
const maxItems = wholeNumber(1, LIMITS.placementItems);

/**
 * Each row serves twice in `placementIssue`: its keys are the members that the type allows, and
 * its values are the tests that they must pass. The key type makes a new variant of the union fail
 * to compile until it has a row here.
 */
const MEMBERS_BY_TYPE: Readonly<Record<PluginSecretPlacement['type'], Members>> = {
  header: { name: oneOf(...PLUGIN_HTTP_SECRET_HEADERS), scheme: oneOf('raw', 'bearer', 'basic') },
  'json-string': { pointer },
  'json-string-items': { pointer, member: isPluginHttpObjectMemberKey, maxItems },
  'json-object-members': { pointer, maxItems },
  'client-private-key': {},
};

/** Null, or the field at fault. `kind` is that of the slot's secret. */
export function placementIssue(placement: unknown, kind: unknown, clientAuth: unknown): string | null {
  if (!isRecord(placement)) return 'placement';
  const { type, name, scheme } = placement;
  const members = ownRow(MEMBERS_BY_TYPE, type);
  if (!members) return 'placement.type';
  if (!hasOnlyKeys(placement, ['type', ...Object.keys(members)])) return 'placement';
  // A missing member is tested as undefined. The first failure in the order of the row is the one
  // reported, so a bad `name` hides a bad `scheme`.
  const faulty = Object.entries(members).find(([member, test]) => !test(placement[member]));
  if (faulty) return `placement.${faulty[0]}`;
  // This has to return before the last line, which would ask for a text secret, while a private
  // key is bytes and needs a scope with `clientAuth`.
  if (type === 'client-private-key') return clientAuth === true && kind === 'opaque-bytes' ? null : 'placement.type';
  // `bearer` and `basic` are forms of the Authorization header, so another header takes only
  // `raw`.
  if (type === 'header' && scheme !== 'raw' && name !== 'authorization') return 'placement.scheme';
  // The types that are left write text into a header or a JSON body. The answer lacks the
  // `placement.` prefix because the kind of the slot is at fault.
  return kind === 'utf8-text' ? null : 'kind';
}

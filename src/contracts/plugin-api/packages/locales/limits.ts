/** The bounds and names of a plugin's own translations. Lengths count UTF-16 units. */
import { WIRE_FORBIDDEN_KEYS } from '../../workers/limits.ts';

const MESSAGES = 4096;
const MESSAGE_LENGTH = 4096;

export const PLUGIN_LOCALE_LIMITS = Object.freeze({
  maxMessageLength: MESSAGE_LENGTH,
  /** In one literal stretch or branch body. */
  maxPlaceholders: 32,
  maxKeys: MESSAGES,
  maxKeyLength: 128,
  maxTags: 64,
  maxEntries: MESSAGES,
  maxValueLength: MESSAGE_LENGTH,
  /** A regional tag, its language, and the same two of the fallback. */
  maxChain: 4,
  /** One catalogue file. A whole chain of them travels in the message that starts the plugin. */
  maxBytes: 512 * 1024,
});

export const MAX_LOCALE_TAG_LENGTH = 64;
export const LOCALE_KEY = /^[A-Za-z0-9_][A-Za-z0-9_.-]*$/;
export const RESERVED_KEYS = WIRE_FORBIDDEN_KEYS;

const LOCALE_TAG = /^[A-Za-z]{2,3}(?:-[A-Za-z0-9]{2,8}){0,3}$/;

export function isPluginLocaleTag(value: unknown): value is string {
  return typeof value === 'string' && LOCALE_TAG.test(value);
}

export function isPluginLocaleKey(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value.length <= PLUGIN_LOCALE_LIMITS.maxKeyLength &&
    LOCALE_KEY.test(value) &&
    !RESERVED_KEYS.has(value)
  );
}

/** Text that a native program wrote may name this machine's paths and ports, which its plugin is not to learn. */
import { REDACTED } from '../../shared/boundary/scrub.ts';
import { asText } from '../contracts/own.ts';
import { isJsonRecord } from '../secrets/json-pointer.ts';

export interface NativeTextOptions {
  readonly homeDir?: string | undefined;
  /** Applied last, for what only the caller knows, such as a launch's secrets. */
  readonly scrub?: ((text: string) => string) | undefined;
}

export interface FrameOptions extends NativeTextOptions {
  /** The frame goes to the plugin as it is: no window makes refs of its sensitive texts. */
  readonly hidesSensitiveText?: boolean | undefined;
}

const STACK_FRAME = /\r?\n[ \t]+at [^\n]*/g;
const ENDPOINT =
  /\b[a-z][a-z0-9+.-]{0,31}:\/\/[^\s"'<>]+|\b(?:\d{1,3}\.){3}\d{1,3}(?::\d{1,5})?\b|(?:\blocalhost|\[[0-9a-f:]{2,45}\]|::1):\d{1,5}\b/gi;
const WINDOWS_PATH = /(?:\b[A-Za-z]:[\\/]|\\\\)[^\s"'<>|]+/g;
const ABSOLUTE_PATH = /(?<![\p{L}\p{N}_~./-])\/[^\s"'<>:,;)]+/gu;

const SENSITIVE_ERROR_KEY = /^(?:token|password|secret|authorization|cookie|api_?key|credentials?)$/i;
const ERROR_FIELD = /^(?:code|name|message|reason|hint|details?|cause|errors|status|statusCode|retryable)$/;

export function pluginSidecarNativeText(
  text: unknown,
  { homeDir = '', scrub = (scrubbed) => scrubbed }: NativeTextOptions = {},
): string {
  const home = homeDir.length > 1 ? homeDir.replace(/[\\/]+$/, '') : '';
  const plain = asText(text).replace(STACK_FRAME, '');
  const homeless = home === '' ? plain : plain.replace(new RegExp(`${RegExp.escape(home)}(?=[\\\\/]|$|\\b)`, 'g'), '~');
  return scrub(
    homeless
      .replace(ENDPOINT, '[redacted endpoint]')
      .replace(WINDOWS_PATH, '[redacted path]')
      .replace(ABSOLUTE_PATH, '[redacted path]'),
  );
}

/** A copy of a JSON value with every text in it rewritten. */
export function rewriteStrings(node: unknown, rewrite: (text: string) => string): unknown {
  if (typeof node === 'string') return rewrite(node);
  if (Array.isArray(node)) return node.map((member) => rewriteStrings(member, rewrite));
  if (!isJsonRecord(node)) return node;
  return Object.fromEntries(Object.entries(node).map(([name, member]) => [name, rewriteStrings(member, rewrite)]));
}

/** A copy of an error with only the members that errors usually have. */
export function rewriteNativeError(node: unknown, native: (text: string) => string): unknown {
  if (Array.isArray(node)) return node.map((member) => rewriteNativeError(member, native));
  if (!isJsonRecord(node)) return rewriteStrings(node, native);
  const kept = Object.entries(node).flatMap(([name, member]) => {
    if (SENSITIVE_ERROR_KEY.test(name)) return [[name, REDACTED]];
    return ERROR_FIELD.test(name) ? [[name, rewriteNativeError(member, native)]] : [];
  });
  return Object.fromEntries(kept);
}

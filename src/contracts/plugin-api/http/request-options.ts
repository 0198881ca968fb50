/** The options of a request under one of the plugin's declared origin scopes. */
import { isPluginLocalId } from '../contracts/identity.ts';
import { PLUGIN_HTTP_METHODS, PLUGIN_HTTP_SCOPE_LIMITS } from './limits.ts';
import { isHttpHeaderName, MAX_HTTP_HEADERS, MAX_TIMEOUT_MS } from '../workers/argument-primitives/http.ts';
import {
  distinct,
  having,
  listOf,
  oneOf,
  optional,
  recordOf,
  shape,
  text,
  textLike,
  wholeNumber,
  type AnyTest,
  type Test,
  type Tested,
} from '../workers/argument-primitives/shapes.ts';
import { bindingMapOf, type PluginSecretBindingWire } from '../secrets/binding-wires.ts';
import { PLUGIN_SENSITIVE_REF_LIMITS } from '../secrets/limits.ts';

const MAX_HEADER_VALUE_LENGTH = 8192;
/**
 * This binds well before the limit on a single value would suggest: eight headers with values of
 * 8192 characters already make 65,536, and their names then push the sum over it.
 */
const MAX_HEADERS_LENGTH = 64 * 1024;
const MAX_BODY_LENGTH = 1024 * 1024;

/**
 * Values may hold no CR, LF or NUL, since a line break could end one header and begin another. The
 * sum reads `value.length`, so it relies on the inner test having found strings.
 */
export const headerMap = optional(
  having(
    recordOf(isHttpHeaderName, textLike(/^[^\r\n\0]*$/, MAX_HEADER_VALUE_LENGTH), MAX_HTTP_HEADERS),
    (headers) =>
      Object.entries(headers).reduce((sum, [name, value]) => sum + name.length + value.length, 0) <= MAX_HEADERS_LENGTH,
  ),
);

/**
 * The length has to be a multiple of four, so `QQ==` passes and `QQ` does not. An undefined body
 * fails, which means that `bodyEncoding` cannot stand without a body, while an empty body passes.
 */
function isPaddedBase64(body: string | undefined): boolean {
  return body !== undefined && body.length % 4 === 0 && /^[A-Za-z0-9+/]*={0,2}$/.test(body);
}

/** The check of a request's options, around that of one binding. */
export function scopedHttpOptionsOf<Binding extends AnyTest>(binding: Binding) {
  // The limit on the body applies to the text as given, before any decoding: 1,048,576 characters
  // of base64 carry at most 786,432 bytes.
  const hasForm = shape({
    method: optional(oneOf(...PLUGIN_HTTP_METHODS)),
    headers: headerMap,
    body: optional(text(0, MAX_BODY_LENGTH)),
    bodyEncoding: optional(oneOf('base64')),
    timeoutMs: optional(wholeNumber(1, MAX_TIMEOUT_MS)),
    bindings: optional(bindingMapOf(binding)),
    responseCaptureIds: optional(distinct(listOf(isPluginLocalId, 0, PLUGIN_SENSITIVE_REF_LIMITS.captured.perCall))),
  });
  // This rule spans two members, so it stands around the shape. Without `bodyEncoding` the body is
  // plain text and is not looked at.
  return having(hasForm, ({ body, bodyEncoding }) => bodyEncoding === undefined || isPaddedBase64(body));
}

/** The same for a download, which has no method, body or single time-out. */
export function httpTransferOptionsOf<Binding extends AnyTest>(binding: Binding) {
  // The two times have the same upper bounds as the `largeDownload` of a scope but begin at 1,
  // where the scope sets higher minimums of its own.
  return shape({
    headers: headerMap,
    bindings: optional(bindingMapOf(binding)),
    maxBytes: optional(wholeNumber(1)),
    idleTimeoutMs: optional(wholeNumber(1, PLUGIN_HTTP_SCOPE_LIMITS.largeDownloadIdleMaxMs)),
    totalTimeoutMs: optional(wholeNumber(1, PLUGIN_HTTP_SCOPE_LIMITS.largeDownloadTotalMaxMs)),
    durability: optional(oneOf('atomic', 'fsynced')),
  });
}

export function pluginScopedHttpOptionsOk(value: unknown, binding: AnyTest): boolean {
  // The check is built anew on each call, because the test of a binding is a parameter.
  return scopedHttpOptionsOf(binding)(value);
}

export function pluginHttpTransferOptionsOk(value: unknown, binding: AnyTest): boolean {
  return httpTransferOptionsOf(binding)(value);
}

/** As the host gets them: a draft has become its value. */
export type PluginScopedHttpOptions = Tested<ReturnType<typeof scopedHttpOptionsOf<Test<PluginSecretBindingWire>>>>;
/**
 * Both types are derived from the checks themselves, so a member added to a shape appears in its
 * type without a second edit.
 */
export type PluginHttpTransferOptions = Tested<ReturnType<typeof httpTransferOptionsOf<Test<PluginSecretBindingWire>>>>;

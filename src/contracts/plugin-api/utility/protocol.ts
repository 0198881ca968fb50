/** The one message format between the host and every restricted program that answers tasks: one reply to a request. */
import { isByteArray } from '../media/image-headers.ts';
import { isNumber, isRecord, isString, isWholeNumber } from '../workers/argument-primitives/primitives.ts';

export const PLUGIN_UTILITY_REQUEST_CHANNEL = 'utility:request';
export const PLUGIN_UTILITY_REPLY_CHANNEL = 'utility:reply';

/** Each message is copied in one turn of the host's loop. */
export const MAX_PLUGIN_UTILITY_TASK_BYTES = 16 * 1024 * 1024;
/**
 * Tested on both sides: successReply refuses to send more, and readReply refuses to accept more.
 */
export const MAX_PLUGIN_UTILITY_REPLY_BYTES = 16 * 1024 * 1024;
/** Enough to prepare a long document for printing. */
export const MAX_PLUGIN_UTILITY_DEADLINE_MS = 120_000;
export const MAX_PLUGIN_UTILITY_OPTIONS = 16;
export const MAX_PLUGIN_UTILITY_OPTION_LENGTH = 256;
/**
 * One lower-case letter, then up to 31 letters or digits, so a key has 1 to 32 characters.
 */
export const PLUGIN_UTILITY_OPTION_KEY = /^[a-z][A-Za-z0-9]{0,31}$/;
export const MAX_PLUGIN_UTILITY_FACTS = 32;
export const MAX_PLUGIN_UTILITY_FACT_LENGTH = 256;
/**
 * Longer messages are cut to this length, both when a reply is built and when it is read.
 */
export const MAX_PLUGIN_UTILITY_MESSAGE_LENGTH = 512;
/** Of the fact "delays", the only list among facts. */
export const PLUGIN_UTILITY_DELAYS = Object.freeze({ entries: 1000, longestMs: 120_000 });

export const PLUGIN_IMAGE_PROBE_OPERATION = 'image.probe';
export const PLUGIN_NATIVE_PROJECTOR_OPERATION = 'native-output.project';

/** Where each of the decoder's operations runs: in a restricted process, or in the hidden page. */
export const PLUGIN_DECODER_OPERATION_KINDS: Readonly<Record<string, 'utility' | 'container'>> = Object.freeze({
  [PLUGIN_IMAGE_PROBE_OPERATION]: 'utility',
  'image.decode': 'container',
  'image.render': 'container',
  'svg.sanitize': 'container',
  'stage.put': 'container',
  'blob.part': 'container',
  'pdf.probe': 'container',
  'pdf.open': 'container',
  'pdf.page': 'container',
  'pdf.render': 'container',
  'pdf.text': 'container',
  'pdf.links': 'container',
  'pdf.outline': 'container',
  'pdf.meta': 'container',
  'pdf.print': 'container',
  'pdf.print-release': 'container',
  'pdf.close': 'container',
});
/**
 * Taken from the table's keys, so a new row there also enters this list and the one for utility
 * programs.
 */
export const PLUGIN_DECODER_OPERATIONS = Object.freeze(Object.keys(PLUGIN_DECODER_OPERATION_KINDS));

/** What the application's own programs answer. A plugin's codec declares its operations itself. */
export const PLUGIN_UTILITY_OPERATIONS = Object.freeze([
  ...PLUGIN_DECODER_OPERATIONS,
  PLUGIN_NATIVE_PROJECTOR_OPERATION,
  'config-target.inspect-cst',
]);

/** Any other code in a reply reaches the caller as "utility_task_failed". */
const PROGRAM_FAILURE_CODES = [
  'utility_task_rejected',
  'utility_task_failed',
  'decode_pixels_exceeded',
  'resource_decode_limit',
  'decoder_token_unknown',
  'decoder_capacity_exceeded',
  'pdf_document_unknown',
  'pdf_feature_unverified',
  'pdf_javascript_refused',
  'pdf_forms_refused',
  'pdf_attachments_refused',
  'pdf_password_incorrect',
  'pdf_password_required',
] as const;
/**
 * Derived from the list that readReply searches, so a code added there becomes both permitted to
 * throw and recognized on receipt.
 */
export type ProgramFailureCode = (typeof PROGRAM_FAILURE_CODES)[number];

export type UtilityOptions = Readonly<Record<string, string | number | boolean>>;
export type UtilityFacts = Readonly<Record<string, string | number | boolean | readonly number[]>>;

/**
 * The deadline and the options may be left out here, but a UtilityRequest requires both, so
 * whoever turns a task into a request has to fill them in.
 */
export interface UtilityTask {
  readonly operation: string;
  readonly bytes: Uint8Array;
  readonly deadlineMs?: number;
  readonly options?: UtilityOptions;
}

export interface UtilityRequest extends Required<UtilityTask> {
  readonly channel: typeof PLUGIN_UTILITY_REQUEST_CHANNEL;
  readonly id: string;
}

export interface UtilityAnswer {
  readonly facts: UtilityFacts;
  readonly bytes: Uint8Array;
}

/**
 * The code is a plain string, wider than ProgramFailureCode, so a refusal may also carry a code
 * that no program is allowed to send.
 */
export interface UtilityRefusal {
  readonly ok: false;
  readonly code: string;
  readonly message: string;
}

export type UtilityOutcome = ({ readonly ok: true } & UtilityAnswer) | UtilityRefusal;
export type UtilityReply = UtilityOutcome & {
  readonly channel: typeof PLUGIN_UTILITY_REPLY_CHANNEL;
  readonly id: string;
};

/** A pool, a lane or a captured codec. It never rejects. */
export interface UtilityRunner {
  run(task: UtilityTask): Promise<UtilityOutcome>;
}

/**
 * A shallow freeze is enough, as all the members are primitive values.
 */
export function utilityRefusal(code: string, message: string): UtilityRefusal {
  return Object.freeze({ ok: false, code, message });
}

/**
 * The maximum length applies to strings only.
 */
function isScalar(value: unknown, maxLength: number): value is string | number | boolean {
  return isNumber(value) || typeof value === 'boolean' || isString(value, maxLength);
}

/**
 * An empty record is valid. A single bad key or value refuses the whole record; nothing is dropped
 * or shortened.
 */
export function validOptions(options: unknown): options is UtilityOptions {
  if (!isRecord(options)) return false;
  const entries = Object.entries(options);
  return (
    entries.length <= MAX_PLUGIN_UTILITY_OPTIONS &&
    entries.every(
      ([key, value]) => PLUGIN_UTILITY_OPTION_KEY.test(key) && isScalar(value, MAX_PLUGIN_UTILITY_OPTION_LENGTH),
    )
  );
}

/**
 * Takes 1 to 1000 whole delays of 1 to 120000 ms, so an empty list is refused. The length is
 * tested before anything is copied.
 */
function readDelays(value: unknown): readonly number[] | null {
  if (!Array.isArray(value) || !isWholeNumber(value.length, 1, PLUGIN_UTILITY_DELAYS.entries)) return null;
  // Array.from turns holes into undefined, which the check then meets; on the given array, every
  // would skip them. Checking and freezing the copy also keeps later changes to the given array
  // out of the result.
  const delays: unknown[] = Array.from(value);
  return delays.every((delay) => isWholeNumber(delay, 1, PLUGIN_UTILITY_DELAYS.longestMs))
    ? Object.freeze(delays)
    : null;
}

/** A fresh record; null when any entry breaks the rules. */
export function readFacts(value: unknown): UtilityFacts | null {
  if (!isRecord(value) || Object.keys(value).length > MAX_PLUGIN_UTILITY_FACTS) return null;
  const accepted: [string, UtilityFacts[string]][] = [];
  for (const [key, given] of Object.entries(value)) {
    // A list is accepted only under the key "delays", though that key may hold a scalar too. The
    // result is compared with null because false, 0 and an empty string are valid facts.
    const fact = isScalar(given, MAX_PLUGIN_UTILITY_FACT_LENGTH) ? given : key === 'delays' ? readDelays(given) : null;
    if (fact === null || key.length > MAX_PLUGIN_UTILITY_FACT_LENGTH) return null;
    accepted.push([key, fact]);
  }
  // Object.fromEntries defines each key as an own property, so even a key named "__proto__" stays
  // ordinary data.
  return Object.fromEntries(accepted);
}

/** Null for a message that no sound program sends. */
export function readReply(message: unknown): { readonly id: string; readonly outcome: UtilityOutcome } | null {
  if (!isRecord(message)) return null;
  const { channel, id, ok, bytes, code, message: text } = message;
  if (channel !== PLUGIN_UTILITY_REPLY_CHANNEL || typeof id !== 'string') return null;
  // Failures are read leniently: an unknown code or a missing message is replaced, and the caller
  // still learns that the task failed. A malformed success gives null instead.
  if (ok === false) {
    const known = PROGRAM_FAILURE_CODES.find((one) => one === code) ?? 'utility_task_failed';
    const said = typeof text === 'string' ? text.slice(0, MAX_PLUGIN_UTILITY_MESSAGE_LENGTH) : 'The task failed';
    return { id, outcome: utilityRefusal(known, said) };
  }
  if (ok !== true || !isByteArray(bytes) || bytes.length > MAX_PLUGIN_UTILITY_REPLY_BYTES) return null;
  const facts = readFacts(message['facts']);
  // An empty facts record is truthy and passes; only the null of refused facts makes the whole
  // reply null. The bytes are handed on as the same array, not a copy.
  return facts && { id, outcome: { ok, facts, bytes } };
}

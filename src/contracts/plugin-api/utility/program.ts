/** The program's side of a utility task: the checks of a request, and the frames of its reply. */
import { asText } from '../contracts/own.ts';
import { isByteArray } from '../media/image-headers.ts';
import { isNonEmptyString, isRecord, membersOf } from '../workers/argument-primitives/primitives.ts';
import {
  MAX_PLUGIN_UTILITY_MESSAGE_LENGTH,
  MAX_PLUGIN_UTILITY_REPLY_BYTES,
  MAX_PLUGIN_UTILITY_TASK_BYTES,
  PLUGIN_UTILITY_REPLY_CHANNEL,
  PLUGIN_UTILITY_REQUEST_CHANNEL,
  type ProgramFailureCode,
  type UtilityAnswer,
  type UtilityReply,
} from './protocol.ts';

const MAX_TASK_ID_LENGTH = 64;

export const NO_BYTES = new Uint8Array(0);

/**
 * Carries a protocol code through a throw. failureReply keeps the code of this class alone; any
 * other thrown value is answered with the general failure code.
 */
export class TaskFailure extends Error {
  readonly code: ProgramFailureCode;

  constructor(code: ProgramFailureCode, message: string) {
    super(message);
    this.code = code;
  }
}

/**
 * Builds the error without throwing it, so the caller writes the throw itself and the compiler
 * narrows the checked value afterwards.
 */
export function rejection(message: string): TaskFailure {
  return new TaskFailure('utility_task_rejected', message);
}

/**
 * The options are passed on unchecked, which is why they stay unknown: the operation that reads
 * them has to test them.
 */
export interface CheckedRequest {
  readonly operation: string;
  readonly bytes: Uint8Array;
  readonly options: unknown;
}

/** Throws a `TaskFailure` for a request that breaks the protocol, or names an operation that this program lacks. */
export function checkUtilityRequest(
  request: unknown,
  operations: readonly string[],
  echoedLength = Infinity,
): CheckedRequest {
  if (!isRecord(request)) throw rejection('Malformed request');
  const { channel, id, operation, bytes, options } = request;
  if (channel !== PLUGIN_UTILITY_REQUEST_CHANNEL) throw rejection('Unknown channel');
  if (!isNonEmptyString(id, MAX_TASK_ID_LENGTH)) throw rejection('Malformed task id');
  if (typeof operation !== 'string' || !operations.includes(operation)) {
    // The caller may shorten how much of the unknown name is repeated; the default of Infinity
    // keeps it whole.
    throw rejection(`Unknown operation: ${asText(operation).slice(0, echoedLength)}`);
  }
  if (!isByteArray(bytes)) throw rejection('Task bytes missing');
  if (bytes.length > MAX_PLUGIN_UTILITY_TASK_BYTES) throw rejection('Task bytes exceed the agreed bound');
  return { operation, bytes, options };
}

/**
 * Must work for a request that failed its checks, so it takes the id if it is a string and falls
 * back to an empty one otherwise.
 */
function headOfReply(request: unknown) {
  const { id } = membersOf(request);
  return { channel: PLUGIN_UTILITY_REPLY_CHANNEL, id: typeof id === 'string' ? id : '' } as const;
}

export function successReply(request: unknown, { facts, bytes }: UtilityAnswer): UtilityReply {
  // An answer of exactly the bound still passes. A larger one becomes a failure reply with the
  // general code, because the error made for it is a plain one.
  if (bytes.length <= MAX_PLUGIN_UTILITY_REPLY_BYTES) return { ...headOfReply(request), ok: true, facts, bytes };
  return failureReply(request, new Error('The answer exceeds the agreed bound'));
}

/**
 * Accepts whatever was thrown. Something that is not an Error gets a fixed message, and a long
 * message is cut rather than refused.
 */
export function failureReply(request: unknown, thrown: unknown): UtilityReply {
  const code = thrown instanceof TaskFailure ? thrown.code : 'utility_task_failed';
  const message = thrown instanceof Error ? thrown.message : 'The task could not be answered';
  return { ...headOfReply(request), ok: false, code, message: message.slice(0, MAX_PLUGIN_UTILITY_MESSAGE_LENGTH) };
}

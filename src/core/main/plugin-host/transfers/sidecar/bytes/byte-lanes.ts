/** The sidecar's requests for bytes. One that is refused ends the whole transfer. */
import { errorCode } from '../../../../filesystem/file-errors.ts';
import type { TransferBinding, TransferSeal } from '../contract.ts';
import { PluginTransferError } from '../errors.ts';
import type { PluginTransferCreditCursor, TransferCreditAnswer } from './credit-cursor.ts';
import { openPluginTransferSink } from './sink.ts';
import { PluginTransferSinkCursor } from './sink-cursor.ts';

/** Ends the binding as failed. */
export type FailBinding = (bindingId: string, reason: unknown) => void;

/**
 * Opens the staging file of one write slot, at most once per field. A binding that has ended, an
 * unknown field or a second call is refused without touching the binding. Only a failed open ends
 * it.
 */
export function enableSinkCredits(
  binding: TransferBinding | undefined,
  bindingId: string,
  fail: FailBinding,
  field: string,
): void {
  if (!binding) throw new PluginTransferError('closed', 'that binding has ended');
  const slot = binding.slots.find((one) => one.field === field && one.direction === 'write');
  if (!slot || binding.sinkCredits.has(field)) {
    throw new PluginTransferError('invalid', 'not an unopened download byte slot');
  }
  try {
    // The sink is opened before the entry is set, so a failed open leaves no lane under this
    // field.
    binding.sinkCredits.set(
      field,
      new PluginTransferSinkCursor(openPluginTransferSink(slot.hostPath, binding.maxBytes)),
    );
  } catch (cause) {
    fail(bindingId, cause);
    throw new PluginTransferError('targetUnknown', 'the staging file could not open', { cause });
  }
}

/**
 * Runs one step on an open lane. Whatever the cursor throws, even a mere wrong sequence number,
 * fails the whole binding before the caller hears of it. A lane that isn't open only throws
 * "closed" and fails nothing.
 */
function onSink<Answer>(
  binding: TransferBinding | undefined,
  bindingId: string,
  fail: FailBinding,
  field: string,
  refusal: string,
  use: (cursor: PluginTransferSinkCursor) => Answer,
): Answer {
  const cursor = binding?.sinkCredits.get(field);
  if (!cursor) throw new PluginTransferError('closed', 'that byte lane is not open');
  try {
    return use(cursor);
  } catch (cause) {
    fail(bindingId, cause);
    throw new PluginTransferError('invalid', refusal, { cause });
  }
}

/** Answers all bytes so far. */
export function sinkCredit(
  binding: TransferBinding | undefined,
  bindingId: string,
  fail: FailBinding,
  field: string,
  sequence: number,
  chunk: Uint8Array,
): number {
  return onSink(binding, bindingId, fail, field, 'the download credit was refused', (cursor) =>
    cursor.write(sequence, chunk),
  );
}

/**
 * `sequence` is the number that the next piece would have had: after pieces 0, 1 and 2 the seal
 * comes with 3.
 */
export function sinkSeal(
  binding: TransferBinding | undefined,
  bindingId: string,
  fail: FailBinding,
  field: string,
  sequence: number,
  bytes: number,
  digest: string,
): TransferSeal {
  return onSink(binding, bindingId, fail, field, 'the download seal was refused', (cursor) =>
    cursor.seal(sequence, bytes, digest),
  );
}

/**
 * The counterpart for sources. It takes the cursor itself, and a missing one throws without
 * calling `settleFailed`.
 */
export function readSourceCredit(
  cursor: PluginTransferCreditCursor | undefined,
  sequence: number,
  bytes: number,
  settleFailed: (reason: unknown) => void,
): TransferCreditAnswer {
  if (!cursor) throw new PluginTransferError('closed', 'that byte lane is not open');
  try {
    return cursor.read(sequence, bytes);
  } catch (cause) {
    settleFailed(cause);
    // Only a changed source keeps a reason of its own. Every other fault is told as "invalid",
    // with the original kept as the cause.
    const key = errorCode(cause) === 'transfer_source_changed' ? 'sourceChanged' : 'invalid';
    throw new PluginTransferError(key, 'the source credit was refused', { cause });
  }
}

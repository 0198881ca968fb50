import { isUtf8 } from 'node:buffer';
import {
  BoundaryError,
  createBoundaryCorrelationId,
  serializeBoundaryFailure,
} from '#contracts/shared/boundary/index.ts';
import type { BoundaryReport } from '#contracts/shared/boundary/index.ts';
import type { CallChannel } from '#contracts/shared/channels/channel.ts';
import type { ControlRecord } from '#contracts/shared/channels/host.ts';
import { BulkText } from '#contracts/shared/shell/index.ts';
import { CooperativeTask } from '#core/shared/lifecycle/cooperative-task.ts';
import { TEXT_PIECES_PER_SLICE } from './limits.ts';
import { ImmediateChannel } from '../../platform/immediate-channel.ts';

/** The name under which a channel's failures are reported. */
export function channelOperationId(channel: string): string {
  return `ipc.${channel.replaceAll(':', '.')}`;
}

/** The refusal of a call's arguments. The fault is for diagnostics and never reaches the page. */
export function invalidArguments(channel: string, fault: string): Error {
  return Object.assign(new Error(`Invalid IPC arguments for ${channel}`, { cause: new TypeError(fault) }), {
    code: 'ERR_IPC_ARGUMENTS',
  });
}

/** Throws unless the arguments are those that the channel declares. */
export function checkArguments({ name, checks }: CallChannel, args: readonly unknown[]): void {
  if (args.length > checks.length)
    throw invalidArguments(name, `${args.length} arguments in place of ${checks.length}`);
  checks.forEach((check, index) => {
    const fault = check(args[index], `argument ${index + 1}`);
    if (fault !== null) throw invalidArguments(name, fault);
  });
}

/** The large texts among the arguments of a call. */
export function findBulkTexts(value: unknown): readonly BulkText[] {
  if (value instanceof BulkText) return [value];
  if (typeof value !== 'object' || value === null || value instanceof Uint8Array) return [];
  return Object.values(value).flatMap(findBulkTexts);
}

/**
 * Checks that large texts are UTF-8, giving way to other work every few pieces. Stops with the
 * control's own error as soon as the call is no longer wanted.
 */
export async function checkBulkTexts(
  channel: string,
  texts: readonly BulkText[],
  control: ControlRecord,
): Promise<void> {
  const task = new CooperativeTask(TEXT_PIECES_PER_SLICE, ImmediateChannel);
  const assertWanted = (): void => {
    control.signal.throwIfAborted();
    control.assertCurrent();
  };
  try {
    assertWanted();
    for (const piece of texts.flatMap((text) => text.pieces)) {
      if (!isUtf8(piece)) throw invalidArguments(channel, 'a text is not UTF-8');
      const pause = task.checkpoint();
      if (pause === undefined) continue;
      await pause;
      assertWanted();
    }
  } finally {
    task.close();
  }
}

export function isInvalidArguments(error: unknown): boolean {
  return error instanceof Error && (error as { code?: unknown }).code === 'ERR_IPC_ARGUMENTS';
}

/** What a handler throws for arguments that are sound one by one, and not together. */
export function refusedArguments(
  channel: string,
  cause: unknown,
  correlationId: string = createBoundaryCorrelationId(),
): BoundaryError {
  return new BoundaryError(
    {
      code: 'invalid_ipc_arguments',
      category: 'validation',
      message: `Invalid IPC arguments for ${channel}`,
      retryable: false,
      operationId: channelOperationId(channel),
      correlationId,
      details: { channel },
    },
    { cause },
  );
}

/** The report of refused arguments; its envelope is what the page gets to see. */
export function serializeIpcValidationFailure(channel: string, cause: unknown, correlationId?: string): BoundaryReport {
  const refusal = refusedArguments(channel, cause, correlationId);
  return serializeBoundaryFailure(refusal, refusal.envelope, {});
}

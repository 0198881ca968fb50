/*
 * Puts typed handlers on a port, with argument checks before them and a fixed treatment of
 * failures after them. A request passes from the port to the owner, which supplies the control
 * record, then through the checks to the handler; a one-way message is checked before its owner is
 * asked. Requests turn expected failures into answers, whereas one-way messages can only report
 * theirs. Both kinds give the handler a Call built from the event and the control record.
 */
import {
  BoundaryError,
  createBoundaryCorrelationId,
  createIpcBoundaryFailure,
  serializeBoundaryFailure,
} from '#contracts/shared/boundary/index.ts';
import type { BulkChannel, OneWayChannel, RequestChannel, Signature } from '#contracts/shared/channels/channel.ts';
import type { Call, CallOwner, ControlRecord } from '#contracts/shared/channels/host.ts';
import type { MessageEvent } from '#contracts/shared/shell/index.ts';
import { isThenable } from '#core/shared/lifecycle/thenable.ts';
import type { ChannelPort } from './port.ts';
import {
  channelOperationId,
  checkArguments,
  checkBulkTexts,
  findBulkTexts,
  isInvalidArguments,
  serializeIpcValidationFailure,
} from './validation.ts';

/** Reports an expected failure with its cause. One that was asked for, a cancelled call, is no news. */
function answerExpectedFailure(port: ChannelPort, event: MessageEvent, error: BoundaryError): unknown {
  const report = serializeBoundaryFailure(error, error.envelope, {});
  if (report.envelope.category !== 'cancelled') port.reportBoundary?.(event, report);
  return createIpcBoundaryFailure(report);
}

function answerInvalidArguments(port: ChannelPort, event: MessageEvent, channel: string, error: unknown): unknown {
  const report = serializeIpcValidationFailure(channel, error);
  port.reportBoundary?.(event, report);
  return createIpcBoundaryFailure(report);
}

function callOf(port: ChannelPort, event: MessageEvent, control: ControlRecord): Call {
  return {
    page: event.sender,
    signal: control.signal,
    // Both must hold: the rights that the owner gave, and the port's own view of the page if it
    // has one.
    assertCurrent() {
      control.assertCurrent();
      port.assertCurrent?.(event);
    },
  };
}

/**
 * Registers the handler of a request channel. Refused arguments and every `BoundaryError` answer
 * the page with a boundary failure; any other error rejects its call unchanged.
 */
export function handleTypedIpc<S extends Signature>(
  port: ChannelPort,
  channel: RequestChannel<S> | BulkChannel<S>,
  handler: (call: Call, ...args: Parameters<S>) => unknown,
  owner: CallOwner,
): void {
  port.handle(channel.name, (event, ...args) => {
    // Throwing again, both from the catch block and from the promise, keeps an unexpected error
    // the same object for the caller.
    const failed = (error: unknown): unknown => {
      if (error instanceof BoundaryError) return answerExpectedFailure(port, event, error);
      throw error;
    };
    const dispatch = (call: Call): unknown => {
      try {
        const answer = handler(call, ...(args as Parameters<S>));
        // A handler may throw at once or reject later, and both end in `failed`. Promise.resolve
        // gives a bare thenable the `catch` it may lack; a plain value is answered without a
        // promise.
        return isThenable(answer) ? Promise.resolve(answer).catch(failed) : answer;
      } catch (error) {
        return failed(error);
      }
    };
    const refused = (error: unknown): unknown => answerInvalidArguments(port, event, channel.name, error);

    const run = (control: ControlRecord): unknown => {
      const call = callOf(port, event, control);
      try {
        checkArguments(channel, args);
      } catch (error) {
        return refused(error);
      }
      // Only bulk channels are searched for large texts. Without one the handler starts in this
      // same turn.
      const texts = channel.bulk ? findBulkTexts(args) : [];
      if (texts.length === 0) return dispatch(call);
      return checkBulkTexts(channel.name, texts, call).then(
        () => {
          // Checking took time, so the page or its rights may have gone since. What this callback
          // throws rejects the call and skips the callback below, which sees only failures of the
          // check itself.
          call.assertCurrent();
          return dispatch(call);
        },
        (error: unknown) => {
          if (isInvalidArguments(error)) return refused(error);
          throw error;
        },
      );
    };
    // The owner gets the arguments unchecked, since the checks run inside `run`.
    return owner(event, run, args);
  });
}

function reportFailedMessage(port: ChannelPort, event: MessageEvent, channel: string, error: unknown): void {
  // Describes an error that brings no envelope of its own, such as a plain Error from a listener.
  const fallback = {
    code: 'ipc_message_failed',
    category: 'internal',
    message: `The host could not handle ${channel}`,
    retryable: false,
    operationId: channelOperationId(channel),
    correlationId: createBoundaryCorrelationId(),
  } as const;
  port.reportBoundary?.(event, serializeBoundaryFailure(error, fallback, {}));
}

/**
 * Registers the listener of a one-way channel. A message with bad arguments is reported and
 * dropped; so is what the listener throws, since nobody waits for an answer.
 */
export function onTypedIpc<S extends Signature>(
  port: ChannelPort,
  channel: OneWayChannel<S>,
  handler: (call: Call, ...args: Parameters<S>) => unknown,
  owner: CallOwner,
): void {
  port.on(channel.name, (event, ...args) => {
    try {
      checkArguments(channel, args);
    } catch (error) {
      port.reportBoundary?.(event, serializeIpcValidationFailure(channel.name, error));
      return;
    }
    const failed = (error: unknown): void => reportFailedMessage(port, event, channel.name, error);
    try {
      const run = (control: ControlRecord): unknown =>
        handler(callOf(port, event, control), ...(args as Parameters<S>));
      const outcome = owner(event, run, args);
      // Without this an async listener's failure would be an unhandled rejection, as the catch
      // below sees only what is thrown at once.
      if (isThenable(outcome)) outcome.then(undefined, failed);
    } catch (error) {
      failed(error);
    }
  });
}

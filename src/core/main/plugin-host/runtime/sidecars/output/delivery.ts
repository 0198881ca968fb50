/*
 * Sends one page the events of its service processes: output chunks, exits and native states. Each
 * send runs in one wrapper, which turns a throw into a failure report and a false answer. Output
 * first passes the redaction bound to the process id, which may hold back a tail; the exit flushes
 * that tail, so the last text goes out before the exit event. Failed output also disposes of the
 * owner, while a failed exit or native state is just reported.
 */
import type { NativeProcessNotice } from '#contracts/plugin-api/native/results.ts';
import { createBoundaryCorrelationId, createBoundaryError } from '#contracts/shared/boundary/index.ts';
import { sendEvent } from '#contracts/shared/channels/host.ts';
import { pluginServiceProcessChannels } from '#contracts/shared/channels/plugins/processes.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import { flushServiceOutput, redactServiceOutput, type OutputStream } from './redaction.ts';

export interface ServiceDeliveryPorts {
  readonly sender: Page;
  readonly ownerId: string;
  readonly reportFailure: (failure: FailureInput) => void;
  /** Output could not be sent. */
  readonly disposeOwner: () => void;
}

const { onServiceOutput, onServiceExit } = pluginServiceProcessChannels;

function spawnFailure(exitCode: number) {
  return createBoundaryError(
    {
      code: 'service_spawn_failed',
      category: 'unavailable',
      message: 'Service process failed to start',
      retryable: false,
      operationId: 'service.process.exit',
      correlationId: createBoundaryCorrelationId(),
      details: { exitCode },
    },
    {},
  );
}

/** Tells a window what its processes do. Nothing here throws. */
export function createServiceProcessDelivery({ sender, ownerId, reportFailure, disposeOwner }: ServiceDeliveryPorts) {
  function attempt(operation: string, code: string, message: string, send: () => void): boolean {
    try {
      send();
      return true;
    } catch (error) {
      reportFailure({ ownerId, operationId: `service.process.${operation}`, code, message, error });
      return false;
    }
  }

  return Object.freeze({
    output(id: string, stream: OutputStream, text: string): boolean {
      const isSent = attempt(
        'output_delivery',
        'service_output_delivery_failed',
        'Service output delivery failed',
        () => {
          const chunk = redactServiceOutput(id, stream, text);
          // An empty chunk can mean that the whole text may be the beginning of a secret and is
          // held back. Nothing is sent then, yet the answer stays true.
          if (chunk !== '') sendEvent(sender, onServiceOutput, { id, stream, chunk });
        },
      );
      if (!isSent) disposeOwner();
      return isSent;
    },
    exit(id: string, code: number, error?: string): void {
      attempt('exit_delivery', 'service_exit_delivery_failed', 'Service exit delivery failed', () => {
        for (const held of flushServiceOutput(id)) sendEvent(sender, onServiceOutput, { id, ...held });
        // The test is for undefined, so even an empty error text brings the boundary error along.
        sendEvent(sender, onServiceExit, {
          id,
          code,
          ...(error !== undefined && { error, boundary: spawnFailure(code) }),
        });
      });
    },
    // Shares the exit channel, where the `nativeState` field tells it from an exit. A snapshot
    // without an exit code goes out as code 0.
    nativeState(id: string, nativeState: NativeProcessNotice): void {
      attempt('native_state_delivery', 'service_exit_delivery_failed', 'Native process state delivery failed', () =>
        sendEvent(sender, onServiceExit, { id, code: nativeState.snapshot.exitCode ?? 0, nativeState }),
      );
    },
  });
}

/** Starts a prepared process for a caller that may be gone by the time it runs. */
import type { NativeStartAnswer } from '#contracts/plugin-api/native/results.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import { createServiceProcessDelivery } from '../sidecars/output/delivery.ts';
import { PluginNativeRunError, type NativeOwner, type PreparedNativeOperation } from './contract.ts';
import type { SignedOutputContext } from './output/routing.ts';
import { signedStreamProjection } from './output/stream-projection.ts';
import type { NativeNoticeListener, PluginNativeProcesses } from './processes.ts';

export interface NativeCaller extends NativeOwner {
  /** Throws unless the principal still stands for the same plugin, installation and window. */
  readonly assertCurrent: () => void;
}

export interface StartDispatchPorts {
  readonly processes: PluginNativeProcesses;
  readonly output: SignedOutputContext;
  readonly onEffect: (pluginId: string) => void;
  readonly reportFailure: (failure: FailureInput) => void;
}

/**
 * Puts a projecting producer in place of stdout where one is needed, then starts. A refusal comes
 * before anything has been spawned.
 */
export async function dispatchSignedNativeStart<Answer>(
  input: SignedOutputContext & {
    readonly prepared: PreparedNativeOperation;
    readonly start: () => Promise<Answer>;
    readonly onEffect?: (pluginId: string) => void;
  },
): Promise<Answer> {
  const { prepared } = input;
  try {
    const projecting = signedStreamProjection(input, prepared.producers.stdout);
    if (projecting === 'refused')
      throw new PluginNativeRunError('native_profile_refused', 'a projected stream this host cannot project');
    // Must happen before `start`, which builds its sinks from these producers.
    if (projecting) prepared.producers.stdout = projecting;
    // An operation that isn't known counts as one with an effect. The report goes out before the
    // start, so it is made even if the start then fails.
    if (input.operation?.effect !== 'read') input.onEffect?.(input.pluginId);
  } catch (error) {
    await prepared.cleanup();
    throw error;
  }
  // Outside the try, because `start` takes over the cleanup of the preparation, also when it
  // fails.
  return await input.start();
}

/** Without a receipt id the window hears nothing. */
export function nativeStateDelivery(
  window: Page,
  receiptId: string | undefined,
  caller: NativeCaller,
  { reportFailure }: Pick<StartDispatchPorts, 'reportFailure'>,
): NativeNoticeListener | undefined {
  if (receiptId === undefined) return undefined;
  const delivery = createServiceProcessDelivery({
    sender: window,
    ownerId: 'main:native-processes',
    reportFailure,
    disposeOwner() {},
  });
  return (notice) => {
    try {
      // Asked for each notice, as the window may have changed hands since the start. A notice for
      // a former principal is dropped silently.
      caller.assertCurrent();
    } catch {
      return;
    }
    delivery.nativeState(receiptId, notice);
  };
}

/**
 * Checks the caller on both sides of the start, since spawning takes time.
 */
export async function dispatchNativeStartWithState(
  window: Page,
  receiptId: string | undefined,
  caller: NativeCaller,
  ports: StartDispatchPorts,
  prepared: PreparedNativeOperation,
): Promise<NativeStartAnswer> {
  const { ownerId, installationId } = caller;
  const { processes, output, onEffect } = ports;
  try {
    caller.assertCurrent();
  } catch (error) {
    // Nothing has taken over the preparation yet, so it must be given back here.
    await prepared.cleanup();
    throw error;
  }
  const start = () =>
    processes.start(ownerId, installationId, prepared, nativeStateDelivery(window, receiptId, caller, ports));
  const answer = await dispatchSignedNativeStart({ ...output, prepared, start, onEffect });
  try {
    caller.assertCurrent();
  } catch (error) {
    // The caller is gone and will never get the reference, so nobody else could stop this process.
    // If stopping fails too, both errors are reported together.
    await processes.stop(ownerId, installationId, answer.process).catch((failure: unknown) => {
      throw new AggregateError([error, failure], 'Native start publication and cleanup failed');
    });
    throw error;
  }
  // `stateEvents` is added only when a receipt id was given, which is also the condition for
  // sending notices.
  return receiptId === undefined ? answer : { ...answer, stateEvents: true };
}

/*
 * Lets a window ask whether a launch can be recorded, record a launch or the statements of a
 * running session, and cancel either. Both kinds of recording run through the manager's
 * recordOperation under an operation id sent by the window, and a cancel names that same id.
 * Finished recordings have their paths put back into the window's own spelling before they are
 * returned.
 */
import { debugChannels } from '#contracts/shared/channels/developer/debug.ts';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import type { DebugRecording } from '#contracts/shared/debug/recording.ts';
import { debugRecordingCapability, isProgramLaunch, unrecordable } from '../../developer/debug/recording/capability.ts';
import { recordCanonicalDebugLaunch } from '../../developer/debug/recording/recorded-launch.ts';
import { errorCode } from '../../filesystem/file-errors.ts';
import type { DebugIpcPorts } from './debug-ports.ts';
import type { WindowDebugging } from './window-debugging.ts';

/** Serves the "debug:record-" channels. A window that goes ends its recording, with its manager. */
export function registerDebugRecordingIpc(channels: ChannelRegistrar, ports: DebugIpcPorts): void {
  const { debuggingFor, prepareLaunch, execute, resolveExecutable } = ports;

  // A folder that is not open is an error here, not a reason for being unrecordable, so the
  // capability question rejects for it too.
  function openRoot(folder: string): string {
    const root = ports.workspaceRoot(ports.assertReadablePath(folder));
    if (root === null) throw new Error('Recording requires an exact open project root');
    return root;
  }

  channels.handle(debugChannels.debugRecordingCapability, async ({ page, signal }, given, folder) => {
    const root = openRoot(folder);
    // These two conditions are known without preparing the launch, so they are answered first, as
    // a reason the window can show.
    if (!execute) return unrecordable('recording_executor_unavailable');
    if (!isProgramLaunch(given)) return unrecordable('recording_requires_program_launch');
    try {
      const configuration = await prepareLaunch(page, given, root, signal);
      return await debugRecordingCapability(
        configuration,
        root,
        ports.adapters(root),
        execute,
        signal,
        resolveExecutable,
      );
    } catch (error) {
      // Only a missing adapter turns into an answer; other failures of the preparation reject the
      // call.
      if (errorCode(error) === 'NO_ADAPTER') return unrecordable('recording_adapter_unavailable');
      throw error;
    }
  });

  channels.handle(debugChannels.debugRecordLaunch, async (call, given, options, operationId, revision) => {
    const debugging = debuggingFor(call.page);
    const { manager } = debugging;
    // Spends the same kind of admission as an ordinary debug start. It stands outside the try
    // because a failed consume leaves nothing to release.
    const admission = manager.consumeStart(options.admissionId);
    try {
      const root = openRoot(options.cwd);
      debugging.noteRoot(options.cwd, root);
      // Covers three ways of becoming outdated: a cancelled admission, an aborted call, and a root
      // that no longer resolves to itself. The recorder receives it too, for checks during its own
      // work.
      const current = (): void => {
        admission.signal.throwIfAborted();
        if (call.signal.aborted || ports.workspaceRoot(root) !== root) throw new Error('Recording project changed');
      };
      const record = async (signal: AbortSignal): Promise<DebugRecording> => {
        current();
        const configuration = await prepareLaunch(call.page, debugging.withRealPaths(given), root, signal);
        // Preparing the launch takes time, in which the project may have been closed, so the check
        // is repeated before anything is recorded.
        current();
        if (!execute) throw new Error('Recording executor is unavailable');
        // The canonical root replaces the folder as sent, and serves as the project id as well.
        const launch = { manager, configuration, options: { ...options, cwd: root }, projectId: root, revision };
        return await recordCanonicalDebugLaunch({ ...launch, execute, signal, current, resolveExecutable });
      };
      // The await keeps the admission held until the recording has ended; without it the finally
      // block would release it at once.
      return respelled(await manager.recordOperation(operationId, record, admission.signal), debugging);
    } finally {
      admission.release();
    }
  });

  // The session already runs, so no admission is involved, and the root comes from the session
  // instead of the window.
  channels.handle(debugChannels.debugRecordStatements, async ({ page }, sessionId, operationId, revision) => {
    const debugging = debuggingFor(page);
    const { recording, root } = debugging.session(sessionId);
    const record = (signal: AbortSignal) => recording.record(root, revision, signal);
    return respelled(await debugging.manager.recordOperation(operationId, record), debugging);
  });

  channels.handle(debugChannels.debugCancelRecording, ({ page }, operationId) =>
    debuggingFor(page).manager.cancelRecording(operationId),
  );
}

/**
 * Copies the recording with its paths respelled and leaves the given one untouched. Each distinct
 * path is spelled once: a step and its three stack frames in one file make four lookups but a
 * single call to spell.
 */
function respelled(recording: DebugRecording, debugging: WindowDebugging): DebugRecording {
  const known = new Map<string, string>();
  const spelled = <Place extends { readonly filePath: string }>(place: Place): Place => {
    if (!known.has(place.filePath)) known.set(place.filePath, debugging.spell(place.filePath));
    return { ...place, filePath: known.get(place.filePath)! };
  };
  const steps = recording.steps.map((step) => spelled({ ...step, stack: step.stack.map(spelled) }));
  return { ...recording, projectId: debugging.spell(recording.projectId), steps };
}

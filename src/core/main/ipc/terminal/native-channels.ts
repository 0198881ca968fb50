/** The channels by which a window runs its plugins' commands and declared operations. */
import { pluginNativeOperation } from '#contracts/plugin-api/native/operations/materialisation.ts';
import { BoundaryError, createBoundaryCorrelationId, type BoundaryCategory } from '#contracts/shared/boundary/index.ts';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import {
  pluginNativeChannels as rows,
  textStreamProducerChannels as streams,
} from '#contracts/shared/channels/plugins/processes.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { PluginNativeRunError, type PreparedNativeOperation } from '../../plugin-host/runtime/native/contract.ts';
import { workingDirectoryOf } from '../../plugin-host/runtime/native/declaration.ts';
import { isSignedGitIndexCommit } from '../../plugin-host/runtime/native/launch/git-index-commit.ts';
import { scrubRootedNativeResult } from '../../plugin-host/runtime/native/output/fold.ts';
import { routeSignedNativeOutput, type SignedOutputContext } from '../../plugin-host/runtime/native/output/routing.ts';
import type { NativeTerminalLaunch } from '../../plugin-host/runtime/native/runner.ts';
import { dispatchNativeStartWithState, type NativeCaller } from '../../plugin-host/runtime/native/start-dispatch.ts';
import type { ProcessJoin } from '../../terminal/pty/contract.ts';
import { createPluginExecComposition } from './exec-composition.ts';
import { leasedPlace, nativePlaceOf, resolveIssuedCaller, resolveNativeCaller } from './native-caller.ts';
import type { NativeChannelPorts, TextStreamProducerPorts } from './native-contract.ts';

/**
 * Only these codes become boundary failures; an error with another code passes on unchanged.
 */
const CATEGORIES = new Map<string, BoundaryCategory>([
  ['process_capacity_exceeded', 'rate_limit'],
  ['secret_echo_detected', 'validation'],
]);

/**
 * Never returns, so it can end a promise chain as a `catch` handler without widening the type of
 * the answer. For example, 'process_capacity_exceeded' maps to 'rate_limit' and is marked
 * retryable, while 'secret_echo_detected' maps to 'validation' and is not.
 */
export function asBoundaryFailure(error: unknown): never {
  const category = error instanceof PluginNativeRunError && CATEGORIES.get(error.code);
  if (!category) throw error;
  const { code, message } = error;
  const correlationId = createBoundaryCorrelationId();
  throw new BoundaryError({
    code,
    message,
    category,
    retryable: category === 'rate_limit',
    operationId: 'plugin.process',
    correlationId,
  });
}

/**
 * `operation` is undefined when the manifest declares no such operation, so those who read it must
 * allow for that.
 */
function outputContext(
  ports: NativeChannelPorts,
  pluginId: string,
  toolId: string,
  operationId: string,
): SignedOutputContext {
  const { bundled, outputCatalogue, projector } = ports.nativeOutput;
  return {
    pluginId,
    operation: pluginNativeOperation(ports.manifestFor(pluginId), toolId, operationId)?.operation,
    // Looks the profile up when routing asks for it, not when the context is built, so the plugin
    // must still be current at that moment.
    resolve: (coordinate) => ports.nativeProfile(pluginId, coordinate),
    bundled: bundled(pluginId),
    outputCatalogue,
    projector: projector(),
  };
}

function registerRuns(channels: ChannelRegistrar, ports: NativeChannelPorts): void {
  const { jobs, runner, resources, textStreams } = ports;
  const commands = createPluginExecComposition(ports);
  channels.handle(rows.exec, ({ page }, command, args, cwd, options, principal, requestId) =>
    commands
      .exec(page, command, args, cwd ?? undefined, options ?? undefined, principal, requestId)
      .catch(asBoundaryFailure),
  );
  channels.handle(rows.execCancel, ({ page }, requestId, principal) => commands.cancel(page, requestId, principal));
  // Operations and commands share one table of jobs, so both cancel channels do the same. A plugin
  // that gives one id to a command and to an operation in the same page cancels both.
  channels.handle(rows.nativeCancel, ({ page }, runId, principal) => commands.cancel(page, runId, principal));

  channels.handle(rows.nativeRun, ({ page }, toolId, operationId, params, given, principal, runId) => {
    // The caller and the place are settled before a job exists, so a call refused here leaves
    // nothing to cancel.
    const caller = resolveNativeCaller(page, principal, ports);
    const { pluginId, ownerId, installationId } = caller;
    const { stdin, bindings, timeoutMs } = given ?? {};
    const place = nativePlaceOf(ports, page, principal, caller, given ?? {});
    const output = outputContext(ports, pluginId, toolId, operationId);
    // An operation that only reads reports no effect. One that is undeclared counts as having an
    // effect, because undefined is not 'read'.
    const beforeDispatch = (): unknown => output.operation?.effect === 'read' || ports.onDispatchedEffect(pluginId);
    const isCommit = isSignedGitIndexCommit(ports.manifestFor(pluginId), pluginId, toolId, operationId);
    const run = jobs.ownExec(page, pluginId, runId, async (signal) => {
      // The working directory is resolved as an argument, so a folder that is refused throws
      // before `attributeCommit` is called. This must come before the run, since it is asked
      // before the index is committed.
      const finishCommit = isCommit
        ? await ports.attributeCommit(
            page,
            workingDirectoryOf({ cwd: 'bound-root' }, place)!,
            signal,
            caller.assertCurrent,
          )
        : null;
      const result = await runner.run({
        ...caller,
        ...place,
        toolId,
        operationId,
        params,
        stdin,
        bindings,
        timeoutMs,
        signal,
        beforeDispatch,
      });
      // Runs before the currency check below, so the attribution is closed even if the plugin went
      // away while the commit ran. Only exit code 0 counts as success.
      await finishCommit?.(result.exitCode === 0);
      // Before anything is routed: the profile of a plugin that has gone would read as none.
      if (result.terminationCode !== 'cancelled') caller.assertCurrent();
      const routed = await routeSignedNativeOutput(
        {
          ...output,
          bindings,
          env: ports.entityEnvironment(),
          readResource: (ref) => resources.read(ownerId, ref, installationId),
          closeResource(ref) {
            // Both registries are told to close the same ref, but they take their arguments in
            // different orders: here the ref comes before the installation id, in the streams
            // after it.
            resources.close(ownerId, ref, installationId);
            textStreams.close(ownerId, installationId, ref);
          },
        },
        result,
      );
      // Folding comes after routing, so that it covers the routed result as a whole and not just
      // the raw output.
      return place.foldOutput ? scrubRootedNativeResult(routed, place.foldOutput, output.operation ?? {}) : routed;
    });
    return run.catch(asBoundaryFailure);
  });

  channels.handle(rows.nativePrepareTerminal, ({ page }, toolId, operationId, params, given, principal) => {
    const caller = resolveNativeCaller(page, principal, ports);
    const { bindings, lease } = given ?? {};
    // The job has no request id, so `cancelExec` cannot match it; it ends early only through the
    // window's room or a wider `cancelAll`.
    return jobs.ownExec(page, caller.pluginId, undefined, async (signal) => {
      // Opened outside the `try`: if this fails there is no session to notify. With a lease, any
      // `cwd` or `location` in the request is left unread.
      const leased = lease && (await ports.openLeaseSession(caller, lease));
      try {
        const place = leased
          ? leasedPlace(leased.cwd, ports.homeDirectory)
          : nativePlaceOf(ports, page, principal, caller, given ?? {});
        const launch = await runner.prepareTerminalLaunch({
          ...caller,
          ...place,
          toolId,
          operationId,
          params,
          bindings,
          signal,
        });
        const prepared = leased ? inLease(launch, leased.processJoin) : launch;
        // The launch stays with the host under this owner and plugin; the window receives only the
        // token and `backgroundOnClose`.
        const runToken = ports.terminalLaunches.prepare(caller.ownerId, caller.pluginId, prepared);
        return { runToken, backgroundOnClose: launch.backgroundOnClose };
      } catch (error) {
        // Tells the lease that its program will not come, then passes the original error on.
        leased?.processJoin.spawnFailed?.(error);
        throw error;
      }
    });
  });
}

/** A launch that nobody redeems must not keep the lease waiting for its program. */
function inLease(launch: NativeTerminalLaunch, processJoin: ProcessJoin): NativeTerminalLaunch {
  // `finally` notifies the lease even when the release itself fails, and still lets that failure
  // through.
  const release = (): Promise<void> =>
    launch.release().finally(() => processJoin.spawnFailed?.(new Error('the launch was released')));
  return { ...launch, processJoin, release };
}

function registerLongProcesses(channels: ChannelRegistrar, ports: NativeChannelPorts): void {
  const { processes, reportFailure, onDispatchedEffect: onEffect } = ports;
  channels.handle(rows.nativeStart, ({ page }, toolId, operationId, params, given, principal, receiptId) => {
    const caller: NativeCaller = resolveNativeCaller(page, principal, ports);
    const { pluginId } = caller;
    const { stdin, bindings, lease } = given ?? {};
    // An extra condition for plugins whose profile requires a signature. The answer is not used:
    // what counts is that it throws for a principal that may not do this.
    if (ports.nativeProfile(pluginId, 'process.exec').requiresSignature) ports.authorizeService(page, principal);
    const start = ports.jobs.ownExec(page, pluginId, undefined, async (signal) => {
      const leased = lease && (await ports.verifyLease(caller, lease));
      let released: Promise<unknown> | undefined;
      // The first call stores its promise and later calls share it, so a lease is released at most
      // once however many paths lead here. `Promise.try` turns a synchronous throw into a
      // rejection, which is then swallowed, so awaiting this cannot hide another error.
      const releaseLease = (): Promise<unknown> =>
        (released ??= Promise.try(() => leased?.release()).catch(() => undefined));
      let prepared: PreparedNativeOperation;
      try {
        const place = leased
          ? leasedPlace(leased.directory, ports.homeDirectory)
          : nativePlaceOf(ports, page, principal, caller, given ?? {});
        prepared = await ports.runner.prepare({
          ...caller,
          ...place,
          toolId,
          operationId,
          params,
          stdin,
          bindings,
          signal,
        });
      } catch (error) {
        // No prepared operation exists yet whose cleanup could give the lease back, so it is done
        // here.
        await releaseLease();
        throw error;
      }
      const output = outputContext(ports, pluginId, toolId, operationId);
      // From here the lease is released by the operation's cleanup, and only after that cleanup
      // has settled, because the process works in the leased directory. A failed cleanup still
      // releases it.
      const withLease = { ...prepared, cleanup: () => prepared.cleanup().finally(releaseLease) };
      return await dispatchNativeStartWithState(
        page,
        receiptId,
        caller,
        { processes, output, onEffect, reportFailure },
        withLease,
      );
    });
    return start.catch(asBoundaryFailure);
  });

  // Gives the leading arguments of the registry's methods, and authorises the principal anew for
  // each call instead of relying on the check made at the start.
  const holder = (page: Page, principal: PluginPrincipal): [ownerId: string, installationId: string] => {
    const { ownerId, installationId } = resolveNativeCaller(page, principal, ports);
    return [ownerId, installationId];
  };
  channels.handle(rows.nativeWrite, ({ page }, ref, revision, text, principal) =>
    processes.write(...holder(page, principal), ref, revision, text),
  );
  channels.handle(rows.nativeCloseInput, ({ page }, ref, revision, principal) =>
    processes.closeInput(...holder(page, principal), ref, revision),
  );
  channels.handle(rows.nativeWatch, ({ page }, ref, revision, principal) =>
    processes.watch(...holder(page, principal), ref, revision),
  );
  // Uses the weaker check, unlike the channels above: a plugin that may no longer run commands can
  // still stop a process it holds.
  channels.handle(rows.nativeStop, ({ page }, ref, principal) => {
    const { ownerId, installationId } = resolveIssuedCaller(page, principal, ports);
    return processes.stop(ownerId, installationId, ref);
  });
}

export function registerProcessIpc(channels: ChannelRegistrar, ports: NativeChannelPorts): void {
  registerRuns(channels, ports);
  registerLongProcesses(channels, ports);
}

/**
 * Needs only the ports for callers and text streams, so it can be registered apart from the
 * process channels.
 */
export function registerTextStreamProducerIpc(
  channels: Pick<ChannelRegistrar, 'handle'>,
  ports: TextStreamProducerPorts,
): void {
  const { textStreams, sealText } = ports;
  // The owner and installation come from the window and principal, not from the arguments of the
  // request, so a ref is looked up only among the caller's own streams.
  const holder = (page: Page, principal: PluginPrincipal): [ownerId: string, installationId: string] => {
    const { ownerId, installationId } = resolveIssuedCaller(page, principal, ports);
    return [ownerId, installationId];
  };
  channels.handle(streams.textStreamCreate, ({ page }, declaration, principal) =>
    textStreams.create(...holder(page, principal), declaration),
  );
  channels.handle(streams.textStreamAppend, ({ page }, ref, text, principal) =>
    textStreams.append(...holder(page, principal), ref, text),
  );
  channels.handle(streams.textStreamEnd, ({ page }, ref, principal) =>
    textStreams.endOwned(...holder(page, principal), ref),
  );
  channels.handle(
    streams.textStreamFail,
    ({ page }, ref, principal) => void textStreams.failOwned(...holder(page, principal), ref),
  );
  channels.handle(streams.textStreamSnapshot, ({ page }, ref, principal) => {
    // Resolved first, so a caller that is refused gets that refusal whether or not this host can
    // seal text.
    const owner = holder(page, principal);
    if (!sealText) throw new Error('text_stream_snapshot_unavailable: this host seals no text');
    const { text, droppedBytes } = textStreams.retainedText(...owner, ref);
    // The notice is sealed along with the text, so a reader can tell that the start is missing.
    // With 120 dropped bytes the text begins with the line '[… 120 bytes dropped]'; with 0 it is
    // sealed as it stands.
    return sealText(...owner, droppedBytes > 0 ? `[… ${droppedBytes} bytes dropped]\n${text}` : text);
  });
}

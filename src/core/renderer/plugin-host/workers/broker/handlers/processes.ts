/*
 * Runs commands and declared operations to their end, and starts, feeds and stops processes that
 * go on. Runs to the end share a wrapper that reserves an output beforehand and cancels the
 * reservation afterwards, with publication in between. Processes that go on are reached by a ref
 * or by what the start returned. Results are checked for an abort before they are published.
 */
import type { NativeRunOptions } from '#contracts/plugin-api/workers/argument-primitives/native-calls.ts';
import {
  reserveNativeOutput,
  publishNativeOutput,
  publishSignedNativeOutput,
  resolveNativeEntityBindings,
} from '../../bridges/native-output.ts';
import type { OutputReservation } from '../../bridges/protected-texts.ts';
import type { ProcessPayload } from '../../bridges/sidecar-calls.ts';
import { portOf, type BrokerCall, type BrokerHandlers } from '../contract.ts';

/** The host checks them again, against the operation's declaration. */
export function nativeOptionsForHost({ host }: BrokerCall, options: { readonly bindings?: unknown }): NativeRunOptions {
  // Resolved against this host's refs. The result comes last in the spread below and so replaces
  // the plugin's own bindings; an absent one adds no key.
  const bindings = resolveNativeEntityBindings(host.refs, options.bindings);
  return { ...options, ...(bindings && { bindings }) } as NativeRunOptions;
}

async function withOutput(
  { host, manifest }: BrokerCall,
  operation: string | undefined,
  viewId: string | undefined,
  run: (output: OutputReservation | null) => Promise<unknown>,
): Promise<unknown> {
  // Reserved before the run starts, so a throw here means that nothing was run. It may be null,
  // and the run then goes ahead with null.
  const output = reserveNativeOutput(host.refs, manifest.id, operation, viewId, host.views, host.nativeOutputCatalogue);
  try {
    // The await matters: without it, the finally block would cancel the reservation while the
    // command was still running.
    return await run(output);
  } finally {
    // Reached after success too, so cancel follows a publication as well as a failure.
    output?.reservation.cancel();
  }
}

/**
 * Run and cancel must build the same id: plugin 'demo' with request '7' gives 'demo-native-7' in
 * both.
 */
const nativeRunId = ({ manifest }: BrokerCall, requestId: string): string => `${manifest.id}-native-${requestId}`;

/** Commands that run to their end, declared operations, and processes that go on. */
export const processes: BrokerHandlers = {
  'exec.run': (call, args) =>
    withOutput(call, args[3]?.operation, args[3]?.outputView, async (output) => {
      const [command, commandArguments, cwd, options, requestId] = args;
      const result = await portOf(call, 'processes').run(command, commandArguments, cwd, options, requestId);
      // A result that comes after the abort is not published; the throw passes through withOutput,
      // which cancels the reservation.
      call.effect?.signal.throwIfAborted();
      return publishNativeOutput(call.host.refs, output, call.host.views, result);
    }),
  'exec.cancel': (call, [requestId]) => portOf(call, 'processes').cancel(requestId),

  'native.run'(call, [tool, operation, params, given, requestId]) {
    // The view is needed only for the reservation, so it is taken out of the options that go to
    // the host.
    const { outputView, ...options } = given ?? {};
    return withOutput(call, operation, outputView, async (output) => {
      const { api, host, principal } = call;
      // Without a request id the run gets no id, and native.cancel has nothing to name it by.
      const runId = requestId === undefined ? undefined : nativeRunId(call, requestId);
      const result = await api.nativeRun(
        tool,
        operation,
        params,
        nativeOptionsForHost(call, options),
        principal,
        runId,
      );
      call.effect?.signal.throwIfAborted();
      return publishSignedNativeOutput(host.refs, output, host.views, result);
    });
  },
  'native.cancel': (call, [requestId]) => call.api.nativeCancel(nativeRunId(call, requestId), call.principal),
  async 'native.start'(call, [tool, operation, params, options]) {
    const { api, principal, effect } = call;
    const wire = nativeOptionsForHost(call, options ?? {});
    // The call's own id is used where there is one; a random one stands in when the call has no
    // effect.
    const requestId = effect?.requestId ?? crypto.randomUUID();
    const started = await portOf(call, 'processes').startNative(requestId, tool, operation, params, wire);
    // Nobody would get its ref.
    if (effect?.signal.aborted) await api.nativeStop(started.process, principal);
    return started;
  },
  'native.write': ({ api, principal }, args) => api.nativeWrite(...args, principal),
  'native.closeInput': ({ api, principal }, args) => api.nativeCloseInput(...args, principal),
  'native.watch': ({ api, principal }, args) => api.nativeWatch(...args, principal),
  'native.stop': ({ api, principal }, args) => api.nativeStop(...args, principal),

  async 'process.start'(call, [command, args, options]) {
    const bridge = portOf(call, 'processes');
    const { refs } = call.host;
    // The ref is minted before the start because the bridge starts the process under the ref's
    // handle. Its onClose ties the two together, so that closing the ref stops the process.
    const { handle, dto } = refs.mint<ProcessPayload>('ProcessRef', (handle, revision) => ({
      dto: { handle, revision },
      payload: { sidecarId: options?.sidecar },
      onClose: () => bridge.stop(handle),
    }));
    try {
      await bridge.start(handle, command, args, options ?? {});
      // An abort during the start takes the same path as a failed start.
      call.effect?.signal.throwIfAborted();
      return dto;
    } catch (error) {
      // The ref existed before the start, so it must be closed here, or it would remain for a
      // process that the plugin never heard of.
      refs.close('ProcessRef', handle);
      throw error;
    }
  },
  // A process may end by itself a moment before its stop arrives, so a ref that has gone is no fault here.
  async 'process.stop'(call, [ref]) {
    const bridge = portOf(call, 'processes');
    // Without a record there is nothing to stop and the call ends quietly. Otherwise the stop is
    // awaited, so its failure reaches the plugin.
    const record = call.host.refs.release('ProcessRef', ref);
    if (record) await bridge.stop(record.handle);
  },
};

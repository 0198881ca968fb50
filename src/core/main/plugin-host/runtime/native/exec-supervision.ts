import type { NativeRunResult } from '#contracts/plugin-api/native/results.ts';
import { PluginSecretSinkLease } from '../../../platform/process/secret-sink.ts';
import { OUTPUT_STREAMS } from '../sidecars/output/redaction.ts';
import {
  PluginNativeRunError,
  type NativeRequest,
  type NativeRunnerPorts,
  type OutputName,
  type PreparedNativeOperation,
} from './contract.ts';
import { resolvePluginNativeExecLaunch, watchDeadline, type ExecTurn } from './launch/exec-turns.ts';
import { sinkFor, type OutputSink } from './output/sinks.ts';
import { NativeSupervision, spoilsOutput } from './supervision.ts';

/** JSON can spell a secret in ways that its bytes don't show. */
function holdsSecret(value: unknown, secrets: readonly string[]): boolean {
  const lease = new PluginSecretSinkLease(secrets);
  try {
    return lease.contains(JSON.stringify(value));
  } finally {
    lease.dispose();
  }
}

/**
 * Runs a prepared operation to its end. The turn goes back as soon as the program has started; the prepared launch
 * stays the caller's to clean up. A run that was cut short is a result; one that never ran, or told a secret, throws.
 */
export async function supervisePluginNativeExec(
  ports: NativeRunnerPorts,
  request: NativeRequest,
  prepared: PreparedNativeOperation,
  turn: ExecTurn,
): Promise<NativeRunResult> {
  const { ownerId, installationId, signal } = request;
  const { command, argv, operation, producers } = prepared;
  const launch = await resolvePluginNativeExecLaunch(command, argv, prepared.launch.env, signal, turn, ports.now);
  const sealed: unknown[] = [];
  const sinkOf = (name: OutputName): OutputSink =>
    sinkFor(name, operation[name], producers[name], async (chunks) => {
      const ref = await ports.resources.seal(ownerId, installationId, chunks, name);
      sealed.push(ref);
      return ref;
    });
  const sinks = { stdout: sinkOf('stdout'), stderr: sinkOf('stderr') };
  let run: NativeSupervision;
  try {
    run = new NativeSupervision({ spawn: ports.spawn, launch, prepared, sinks, isLong: false });
  } catch (error) {
    turn.release();
    throw error;
  }
  const unwatch = watchDeadline(signal, turn.deadlineAt - ports.now(), (code) => run.stop(code));
  if (signal.aborted) run.stop('cancelled');
  await run.child.started;
  turn.release();
  const end = await run.ended.finally(unwatch);
  const { terminationCode } = end;
  try {
    if (terminationCode === 'spawn_failed' || terminationCode === 'secret_echo_detected') {
      throw new PluginNativeRunError(terminationCode);
    }
    if (spoilsOutput(terminationCode) || terminationCode === 'cancelled') return { ...end, stdout: null, stderr: null };
    // A tool that failed owes no well-formed output, and its other stream says why.
    const finish = (name: OutputName): Promise<unknown> =>
      end.exitCode === 0 ? sinks[name].finish() : sinks[name].finish().catch(() => null);
    const outputs = { stdout: await finish('stdout'), stderr: await finish('stderr') };
    if (holdsSecret(outputs, prepared.secrets)) throw new PluginNativeRunError('secret_echo_detected');
    request.assertCurrent?.();
    sealed.length = 0;
    prepared.publish();
    for (const name of OUTPUT_STREAMS) {
      if (producers[name] && outputs[name] === null)
        ports.textStreams.close(ownerId, installationId, producers[name].ref);
    }
    return { ...end, ...outputs };
  } finally {
    for (const name of OUTPUT_STREAMS) sinks[name].discard(terminationCode);
    for (const ref of sealed) ports.resources.close(ownerId, ref, installationId);
  }
}

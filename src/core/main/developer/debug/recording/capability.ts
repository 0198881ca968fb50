/*
 * Decides whether a launch can be recorded and which provider would do it. The launch's form is
 * checked first, then its adapter is chosen, and only then are programs run to ask for their
 * versions. A refusal found here is returned as a reason; a rejection from running or resolving a
 * program passes to the caller.
 */
import { isAbsolute } from 'node:path';
import type {
  DebugRecordingCapability,
  DebugRecordingProvider,
  DebugRecordingRefusal,
} from '#contracts/shared/debug/recording.ts';
import { TEST_TOKEN_FIELD, type DebugLaunchConfiguration } from '#contracts/shared/debug/records.ts';
import type { ConfiguredDebugAdapter } from '#contracts/shared/settings/snapshot.ts';
import { JS_DEBUG_ADAPTER_ID } from '#core/shared/developer/default-debug-adapters.ts';
import type { ExecuteProcess } from '../../../platform/process/process-execution.ts';
import { selectDebugAdapter } from '../launch/adapter-choice.ts';
import { RECORDING_PROBE_TIMEOUT_MS } from '../limits.ts';

/** Finds a program among the person's tools. */
export type ResolveExecutable = (name: string) => string | null | Promise<string | null>;

type Probe = (program: string, args: readonly string[]) => ReturnType<ExecuteProcess>;

/**
 * Prints only two numbers, such as `3.12`, while Node answers with three, such as `20.11.1`; one
 * pattern below reads both.
 */
const PYTHON_VERSION = 'import sys; print("%d.%d" % sys.version_info[:2])';

const available = (provider: DebugRecordingProvider): DebugRecordingCapability => ({
  available: true,
  provider,
  reason: null,
});

export function unrecordable(reason: DebugRecordingRefusal): DebugRecordingCapability {
  return { available: false, provider: null, reason };
}

export function isProgramLaunch(configuration: DebugLaunchConfiguration): boolean {
  const { request, program } = configuration;
  // Attaching, a launch that carries a test token, and one without a program path, such as a
  // Python module, all fail this.
  return request === 'launch' && configuration[TEST_TOKEN_FIELD] === undefined && typeof program === 'string';
}

/** Whether a prepared launch can be recorded, and by whom. It runs the launch's interpreter to ask for its version. */
export async function debugRecordingCapability(
  configuration: DebugLaunchConfiguration,
  root: string,
  adapters: readonly ConfiguredDebugAdapter[],
  execute: ExecuteProcess,
  signal: AbortSignal,
  resolveExecutable: ResolveExecutable = () => null,
): Promise<DebugRecordingCapability> {
  if (!isProgramLaunch(configuration)) return unrecordable('recording_requires_program_launch');
  let adapterId: string;
  try {
    adapterId = selectDebugAdapter(adapters, configuration).id;
  } catch {
    return unrecordable('recording_adapter_unavailable');
  }
  // Ties each version query to the project's root, the caller's signal and a time limit, so a
  // program that hangs cannot hold up the answer.
  const probe: Probe = (program, args) =>
    execute(program, args, { cwd: root, signal, timeoutMs: RECORDING_PROBE_TIMEOUT_MS });
  if (adapterId === 'debugpy') return await runtimeCapability('python-monitoring', configuration.python, probe);
  if (adapterId === JS_DEBUG_ADAPTER_ID)
    return await runtimeCapability('js-debug', configuration.runtimeExecutable, probe);
  return adapterId === 'codelldb'
    ? await rrCapability(probe, resolveExecutable)
    : unrecordable('recording_adapter_unsupported');
}

async function runtimeCapability(
  provider: 'python-monitoring' | 'js-debug',
  runtime: unknown,
  probe: Probe,
): Promise<DebugRecordingCapability> {
  // A bare name such as `python` is refused rather than looked up, so the version asked for is
  // that of the interpreter the launch names.
  if (typeof runtime !== 'string' || !isAbsolute(runtime)) return unrecordable('recording_runtime_not_selected');
  const isPython = provider === 'python-monitoring';
  const { code, stdout } = await probe(runtime, isPython ? ['-c', PYTHON_VERSION] : ['-p', 'process.versions.node']);
  if (code !== 0) return unrecordable('recording_runtime_unavailable');
  // The leading comma skips the whole match. Output that does not fit, such as a version with a
  // suffix, leaves both numbers undefined and is refused below.
  const [, major, minor] = /^(\d+)\.(\d+)(?:\.\d+)?$/.exec(stdout.trim())?.map(Number) ?? [];
  if (major === undefined || minor === undefined) return unrecordable('recording_runtime_unverified');
  // The Python recorder uses `sys.monitoring`, which arrived in 3.12. Compared as numbers, 3.9
  // fails and 3.12 and 4.0 pass. For Node a readable version is enough.
  const canMonitor = major > 3 || (major === 3 && minor >= 12);
  return isPython && !canMonitor ? unrecordable('recording_requires_python_312') : available(provider);
}

async function rrCapability(probe: Probe, resolveExecutable: ResolveExecutable): Promise<DebugRecordingCapability> {
  if (process.platform !== 'linux') return unrecordable('rr_requires_linux');
  const [rrPath, gdbPath] = [await resolveExecutable('rr'), await resolveExecutable('gdb')];
  if (!rrPath || !gdbPath) return unrecordable('rr_or_gdb_missing');
  const [rr, gdb] = await Promise.all([probe(rrPath, ['--version']), probe(gdbPath, ['--version'])]);
  // A clean exit is not enough, since another program could bear the same name; the output has to
  // name the tool. For rr both streams are searched, for GDB only stdout.
  const isRr = rr.code === 0 && /rr version/i.test(`${rr.stdout}\n${rr.stderr}`);
  return isRr && gdb.code === 0 && /GNU gdb/i.test(gdb.stdout) ? available('rr') : unrecordable('rr_tools_unverified');
}

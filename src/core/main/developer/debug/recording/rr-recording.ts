/*
 * Runs rr twice over one trace: first to record the program while a timer watches the size on
 * disk, then to replay it under GDB with a script that notes the steps. The rr executable is
 * hashed before the first run and again before the second, and both digests must agree. Nothing is
 * returned: the steps land in the artifacts, which the caller prepares beforehand and reads
 * afterwards.
 */
import { createHash } from 'node:crypto';
import { realpath } from 'node:fs/promises';
import { isAbsolute, join, resolve } from 'node:path';
import type { DebugLaunchConfiguration } from '#contracts/shared/debug/records.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { errorCode, isNotFound } from '../../../filesystem/file-errors.ts';
import { readAuthorizedFileBounded } from '../../../filesystem/reads/authorized-read.ts';
import type { Environment } from '../../../platform/process/environment.ts';
import type { ExecuteProcess } from '../../../platform/process/process-execution.ts';
import { MAX_RECORDING_TOOL_BYTES, RECORDING_RUN_MS, TRACE_CHECK_MS } from '../limits.ts';
import { directoryBytes, type DebugRecordingArtifacts } from './artifacts.ts';
import type { ResolveExecutable } from './capability.ts';
import { GDB_RECORDER } from './recorder-scripts.ts';

/**
 * The real path of the executable, with the SHA-256 of its content in hex.
 */
export interface RrTool {
  readonly path: string;
  readonly digest: string;
}

export async function captureRrRecordingTool(file: string): Promise<RrTool> {
  const invalid = (): Error => new Error('recording_tool_path_invalid');
  if (!isAbsolute(file)) throw invalid();
  // Links are resolved first, so the digest belongs to the very file that is run later.
  const path = await realpath(file);
  // The bounded read may open this one path; a request for another one throws.
  const authorize = (asked: string): string => {
    if (asked !== path) throw invalid();
    return path;
  };
  const { bytes } = await readAuthorizedFileBounded(path, authorize, MAX_RECORDING_TOOL_BYTES);
  return { path, digest: createHash('sha256').update(bytes).digest('hex') };
}

export interface RrPorts {
  readonly execute: ExecuteProcess;
  readonly resolveExecutable: ResolveExecutable;
  /**
   * Called before each of the two runs. Its result is ignored, so only a throw stops the work.
   */
  readonly current: () => void;
}

/** Records a built program with rr, and has GDB write the steps of its replay into the artifacts. */
export async function recordWithRr(
  { program, args, cwd, env }: DebugLaunchConfiguration,
  artifacts: DebugRecordingArtifacts,
  { execute, resolveExecutable, current }: RrPorts,
  signal: AbortSignal,
): Promise<void> {
  const [rrPath, gdb] = [await resolveExecutable('rr'), await resolveExecutable('gdb')];
  if (!rrPath || !gdb) throw new Error('rr_or_gdb_missing');
  const rr = await captureRrRecordingTool(rrPath);
  const { root, directory } = artifacts;
  const trace = join(directory, 'trace');
  // A relative `cwd` is taken from the project root: `sub` under `/w` gives `/w/sub`, and a
  // missing one gives `/w`.
  const options = {
    cwd: resolve(root, typeof cwd === 'string' ? cwd : ''),
    env: env as Environment,
    requirePhysicalClose: true,
  };
  current();

  // A trace grows by hundreds of megabytes in a minute.
  const tooLarge = new AbortController();
  // A path that isn't found is tolerated, as the trace may not exist yet. Any other error, such as
  // a spent budget, aborts the recording.
  const watch = setInterval(() => {
    directoryBytes(directory).catch((error: unknown) => (isNotFound(error) ? undefined : tooLarge.abort(error)));
  }, TRACE_CHECK_MS);
  const running = AbortSignal.any([signal, tooLarge.signal]);
  // The program is resolved against the root, not against `cwd`. Arguments that aren't a list are
  // dropped.
  const command = [resolve(root, String(program)), ...(Array.isArray(args) ? args.map(String) : [])];
  // The exit code is the program's own, and a crash is worth recording.
  const recorded = await execute(rr.path, ['record', '-o', trace, ...command], {
    ...options,
    signal: running,
    timeoutMs: RECORDING_RUN_MS / 2,
  }).finally(() => clearInterval(watch));
  // Must come before the trace is judged, so that a cancelled or oversized run is reported with
  // its own reason.
  running.throwIfAborted();
  const failure = (stderr: string): Error => new Error(t('debug.recordingToolFailed', { reason: firstLine(stderr) }));
  // Measures once more, since the trace may have grown after the timer's last look. No trace at
  // all means that recording never began, and rr's stderr tells why.
  await directoryBytes(trace).catch((error: unknown) => {
    throw errorCode(error) === 'ENOENT' ? failure(recorded.stderr) : error;
  });

  // Only the rr that wrote a trace can replay it.
  if ((await captureRrRecordingTool(rr.path)).digest !== rr.digest) throw new Error('recording_tool_path_invalid');
  const script = await artifacts.writePythonScript(GDB_RECORDER, {});
  current();
  // Keeps the user's GDB settings out of the replay: `-nx` skips init files, and `-iex` turns
  // auto-loading off before a program is loaded. `-batch` makes GDB exit after the script.
  const debuggerArguments = ['-nx', '-batch', '-iex', 'set auto-load off', '-x', script];
  const replayed = await execute(rr.path, ['replay', '-d', gdb, trace, '--', ...debuggerArguments], {
    ...options,
    signal,
    timeoutMs: RECORDING_RUN_MS,
  });
  // Comes before the exit code is read, so a cancelled replay isn't reported as a tool failure.
  signal.throwIfAborted();
  // Minus one is the time limit, up to which the steps are good.
  if (replayed.code > 0) throw failure(recorded.code === 0 ? replayed.stderr : recorded.stderr || replayed.stderr);
}

/**
 * Empty output gives an empty string, because splitting it still yields one element.
 */
function firstLine(output: string): string {
  return output.trim().split('\n', 1)[0]!;
}

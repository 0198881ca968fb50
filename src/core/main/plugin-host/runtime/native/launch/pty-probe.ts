/** For a tool that tells something only to a terminal: types one line into it, and captures what it shows. */
import type { ExecOptions } from '#contracts/plugin-api/workers/argument-primitives/process-calls.ts';
import { ABORTED, type ExecutionOptions, type ExecutionResult } from '../../../../platform/process/execution.ts';
import type { PtyBackend } from '../../../../terminal/pty/contract.ts';
import { FORCED_KILL_JOIN_MS, MAX_PTY_PROBE_CHARS, PTY_PROBE_DEFAULTS } from '../limits.ts';
import { watchDeadline } from './exec-turns.ts';

/** A program that still runs when the capture ends is stopped, and counts as having done well. */
export async function runPtyProbe(
  start: (size: { cols: number; rows: number }) => Promise<PtyBackend>,
  probe: NonNullable<ExecOptions['pty']>,
  { signal = new AbortController().signal, timeoutMs = Infinity }: ExecutionOptions,
): Promise<ExecutionResult> {
  const { input, inputDelayMs, submitDelayMs, captureMs, cols, rows } = { ...PTY_PROBE_DEFAULTS, ...probe };
  let pty: PtyBackend;
  try {
    pty = await start({ cols, rows });
  } catch (error) {
    return { code: -1, stdout: '', stderr: (error as Error).message };
  }
  const { promise, resolve } = Promise.withResolvers<Omit<ExecutionResult, 'stdout'>>();
  const stop = (stderr: string): void => resolve({ code: -1, stderr });
  let stdout = '';
  pty.onData((text) => (stdout.length > MAX_PTY_PROBE_CHARS ? stop('stdout maxBuffer exceeded') : (stdout += text)));
  pty.onExit((code) => resolve({ code, stderr: '' }));
  // A program that takes no input any more is about to tell its exit.
  const type = (text: string): void => void Promise.try(() => text && pty.write(text)).catch(() => undefined);
  const timers = [
    setTimeout(type, inputDelayMs, input),
    setTimeout(type, inputDelayMs + submitDelayMs, input && '\r'),
    setTimeout(resolve, inputDelayMs + submitDelayMs + captureMs, { code: 0, stderr: '' }),
  ];
  const unwatch = watchDeadline(signal, timeoutMs, (code) =>
    stop(code === 'timeout' ? `timed out after ${timeoutMs} ms` : ABORTED),
  );
  if (signal.aborted) stop(ABORTED);
  const end = await promise;
  for (const timer of timers) clearTimeout(timer);
  unwatch();
  const captured = { ...end, stdout };
  pty.kill();
  return await pty.waitForExit(FORCED_KILL_JOIN_MS).then(
    () => captured,
    (error: Error) => ({ ...captured, code: -1, stderr: error.message }),
  );
}

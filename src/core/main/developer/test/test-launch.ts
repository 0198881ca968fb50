/** What a redeemed token gives to a terminal, or to the debugger. */
import path from 'node:path';
import { MAX_TEST_OUTPUT_CHARS } from '#contracts/shared/developer/test/limits.ts';
import type { TestRunnerId } from '#contracts/shared/developer/test/runs.ts';
import { fileError } from '../../filesystem/file-errors.ts';
import type { TestDebugLaunch } from '../debug/contract.ts';
import type { PreparedTest, PreparedTestLaunch } from './contract.ts';
import { waitForExit } from './reports/report-owner.ts';

/** A test must not run out of time at a breakpoint. Jest ignores a limit of 0. */
const DEBUG_ARGUMENTS: Partial<Record<TestRunnerId, readonly string[]>> = {
  pytest: [],
  jest: ['--runInBand', '--testTimeout=86400000'],
  playwright: ['--headed', '--workers=1', '--timeout=0'],
  vitest: ['--pool=threads', '--testTimeout=0'],
};

/**
 * Turns a prepared test into a launch. The stop function and hasEnded live in this closure, where
 * the owner's cleanup, the output observer and the spawning side all reach them.
 */
export function launchOf(test: PreparedTest): PreparedTestLaunch {
  const { source, owner } = test;
  const { command, args, cwd } = test.plan.process;
  let stop: (() => unknown) | undefined;
  let hasEnded = false;
  // For a process that never started or was disposed of: waiters get -1, while test.exitCode stays
  // as it was.
  const end = (): void => {
    hasEnded = true;
    test.resolveExit(-1);
  };
  // The owner calls this before it removes the folder. The stream is closed first, so output that
  // arrives while the process stops is no longer collected; then comes the stop, if the process
  // has not ended, and a wait with a time limit.
  owner.endProcess = async () => {
    if (source.kind === 'stream') source.dispose();
    if (!hasEnded) await stop?.();
    await waitForExit(test.exit);
  };
  return {
    command,
    args,
    cwd: path.join(test.root, cwd),
    env: test.environment,
    observer: {
      onData(chunk) {
        if (owner.disposed) return;
        // write throws on a finished stream, and output can still arrive after finish.
        if (source.kind === 'stream' && !source.finished) source.write(chunk);
        const text = typeof chunk === 'string' ? chunk : Buffer.from(chunk).toString('utf8');
        test.outputTail += text;
        // Cuts only at twice the limit, so that not every chunk costs a slice. Were the limit
        // 1000, the tail would grow to 2000, and at 2001 it would shrink to its last 1000.
        if (test.outputTail.length > 2 * MAX_TEST_OUTPUT_CHARS)
          test.outputTail = test.outputTail.slice(-MAX_TEST_OUTPUT_CHARS);
      },
      onExit(exitCode) {
        // The first exit code stays, even if a second exit is told.
        test.exitCode ??= exitCode;
        test.resolveExit(exitCode);
        hasEnded = true;
      },
    },
    processJoin: {
      beforeSpawn(stopProcess) {
        // The test may be disposed of between redemption and start. A process started then could
        // write into a folder that is already gone.
        if (owner.disposed) throw new Error('Prepared test is unknown or expired');
        stop = stopProcess;
      },
      spawnFailed: end,
      disposed: end,
    },
  };
}

interface DebugRedemptionPorts {
  measuresCoverage(test: PreparedTest): Promise<boolean>;
  stored(token: string): PreparedTest | undefined;
  consume(token: string): Promise<PreparedTestLaunch | null>;
}

export async function consumePreparedTestDebug(
  ports: DebugRedemptionPorts,
  token: string,
  root: string,
  name: string,
): Promise<TestDebugLaunch | null> {
  // Only looks the token up. An unknown token, another root or a runner without debug support is
  // answered before consume, so the token is not spent.
  const test = ports.stored(token);
  if (test?.root !== root) return null;
  const { runner } = test.ref;
  const added = DEBUG_ARGUMENTS[runner];
  // The empty list of pytest is truthy and passes; only a runner with no entry is refused.
  if (!added) {
    throw fileError(
      'NO_ADAPTER',
      `No managed debug adapter supports the ${runner} test runner; configure an adapter as for F5`,
    );
  }
  // Python lets only one of them follow the program, so a project that always measures would never stop.
  const unmeasured = runner === 'pytest' && (await ports.measuresCoverage(test)) ? ['--no-cov'] : [];
  // The coverage question above may have waited, so the token can have been spent or have expired
  // since the lookup.
  const launch = await ports.consume(token);
  if (!launch) return null;
  const { command, args, cwd, env, observer } = launch;
  // For Node the first argument becomes the program: ['cli.js', 'run', 'a.test.js'] for vitest
  // gives program 'cli.js' and args 'run', 'a.test.js', '--pool=threads', '--testTimeout=0'. For
  // pytest the module field names what to run, so the first two arguments are dropped.
  const program =
    runner === 'pytest'
      ? {
          type: 'debugpy',
          python: command,
          module: 'pytest',
          args: [...args.slice(2), ...unmeasured],
          justMyCode: false,
        }
      : { type: 'pwa-node', runtimeExecutable: command, program: args[0], args: [...args.slice(1), ...added] };
  return {
    configuration: { name, request: 'launch', ...program, cwd, env, console: 'internalConsole' },
    observer: {
      onData: (text) => observer.onData(text),
      // js-debug tells no exit code, and the report alone decides then.
      onExit: (exitCode) => (exitCode === undefined ? test.resolveExit(-1) : observer.onExit(exitCode)),
    },
  };
}

/** Git for reading a repository that nobody vouches for: none of the person's settings or variables reaches it. */
import { pathForPlatform } from '../../paths/comparable-path.ts';
import type { Environment } from '../environment.ts';
import { SupervisedExecution } from '../execution.ts';
import { PROCESS_EXEC_MAX_BUFFER_BYTES } from '../limits.ts';
import { OutputCollector } from '../output-collector.ts';
import { spawnDirectly, type SpawnProcess } from '../supervised-child.ts';

export interface SnapshotGitRunOptions {
  readonly cwd: string;
  /** Added to the snapshot environment. */
  readonly env?: Readonly<Record<string, string>>;
  readonly input?: string;
  /** Holds for this call, over the repository's own settings. */
  readonly config?: Readonly<Record<string, string>>;
  readonly signal?: AbortSignal;
  /** At most the executor's own ceiling, which is also the default. */
  readonly maxBytes?: number;
  readonly timeoutMs?: number;
}

export interface SnapshotGit {
  readonly executable: string;
  /** The person's global excludes file. */
  readonly excludesFile: string | null;
  /** Answers the standard output. Fails when git does, prints too much, takes too long or is cancelled. */
  run(args: readonly string[], options: SnapshotGitRunOptions): Promise<Uint8Array>;
}

export interface SnapshotGitOptions {
  /** Absolute. */
  readonly executable: string;
  /** A private directory that stands in for the person's home. */
  readonly home: string;
  readonly excludesFile?: string | null;
  readonly platform?: NodeJS.Platform;
  readonly spawn?: SpawnProcess;
}

/** Enough for a listing of a very large repository on a cold disk. */
const DEFAULT_TIMEOUT_MS = 120_000;
const MAX_COMPLAINT_CHARS = 512;

export class SnapshotGitError extends Error {
  readonly code = 'snapshot_git_failed';
  /** Of a run that ended by itself. */
  readonly exitCode: number | undefined;

  constructor(message: string, exitCode?: number) {
    super(message);
    this.exitCode = exitCode;
  }
}

export function snapshotGitEnvironment(
  executable: string,
  home: string,
  platform: NodeJS.Platform = process.platform,
): Record<string, string> {
  const { dirname, delimiter } = pathForPlatform(platform);
  const isWindows = platform === 'win32';
  const { SystemRoot, windir } = process.env;
  return {
    PATH: [dirname(executable), ...(isWindows ? [] : ['/usr/bin', '/bin'])].join(delimiter),
    HOME: home,
    GIT_CONFIG_NOSYSTEM: '1',
    GIT_CONFIG_GLOBAL: isWindows ? 'NUL' : '/dev/null',
    GIT_ATTR_NOSYSTEM: '1',
    GIT_TERMINAL_PROMPT: '0',
    GIT_OPTIONAL_LOCKS: '0',
    GIT_NO_REPLACE_OBJECTS: '1',
    GIT_NO_LAZY_FETCH: '1',
    GIT_ASKPASS: '',
    SSH_ASKPASS: '',
    LC_ALL: 'C',
    ...(isWindows && SystemRoot !== undefined && { SystemRoot }),
    ...(isWindows && windir !== undefined && { windir }),
  };
}

export interface GitProgram {
  readonly executable: string;
  readonly platform: NodeJS.Platform;
  readonly spawn: SpawnProcess;
}

type GitCall = Omit<SnapshotGitRunOptions, 'env' | 'config'> & { readonly env: Environment };

/** Runs git without a shell and answers the bytes that it printed, which need not be UTF-8. */
export async function runGitForBytes(program: GitProgram, args: readonly string[], call: GitCall): Promise<Uint8Array> {
  const { executable, platform, spawn } = program;
  const { cwd, env, input, signal, maxBytes = PROCESS_EXEC_MAX_BUFFER_BYTES, timeoutMs = DEFAULT_TIMEOUT_MS } = call;
  signal?.throwIfAborted();
  const child = spawn(executable, args, {
    cwd,
    env,
    stdio: [input === undefined ? 'ignore' : 'pipe', 'pipe'],
    detached: platform !== 'win32',
    windowsVerbatimArguments: false,
  });
  // The execution's own output is text, which a name that is not UTF-8 would not survive.
  const output = new OutputCollector(maxBytes);
  const overflow = new AbortController();
  child.stdout?.on('data', (chunk: Uint8Array) => {
    if (!overflow.signal.aborted && !output.add(chunk)) overflow.abort();
  });
  const { code, stderr } = await new SupervisedExecution(child, 'git', {
    timeoutMs,
    signal: signal ? AbortSignal.any([signal, overflow.signal]) : overflow.signal,
    ...(input !== undefined && { stdin: input }),
  }).result;
  signal?.throwIfAborted();
  const name = args.find((argument) => /^[a-z-]+$/.test(argument) && !argument.startsWith('-'));
  if (overflow.signal.aborted) throw new SnapshotGitError(`git ${name} printed more than ${maxBytes} bytes`);
  if (code !== 0) {
    throw new SnapshotGitError(`git ${name} failed: ${stderr.trim().slice(-MAX_COMPLAINT_CHARS)}`, code);
  }
  return output.bytes();
}

export function createSnapshotGit(options: SnapshotGitOptions): SnapshotGit {
  const { executable, home, excludesFile = null, platform = process.platform, spawn = spawnDirectly } = options;
  const environment = snapshotGitEnvironment(executable, home, platform);

  async function run(args: readonly string[], call: SnapshotGitRunOptions): Promise<Uint8Array> {
    const { env, config, ...rest } = call;
    // A repository's file monitor is a program of its choice.
    const settings = Object.entries({ ...config, 'core.fsmonitor': 'false' });
    const given = settings.flatMap(([key, value]) => ['-c', `${key}=${value}`]);
    return await runGitForBytes({ executable, platform, spawn }, [...given, ...args], {
      ...rest,
      env: { ...environment, ...env },
    });
  }

  return Object.freeze({ executable, excludesFile, run });
}

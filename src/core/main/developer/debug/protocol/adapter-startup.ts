import { spawn } from 'node:child_process';
import type { Readable } from 'node:stream';
import { t } from '#contracts/shared/i18n/translation.ts';
import { PORT_PLACEHOLDER } from '#core/shared/developer/default-debug-adapters.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import { overlaid } from '../../../language-services/launch/runtime.ts';
import { observeProcessClose, type CloseBarrier } from '../../../language-services/protocol/closing.ts';
import type { Environment } from '../../../platform/process/environment.ts';
import { findExecutableSync } from '../../../platform/process/tools/executable.ts';
import { serializeProcessLaunch } from '../../../platform/process/launch.ts';
import { watchProcessGroup } from '../../../platform/process/process-group.ts';
import type { AdapterProcess, LaunchableAdapter } from '../../../language-services/plugins/debug-adapter.ts';
import { closeDapTransport } from './close-transport.ts';
import { connect, connectDapWithRetry, reserveFreeDapPort, waitDapStartupTurn } from './loopback.ts';
import { socketDapTransport, stdioDapTransport, type DapTransport, type Overflow } from './transport.ts';

export interface AdapterStartupOptions {
  readonly adapter: LaunchableAdapter;
  readonly cwd: string;
  readonly connectMs: number;
  /** Where the adapter's command is looked for, and what it inherits. */
  readonly launchEnvironment: Environment;
  /** For an adapter that runs already: answers its port, and nothing is started. */
  readonly runningAt?: ((signal: AbortSignal) => number | Promise<number>) | undefined;
  /** Told of the adapter's process. */
  readonly onSpawned?: ((child: AdapterProcess) => void) | undefined;
}

export interface AdapterStartupPorts {
  current(): boolean;
  /** Variables that win over all others. */
  environment(): Promise<Environment>;
  output(category: 'stdout' | 'stderr', text: string): void;
  overflow: Overflow;
}

/** What js-debug and delve print before anything else. */
const LISTENING_NOTE = /^(?:Debug|DAP) server listening at.*\r?\n/;

export const closedDuringStartup = (): Error => new Error('Debug session closed during adapter startup');

/** Starts a session's adapter and reaches it. Whatever it has started ends with `close`, at any moment. */
export class DapAdapterStartup {
  readonly #options: AdapterStartupOptions;
  readonly #ports: AdapterStartupPorts;
  /** Aborted by the close, and by an adapter that fails before it is reached. */
  readonly #stop = new AbortController();
  #started: { readonly child: AdapterProcess; readonly childClose: CloseBarrier } | undefined;
  #opening: Promise<DapTransport> | undefined;
  #port: number | undefined;
  #closing: Promise<void> | undefined;

  constructor(options: AdapterStartupOptions, ports: AdapterStartupPorts) {
    this.#options = options;
    this.#ports = ports;
  }

  open(): Promise<DapTransport> {
    return (this.#opening ??= this.#open());
  }

  get signal(): AbortSignal {
    return this.#stop.signal;
  }

  get takesFurtherConnections(): boolean {
    return this.#port !== undefined;
  }

  /** A further conversation with the same adapter. The caller closes it. */
  async connectAgain(overflow: Overflow): Promise<DapTransport> {
    const socket = await connect(this.#port!, Date.now() + this.#options.connectMs, this.#stop.signal);
    return socketDapTransport(socket, undefined, overflow);
  }

  close(): Promise<void> {
    this.#stop.abort(closedDuringStartup());
    return (this.#closing ??= this.#close());
  }

  async #close(): Promise<void> {
    const transport = await this.#opening?.catch(() => undefined);
    await (transport ? transport.close() : closeDapTransport({ ...this.#started }));
  }

  async #open(): Promise<DapTransport> {
    const { adapter, runningAt, connectMs } = this.#options;
    const { overflow } = this.#ports;
    const { signal } = this.#stop;
    if (runningAt) {
      this.#port = await untilAborted(runningAt(signal), signal);
      return socketDapTransport(await connect(this.#port, Date.now() + connectMs, signal), undefined, overflow);
    }
    if (adapter.transport === 'stdio') {
      const { child, childClose } = await this.#start(adapter.args);
      return stdioDapTransport(child, overflow, childClose);
    }

    const port = await reserveFreeDapPort(signal);
    const { child, childClose } = await this.#start(
      adapter.args.map((each) => each.replaceAll(PORT_PLACEHOLDER, String(port))),
    );
    // delve passes its program's output on here.
    this.#relay(child.stdout, 'stdout');
    child.once('close', () => this.#stop.abort(new Error(t('debug.adapterEnded'))));
    const socket = await connectDapWithRetry(port, Date.now() + connectMs, signal).catch((cause: unknown) => {
      throw errorCode(cause) === 'ECONNREFUSED' ? new Error('Debug adapter connection timed out', { cause }) : cause;
    });
    this.#port = port;
    return socketDapTransport(socket, child, overflow, childClose);
  }

  async #start(args: readonly string[]): Promise<{ child: AdapterProcess; childClose: CloseBarrier }> {
    const { adapter, launchEnvironment } = this.#options;
    const env = overlaid(launchEnvironment, adapter.env, await this.#ports.environment());
    this.#stop.signal.throwIfAborted();
    if (!this.#ports.current()) throw closedDuringStartup();
    const child = adapter.spawn ? await adapter.spawn(args) : this.#spawn(args, env);
    const started = (this.#started = { child, childClose: observeProcessClose(child) });
    child.on('error', (error) => this.#stop.abort(error));
    child.stdin.on('error', (error) => this.#stop.abort(error));
    watchProcessGroup(child);
    this.#options.onSpawned?.(child);
    this.#relay(child.stderr, 'stderr');
    await waitDapStartupTurn(this.#stop.signal);
    return started;
  }

  /** The adapter leads a session of its own, so that its programs end with it. */
  #spawn(args: readonly string[], env: Environment): AdapterProcess {
    const { adapter, cwd } = this.#options;
    // A relative command never begins in the project, which could plant it.
    const command = findExecutableSync(adapter.command, { cwd: process.cwd(), env });
    if (command === null)
      throw new Error(t('debug.adapterNotFound', { label: adapter.label, command: adapter.command }));
    const {
      file,
      argv,
      windowsVerbatimArguments = false,
    } = serializeProcessLaunch(command, args, process.platform, env);
    const detached = process.platform !== 'win32';
    return spawn(file, argv, { cwd, env, stdio: 'pipe', detached, windowsHide: true, windowsVerbatimArguments });
  }

  #relay(stream: Readable, category: 'stdout' | 'stderr'): void {
    let isFirst = true;
    stream.setEncoding('utf8').on('data', (chunk: string) => {
      const text = isFirst ? chunk.replace(LISTENING_NOTE, '') : chunk;
      isFirst = false;
      if (text !== '') this.#ports.output(category, text);
    });
  }
}

/** A close waits for the opening, and must not wait for whoever ignores the signal. */
function untilAborted<T>(work: T | Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    signal.throwIfAborted();
    signal.addEventListener('abort', () => reject(signal.reason as Error), { once: true });
    Promise.resolve(work).then(resolve, reject);
  });
}

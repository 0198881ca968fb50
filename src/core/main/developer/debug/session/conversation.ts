import { basename } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { DebugCapabilities, DebugFeatureMethod } from '#contracts/shared/debug/features.ts';
import type { DebugBreakpointState, DebugLaunchConfiguration } from '#contracts/shared/debug/records.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { MAX_CHILD_CONNECTIONS, MAX_LISTED_TEXT_CHARS, type DebugTimeouts } from '../limits.ts';
import type { DapAdapterStartup } from '../protocol/adapter-startup.ts';
import { DapConnection, type ProtocolRuntime } from '../protocol/connection.ts';
import { DapRefusal } from '../protocol/requests.ts';
import type { DapTransport } from '../protocol/transport.ts';
import { integerIn, recordIn, textIn, type DapRecord } from '../protocol/untrusted.ts';
import { DebugTargets, type DebugTarget } from './debug-targets.ts';
import { prepareDapLaunch, shakeHands } from './handshake.ts';
import { SessionBreakpoints } from './session-breakpoints.ts';

/** codelldb tells of a pause as of an exception: by the signal that brings it about. */
const PAUSE_SIGNAL = 'signal SIGSTOP';

/** Of both farewells. */
export interface LeaveArguments {
  readonly restart?: boolean;
  readonly terminateDebuggee?: boolean;
}

export interface ConversationPorts {
  readonly runtime: ProtocolRuntime;
  readonly timeouts: DebugTimeouts;
  readonly startup: Pick<DapAdapterStartup, 'takesFurtherConnections' | 'connectAgain'>;
  /** Sees every event before it is applied. */
  observe(name: string, body: DapRecord): void;
  capabilities(capabilities: DebugCapabilities): void;
  output(category: string, text: string): void;
  breakpoints(states: DebugBreakpointState[]): void;
  /** Some target has stopped, goes on or is gone. */
  stopsChanged(): void;
  terminated(exitCode: number | undefined): void;
  failed(error: unknown): void;
}

/** What holds for the whole session: every connection gets the last of each, also one that comes later. */
const SESSION_WIDE: ReadonlySet<string> = new Set<DebugFeatureMethod>([
  'setExceptionBreakpoints',
  'setFunctionBreakpoints',
]);

/** js-debug's names for the threads of a process. */
const WORKER_NAME = /^\[?worker\b/i;

/** All that a session says to its adapter: on the root connection, and on those that the adapter asks for. */
export class AdapterConversation {
  readonly targets = new DebugTargets();
  readonly breakpoints: SessionBreakpoints;
  readonly #ports: ConversationPorts;
  readonly #sessionWide = new Map<string, object>();
  /** Children that have ended, until they are closed without a failure. */
  readonly #dropped = new Set<DapConnection>();
  #isReleased = false;
  #isEnding = false;

  constructor(ports: ConversationPorts) {
    this.#ports = ports;
    this.breakpoints = new SessionBreakpoints((states) => ports.breakpoints(states));
  }

  /** Whether the adapter has been allowed to run the program. */
  get isReleased(): boolean {
    return this.#isReleased;
  }

  async begin(transport: DapTransport, configuration: DebugLaunchConfiguration, adapterId: string): Promise<void> {
    const root = this.#join(transport, false);
    await shakeHands(root.connection, {
      adapterId: configuration.type || adapterId,
      request: configuration.request,
      timeouts: this.#ports.timeouts,
      initialized: (capabilities) => {
        const announced = capabilities.exceptionBreakpointFilters ?? [];
        const filters = announced.filter((each) => each.default).map((each) => each.filter);
        if (announced.length > 0) this.#sessionWide.set('setExceptionBreakpoints', { filters });
        this.#ports.capabilities(capabilities);
        return prepareDapLaunch(configuration, (text) => this.#ports.output('console', text));
      },
      configure: () => this.#configure(root),
      released: () => (this.#isReleased = true),
    });
  }

  /** Sends a request to the active target, or to all where it holds for the session. The active one answers. */
  async request(command: string, args: object, target = this.targets.active): Promise<unknown> {
    if (!target) throw new Error('The debug session is not running');
    if (!SESSION_WIDE.has(command)) return await target.connection.requests.request(command, args);
    const before = this.#sessionWide.get(command);
    this.#sessionWide.set(command, args);
    const others = this.targets.configurable.filter((connection) => connection !== target.connection);
    const told = Promise.allSettled(others.map(({ requests }) => requests.request(command, args)));
    try {
      return await target.connection.requests.request(command, args);
    } catch (error) {
      if (before) this.#sessionWide.set(command, before);
      else this.#sessionWide.delete(command);
      throw error;
    } finally {
      await told;
    }
  }

  /**
   * Whatever the adapter answers, the session closes afterwards. js-debug's children only let go of their programs, which
   * would run on from where they stand: its root has to end these first. It answers once its children have left.
   */
  async takeLeave(command: 'terminate' | 'disconnect', args: LeaveArguments): Promise<void> {
    this.#isEnding = true;
    const { root } = this.targets;
    const { farewellMs } = this.#ports.timeouts;
    const tell = async (target: DebugTarget | undefined): Promise<unknown> =>
      await target?.connection.requests.request(command, args, farewellMs).catch(() => undefined);
    const tellChildren = (): Promise<unknown> =>
      Promise.all(
        this.targets.all
          .filter((target) => target !== root)
          .toReversed()
          .map(tell),
      );
    if (command === 'disconnect' && !args.terminateDebuggee) {
      await tellChildren();
      await tell(root);
      return;
    }
    const told = tell(root);
    // Each child leaves by itself when its program has ended.
    await Promise.race([told, pause(farewellMs / 2, undefined, { ref: false })]);
    await tellChildren();
    await told;
  }

  /** Answers what failed. */
  async close(): Promise<unknown[]> {
    this.#isEnding = true;
    const connections = [...this.targets.all.map(({ connection }) => connection), ...this.#dropped];
    return (await Promise.all(connections.map((connection) => connection.close()))).flat();
  }

  #join(transport: DapTransport, isWorker: boolean): DebugTarget {
    const connection = new DapConnection(this.#ports.runtime, transport, this.#ports.timeouts.requestMs, {
      event: (name, body) => this.#handleEvent(target, name, body),
      request: (command, args) => command === 'startDebugging' && this.#admitChild(args),
      lost: (error) => {
        if (target === this.targets.root) return this.#ports.failed(error);
        void connection.close();
        this.#drop(target);
      },
    });
    const target = this.targets.add(connection, isWorker);
    connection.listen();
    return target;
  }

  async #configure(target: DebugTarget): Promise<void> {
    const { connection } = target;
    target.isConfigurable = true;
    for (const filePath of this.breakpoints.files()) {
      await this.breakpoints.send(filePath, [connection]).catch(() => {
        if (!this.targets.all.includes(target)) return;
        this.#ports.output('console', `${t('debug.breakpointsNotAccepted')}: ${basename(filePath)}\n`);
      });
    }
    for (const [command, args] of this.#sessionWide) await connection.requests.request(command, args);
  }

  #admitChild({ request, configuration }: DapRecord): boolean {
    const hasRoom = this.targets.all.length <= MAX_CHILD_CONNECTIONS;
    if (this.#isEnding || !hasRoom || !this.#ports.startup.takesFurtherConnections) return false;
    this.#startChild(request === 'attach' ? 'attach' : 'launch', recordIn(configuration)).catch((error: unknown) =>
      // Its program would wait for ever.
      this.#ports.failed(error),
    );
    return true;
  }

  async #startChild(request: 'launch' | 'attach', configuration: DapRecord): Promise<void> {
    const transport = await this.#ports.startup.connectAgain(() => this.#ports.failed(adapterDeaf()));
    if (this.#isEnding) return await transport.close();
    const child = this.#join(transport, WORKER_NAME.test(textIn(configuration.name)));
    try {
      await shakeHands(child.connection, {
        adapterId: textIn(configuration.type),
        request,
        timeouts: this.#ports.timeouts,
        initialized: () => configuration,
        configure: () => this.#configure(child),
        released: () => {},
      });
      child.isReleased = true;
    } catch (error) {
      // A short-lived process may be gone before it is reached.
      if (this.targets.all.includes(child) && !(error instanceof DapRefusal)) throw error;
      this.#drop(child);
    }
  }

  /** js-debug counts a child as gone only after its "disconnect", and would keep the root's end waiting. */
  #drop(child: DebugTarget): void {
    if (!this.targets.all.includes(child)) return;
    this.targets.remove(child);
    const { connection } = child;
    const closing = connection.requests
      .request('disconnect', { terminateDebuggee: false }, this.#ports.timeouts.farewellMs)
      .catch(() => undefined)
      .then(() => connection.close());
    this.#dropped.add(connection);
    void closing.then((failures) => failures.length === 0 && this.#dropped.delete(connection));
    if (this.#isEnding) return;
    this.breakpoints.forget(child.connection);
    this.#ports.stopsChanged();
  }

  #handleEvent(target: DebugTarget, name: string, body: DapRecord): void {
    this.#ports.observe(name, body);
    if (name === 'stopped' && this.targets.all.includes(target)) {
      const stoppedThreadId = integerIn(body.threadId);
      const isPause = body['description'] === PAUSE_SIGNAL;
      const stoppedReason = (!isPause && textIn(body.reason, MAX_LISTED_TEXT_CHARS)) || 'pause';
      this.targets.stopped(target, { stoppedReason, ...(stoppedThreadId !== undefined && { stoppedThreadId }) });
      this.#ports.stopsChanged();
    } else if (name === 'continued') {
      this.targets.resumed(target);
      this.#ports.stopsChanged();
    } else if (name === 'output') {
      const category = textIn(body.category, MAX_LISTED_TEXT_CHARS) || 'console';
      if (category !== 'telemetry') this.#ports.output(category, textIn(body.output));
    } else if (name === 'breakpoint') {
      this.breakpoints.applyEvent(target.connection, body);
    } else if (name === 'terminated' || name === 'exited') {
      if (target === this.targets.root) this.#ports.terminated(integerIn(body.exitCode));
      else if (name === 'terminated') this.#drop(target);
    }
  }
}

export function adapterDeaf(): Error {
  return new Error(t('debug.adapterDeaf'));
}

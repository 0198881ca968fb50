/*
 * Runs a plugin's commands, service processes and native operations through the host and reports
 * their output and ends as messages. Starts under way are kept apart from running processes, so
 * that a stop or a sidecar call can wait for the start it depends on. Callbacks from the host may
 * come before the start has answered, and both start methods allow for that. Disposal ends
 * everything once; after it no message is posted and new work is refused.
 */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { NativeExecResult, NativeProcessNotice, NativeStartAnswer } from '#contracts/plugin-api/native/results.ts';
import type { SidecarReadiness, SidecarResponse } from '#contracts/plugin-api/sidecars/answers.ts';
import type { SidecarRequest } from '#contracts/plugin-api/sidecars/requests.ts';
import type {
  ExecOptions,
  ServiceStartOptions,
} from '#contracts/plugin-api/workers/argument-primitives/process-calls.ts';
import { isWorkerNativeProcessNotice } from '#contracts/plugin-api/workers/messages/processes.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { NativeStartOptions } from '#contracts/shared/channels/plugins/processes.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { endQuietly, presentMembers, refusing } from '../../api/facades/contract.ts';
import { openServiceEventChannels } from '../../api/facades/service-events.ts';
import {
  createServiceFacade,
  type ServiceFacade,
  type ServiceHandle,
  type SidecarLanes,
  type TrackedHandle,
} from '../../api/facades/services.ts';
import { PLUGIN_NOT_RUNNING, type WorkerLink } from '../worker-link.ts';

/**
 * A longer error text is cut before it is posted: of 5000 characters the first 2000 go out.
 */
const MAX_EXIT_ERROR_LENGTH = 2000;
const EXEC_OPTIONS = ['timeoutMs', 'env', 'stdin', 'location', 'pty', 'operation'] as const;

export interface WorkerBridgeOptions extends Pick<WorkerLink, 'post'> {
  readonly api: HostApi;
  readonly pluginId: string;
  readonly principal: PluginPrincipal;
}

export interface WorkerProcessOptions extends WorkerBridgeOptions {
  /** The process has ended by itself. */
  readonly release?: (handle: string) => void;
}

/**
 * Both parts must match, as a handle with another revision does not count as the same process.
 */
function isSameProcess(first: PluginRef, second: PluginRef): boolean {
  return first.handle === second.handle && first.revision === second.revision;
}

/** The commands, processes and declared operations of one plugin generation. None of them outlives it. */
export class WorkerProcessBridge {
  readonly #options: WorkerProcessOptions;
  /** By the handle of the plugin's `ProcessRef`. */
  readonly #handles = new Map<string, ServiceHandle>();
  /** By that handle, or by the receipt id of a native start. */
  readonly #starting = new Map<string, Promise<unknown>>();
  /**
   * From a sidecar's declared id to the handle in `#handles`; `#forget` keeps the two in step.
   */
  readonly #bySidecar = new Map<string, string>();
  readonly #subscriptions = new Set<TrackedHandle>();
  /**
   * Request ids of commands under way. A command started without an id is not listed and cannot be
   * cancelled.
   */
  readonly #running = new Set<string>();
  readonly #service: ServiceFacade;
  /**
   * Set by the first `dispose`. It is both the promise that later calls share and the mark that
   * the bridge has ended.
   */
  #disposal: Promise<void> | undefined;

  constructor(options: WorkerProcessOptions) {
    this.#options = options;
    const refuse = refusing('The process bridge serves product-trusted packages only');
    // The facade shares `#subscriptions`, so whatever it tracks there is disposed by `#endAll`
    // too.
    this.#service = createServiceFacade(options.api, options.principal, true, refuse, this.#subscriptions);
  }

  capacityHolds(): readonly string[] {
    const held = { subscription: this.#subscriptions, handle: this.#handles, call: this.#starting };
    return Object.entries(held).flatMap(([kind, { size }]) => (size > 0 ? [kind] : []));
  }

  async run(
    command: string,
    args: readonly string[],
    cwd: string | null | undefined,
    options: ExecOptions | null | undefined,
    requestId?: string,
  ): Promise<NativeExecResult> {
    const { api, principal } = this.#options;
    this.#assertLive();
    // Only the listed options are passed on; null or undefined options go through as they are.
    const call = [command, [...args], cwd, options && presentMembers(options, EXEC_OPTIONS), principal] as const;
    if (requestId !== undefined) this.#running.add(requestId);
    try {
      const { code, stdout, stderr, projection } = await (requestId === undefined
        ? api.exec(...call)
        : api.exec(...call, this.#scoped(requestId)));
      return { code, stdout, stderr, ...(projection && { projection }) };
    } finally {
      if (requestId !== undefined) this.#running.delete(requestId);
    }
  }

  async cancel(requestId: string): Promise<void> {
    // After the disposal there is nothing to do, as `#endAll` cancels the commands that were
    // running.
    if (!this.#disposal) await this.#cancel(requestId);
  }

  async start(
    handle: string,
    command: string,
    args: readonly string[],
    options: ServiceStartOptions = {},
  ): Promise<void> {
    this.#assertLive();
    await this.#pending(handle, async () => {
      let hasExited = false;
      // A process may exit before this await returns. `hasExited` then keeps it out of `#handles`,
      // where nothing would remove it again.
      const process = await this.#service.start(command, args, {
        ...options,
        onOutput: (stream, chunk) => this.#post({ type: 'process-output', processId: handle, stream, chunk }),
        onExit: (code, error) => {
          hasExited = true;
          this.#forget(handle);
          this.#options.release?.(handle);
          const failure = error !== undefined && { error: error.slice(0, MAX_EXIT_ERROR_LENGTH) };
          this.#post({ type: 'process-exit', processId: handle, code, ...failure });
        },
      });
      // The bridge may have ended during the start. The fresh process is in no map yet, so it is
      // disposed here before the error.
      if (this.#disposal) await process.dispose();
      this.#assertLive();
      if (hasExited) return;
      this.#handles.set(handle, process);
      if (options.sidecar !== undefined) this.#bySidecar.set(options.sidecar, handle);
    });
  }

  async stop(handle: string): Promise<void> {
    // A process that is still starting is not in `#handles` yet, so the start is waited for first,
    // whether it succeeds or not.
    await endQuietly(() => this.#starting.get(handle));
    const process = this.#handles.get(handle);
    this.#forget(handle);
    await process?.stop();
  }

  /** The host's id of the running process of a declared sidecar. */
  sidecarHandle(sidecarId: string): string | null {
    return this.#handles.get(this.#bySidecar.get(sidecarId) ?? '')?.id ?? null;
  }

  async sidecarReady(handle: string): Promise<SidecarReadiness> {
    return (await this.#started(handle)).sidecarReady();
  }

  async sidecarCall(
    handle: string,
    path: string,
    request: SidecarRequest,
    requestId: string,
    lanes?: SidecarLanes,
  ): Promise<SidecarResponse> {
    return (await this.#started(handle)).sidecarRequest(path, request, this.#scoped(requestId), lanes);
  }

  async sidecarCancel(handle: string, requestId: string): Promise<void> {
    // Does not wait for a start; for an unknown handle nothing happens.
    await this.#handles.get(handle)?.sidecarCancel(this.#scoped(requestId));
  }

  /**
   * Starts a declared operation and follows its state. The listener is registered under a fresh id
   * before the host is asked, because notices may arrive before the answer that names the process.
   * The receipt stands for the operation in `#subscriptions` until it is over or the start fails.
   */
  async startNative(
    requestId: string,
    tool: string,
    operation: string,
    params: Readonly<Record<string, unknown>>,
    options: NativeStartOptions | undefined,
  ): Promise<NativeStartAnswer> {
    this.#assertLive();
    const { api, principal } = this.#options;
    const sinks = openServiceEventChannels(api);
    const id = crypto.randomUUID();
    let process: PluginRef | undefined;
    let earlyNotice: NativeProcessNotice | undefined;
    let isOver = false;
    let stopping: Promise<void> | undefined;
    const untrack = (): void => {
      sinks.remove(id);
      this.#subscriptions.delete(receipt);
    };
    const stop = (): Promise<void> => {
      untrack();
      // The first outcome is kept, so the process is stopped at most once. A call before `process`
      // is known settles with nothing stopped; `#endAll` therefore waits for the starts before it
      // disposes the receipts.
      return (stopping ??= process && !isOver ? api.nativeStop(process, principal) : Promise.resolve());
    };
    const endAt = (notice: NativeProcessNotice | undefined): void => {
      // Acts only on a notice about this very process in a state other than running.
      if (!notice || !process || !isSameProcess(notice.process, process) || notice.snapshot.state === 'running') return;
      isOver = true;
      untrack();
    };
    const receipt: TrackedHandle = { id, stop, dispose: () => endQuietly(stop) };
    sinks.add(id, {
      onExit: () => undefined,
      onNativeState: (notice) => {
        const nativeState = { ...notice, requestId };
        if (this.#disposal || !isWorkerNativeProcessNotice(nativeState)) return;
        if (process && !isSameProcess(notice.process, process)) return;
        // Posted like any other, but whether it ends this operation can be judged only once the
        // answer names the process.
        if (!process) earlyNotice = notice;
        // A running process has no exit code, so 0 fills the field; `nativeState` tells the real
        // state.
        const code = notice.snapshot.exitCode ?? 0;
        this.#post({ type: 'process-exit', processId: notice.process.handle, code, nativeState });
        endAt(notice);
      },
    });
    this.#subscriptions.add(receipt);
    return this.#pending(id, async () => {
      try {
        const answer = await api.nativeStart(tool, operation, params, options, principal, id);
        process = answer.process;
        // If the end was already reported, the receipt is dropped now and a later stop asks the
        // host for nothing.
        endAt(earlyNotice);
        if (this.#disposal) await receipt.dispose();
        this.#assertLive();
        // No state notices will follow, so the listener has nothing left to hear.
        if (!answer.stateEvents) untrack();
        return answer;
      } catch (error) {
        untrack();
        throw error;
      }
    });
  }

  dispose(): Promise<void> {
    return (this.#disposal ??= this.#endAll());
  }

  async #endAll(): Promise<void> {
    // A start may wait for a question to the person, and the processes that run must not wait with it.
    const ending = [...this.#handles.values()].map((process) => process.dispose());
    ending.push(...Array.from(this.#running, (requestId) => endQuietly(() => this.#cancel(requestId))));
    // A start that settles now disposes its own process. Only then are the maps cleared and the
    // receipts disposed, which by then know their process.
    await Promise.allSettled(this.#starting.values());
    this.#handles.clear();
    this.#bySidecar.clear();
    await Promise.all([...ending, ...Array.from(this.#subscriptions, (tracked) => tracked.dispose())]);
  }

  #cancel(requestId: string): Promise<void> {
    return this.#options.api.execCancel(this.#scoped(requestId), this.#options.principal);
  }

  #pending<Result>(key: string, start: () => Promise<Result>): Promise<Result> {
    // The removal runs in a later microtask even if `start` settles at once, so it comes after the
    // entry below was set.
    const starting = start().finally(() => this.#starting.delete(key));
    this.#starting.set(key, starting);
    return starting;
  }

  /**
   * Waits for a start under way, and its failure is passed on. A process that has exited or was
   * stopped since gives the error.
   */
  async #started(handle: string): Promise<ServiceHandle> {
    await this.#starting.get(handle);
    const process = this.#handles.get(handle);
    if (!process) throw new Error('The sidecar process is no longer running');
    return process;
  }

  #forget(handle: string): void {
    this.#handles.delete(handle);
    for (const [sidecarId, named] of this.#bySidecar) if (named === handle) this.#bySidecar.delete(sidecarId);
  }

  /** The ids of different plugins of a window never meet in the host. */
  #scoped(requestId: string): string {
    // Request `7` of plugin `a` becomes `a-worker-7`. A cancel must build the same id as its call,
    // so both go through here.
    return `${this.#options.pluginId}-worker-${requestId}`;
  }

  #post(message: Parameters<WorkerLink['post']>[0]): void {
    if (!this.#disposal) this.#options.post(message);
  }

  #assertLive(): void {
    if (this.#disposal) throw new Error(PLUGIN_NOT_RUNNING);
  }
}

/** A window's plugin host with real runtimes and a real broker, over scripted workers and a host process in memory. */
import { onTestFinished } from 'vitest';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { createTestClock } from '#core/shared/lifecycle/testing/clock.ts';
import type { PluginEntry } from './activation/contract.ts';
import { PluginHost } from './host.ts';
import type { PluginConfig, PluginHostInternals } from './internals.ts';
import type { PluginContainerHandle } from './workers/container/transport.ts';
import type { PluginWorkerTransport } from './workers/runtime/contract.ts';

export type TestCall = (method: string, ...args: unknown[]) => Promise<unknown>;
type Message = Record<string, unknown>;

export interface TestPlugin {
  readonly id: string;
  readonly manifest?: Partial<PluginManifest>;
  /** Each is declared with the slots "dialog" and "clipboard". */
  readonly commands?: Readonly<Record<string, (call: TestCall) => unknown>>;
  /** Its handlers for what it offers to agents. */
  readonly agents?: Readonly<Record<string, (operation: unknown, input: unknown) => unknown>>;
  readonly builtin?: boolean;
  /**
   * Entries are built afresh for each listing, so a test can flip this and the next listing shows
   * it.
   */
  enabled?: boolean;
  activate?(): unknown;
  ready?(): unknown;
  deactivate?(): unknown;
}

export const EAGER = { activationEvents: ['onStartup'] } as const;

/**
 * Builds a full manifest from the little that a test gives. Each key of `commands` becomes a
 * declared command with the key as its id and title.
 */
export function testManifest({ id, manifest, commands = {} }: TestPlugin): PluginManifest {
  const declared = Object.keys(commands).map((command) => ({
    id: command,
    title: command,
    actionSlots: ['dialog', 'clipboard'] as const,
  }));
  // The test's own contributions are laid over the derived ones. Commands `{ a }` with a
  // contributed view keep both, but a `commands` list in the manifest's `contributes` replaces the
  // derived list.
  const contributes = { commands: declared, ...manifest?.contributes };
  // `contributes` is repeated after the spread, or the manifest's own would overwrite the merged
  // one.
  return { id, name: id, version: '1.0.0', api: 3, main: 'main.js', ...manifest, contributes };
}

/**
 * Plays the worker's end of the message protocol in the same thread. Messages from the host go
 * through `receive`, which runs the plugin's functions and sends the replies that a worker would
 * send.
 */
function scriptedWorker(plugin: TestPlugin, history: string[]) {
  // Answered calls stay in the map, because its size numbers the next request: `w:0`, `w:1` and so
  // on. Removing one would let an id be used twice.
  const calls = new Map<unknown, PromiseWithResolvers<unknown>>();
  const received: Message[] = [];
  // Delivery waits for a microtask and looks up `onmessage` only then, so the host may set its
  // handler after the send. A message that finds no handler is dropped.
  const send = (message: Message): void =>
    queueMicrotask(() => transport.onmessage?.({ data: { protocol: 3, ...message } }));
  // Binds broker calls to the command run that makes them. Without an invocation id the field is
  // left out of the message altogether.
  const callIn =
    (invocationId?: unknown): TestCall =>
    (method, ...args) => {
      const [requestId, answer] = [`w:${calls.size}`, Promise.withResolvers()];
      calls.set(requestId, answer);
      send({ type: 'broker-call', requestId, method, args, ...(invocationId !== undefined && { invocationId }) });
      return answer.promise;
    };
  // `Promise.try` turns a synchronous throw into a rejection, so plain and async functions of a
  // plugin are answered alike. What the work returns is dropped; only success or failure is
  // reported.
  const answer = (work: () => unknown, succeeded: Message, failed: Message): void =>
    void Promise.try(work).then(
      () => send(succeeded),
      (error: Error) => send({ ...failed, error: error.message }),
    );
  function receive(message: Message): void {
    const { type, requestId } = message;
    received.push(message);
    if (type === 'init') {
      history.push(`start ${plugin.id}`);
      // These registrations are queued before `activate` is even called, so they reach the host
      // ahead of `activated`.
      for (const command of Object.keys(plugin.commands ?? {})) send({ type: 'command-registered', command });
      for (const contribution of Object.keys(plugin.agents ?? {})) {
        send({ type: 'agent-contribution-registered', contribution });
      }
      answer(() => plugin.activate?.(), { type: 'activated' }, { type: 'activation-failed' });
    } else if (type === 'ready') {
      const result = { type: 'ready-result', requestId };
      answer(() => plugin.ready?.(), { ...result, ok: true }, { ...result, ok: false });
    } else if (type === 'invoke-command') {
      const result = { type: 'command-result', requestId };
      // The host's request id doubles as the invocation id, which ties the command's broker calls
      // to this run. A command without a function succeeds and does nothing.
      const run = () => plugin.commands?.[String(message['command'])]?.(callIn(requestId));
      // Written before `answer` calls the command, so the entry is there even when the command
      // throws.
      history.push(`run ${String(message['command'])}`);
      answer(run, { ...result, ok: true, value: null }, { ...result, ok: false });
    } else if (type === 'invoke-agent-contribution') {
      const { contribution, operation, input } = message;
      const result = { type: 'agent-contribution-result', requestId };
      // It doesn't go through `answer`, because here the value that the handler returns must
      // travel back with the result.
      Promise.try(() => plugin.agents?.[String(contribution)]?.(operation, input)).then(
        (value) => send({ ...result, ok: true, value }),
        (error: Error) => send({ ...result, ok: false, error: error.message }),
      );
    } else if (type === 'deactivate') {
      history.push(`stop ${plugin.id}`);
      answer(
        () => plugin.deactivate?.(),
        { type: 'deactivated', requestId },
        { type: 'deactivation-failed', requestId },
      );
    } else if (type === 'broker-result') {
      // Settles the promise that `callIn` handed out under this id. A result with an unknown id is
      // ignored.
      if (message['ok']) calls.get(requestId)?.resolve(message['value']);
      else calls.get(requestId)?.reject(new Error(String(message['error'])));
    }
  }
  const transport: PluginWorkerTransport = {
    // Messages to the worker also wait for a microtask, so `receive` never runs inside the host's
    // own call to `postMessage`.
    postMessage: (message) => queueMicrotask(() => receive(message as Message)),
    // Terminating stops nothing here: messages already queued are still delivered if a handler is
    // set.
    terminate: () => undefined,
    onmessage: null,
    onmessageerror: null,
    onerror: null,
    onfault: null,
  };
  // `call` makes broker calls outside any command, and so without an invocation id.
  return { transport, received, send, call: callIn() };
}

/** The host lists declarations and admits code on demand. `internals` are laid over those made here. */
export function createTestPluginHost(plugins: readonly TestPlugin[], internals: Partial<PluginHostInternals> = {}) {
  const clock = createTestClock();
  const seen = { history: [] as string[], notices: [] as string[], clipboard: [] as string[], reports: [] as string[] };
  /** The live bearers, by plugin. */
  const bearers = new Map<string, string>();
  const workers = new Map<string, ReturnType<typeof scriptedWorker>>();
  const configs = new Map<string, PluginConfig>();
  // An id that isn't among `plugins` gives undefined despite the type, and fails where its fields
  // are read.
  const pluginOf = (id: string): TestPlugin => plugins.find((plugin) => plugin.id === id)!;
  const entryOf = (plugin: TestPlugin): PluginEntry => ({
    id: plugin.id,
    builtin: plugin.builtin ?? false,
    enabled: plugin.enabled ?? true,
    hasReadme: false,
    manifest: testManifest(plugin),
    runtime: 'code-pending',
    declarationTag: 'a'.repeat(64),
  });
  const api = {
    platform: 'linux',
    pluginsList: async () => plugins.map(entryOf),
    pluginsRuntimeList: async (): Promise<readonly PluginEntry[]> => plugins.map(entryOf),
    async pluginsPrepareRuntime(id: string): Promise<PluginEntry> {
      // A plugin keeps its principal while it is live. After a release the next preparation mints
      // a new one, and sessions holding the old one can't open a worker.
      const principal = bearers.get(id) ?? crypto.randomUUID();
      bearers.set(id, principal);
      return { ...entryOf(pluginOf(id)), runtime: 'worker', attestation: 'verified', principal };
    },
    // Grants every capability that the test's manifest asks for. Override this on the returned
    // `api` or through `internals` to test a refusal.
    pluginsPermissions: async (id: string) => ({
      rows: (pluginOf(id).manifest?.capabilities ?? []).map((capability) => ({ capability, permitted: true })),
    }),
    pluginsPromoteRuntime: async () => true,
    async pluginsReleasePrincipal(principal: string) {
      for (const [id, bearer] of bearers) if (bearer === principal) bearers.delete(id);
    },
    clipboardWriteText: async (text: string) => void seen.clipboard.push(text),
  };
  const notify = (text: string): void => void seen.notices.push(text);
  const host = new PluginHost({
    clock,
    afterFrame: queueMicrotask,
    // The window is never idle, so no code is admitted ahead of its demand.
    idle: () => () => undefined,
    reportFailure: (id, _operation, code) => void seen.reports.push(`${id}: ${code}`),
    internals: {
      api: api as unknown as HostApi,
      notify,
      notifyFromPlugin: notify,
      reportEnvironment: () => undefined,
      reportPluginLog: () => undefined,
      currentFolders: () => ['/project'],
      language: () => 'en',
      themeType: () => 'dark',
      display: () => ({ hidden: false, devicePixelRatio: 1 }),
      getPluginConfig: (id) => configs.get(id) ?? {},
      // Stores a new object each time, so a config that was read earlier doesn't change under its
      // reader.
      setPluginConfig: async (id, key, value) => void configs.set(id, { ...configs.get(id), [key]: value }),
      ...internals,
    } as PluginHostInternals,
    transport: {
      session({ id, principal }) {
        function openWorker(): PluginWorkerTransport {
          // The check runs when the worker is opened, not when the session is made, so a principal
          // released in between is refused.
          if (bearers.get(id) !== principal) throw new Error('plugin_revoked');
          const worker = scriptedWorker(pluginOf(id), seen.history);
          // A restart replaces the entry, so `worker(id)` gives the latest worker of the plugin.
          // Its `received` starts empty, while `history` is shared by all workers.
          workers.set(id, worker);
          return worker.transport;
        }
        return { runtime: { openWorker } } as PluginContainerHandle;
      },
    },
  });
  /** Lets everything happen that waits for no timer, or for none beyond that many milliseconds. */
  const settle = async (durationMs = 0): Promise<void> => {
    // `settle(500)` advances by 0, 500 and 0. The first step lets pending work set its timers
    // before time moves, and the last lets the work that those timers started run on.
    for (const step of [0, durationMs, 0]) await clock.advance(step);
  };
  onTestFinished(async () => {
    // Both run together, because a stop that waits for a timer needs the test clock to move.
    // Awaiting the stop first could then hang.
    await Promise.all([host.stop(), settle(60_000)]);
  });
  // Spreading `seen` copies references to its arrays, so a test that takes them out early still
  // sees later entries.
  return { host, api, clock, settle, bearers, configs, worker: (id: string) => workers.get(id)!, ...seen };
}

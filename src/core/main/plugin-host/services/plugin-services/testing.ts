/** The host's services with workers, windows and a ref registry in memory. */
import { isPluginWorkerHostMessage } from '#contracts/plugin-api/workers/messages/table.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { createTestClock, type TestClock } from '#core/shared/lifecycle/testing.ts';
import type { PluginWireMessage } from '#core/shared/plugin-api/lanes/ports.ts';
import { PluginServiceSelectionJournal } from '#core/shared/plugin-api/services/selection-journal.ts';
import type { RoadPluginOptions } from '#core/shared/plugin-api/services/testing/road-cases.ts';
import {
  createTestRefs,
  declaredServices,
  providedVersion,
  RoadWorker,
} from '#core/shared/plugin-api/services/testing/road-worker.ts';
import { createPluginRootServiceComposition } from '../../../ipc/plugins/services/service-root.ts';
import type { PluginCallActor, PluginDataPlaneSession } from '../../runtime/broker/contract.ts';
import type { PluginServiceControls } from './contract.ts';

const protocol = 3;

type Loose = any; // oxlint-disable-line typescript/no-explicit-any
export interface TestPlugin {
  readonly id: string;
  readonly principal: string;
  /**
   * Copies of the messages posted to the worker, in the order of posting. A message joins the list
   * before the worker receives it, so one that the worker fails on is found here too.
   */
  readonly heard: Loose[];
  call(method: string, args: readonly unknown[], signal?: AbortSignal, invocationId?: string): Promise<Loose>;
  /** Calls a service; the answer is reported as delivered unless `deliver` is false. */
  use(
    id: string,
    operation: string,
    request: unknown,
    more?: { control?: object; signal?: AbortSignal; deliver?: boolean },
  ): Promise<Loose>;
  delivered(value: unknown): void;
  undelivered(value: unknown): void;
  send(message: object): void;
  /** What the workbench does when the worker has activated. */
  join(): boolean;
  end(): void;
  readonly binding: ReturnType<ReturnType<typeof createPluginRootServiceComposition>['createSession']>;
}

export interface TestPluginOptions extends RoadPluginOptions {
  readonly window?: string;
  readonly project?: string;
  /** Leaves events without their acknowledgement. */
  readonly deaf?: boolean;
}

export function createServiceWorld({
  controls,
  clock = createTestClock(),
}: { readonly controls?: PluginServiceControls; readonly clock?: TestClock } = {}) {
  const selections = new PluginServiceSelectionJournal();
  const failures: unknown[] = [];
  const refs = createTestRefs();
  const pages = new Map<string, Page>();
  const projects = new Map<Page, string>();
  // Counted over the whole world, so starting "notes" twice gives the principals "notes g1" and
  // "notes g2", and the second start is a generation of its own.
  let generations = 0;
  const root = createPluginRootServiceComposition({ handle() {} } as never, {
    clock,
    selections,
    controls,
    refs: () => refs.port,
    plugins: {
      catalogue: async () => [],
      list: async () => [],
      declarationManifest: () => null,
      admittedManifest: () => null,
    },
    resolvePlugin: () => '',
    windowOwnerId: (page) => String(page.id),
    project: (page) => projects.get(page) ?? 'project',
    reportFailure: (error) => void failures.push(error),
  });

  function start(options: TestPluginOptions): TestPlugin {
    const { id, window = 'one', project = 'project', product = false, deaf = false } = options;
    // Plugins started with the same window name share one page object. The projects map is keyed
    // by that object, so the project of the latest start holds for the whole window, and a start
    // that names none sets it back to "project".
    const page = pages.get(window) ?? ({ id: window } as unknown as Page);
    pages.set(window, page);
    projects.set(page, project);
    const generation = `g${++generations}`;
    const principal = `${id} ${generation}`;
    const heard: Loose[] = [];
    const { manifest, wires } = declaredServices(options);
    let isOver = false;

    // The arrow puts off reading send, a constant that is set only further down, once the binding
    // that it needs exists. Passing send itself would throw here.
    const worker = new RoadWorker(options, (message) => send(message));
    const session = {
      page,
      principal,
      pluginId: id,
      installationId: `${id} installation`,
      ownerId: String(page.id),
      generation,
      sessionId: `session ${generation}`,
      subject: { manifest, wires, product },
      assertCurrent() {
        if (isOver) throw new Error('fenced');
      },
      run: (effect: () => unknown) => effect(),
      post(message: PluginWireMessage, callbacks?: { transferred?: () => void }) {
        // After the end a post to the worker throws, whereas send in the other direction drops the
        // message silently.
        if (isOver) throw new Error('fenced');
        if (!isPluginWorkerHostMessage(message)) throw new Error(`invalid ${JSON.stringify(message)}`);
        // A clone, as a message between threads would be: later changes to the host's object don't
        // reach heard or the worker, and a value that can't be cloned throws here.
        const copy = structuredClone(message) as Loose;
        heard.push(copy);
        callbacks?.transferred?.();
        worker.receive(copy);
        // Acknowledged in a microtask, so post returns to the host before the answer comes in. If
        // the plugin ends in between, send drops the acknowledgement.
        if (copy.eventId && !deaf) queueMicrotask(() => send({ type: 'service-event-ack', eventId: copy.eventId }));
      },
      retire() {},
    } as unknown as PluginDataPlaneSession;
    const binding = root.createSession(session);
    const send = (message: object): void => {
      if (!isOver) binding.acceptClient!({ protocol, ...message } as PluginWireMessage);
    };
    // The default signal belongs to a controller that nothing else holds, so such a call is never
    // aborted from outside. The actor's assertCurrent throws "fenced" once the plugin has ended,
    // also while the call is still running.
    const call: TestPlugin['call'] = async (method, args, signal = new AbortController().signal, invocationId) => {
      const { pluginId, installationId, ownerId } = session;
      const actor = { pluginId, installationId, ownerId, generation, signal, invocationId };
      const operation = binding.bind!(method)!;
      return operation({ ...actor, assertCurrent: () => session.assertCurrent() } as PluginCallActor, args);
    };
    const plugin: TestPlugin = {
      id,
      principal,
      heard,
      binding,
      call,
      // Wraps the request in a list of arguments, and adds the control as a fifth value only when
      // there is one. If the call rejects, nothing is reported as delivered.
      async use(requirement, operation, request, { control, signal, deliver = true } = {}) {
        const value = await call(
          'services.call',
          [requirement, 1, operation, [request], ...(control ? [control] : [])],
          signal,
        );
        if (deliver) plugin.delivered(value);
        return value;
      },
      delivered: (value) => binding.onDeliveredResult!(value),
      undelivered: (value) => binding.onUndeliveredResult!(value),
      send,
      join() {
        send({ type: 'activated' });
        return root.host.commit(String(page.id), session.sessionId, generation);
      },
      end() {
        // Set before the worker and the binding are torn down, so a message that either still
        // sends on the way out no longer gets through.
        isOver = true;
        worker.end();
        binding.dispose!();
      },
    };
    return plugin;
  }

  return {
    clock,
    selections,
    failures,
    refs,
    root,
    start,
    /** Starts a plugin, publishes what it provides, and joins it. */
    async run(options: TestPluginOptions): Promise<TestPlugin> {
      const plugin = start(options);
      plugin.binding.initialized!();
      // Services are provided one after another, between initialized and join, so the calls are
      // through before the plugin is committed. One failed call rejects run and leaves the plugin
      // started but not joined.
      for (const { asset, operations } of options.provides ?? []) {
        const { name } = asset.normalized;
        await plugin.call('services.provide', [name, providedVersion(asset), Object.keys(operations), []]);
      }
      plugin.join();
      return plugin;
    },
  };
}

/** Lets everything that is due run. */
export const settle = (): Promise<void> => new Promise((resolve) => setImmediate(resolve));

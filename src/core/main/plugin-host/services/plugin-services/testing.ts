/** The host's services with workers, windows and a ref registry in memory. */
import { mintPluginRefHandle, type PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { AdmittedServiceAsset } from '#contracts/plugin-api/services/asset-admission.ts';
import { isBuiltinServiceAsset } from '#contracts/plugin-api/services/asset-admission.ts';
import { pluginServiceAdapterKey } from '#contracts/plugin-api/services/coordinate.ts';
import { isPluginWorkerHostMessage } from '#contracts/plugin-api/workers/messages/table.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import type { PluginWireMessage } from '#core/shared/plugin-api/lanes/ports.ts';
import type { ServiceRefChildPort } from '#core/shared/plugin-api/services/holdings/children.ts';
import { PluginServiceSelectionJournal } from '#core/shared/plugin-api/services/selection-journal.ts';
import { createPluginRootServiceComposition } from '../../../ipc/plugins/service-root.ts';
import type { PluginCallActor, PluginDataPlaneSession } from '../../runtime/broker/contract.ts';
import type { PluginServiceControls } from './contract.ts';

const protocol = 3;

type Loose = any; // oxlint-disable-line typescript/no-explicit-any
export type ServiceOperation = (request: Loose, message: Loose) => unknown;

export interface TestPlugin {
  readonly id: string;
  readonly principal: string;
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

export interface TestPluginOptions {
  readonly id: string;
  /** Contracts by the service's name; of version 1 unless they are the product's own. */
  readonly provides?: readonly {
    readonly asset: AdmittedServiceAsset;
    readonly operations: Readonly<Record<string, ServiceOperation>>;
  }[];
  readonly requires?: readonly object[];
  readonly window?: string;
  readonly project?: string;
  readonly product?: boolean;
  /** Leaves events without their acknowledgement. */
  readonly deaf?: boolean;
}

/** Refs that plugins hold, by principal. Every child is counted until it is closed. */
export function createTestRefs() {
  const held = new Map<string, string>();
  const children = new Set<string>();
  const keyOf = ({ handle, revision }: PluginRef): string => `${handle} ${revision}`;
  const newRef = (): PluginRef => ({ handle: mintPluginRefHandle(), revision: mintPluginRefHandle() });
  const port: ServiceRefChildPort = {
    async deriveChild({ source, receiver, ref }) {
      if (held.get(keyOf(ref)) !== source)
        throw Object.assign(new Error('unknown'), { code: 'service_ref_not_delegable' });
      const child = newRef();
      held.set(keyOf(child), receiver);
      children.add(keyOf(child));
      return child;
    },
    async closeChild({ receiver, ref }) {
      if (held.get(keyOf(ref)) === receiver) held.delete(keyOf(ref));
      children.delete(keyOf(ref));
    },
  };
  return {
    port,
    children,
    holds: (principal: string, ref: PluginRef) => held.get(keyOf(ref)) === principal,
    give(principal: string): PluginRef {
      const ref = newRef();
      held.set(keyOf(ref), principal);
      return ref;
    },
  };
}

export function createServiceWorld({ controls }: { readonly controls?: PluginServiceControls } = {}) {
  const clock = createTestClock();
  const selections = new PluginServiceSelectionJournal();
  const failures: unknown[] = [];
  const refs = createTestRefs();
  const pages = new Map<string, Page>();
  const projects = new Map<Page, string>();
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
    const {
      id,
      provides = [],
      requires = [],
      window = 'one',
      project = 'project',
      product = false,
      deaf = false,
    } = options;
    const page = pages.get(window) ?? ({ id: window } as unknown as Page);
    pages.set(window, page);
    projects.set(page, project);
    const generation = `g${++generations}`;
    const principal = `${id} ${generation}`;
    const heard: Loose[] = [];
    const wires = new Map<string, AdmittedServiceAsset>();
    const rows = provides.map(({ asset }) => {
      const { name, consumerVersion } = asset.normalized;
      const version = isBuiltinServiceAsset(asset) ? asset.normalized.providerVersion : 1;
      wires.set(pluginServiceAdapterKey(name, version, consumerVersion), asset);
      return { name, version, contracts: [{ consumerVersion, contract: 'contract.json', digest: asset.digest }] };
    });
    const manifest = { id, services: { provides: rows, requires } } as unknown as PluginManifest;
    const cancelled = new Map<string, AbortController>();
    let isOver = false;

    async function serve({ type, requestId, name, operation, args, ...more }: Loose): Promise<void> {
      const controller = new AbortController();
      cancelled.set(requestId, controller);
      const reply = type === 'invoke-service' ? 'service-result' : 'service-provider-callback-result';
      let outcome: object;
      try {
        const run = provides.find(({ asset }) => asset.normalized.name === name)?.operations[operation];
        const value =
          type === 'invoke-service'
            ? await run!(args.length > 1 ? args : args[0], { ...more, signal: controller.signal })
            : null;
        outcome = { ok: true, value: structuredClone(value) ?? null };
      } catch (error) {
        outcome = { ok: false, error: (error as Error).message };
      }
      if (!isOver) send({ type: reply, requestId, ...outcome });
    }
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
        if (isOver) throw new Error('fenced');
        if (!isPluginWorkerHostMessage(message)) throw new Error(`invalid ${JSON.stringify(message)}`);
        const copy = structuredClone(message) as Loose;
        heard.push(copy);
        callbacks?.transferred?.();
        if (copy.type.startsWith('cancel-')) cancelled.get(copy.requestId)?.abort();
        if (copy.type === 'invoke-service' || copy.type === 'invoke-callback') void serve(copy);
        if (copy.eventId && !deaf) queueMicrotask(() => send({ type: 'service-event-ack', eventId: copy.eventId }));
      },
      retire() {},
    } as unknown as PluginDataPlaneSession;
    const binding = root.createSession(session);
    const send = (message: object): void => {
      if (!isOver) binding.acceptClient!({ protocol, ...message } as PluginWireMessage);
    };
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
        isOver = true;
        for (const controller of cancelled.values()) controller.abort();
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
      for (const { asset, operations } of options.provides ?? []) {
        const { name } = asset.normalized;
        const version = isBuiltinServiceAsset(asset) ? asset.normalized.providerVersion : 1;
        await plugin.call('services.provide', [name, version, Object.keys(operations), []]);
      }
      plugin.join();
      return plugin;
    },
  };
}

/** Lets everything that is due run. */
export const settle = (): Promise<void> => new Promise((resolve) => setImmediate(resolve));

/**
 * What every sample plugin is written with; `bundleSamplePlugin` bundles it into the sample's entry.
 *
 *   export const activate = plugin(({ command }) => command('notes.count', ({ call }) => call('storage.keys')));
 */
import type { PluginLink, PluginLinkMessage } from '#runtime/plugin-worker/contract.ts';

// A sample says itself what it expects of the host's answers and messages.
// oxlint-disable-next-line typescript/no-explicit-any
type Loose = any;

/** Resolves with the value of a broker call, or rejects with its error text and, if it has one, its `code`. */
export type Call = <Value = Loose>(method: string, ...args: unknown[]) => Promise<Value> & { cancel(): void };

export interface Invocation {
  /** Bound to this invocation: refused once it has been answered. */
  readonly call: Call;
  /** Aborted when the host cancels the request. */
  readonly signal: AbortSignal;
  readonly message: Loose;
}

type Handler = (invocation: Invocation) => unknown;

export interface Client {
  readonly init: PluginLink['init'];
  /** Outside any invocation. */
  readonly call: Call;
  readonly command: (id: string, handler: Handler) => void;
  readonly agentContribution: (id: string, handler: Handler) => void;
  /** Handles one type of message. Of a request in `REQUESTS`, the handler's value or failure is the answer. */
  readonly on: (type: string, handler: (message: Loose, invocation: Invocation) => unknown) => void;
  readonly send: (message: { readonly type: string; readonly [member: string]: unknown }) => void;
  readonly log: (text: string, level?: 'debug' | 'info' | 'warn' | 'error') => void;
  /** A text of the plugin's catalogues, in the window's language. */
  readonly translate: (key: string) => string;
  /** The port to a compute worker, once that has started. */
  readonly computePort: (name: string) => Promise<MessagePort>;
  readonly loadFeature: (id: string) => Promise<Loose>;
  readonly services: Services;
}

/** The services that the manifest provides and requires. */
export interface Services {
  /** To be called before the plugin has activated. Operations take a request's arguments, and then the invocation. */
  readonly provide: (
    name: string,
    version: number,
    operations: Readonly<Record<string, (...request: Loose[]) => unknown>>,
    mirrors?: readonly string[],
  ) => Promise<unknown>;
  readonly emit: (name: string, version: number, event: string, ...args: unknown[]) => void;
  /** A handle to answer with. `close` runs when its consumer is done with it, or as the one call of a callback. */
  readonly open: (close?: (...args: Loose[]) => unknown) => { readonly handle: string; readonly revision: string };
  /** The handles of `open` that a consumer holds. */
  readonly adopted: ReadonlySet<string>;
  /** What the host has last said of a requirement, by its id. */
  readonly known: ReadonlyMap<string, Loose>;
  readonly call: (id: string, operation: string, request: unknown, control?: object) => Promise<Loose>;
  readonly on: (id: string, event: string, listener: (...args: Loose[]) => unknown) => void;
}

interface Request {
  readonly reply: string;
  succeeded(value: unknown): object;
  failed(error: string): object;
}

const withValue = (reply: string): Request => ({
  reply,
  succeeded: (value) => ({ ok: true, value: value ?? null }),
  failed: (error) => ({ ok: false, error }),
});
const withOk = (reply: string): Request => ({ ...withValue(reply), succeeded: () => ({ ok: true }) });
/** The handler's value holds the members of the reply. */
const withMembers = (reply: string): Request => ({
  reply,
  succeeded: (members) => ({ ...(members as object) }),
  failed: (error) => ({ error }),
});

/** How each request of the host's is answered. A new request gets its row here. */
const REQUESTS: Readonly<Record<string, Request>> = {
  ready: withOk('ready-result'),
  'invoke-command': withValue('command-result'),
  'invoke-agent-contribution': withValue('agent-contribution-result'),
  'invoke-service': withValue('service-result'),
  'invoke-callback': withValue('service-provider-callback-result'),
  'invoke-schedule': withOk('schedule-result'),
  'file-save-request': withOk('file-save-result'),
  'prepare-close': withMembers('prepare-close-result'),
  'document-render': withMembers('document-result'),
  'fence-render': withMembers('fence-result'),
  'editor-complete': { ...withMembers('editor-complete-result'), failed: () => ({ from: 0, options: [] }) },
  'view-event': {
    reply: 'view-event-ack',
    succeeded: (answer: Loose) => ({ ok: true, ...(answer?.inlineDiffOutcome && answer) }),
    failed: () => ({ ok: false }),
  },
};
/** These need no handler. */
const OPTIONAL = new Set(['ready', 'prepare-close', 'view-event']);

/** Makes an entry's `activate`. A declared command that `setUp` gives no handler fails when it is run. */
export function plugin(setUp: (client: Client) => unknown): (link: PluginLink) => Promise<void> {
  return async (link) => {
    const client = connect(link);
    await setUp(client);
    for (const command of link.init.commands) client.send({ type: 'command-registered', command });
  };
}

function connect(link: PluginLink): Client {
  const handlers = new Map<string, Parameters<Client['on']>[1]>();
  const named = new Map<string, Handler>();
  const calls = new Map<unknown, PromiseWithResolvers<Loose>>();
  const running = new Map<unknown, AbortController>();
  const computePorts = new Map<unknown, PromiseWithResolvers<MessagePort>>();
  let { locale } = link.init;
  let sequence = 0;

  const send: Client['send'] = (message) => link.send({ ...message, protocol: 3 });
  const log: Client['log'] = (text, level = 'info') => send({ type: 'log', level, text: text.slice(0, 16 * 1024) });

  function callIn(invocationId?: unknown): Call {
    return (method, ...args) => {
      const requestId = `w:${++sequence}`;
      const answer = Promise.withResolvers<Loose>();
      try {
        send({ type: 'broker-call', requestId, method, args, ...(invocationId ? { invocationId } : {}) });
        calls.set(requestId, answer);
      } catch (error) {
        answer.reject(error);
      }
      return Object.assign(answer.promise, { cancel: () => send({ type: 'broker-cancel', requestId }) });
    };
  }

  function computePort(name: unknown): PromiseWithResolvers<MessagePort> {
    return computePorts.get(name) ?? computePorts.set(name, Promise.withResolvers()).get(name)!;
  }

  async function handle(message: PluginLinkMessage): Promise<unknown> {
    const { type, requestId } = message;
    const request = REQUESTS[type];
    const handler = handlers.get(type);
    const controller = new AbortController();
    const invocation = { call: callIn(request && type !== 'ready' && requestId), signal: controller.signal, message };
    if (!request) return handler?.(message, invocation);
    running.set(requestId, controller);
    try {
      if (!handler && !OPTIONAL.has(type)) throw new Error(`The sample handles no "${type}"`);
      send({ type: request.reply, requestId, ...request.succeeded(await handler?.(message, invocation)) });
    } catch (thrown) {
      const error = (thrown instanceof Error ? thrown.message : String(thrown)).slice(0, 2000);
      if (type === 'view-event') log(error, 'error');
      send({ type: request.reply, requestId, ...request.failed(error) });
    } finally {
      running.delete(requestId);
    }
  }

  function runNamed(key: string, invocation: Invocation): unknown {
    const handler = named.get(key);
    if (!handler) throw new Error(`The sample has no handler for ${key}`);
    return handler(invocation);
  }
  handlers.set('invoke-command', ({ command }, invocation) => runNamed(`command ${command}`, invocation));
  handlers.set('invoke-agent-contribution', (message, invocation) =>
    runNamed(`contribution ${message.contribution}`, invocation),
  );
  const on: Client['on'] = (type, handler) => void handlers.set(type, handler);
  const services = connectServices({ on, send, call: callIn() });

  link.onMessage((message: Loose, [port]) => {
    const { type, requestId } = message;
    if (type === 'broker-result') {
      const answer = calls.get(requestId);
      calls.delete(requestId);
      if (message.ok) answer?.resolve(message.value);
      else answer?.reject(Object.assign(new Error(message.error), { code: message.code }));
    }
    if (type.startsWith('cancel-')) running.get(requestId)?.abort();
    if (type === 'language-changed') locale = message.locale;
    if (type === 'compute-port' && port) computePort(message.name).resolve(port);
    return handle(message);
  });

  return {
    init: link.init,
    call: callIn(),
    command: (id, handler) => void named.set(`command ${id}`, handler),
    agentContribution(contribution, handler) {
      named.set(`contribution ${contribution}`, handler);
      send({ type: 'agent-contribution-registered', contribution });
    },
    on,
    send,
    log,
    translate: (key) => [locale, ...(locale?.fallbacks ?? [])].map((own) => own?.entries[key]).find(Boolean) ?? key,
    computePort: (name) => computePort(name).promise.finally(() => computePorts.delete(name)),
    loadFeature: (id) => link.loadFeature(id),
    services,
  };
}

function connectServices({ on, send, call }: Pick<Client, 'on' | 'send' | 'call'>): Services {
  const provided = new Map<string, Readonly<Record<string, (...request: Loose[]) => unknown>>>();
  const opened = new Map<string, (...args: Loose[]) => unknown>();
  const adopted = new Set<string>();
  const known = new Map<string, Loose>();
  const listeners = new Map<string, (...args: Loose[]) => unknown>();
  const randomHandle = (): string =>
    btoa(String.fromCharCode(...crypto.getRandomValues(new Uint8Array(32))))
      .replaceAll('+', '-')
      .replaceAll('/', '_')
      .replaceAll('=', '');

  on('invoke-service', ({ name, version, operation, args }, invocation) => {
    const run = provided.get(`${name}@${version}`)?.[operation];
    if (!run) throw new Error(`The sample provides no ${name}@${version}.${operation}`);
    return run(...args, invocation);
  });
  on('invoke-callback', ({ callbackId, args }) => {
    const close = opened.get(callbackId);
    opened.delete(callbackId);
    adopted.delete(callbackId);
    return close?.(...args);
  });
  on('service-handle-adopt', ({ ref }) => adopted.add(ref.handle));
  on('service-changed', (message) => known.set(message.name, message));
  on('service-event', async ({ name, event, args, eventId }) => {
    await listeners.get(`${name} ${event}`)?.(...args);
    if (eventId) send({ type: 'service-event-ack', eventId });
  });

  return {
    provide(name, version, operations, mirrors = []) {
      provided.set(`${name}@${version}`, operations);
      return call('services.provide', name, version, Object.keys(operations), mirrors);
    },
    emit: (name, version, event, ...args) => send({ type: 'service-emit', name, version, event, args }),
    open(close = () => undefined) {
      const ref = { handle: `cb:${randomHandle()}`, revision: randomHandle() };
      opened.set(ref.handle, close);
      return ref;
    },
    adopted,
    known,
    call: (id, operation, request, control) =>
      call('services.call', id, known.get(id)?.version ?? 1, operation, [request], ...(control ? [control] : [])),
    on: (id, event, listener) => void listeners.set(`${id} ${event}`, listener),
  };
}

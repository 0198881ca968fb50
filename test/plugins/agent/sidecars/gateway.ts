/**
 * The program through which outside agents call the IDE's tools. On one side it speaks MCP with them, on the other it
 * sends their calls to the application whose window has the project, and passes the answer back.
 */
import { createHash, randomUUID } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';

// oxlint-disable-next-line typescript/no-explicit-any
type Loose = any;

/**
 * Compared with the time since the last '/ping' once a second, so a silent application lets the
 * gateway live about 30 to 31 seconds.
 */
const LEASE_MS = 30_000;
/**
 * Counted in bytes while the body arrives, so a longer one is given up before it is joined and
 * parsed.
 */
const MAX_BODY_BYTES = 4 * 1024 * 1024;
/** The application drops a longer call without a word. */
const MAX_CALL_LENGTH = 1_000_000;
const env = (name: string): string => process.env[`GATEWAY_${name}`] ?? '';
/**
 * The keys that '/credentials' brings are compared with this value as they are, so they must
 * already be lower-case hex SHA-256 digests and not the tokens themselves.
 */
const digest = (token: string): string => createHash('sha256').update(token).digest('hex');

interface Relay {
  readonly id: string;
  readonly project: string | null;
  readonly stream: ServerResponse;
  /**
   * Empty until the first '/tools' arrives for this relay; such a window offers nothing yet. The
   * two lists below hold names out of this one.
   */
  tools: Loose[];
  mutating: string[];
  machine: string[];
}

/** What a token opens: the tools of one project, or without one those of the machine. */
interface Access {
  readonly kind: 'full' | 'read';
  readonly project: string | null;
}

interface Call {
  readonly relay: Relay;
  /** Of the agent's own request, by which it cancels. */
  readonly asked: string;
  /**
   * Settles the waiting agent and forgets the call. With undefined the agent gets an empty 202
   * instead of a result.
   */
  readonly end: (result: unknown) => void;
}

const machine: readonly (readonly [string, Access])[] = [
  [digest(env('FULL')), { kind: 'full', project: null }],
  [digest(env('READ')), { kind: 'read', project: null }],
];
/**
 * By project key, with digests as values. New credentials for a known key replace its pair, and
 * the former tokens stop working.
 */
const projects = new Map<string, { readonly full: string; readonly read: string }>();
/**
 * By the id that the application names in its header, in order of arrival, which decides whose
 * tool wins when two windows offer the same name.
 */
const relays = new Map<string, Relay>();
/**
 * By an id made here, because two agents may both number their requests 1.
 */
const calls = new Map<string, Call>();
let lastPing = Date.now();

function accessOf(token: string): Access | undefined {
  const known = digest(token);
  for (const [key, { full, read }] of projects) {
    if (full === known) return { kind: 'full', project: key };
    if (read === known) return { kind: 'read', project: key };
  }
  return machine.find(([own]) => own === known)?.[1];
}

/**
 * An empty body counts as an empty object. Broken JSON throws, as an oversized body does, and the
 * server below turns both into a 400.
 */
async function bodyOf(request: IncomingMessage): Promise<Loose> {
  const chunks: Buffer[] = [];
  let bytes = 0;
  for await (const chunk of request) {
    bytes += chunk.length;
    if (bytes > MAX_BODY_BYTES) throw new Error('too large');
    chunks.push(chunk);
  }
  return chunks.length > 0 ? JSON.parse(Buffer.concat(chunks).toString()) : {};
}

function answer(response: ServerResponse, status: number, value?: unknown, headers: Record<string, string> = {}): void {
  const text = value === undefined ? '' : JSON.stringify(value);
  response.writeHead(status, { ...headers, ...(text && { 'content-type': 'application/json' }) }).end(text);
}

/**
 * One server-sent event. JSON escapes line breaks inside the data, so it stays on its single line
 * and the blank line ends the event.
 */
const send = (relay: Relay, event: string, data: unknown): void =>
  void relay.stream.write(`event: ${event}\ndata: ${JSON.stringify(data)}\n\n`);

/** A machine's token reaches only tools that need no project, in whatever window offers them. */
function offered({ kind, project }: Access): { relay: Relay; tool: Loose }[] {
  // A name is added only in the last filter. So if one window marks a tool as mutating and the
  // next does not, a read token still gets it from the next.
  const seen = new Set<string>();
  return [...relays.values()].flatMap((relay) => {
    if (project !== null && relay.project !== project) return [];
    return relay.tools
      .filter(({ name }) => project !== null || relay.machine.includes(name))
      .filter(({ name }) => kind === 'full' || !relay.mutating.includes(name))
      .filter(({ name }) => !seen.has(name) && seen.add(name))
      .map((tool) => ({ relay, tool }));
  });
}

const failure = (text: string) => ({ isError: true, content: [{ type: 'text', text }] });

/**
 * With a project its window is found by the project, and the kind of access travels along with the
 * call. Without one the tool's name picks the first window that offers it.
 */
function callTool(access: Access, asked: string, { name, arguments: args = {} }: Loose): Promise<unknown> {
  const relay =
    access.project === null
      ? offered(access).find(({ tool }) => tool.name === name)?.relay
      : [...relays.values()].find(({ project }) => project === access.project);
  if (!relay) return Promise.resolve(failure('The project is not open in Vorn'));
  // Refused here because a dropped call would never bring a '/result', and the agent would wait
  // until it cancels or the window closes.
  if (JSON.stringify(args).length > MAX_CALL_LENGTH) return Promise.resolve(failure('The arguments are too large'));
  const id = randomUUID();
  return new Promise((resolve) => {
    // Whoever comes first, the result, a cancellation or the closed stream, removes the call, so a
    // later one no longer finds it.
    const end = (result: unknown): void => {
      calls.delete(id);
      resolve(result);
    };
    // Registered before it is sent, so that even the quickest answer finds it.
    calls.set(id, { relay, asked, end });
    send(relay, 'call', { id, name, args, access: access.kind, projectKey: access.project });
  });
}

/**
 * Looks through the values, since the map is keyed by the gateway's id and the agent knows only
 * its own. Ending a call deletes it during the loop, which a Map allows.
 */
function cancel(asked: string): void {
  for (const [id, call] of calls) {
    if (call.asked !== asked) continue;
    send(call.relay, 'cancel', { id });
    call.end(undefined);
  }
}

async function mcp(request: IncomingMessage, response: ServerResponse, token: string): Promise<void> {
  // Browsers put an Origin on their POST requests, so a web page is turned away before its token
  // or body is looked at.
  if (request.headers.origin !== undefined) return answer(response, 403);
  const access = accessOf(token);
  if (!access) return answer(response, 401);
  if (request.method !== 'POST') return answer(response, 405, undefined, { allow: 'POST' });
  const { id, method, params } = await bodyOf(request);
  // Sessions are not stored. An agent has to send back the id it got, or each request falls into a
  // new session and its cancellation matches nothing.
  const session = String(request.headers['mcp-session-id'] ?? randomUUID());
  // Token and session are part of the key, so equal request ids of two agents stay apart. JSON
  // also keeps 1 and "1" different.
  const asked = (requestId: unknown): string => `${digest(token)} ${session} ${JSON.stringify(requestId)}`;
  // In JSON-RPC a message without an id is a notification and expects no result.
  if (id === undefined) {
    if (method === 'notifications/cancelled') cancel(asked(params?.requestId));
    return answer(response, 202);
  }
  const result = (value: unknown): void =>
    answer(response, 200, { jsonrpc: '2.0', id, result: value }, { 'mcp-session-id': session });
  if (method === 'initialize') {
    const serverInfo = { name: 'vorn-sample-gateway', version: env('VERSION') || '0' };
    return result({ protocolVersion: params.protocolVersion, capabilities: { tools: {} }, serverInfo });
  }
  if (method === 'ping') return result({});
  if (method === 'tools/list') return result({ tools: offered(access).map(({ tool }) => tool) });
  if (method === 'tools/call') {
    const value = await callTool(access, asked(id), params);
    return value === undefined ? answer(response, 202) : result(value);
  }
  return answer(response, 200, { jsonrpc: '2.0', id, error: { code: -32601, message: 'Method not found' } });
}

function openRelay(request: IncomingMessage, response: ServerResponse): void {
  const id = String(request.headers['x-gateway-relay']);
  const project = request.headers['x-gateway-project'];
  const relay: Relay = {
    id,
    project: typeof project === 'string' ? project : null,
    stream: response,
    tools: [],
    mutating: [],
    machine: [],
  };
  // A window that connects again under the same id takes the place of its former relay.
  relays.set(id, relay);
  // The headers leave at once, so the application sees the stream open before there is any call to
  // send.
  response.writeHead(200, { 'content-type': 'text/event-stream' }).flushHeaders();
  response.on('close', () => {
    // The old stream may close after the new one has taken its id; without the comparison that
    // would remove the living relay.
    if (relays.get(id) === relay) relays.delete(id);
    for (const call of calls.values()) if (call.relay === relay) call.end(failure('Vorn has gone'));
  });
}

/**
 * What a handler returns is ignored and the caller gets an empty object. A snapshot for an unknown
 * relay or a result for a finished call changes nothing. The exit is put off so that the answer
 * can be handed over first.
 */
const routes: Record<string, (body: Loose) => unknown> = {
  '/tools': ({ relay, ...snapshot }) => Object.assign(relays.get(relay) ?? {}, snapshot),
  '/result': ({ id, response }) => calls.get(id)?.end(response),
  '/credentials': ({ credentials }) => {
    for (const { key, full, read } of credentials) projects.set(key, { full, read });
  },
  '/ping': () => (lastPing = Date.now()),
  '/exit': () => setImmediate(() => process.exit(0)),
};

const server = createServer((request, response) => {
  const { pathname } = new URL(request.url ?? '/', 'http://gateway');
  const token = /^Bearer (.+)$/.exec(request.headers.authorization ?? '')?.[1] ?? '';
  const serve = async (): Promise<void> => {
    if (pathname === '/mcp') return mcp(request, response, token);
    if (pathname === '/health') {
      return answer(response, 200, {
        protocol: { name: 'sample-gateway' },
        coordination: { ownerInstanceId: env('INSTANCE'), ownerGeneration: Number(env('INCARNATION')) },
        capabilities: { projects: env('ROUTING') === 'projects' },
      });
    }
    // Peers may use the other routes, but only the relay's token prolongs or ends the gateway's
    // life.
    const isPeers = pathname !== '/ping' && pathname !== '/exit';
    if (token !== env('RELAY') && !(isPeers && token === env('PEER'))) return answer(response, 401);
    if (pathname === '/relay') return openRelay(request, response);
    const route = routes[pathname];
    if (!route || request.method !== 'POST') return answer(response, 404);
    route(await bodyOf(request));
    return answer(response, 200, {});
  };
  // Once headers are out the status can't change, so the connection is cut instead.
  serve().catch(() => (response.headersSent ? response.destroy() : answer(response, 400)));
});
server.requestTimeout = 0;
server.listen(Number(env('PORT')), '127.0.0.1');

// Without its application it would hold the port for nothing.
process.stdin.on('end', () => process.exit(0)).resume();
// Unreferenced, so the timer alone doesn't keep the process running.
setInterval(() => {
  if (Date.now() - lastPing > LEASE_MS) process.exit(0);
}, 1000).unref();

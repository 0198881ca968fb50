/**
 * The MCP server that Claude is given for one attempt. It asks the person through a tool of its own, and passes
 * everything else on to the attempt's gateway. It listens on loopback only, for whoever holds the attempt's token.
 */
import { timingSafeEqual } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { AI_GATEWAY_SESSION_LIMITS } from '#contracts/shared/ai-tasks/limits.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { createServer } from '../../../platform/http.ts';
import type { SessionGateway } from '../../../plugin-host/runtime/sidecars/gateway.ts';
import type { ProviderRecord } from '../providers/contract.ts';
import { METHOD_NOT_FOUND } from '../providers/rpc.ts';
import { GATEWAY_FORWARD_TIMEOUT_MS, MAX_GATEWAY_REQUESTS } from './limits.ts';

/** Names the tool in "--permission-prompt-tool mcp__<server>__<tool>". The manifest chooses the server's name. */
export const SESSION_PERMISSION_TOOL = 'request_permission';

/**
 * Joins the gateway's own tools in the reply to `tools/list`. Calls of it end in `ask` and are not
 * forwarded. `tool_use_id` may be missing, as `required` leaves it out.
 */
const PERMISSION_TOOL = {
  name: SESSION_PERMISSION_TOOL,
  description: 'Asks the person whether a tool may be used.',
  inputSchema: {
    type: 'object',
    properties: { tool_name: { type: 'string' }, input: { type: 'object' }, tool_use_id: { type: 'string' } },
    required: ['tool_name', 'input'],
  },
};

export interface SessionToolGateway {
  readonly url: string;
  /** Returns the answer to a call that `relay` got. False when nobody waits for it. */
  respond(message: ProviderRecord): boolean;
  dispose(): Promise<void>;
}

/**
 * The JSON text keeps the number 1 and the string "1" apart, and a missing id counts as null.
 * `ask` and `respond` must both use it, or an answer would not find its call.
 */
const keyOf = (id: unknown): string => JSON.stringify(id ?? null);

function holdsToken({ headers }: IncomingMessage, session: SessionGateway): boolean {
  const token = session.readToken();
  try {
    const given = Buffer.from(headers.authorization ?? '');
    const expected = Buffer.concat([Buffer.from('Bearer '), token]);
    // `timingSafeEqual` throws on buffers of different length, so the lengths are compared first.
    return given.length === expected.length && timingSafeEqual(given, expected);
  } finally {
    // Runs on every way out, so `readToken` has to hand out bytes that nobody needs afterwards.
    token.fill(0);
  }
}

async function bodyOf(request: IncomingMessage): Promise<Buffer | null> {
  const chunks: Buffer[] = [];
  let bytes = 0;
  for await (const chunk of request as AsyncIterable<Buffer>) {
    bytes += chunk.length;
    // Counted before the chunk is kept, so the chunks held never exceed the limit. A body of
    // exactly that size still passes.
    if (bytes > AI_GATEWAY_SESSION_LIMITS.eventBytes) return null;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

/** The gateway may answer with a stream of events, of which the last is the reply. */
function replyOf(text: string, contentType: string): ProviderRecord | null {
  // Each match is a whole line, so `data: {"id":1}` leaves ` {"id":1}` after the cut, and
  // `JSON.parse` accepts the leading space.
  const json = contentType.includes('text/event-stream')
    ? (text
        .match(/^data:.*$/gm)
        ?.at(-1)
        ?.slice('data:'.length) ?? '')
    : text;
  const reply: unknown = JSON.parse(json);
  return isRecord(reply) ? reply : null;
}

/**
 * A reply without a `result` record, such as an error, passes through unchanged. A result without
 * a list of tools gets one that holds the permission tool alone.
 */
function withPermissionTool(reply: ProviderRecord | null): ProviderRecord | null {
  const { result } = reply ?? {};
  const tools: unknown[] = isRecord(result) && Array.isArray(result['tools']) ? result['tools'] : [];
  return reply && isRecord(result) ? { ...reply, result: { ...result, tools: [...tools, PERMISSION_TOOL] } } : reply;
}

function sendJson(response: ServerResponse, message: unknown, headers: Record<string, string> = {}): void {
  response.writeHead(200, { ...headers, 'content-type': 'application/json' }).end(JSON.stringify(message));
}

export async function openSessionToolGateway(ports: {
  readonly session: SessionGateway;
  /** Takes the call of the permission tool as it came. */
  readonly relay: (call: ProviderRecord) => void;
}): Promise<SessionToolGateway> {
  const { session, relay } = ports;
  // Responses held open until the person answers, by the key of their call. An entry leaves
  // through `respond` or when its connection closes.
  const waiting = new Map<string, ServerResponse>();
  const closing = new AbortController();

  function ask(call: ProviderRecord, response: ServerResponse): void {
    const key = keyOf(call['id']);
    // A second call with an id that still waits is refused, since replacing the entry would leave
    // the first response without an answer.
    if (waiting.size >= MAX_GATEWAY_REQUESTS || waiting.has(key)) return void response.writeHead(429).end();
    waiting.set(key, response);
    // The id may be in use again by the time an answered response closes. The comparison keeps
    // that late event from removing the newer call.
    response.once('close', () => waiting.get(key) === response && waiting.delete(key));
    // Comes after the entry is set, so that even an answer given during this call finds its
    // response.
    relay(call);
  }

  async function forward(
    request: IncomingMessage,
    body: Buffer,
    call: unknown,
    response: ServerResponse,
  ): Promise<void> {
    const names = ['authorization', 'accept', 'content-type', 'mcp-session-id', 'mcp-protocol-version'];
    const headers = Object.fromEntries(
      names.flatMap((name) => (typeof request.headers[name] === 'string' ? [[name, request.headers[name]]] : [])),
    );
    // A redirect, the timeout or `dispose` makes this reject, which the handler below turns into a
    // 502 if the response is still unsent.
    const answer = await fetch(session.url, {
      method: 'POST',
      headers,
      body: new Uint8Array(body),
      redirect: 'error',
      signal: AbortSignal.any([closing.signal, AbortSignal.timeout(GATEWAY_FORWARD_TIMEOUT_MS)]),
    });
    const text = await answer.text();
    const contentType = answer.headers.get('content-type') ?? 'application/json';
    const sessionId = answer.headers.get('mcp-session-id');
    const kept: Record<string, string> = sessionId === null ? {} : { 'mcp-session-id': sessionId };
    // Only here is the body rewritten: a stream of events shrinks to its last reply, sent as plain
    // JSON. Other answers keep their status, text and content type.
    if (answer.ok && isRecord(call) && call['method'] === 'tools/list')
      return sendJson(response, withPermissionTool(replyOf(text, contentType)), kept);
    response.writeHead(answer.status, { ...kept, 'content-type': contentType }).end(text);
  }

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    session.assertCurrent();
    if (new URL(request.url ?? '/', 'http://gateway').pathname !== '/mcp') return void response.writeHead(404).end();
    // Stands before the body is read, so a caller without the token can't make the server collect
    // one.
    if (!holdsToken(request, session)) return void response.writeHead(401).end();
    // It sends no messages of its own.
    if (request.method !== 'POST') return void response.writeHead(405, { allow: 'POST' }).end();
    const body = await bodyOf(request);
    if (!body) return void response.writeHead(413, { connection: 'close' }).end();
    const call: unknown = JSON.parse(body.toString());
    const { method, params, id } = isRecord(call) ? call : {};
    // Answered here without asking the gateway. The refusal is a JSON-RPC error inside a reply
    // with status 200.
    if (method === 'server/discover')
      return sendJson(response, { jsonrpc: '2.0', id, error: { code: METHOD_NOT_FOUND, message: 'Method not found' } });
    const isPermission = method === 'tools/call' && isRecord(params) && params['name'] === SESSION_PERMISSION_TOOL;
    if (isPermission && isRecord(call)) ask(call, response);
    else await forward(request, body, call, response);
  }

  const server = createServer((request, response) => {
    serve(request, response).catch(() => {
      // Once the headers are out the status can't change, so cutting the connection is the only
      // way left to show the failure.
      if (response.headersSent) response.destroy();
      else response.writeHead(502).end();
    });
  });
  // A person may take their time to answer.
  server.requestTimeout = 0;
  // Port 0 lets the system pick a free one, which `address()` knows only after listening has
  // begun. A failure to bind rejects instead of leaving the caller waiting.
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(0, '127.0.0.1', resolve);
  });
  const { port } = server.address() as AddressInfo;
  return {
    url: `http://127.0.0.1:${port}/mcp`,
    // The entry goes before the reply is sent, so a second answer to the same call finds nothing
    // and returns false.
    respond(message) {
      const key = keyOf(message['id']);
      const response = waiting.get(key);
      waiting.delete(key);
      if (response) sendJson(response, message);
      return response !== undefined;
    },
    // Forwarded requests are aborted first. `close` waits for open connections, among them those
    // held for a person's answer, so they must be cut before `closed` can settle.
    async dispose() {
      closing.abort();
      const closed = new Promise<void>((resolve) => server.close(() => resolve()));
      server.closeAllConnections();
      await closed;
    },
  };
}

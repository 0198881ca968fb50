/**
 * A model that says what a test wrote down, on loopback, in the three protocols that agent tools speak. Each request
 * that offers tools takes the next step.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';

/**
 * `input` leaves out what came from the cache. The messages dialect reports the two side by side,
 * the others add them: input 100 with cacheRead 40 is sent as 140.
 */
export interface ModelUsage {
  readonly input: number;
  readonly output: number;
  readonly cacheRead?: number;
}

/**
 * `answer` tells the variants apart by which key is present, so a new one needs a key that no
 * other has.
 */
export type ModelStep = { readonly usage?: ModelUsage } &
  /** With `until` the answer begins only then. */
  (
    | { readonly text: string | readonly string[]; readonly pauseMs?: number; readonly until?: Promise<unknown> }
    | { readonly tool: string; readonly input: Readonly<Record<string, unknown>> }
    /** The request is never answered. */
    | { readonly silence: true }
    /** Pieces of text without an end. */
    | { readonly endless: string }
    /** With `until` the answer comes only then. */
    | { readonly status: number; readonly until?: Promise<unknown> }
  );

export interface ModelRequest {
  readonly path: string;
  readonly headers: IncomingMessage['headers'];
  readonly body: Readonly<Record<string, unknown>>;
}

export interface ModelServer {
  /** Without a path. */
  readonly url: string;
  /** Those that took a step. */
  readonly requests: readonly ModelRequest[];
  /**
   * Adds behind the steps that still wait.
   */
  next(...steps: readonly ModelStep[]): void;
  /** Those that nobody took are not for the next test. */
  forgetSteps(): void;
  /**
   * Also cuts the answers that are still open, so a silent or endless step doesn't hold it up.
   */
  close(): Promise<void>;
}

/** Each piece passes some five processes and is drawn, while the test is about something else. */
const ENDLESS_PAUSE_MS = 250;
/**
 * For a request that offers no tools. It takes no step and isn't recorded in `requests`.
 */
const SIDE_ANSWER: ModelStep = { text: 'A session' };
const OUT_OF_STEPS: ModelStep = { text: 'Nothing more was written down.' };
const USAGE: ModelUsage = { input: 100, output: 20 };

/**
 * Writes one server-sent event. A string goes out as it is, anything else as JSON.
 */
type Send = (data: unknown, event?: string) => void;

/**
 * How one protocol words an answer. `answer` calls `open`, then either `piece` for each piece and
 * `closeText`, or `tool` once, and `end` last. An endless step stops after its pieces, without
 * `closeText` or `end`. The objects may keep state about the answer, so each request gets a new
 * one.
 */
interface Dialect {
  open(send: Send, usage: ModelUsage): void;
  piece(send: Send, text: string): void;
  closeText(send: Send, whole: string): void;
  tool(send: Send, id: string, name: string, input: unknown): void;
  end(send: Send, usage: ModelUsage, hasTool: boolean): void;
}

/**
 * Shared by all servers in this process, so no two ids are the same, even across tests.
 */
let ordinal = 0;
const freshId = (prefix: string): string => `${prefix}_${(ordinal += 1)}`;

function messages(model: string): Dialect {
  const id = freshId('msg');
  // The position of the current content block. Closing a text moves it on, so that a block after
  // it would get a number of its own.
  let index = 0;
  let isTextOpen = false;
  const typed = (send: Send, type: string, rest: object): void => send({ type, ...rest }, type);
  return {
    open(send, { input, cacheRead = 0 }) {
      const usage = {
        input_tokens: input,
        output_tokens: 1,
        cache_read_input_tokens: cacheRead,
        cache_creation_input_tokens: 0,
      };
      const message = { id, type: 'message', role: 'assistant', model, content: [], stop_reason: null, usage };
      typed(send, 'message_start', { message: { ...message, stop_sequence: null } });
    },
    piece(send, text) {
      // The block opens with the first piece, so an answer with no pieces has no text block to
      // close either.
      if (!isTextOpen) typed(send, 'content_block_start', { index, content_block: { type: 'text', text: '' } });
      isTextOpen = true;
      typed(send, 'content_block_delta', { index, delta: { type: 'text_delta', text } });
    },
    closeText(send) {
      if (isTextOpen) typed(send, 'content_block_stop', { index });
      if (isTextOpen) index += 1;
      isTextOpen = false;
    },
    tool(send, callId, name, input) {
      typed(send, 'content_block_start', {
        index,
        content_block: { type: 'tool_use', id: callId, name, input: {} },
      });
      const json = JSON.stringify(input);
      const half = Math.ceil(json.length / 2);
      // The input comes in two parts that only parse once joined: an empty object goes as its
      // opening brace, then its closing one. With an odd length the first part is the longer.
      for (const partial_json of [json.slice(0, half), json.slice(half)]) {
        typed(send, 'content_block_delta', { index, delta: { type: 'input_json_delta', partial_json } });
      }
      typed(send, 'content_block_stop', { index });
    },
    end(send, { output }, hasTool) {
      const delta = { stop_reason: hasTool ? 'tool_use' : 'end_turn', stop_sequence: null };
      typed(send, 'message_delta', { delta, usage: { output_tokens: output } });
      typed(send, 'message_stop', {});
    },
  };
}

function responses(model: string): Dialect {
  const response = { id: freshId('resp'), object: 'response', model, status: 'in_progress', output: [] };
  const itemId = freshId('item');
  const typed = (send: Send, type: string, rest: object): void => send({ type, ...rest }, type);
  let isTextOpen = false;
  return {
    open: (send) => typed(send, 'response.created', { response }),
    piece(send, delta) {
      if (!isTextOpen) {
        const item = { id: itemId, type: 'message', role: 'assistant', content: [], status: 'in_progress' };
        typed(send, 'response.output_item.added', { output_index: 0, item });
      }
      isTextOpen = true;
      typed(send, 'response.output_text.delta', { item_id: itemId, output_index: 0, content_index: 0, delta });
    },
    closeText(send, whole) {
      // Without a piece no item was announced, so there is none to finish.
      if (!isTextOpen) return;
      // The finished item repeats the whole text, under the id that its deltas carried. That is
      // why `closeText` is given the joined pieces.
      const content = [{ type: 'output_text', text: whole, annotations: [] }];
      const item = { id: itemId, type: 'message', role: 'assistant', content, status: 'completed' };
      typed(send, 'response.output_item.done', { output_index: 0, item });
    },
    tool(send, callId, name, input) {
      const item = {
        id: freshId('fc'),
        type: 'function_call',
        call_id: callId,
        name,
        arguments: JSON.stringify(input),
        status: 'completed',
      };
      // A call is sent complete in this one event, with its arguments as a JSON string, not as an
      // object.
      typed(send, 'response.output_item.done', { output_index: 0, item });
    },
    end(send, { input, output, cacheRead = 0 }) {
      const usage = {
        input_tokens: input + cacheRead,
        input_tokens_details: { cached_tokens: cacheRead },
        output_tokens: output,
        output_tokens_details: { reasoning_tokens: 0 },
        total_tokens: input + cacheRead + output,
      };
      // Repeats the response from `open` under the same id. Its `output` stays empty, as the items
      // went out in their own events.
      typed(send, 'response.completed', { response: { ...response, status: 'completed', usage } });
    },
  };
}

function completions(model: string): Dialect {
  const id = freshId('chatcmpl');
  // `rest` comes last so that `end` can replace the null `finish_reason`. These events have no
  // name.
  const chunk = (send: Send, delta: object, rest: object = {}): void =>
    send({
      id,
      object: 'chat.completion.chunk',
      created: 1,
      model,
      choices: [{ index: 0, delta, finish_reason: null, ...rest }],
    });
  return {
    open: (send) => chunk(send, { role: 'assistant', content: '' }),
    piece: (send, content) => chunk(send, { content }),
    closeText: () => {},
    tool: (send, callId, name, input) =>
      chunk(send, {
        tool_calls: [{ index: 0, id: callId, type: 'function', function: { name, arguments: JSON.stringify(input) } }],
      }),
    end(send, { input, output, cacheRead = 0 }, hasTool) {
      chunk(send, {}, { finish_reason: hasTool ? 'tool_calls' : 'stop' });
      const usage = {
        prompt_tokens: input + cacheRead,
        completion_tokens: output,
        total_tokens: input + cacheRead + output,
        prompt_tokens_details: { cached_tokens: cacheRead },
      };
      // Usage follows the finish reason in a chunk of its own, with no choices.
      send({ id, object: 'chat.completion.chunk', created: 1, model, choices: [], usage });
      // The end mark of this protocol is bare text, not JSON.
      send('[DONE]');
    },
  };
}

const DIALECTS: Readonly<Record<string, (model: string) => Dialect>> = {
  '/v1/messages': messages,
  '/v1/responses': responses,
  '/v1/chat/completions': completions,
};

async function bodyOf(request: IncomingMessage): Promise<Record<string, unknown>> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk as Buffer);
  // An empty body counts as an empty object, which offers no tools. One that doesn't parse
  // rejects, and the server then destroys the response.
  return JSON.parse(Buffer.concat(chunks).toString() || '{}') as Record<string, unknown>;
}

async function answer(step: ModelStep, dialect: Dialect, response: ServerResponse): Promise<void> {
  // The response stays open until the client gives up or `close` cuts the connection.
  if ('silence' in step) return;
  // Waits before the headers are written, so the client sees nothing at all until then. If the
  // promise rejects, the connection is cut instead.
  if ('until' in step) await step.until;
  if ('status' in step) {
    // The same body goes with whichever status the step names.
    const error = { type: 'authentication_error', message: 'invalid api key', code: 'invalid_api_key' };
    response.writeHead(step.status, { 'content-type': 'application/json' });
    response.end(JSON.stringify({ type: 'error', error }));
    return;
  }
  response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-cache' });
  const send: Send = (data, event) => {
    const text = typeof data === 'string' ? data : JSON.stringify(data);
    response.write(`${event === undefined ? '' : `event: ${event}\n`}data: ${text}\n\n`);
  };
  const usage = step.usage ?? USAGE;
  dialect.open(send, usage);
  if ('endless' in step) {
    // Ends only when the connection is gone, which is noticed after the current pause at the
    // latest.
    while (!response.destroyed && response.socket?.destroyed !== true) {
      dialect.piece(send, step.endless);
      await wait(ENDLESS_PAUSE_MS);
    }
    return;
  }
  const hasTool = 'tool' in step;
  if (hasTool) dialect.tool(send, freshId('call'), step.tool, step.input);
  else {
    const pieces = typeof step.text === 'string' ? [step.text] : step.text;
    for (const piece of pieces) {
      dialect.piece(send, piece);
      // The pause follows the last piece too: three pieces with 100 ms take about 300 ms before
      // the text is closed.
      if (step.pauseMs) await wait(step.pauseMs);
    }
    dialect.closeText(send, pieces.join(''));
  }
  dialect.end(send, usage, hasTool);
  response.end();
}

export async function startModelServer(...first: readonly ModelStep[]): Promise<ModelServer> {
  // The request handler, `next` and `forgetSteps` share this one list, so it is changed in place.
  const steps = [...first];
  const requests: ModelRequest[] = [];
  const server = createServer((request, response) => {
    const path = new URL(request.url ?? '/', 'http://model').pathname;
    const makeDialect = request.method === 'POST' ? DIALECTS[path] : undefined;
    if (!makeDialect) {
      response.writeHead(404).end();
      return;
    }
    void bodyOf(request)
      .then((body) => {
        const offersTools = Array.isArray(body['tools']) && body['tools'].length > 0;
        if (offersTools) requests.push({ path, headers: request.headers, body });
        // The step is taken once the body has been read, so requests that overlap get theirs in
        // the order in which their bodies were complete.
        const step = offersTools ? (steps.shift() ?? OUT_OF_STEPS) : SIDE_ANSWER;
        return answer(step, makeDialect(String(body['model'])), response);
      })
      .catch(() => response.destroy());
  });
  // Port 0 lets the system pick a free one, so the address can be read only after the server
  // listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    next: (...more) => void steps.push(...more),
    forgetSteps: () => void steps.splice(0),
    async close() {
      // Closing comes first, to refuse new connections. Its callback waits for the open ones to
      // end, so these are cut before it is awaited.
      const closed = new Promise((resolve) => server.close(resolve));
      server.closeAllConnections();
      await closed;
    },
  };
}

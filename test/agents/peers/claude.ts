/** Speaks as "claude" 2.1.358 was seen to. */
import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { appendFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  askModel,
  home,
  misbehave,
  ModelFailure,
  notesOf,
  onFrames,
  readText,
  send,
  writeText,
  type Json,
} from './peer.ts';

/**
 * Plays a scripted coding agent that trades JSON frames with its client, for one session per
 * process. A user frame starts a turn, which loops through model call, permission and tool until
 * the model answers without a tool, and closes with a result frame. Control frames change the
 * model or mode, interrupt the turn, or bring the answer to a permission question. Model, mode and
 * the current controller are shared between the frame handler and the turn, so a control frame can
 * act on a turn in progress.
 */
const args = process.argv.slice(2);
/**
 * Takes both `--resume=abc` and `--resume abc`, and prefers the first form. A flag that is absent,
 * or is last with nothing after it, gives undefined.
 */
const valueOf = (name: string): string | undefined =>
  args.find((arg) => arg.startsWith(`${name}=`))?.slice(name.length + 1) ??
  (args.includes(name) ? args[args.indexOf(name) + 1] : undefined);

const EFFORTS = ['low', 'medium', 'high', 'xhigh', 'max'];
const MODELS = ['default', 'opus', 'sonnet'].map((value) => ({
  value,
  resolvedModel: value === 'sonnet' ? 'claude-sonnet-5' : 'claude-opus-5-6',
  displayName: value,
  description: `The model ${value}`,
  supportsEffort: true,
  supportedEffortLevels: EFFORTS,
}));

const sessionId = valueOf('--resume') ?? randomUUID();
const { notes, keep } = notesOf('claude', sessionId, { cost: 0 });
const cwd = process.cwd();
/**
 * Every character of the working directory but ASCII letters and digits becomes a dash:
 * `/tmp/my_app` gives the folder `-tmp-my-app`.
 */
const transcript = join(home, '.claude', 'projects', cwd.replace(/[^A-Za-z0-9]/g, '-'), `${sessionId}.jsonl`);
const asked = new Map<string, (answer: Json) => void>();
let model = 'claude-opus-5-6';
let mode = valueOf('--permission-mode') ?? 'default';
let running: AbortController | undefined;

/**
 * A function, since each message needs a fresh uuid.
 */
const common = () => ({ session_id: sessionId, parent_tool_use_id: null, uuid: randomUUID() });
const replyTo = (request_id: unknown, response: Json = {}): void =>
  send({ type: 'control_response', response: { subtype: 'success', request_id, response } });

/**
 * Sends one JSON-RPC call to the first server in the `--mcp-config` JSON, so that argument must be
 * present and name at least one server.
 */
async function callGateway(method: string, params: Json): Promise<Json> {
  const [, server] = Object.entries(
    (JSON.parse(valueOf('--mcp-config')!) as { mcpServers: Record<string, { url: string; headers: Json }> }).mcpServers,
  )[0]!;
  // The header holds a placeholder, not the token: `Bearer ${NAME}` gets the value of the
  // environment variable NAME, or nothing where it is unset.
  const authorization = String(server.headers['Authorization']).replace(
    /\$\{(\w+)\}/g,
    (_whole, name: string) => process.env[name] ?? '',
  );
  const headers = { authorization, 'content-type': 'application/json', accept: 'application/json, text/event-stream' };
  const body = JSON.stringify({ jsonrpc: '2.0', id: randomUUID(), method, params });
  const response = await fetch(server.url, { method: 'POST', headers, body });
  const text = await response.text();
  // As one event of a stream, or alone.
  return JSON.parse(/^data: (.*)$/m.exec(text)?.[1] ?? text) as Json;
}

/**
 * Gets the decision in one of two ways. With `stdio` it asks the client by a control request and
 * waits for the frame handler to resolve the promise; otherwise it calls a permission tool on the
 * gateway, whose first content item holds the decision as JSON text. Either way the caller gets an
 * object with a `behavior`.
 */
async function permissionFor(id: string, name: string, input: Json): Promise<Json> {
  const tool = valueOf('--permission-prompt-tool') ?? 'stdio';
  if (tool === 'stdio') {
    const request_id = randomUUID();
    const request = { subtype: 'can_use_tool', tool_name: name, display_name: name, input, tool_use_id: id };
    const { promise, resolve } = Promise.withResolvers<Json>();
    asked.set(request_id, resolve);
    send({ type: 'control_request', request_id, request });
    return await promise;
  }
  await callGateway('server/discover', {});
  await callGateway('initialize', { protocolVersion: '2025-06-18', capabilities: {}, clientInfo: { name: 'claude' } });
  const listed = JSON.stringify(await callGateway('tools/list', {}));
  // Servers list their tools without the prefix: `mcp__vorn__request_permission` is looked up and
  // called as `request_permission`.
  const own = tool.split('__').at(-1)!;
  if (!listed.includes(own)) throw new Error(`no tool ${own}`);
  const reply = await callGateway('tools/call', { name: own, arguments: { tool_name: name, input, tool_use_id: id } });
  const { content } = reply['result'] as { content: { text: string }[] };
  return JSON.parse(content[0]!.text) as Json;
}

async function useTool(name: string, input: Json): Promise<string> {
  // The server part may hold no underscore, while the tool part may: `mcp__vorn__add_note` gives
  // `add_note`. The call goes to the gateway whatever the server part says.
  const [, ofServer] = /^mcp__[^_]+__(.+)$/.exec(name) ?? [];
  if (ofServer) {
    const { result } = await callGateway('tools/call', { name: ofServer, arguments: input });
    return (result as { content: [{ text: string }] }).content[0].text;
  }
  if (name === 'Write') writeText(String(input['file_path']), String(input['content']));
  if (name === 'Bash') return execFileSync('sh', ['-c', String(input['command'])], { encoding: 'utf8' });
  if (name === 'AskUserQuestion') return `Your questions have been answered: ${JSON.stringify(input['answers'])}`;
  // Reached after a Write, and also by a name with no branch of its own, for which nothing is
  // written.
  return `File created successfully at: ${String(input['file_path'])}`;
}

async function turn(prompt: string): Promise<void> {
  const { signal } = (running = new AbortController());
  // Sums the model calls of this turn only, whereas `notes.cost` goes on growing from turn to
  // turn.
  const usage = { input_tokens: 0, output_tokens: 0, cache_read_input_tokens: 0, cache_creation_input_tokens: 0 };
  // Closes the turn: clears the controller, keeps the notes, then sends the result. `rest` is
  // spread last, so its fields win over the ones before it.
  const end = (rest: Json): void => {
    running = undefined;
    keep();
    send({ type: 'result', total_cost_usd: notes.cost, usage, duration_ms: 5, num_turns: 1, ...common(), ...rest });
  };
  send({ type: 'system', subtype: 'init', cwd, model, permissionMode: mode, tools: ['Write'], ...common() });
  // A turn that misbehaves stops here without a result frame.
  if (await misbehave(prompt)) return;
  const event = (inner: Json): void => send({ type: 'stream_event', event: inner, ...common() });
  try {
    for (;;) {
      send({ type: 'system', subtype: 'status', status: 'requesting', ...common() });
      const id = `msg_${randomUUID()}`;
      const said = { id, type: 'message', role: 'assistant', model, stop_reason: null };
      let isOpen = false;
      let spoken = '';
      // Opens the streamed message at the first piece of text, so an answer with no text opens
      // none. `isOpen` and `spoken` start anew with each model call.
      const say = (text: string): void => {
        if (!isOpen) {
          event({ type: 'message_start', message: { ...said, content: [] } });
          event({ type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } });
        }
        isOpen = true;
        spoken += text;
        event({ type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text } });
      };
      const url = `${process.env['ANTHROPIC_BASE_URL']}/v1/messages`;
      const answer = await askModel(url, process.env['ANTHROPIC_API_KEY'] ?? '', signal, say, model).catch(
        (error: unknown) => {
          // When the model fails midway, the text streamed so far is still sent as a whole message
          // before the error reaches the outer catch.
          if (isOpen)
            send({ type: 'assistant', message: { ...said, content: [{ type: 'text', text: spoken }] }, ...common() });
          throw error;
        },
      );
      usage.input_tokens += answer.usage.input;
      usage.output_tokens += answer.usage.output;
      usage.cache_read_input_tokens += answer.usage.cacheRead;
      // Counts 4 per million input tokens and 20 per million output tokens: 1000 in and 100 out
      // add (4000 + 2000) / 1e6 = 0.006. Cached reads add nothing.
      notes.cost += (answer.usage.input * 4 + answer.usage.output * 20) / 1e6;
      // The transcript line gets the figures of this one call, not the sum of the turn.
      const told = {
        input_tokens: answer.usage.input,
        output_tokens: answer.usage.output,
        cache_read_input_tokens: answer.usage.cacheRead,
      };
      const record = {
        type: 'assistant',
        sessionId,
        timestamp: new Date().toISOString(),
        message: { ...said, usage: told },
      };
      if (readText(transcript) === '') writeText(transcript, '');
      appendFileSync(transcript, `${JSON.stringify(record)}\n`);
      if (!answer.tool) {
        send({ type: 'assistant', message: { ...said, content: [{ type: 'text', text: answer.text }] }, ...common() });
        return end({ subtype: 'success', is_error: false, result: answer.text });
      }
      const { tool } = answer;
      // The tool call is streamed as a message start of its own, with its whole input in a single
      // delta, and then sent again complete.
      event({ type: 'message_start', message: { ...said, content: [] } });
      event({
        type: 'content_block_start',
        index: 0,
        content_block: { type: 'tool_use', id: tool.id, name: tool.name, input: {} },
      });
      event({
        type: 'content_block_delta',
        index: 0,
        delta: { type: 'input_json_delta', partial_json: JSON.stringify(tool.input) },
      });
      send({ type: 'assistant', message: { ...said, content: [{ type: 'tool_use', ...tool }] }, ...common() });
      // The turn waits here for as long as the decision takes.
      const decision = await permissionFor(tool.id, tool.name, tool.input);
      const isAllowed = decision['behavior'] === 'allow';
      // The tool runs with `updatedInput`, not with what the model asked for, so an allowing
      // decision has to carry it. This is how the answers to AskUserQuestion get in.
      const content = isAllowed ? await useTool(tool.name, decision['updatedInput'] as Json) : decision['message'];
      // `is_error` appears only on a refusal. A refusal does not end the turn: the loop calls the
      // model again.
      const result = { type: 'tool_result', tool_use_id: tool.id, content, ...(!isAllowed && { is_error: true }) };
      send({ type: 'user', message: { role: 'user', content: [result] }, ...common() });
    }
  } catch (error) {
    // An interrupt also throws, so it is told apart by the signal, and ends with a note in the
    // user's name and an error result.
    if (signal.aborted) {
      const note = { type: 'text', text: '[Request interrupted by user]' };
      send({ type: 'user', message: { role: 'user', content: [note] }, ...common() });
      return end({ subtype: 'error_during_execution', is_error: true, errors: ['aborted'] });
    }
    const status = error instanceof ModelFailure ? error.status : 500;
    const result = `Failed to authenticate. API Error: ${status} invalid api key`;
    const message = {
      id: randomUUID(),
      role: 'assistant',
      model: '<synthetic>',
      content: [{ type: 'text', text: result }],
    };
    send({ type: 'assistant', message, ...common() });
    // The subtype is `success` even here; the failure shows in `is_error` and the status, which is
    // 500 for errors that are not a ModelFailure.
    end({ subtype: 'success', is_error: true, api_error_status: status, result });
  }
}

onFrames((frame) => {
  // Not awaited, so that control frames can be handled during the turn.
  if (frame['type'] === 'user') return void turn(String((frame['message'] as Json)['content']));
  if (frame['type'] === 'control_response') {
    const { request_id: id, response } = frame['response'] as { request_id: string; response: Json };
    // The resolver is dropped after its first use, so a second answer with the same id does
    // nothing.
    asked.get(id)?.(response);
    asked.delete(id);
    return;
  }
  const { request_id: id, request } = frame as { request_id: string; request: Json };
  switch (request['subtype']) {
    case 'initialize':
      return replyTo(id, { commands: [], current_permission_mode: mode, models: MODELS });
    case 'set_model':
      // `sonnet` becomes `claude-sonnet-5`, and a name not in the list is taken as it is. A
      // running turn uses the new model from its next model call.
      model = MODELS.find(({ value }) => value === request['model'])?.resolvedModel ?? String(request['model']);
      replyTo(id, { model });
      return send({ type: 'user', message: { role: 'user', content: `<local-command>${model}` }, ...common() });
    case 'set_permission_mode':
      mode = String(request['mode']);
      replyTo(id, { mode });
      return send({ type: 'system', subtype: 'status', status: null, permissionMode: mode, ...common() });
    case 'interrupt':
      // The reply goes out before the abort, and so ahead of the frames that close the turn. With
      // no turn running there is nothing to abort.
      replyTo(id, { still_queued: [] });
      return running?.abort();
    default:
      return replyTo(id);
  }
});

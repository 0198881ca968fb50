/**
 * Speaks the Agent Client Protocol, as "copilot" 1.0.102 was seen to. As "zuzu" it has options for its model and its
 * effort too, and tells no usage in its replies.
 */
import { randomUUID } from 'node:crypto';
import { appendFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { askModel, home, misbehave, notesOf, onFrames, readText, send, writeText, type Json } from './peer.ts';

/**
 * Plays a scripted agent over JSON-RPC frames, in one of two guises chosen by PEER_NAME. The frame
 * handler at the end opens or loads the one current session, and a prompt then loops between the
 * model and a file-writing tool until the model asks for no tool or a call is refused. Permission
 * questions go out as requests of this side's own, and their answers come back through the same
 * frame handler. A session must be opened before a prompt, since the prompt and the usage log read
 * it unchecked.
 */
const name = basename(process.env['PEER_NAME'] ?? 'copilot');
const isZuzu = name === 'zuzu';

/**
 * Current choice for each option id. `session/set_config_option` changes it, and it belongs to the
 * process, so opening another session does not reset it.
 */
const values: Record<string, string> = { allow_all: 'off', model: 'small', effort: 'low' };
/**
 * Reads the current value when called, so the list has to be built anew after a change.
 */
const option = (id: string, category: string, ...choices: readonly string[]): Json => ({
  type: 'select',
  id,
  name: id,
  category,
  currentValue: values[id],
  options: choices.map((value) => ({ value, name: value, description: `The choice ${value}` })),
});
const configOptions = (): Json[] => [
  option('allow_all', 'permissions', 'on', 'off'),
  ...(isZuzu ? [option('model', 'model', 'small', 'large'), option('effort', 'thought_level', 'low', 'high')] : []),
];

interface Notes {
  said: { role: string; text: string }[];
}
let session: { id: string; notes: Notes; keep: () => void } | undefined;
/** The agent counts since it was started, also for a session that it loaded. */
const totals = { inputTokens: 0, outputTokens: 0, cachedReadTokens: 0, cachedWriteTokens: 0 };
let running: AbortController | undefined;
let requestId = 0;
/**
 * Resolvers of the permission questions, by the id that was sent. A frame without a method is
 * looked up here.
 */
const asked = new Map<number, (result: Json) => void>();

const update = (sessionUpdate: string, rest: Json): void =>
  send({
    jsonrpc: '2.0',
    method: 'session/update',
    params: { sessionId: session?.id, update: { sessionUpdate, ...rest } },
  });
const text = (said: string): Json => ({ content: { type: 'text', text: said } });

/**
 * Logs the figures of one model call, not the running totals, as one JSON line in the place and
 * shape of the agent being played.
 */
function recordUsage(input: number, output: number): void {
  const timestamp = new Date().toISOString();
  const file = isZuzu
    ? join(home, '.zuzu-code/sessions/wd_1', session!.id, 'agents/main/wire.jsonl')
    : join(home, '.copilot/session-state', session!.id, 'events.jsonl');
  const row = isZuzu
    ? { type: 'usage.record', time: Date.now(), model: values['model'], usage: { inputOther: input, output } }
    : {
        type: 'session.usage_record',
        timestamp,
        id: randomUUID(),
        data: { apiCallId: randomUUID(), model: 'scripted', usage: { inputTokens: input, outputTokens: output } },
      };
  // Appending can create a file but not its missing folders, so a log that reads as empty goes
  // through writeText first.
  if (readText(file) === '') writeText(file, '');
  appendFileSync(file, `${JSON.stringify(row)}\n`);
}

/**
 * Asks the client and waits until the frame handler resolves the promise. The resolver is stored
 * before the request is sent, so that the answer finds it.
 */
async function mayUse(toolCall: Json): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<Json>();
  const rpcId = requestId++;
  asked.set(rpcId, resolve);
  const options = ['allow_once', 'allow_always', 'reject_once'].map((kind) => ({
    optionId: `${kind}!`,
    kind,
    name: kind,
  }));
  send({
    jsonrpc: '2.0',
    id: rpcId,
    method: 'session/request_permission',
    params: { sessionId: session?.id, toolCall, options },
  });
  const { outcome } = (await promise) as { outcome: { optionId?: string } };
  // The option ids carry a `!` after the kind, so `allow_once!` and `allow_always!` pass by their
  // prefix and `reject_once!` does not. An outcome without an option id counts as a refusal.
  return outcome.optionId?.startsWith('allow') ?? false;
}

/**
 * Announces the call as pending, asks unless `allow_all` is on, and writes the file only after a
 * yes. The returned answer decides whether `prompt` goes back to the model.
 */
async function useTool(id: string, input: Json): Promise<boolean> {
  const path = String(input['path']);
  const call = { toolCallId: id, kind: 'edit', status: 'pending', rawInput: input, locations: [{ path }] };
  update('tool_call', { ...call, title: `Creating ${path}` });
  const isAllowed = values['allow_all'] === 'on' || (await mayUse({ ...call, title: 'Create file' }));
  if (isAllowed) {
    writeText(path, String(input['file_text']));
    update('agent_message_chunk', text(`Info: ${path}`));
  }
  const rawOutput = isAllowed ? { content: `Created file ${path}` } : { message: 'The user rejected this tool call.' };
  update('tool_call_update', { toolCallId: id, status: isAllowed ? 'completed' : 'failed', rawOutput });
  if (!isAllowed) update('agent_message_chunk', text('Info: Operation cancelled by user'));
  return isAllowed;
}

async function prompt(said: string): Promise<Json> {
  const { notes, keep } = session!;
  // An aborted signal stays aborted, so each prompt needs a controller of its own.
  const { signal } = (running = new AbortController());
  notes.said.push({ role: 'user', text: said });
  update('usage_update', { used: 1, size: 2 });
  // This promise never settles: the prompt gets no reply, and the `finally` below is not reached.
  if (await misbehave(said)) return await new Promise(() => {});
  // A function, so that the totals are read when the prompt ends. They run on across prompts: 10
  // input tokens in the first and 5 in the second make the second reply say 15. Cached tokens are
  // listed but not added to totalTokens.
  const usage = () => (isZuzu ? {} : { usage: { ...totals, totalTokens: totals.inputTokens + totals.outputTokens } });
  try {
    for (;;) {
      const url = `${process.env['COPILOT_PROVIDER_BASE_URL']}/chat/completions`;
      const answer = await askModel(url, process.env['COPILOT_PROVIDER_API_KEY'] ?? '', signal, (piece) =>
        update('agent_message_chunk', text(piece)),
      );
      totals.inputTokens += answer.usage.input;
      totals.cachedReadTokens += answer.usage.cacheRead;
      totals.outputTokens += answer.usage.output;
      recordUsage(answer.usage.input, answer.usage.output);
      if (answer.text !== '') notes.said.push({ role: 'assistant', text: answer.text });
      const isDone = !answer.tool || !(await useTool(answer.tool.id, answer.tool.input));
      if (isDone) return { stopReason: 'end_turn', ...usage() };
    }
  } catch (error) {
    // A cancelled prompt still gets a regular result. Other errors go on to the `session/prompt`
    // case, which turns them into an error reply.
    if (signal.aborted) return { stopReason: 'cancelled', ...usage() };
    throw error;
  } finally {
    // Runs before the promise settles, so the notes are kept by the time the client sees the
    // reply.
    running = undefined;
    keep();
  }
}

onFrames((frame) => {
  const { id, method, params = {} } = frame as { id: string | number; method?: string; params?: Json };
  // Only answers lack a method. That tells them from requests even when the client uses the same
  // id numbers.
  if (method === undefined) return asked.get(id as number)?.(frame['result'] as Json);
  const reply = (result: Json): void => send({ jsonrpc: '2.0', id, result });
  switch (method) {
    case 'initialize':
      return reply({
        protocolVersion: 1,
        agentCapabilities: { loadSession: true, promptCapabilities: { image: true } },
      });
    case 'session/new': {
      const sessionId = randomUUID();
      // Must be set before the update, which takes the session id from it.
      session = { id: sessionId, ...notesOf<Notes>(name, sessionId, { said: [] }) };
      update('available_commands_update', { availableCommands: [] });
      return reply({ sessionId, configOptions: configOptions() });
    }
    case 'session/load': {
      const sessionId = String(params['sessionId']);
      session = { id: sessionId, ...notesOf<Notes>(name, sessionId, { said: [] }) };
      // Replays the noted conversation in its old order, ahead of the reply to the load request.
      for (const { role, text: said } of session.notes.said)
        update(role === 'user' ? 'user_message_chunk' : 'agent_message_chunk', text(said));
      return reply({ configOptions: configOptions() });
    }
    case 'session/set_config_option':
      values[String(params['configId'])] = String(params['value']);
      update('config_option_update', { configOptions: configOptions() });
      return reply({ configOptions: configOptions() });
    case 'session/prompt':
      // Not awaited, because permission answers and a cancel must be handled while the prompt is
      // still running. Only the first content block is read.
      return void prompt(String((params['prompt'] as Json[])[0]?.['text'])).then(reply, (error: unknown) =>
        send({ jsonrpc: '2.0', id, error: { code: -32603, message: String(error) } }),
      );
    case 'session/cancel':
      // Sends nothing itself; the interrupted prompt answers its own request.
      return running?.abort();
    default:
      // A frame without an id expects no answer, so an unknown one is dropped.
      return id === undefined ? undefined : send({ jsonrpc: '2.0', id, error: { code: -32601, message: 'unknown' } });
  }
});

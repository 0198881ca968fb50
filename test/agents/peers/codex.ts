/** Speaks as "codex" 0.177.3 was seen to. */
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
 * Plays a scripted agent server that keeps one current thread and takes its model, address and key
 * name from a config file under the home folder. Requests open or resume the thread and start
 * turns; a turn loops between the model and shell commands, each approved by the client first, and
 * reports every step as a notification. Token totals live in the thread's notes, and go both to
 * the client and to a log file. A thread must be opened before a turn, which reads it unchecked.
 */
const config = readText(join(home, '.codex', 'config.toml'));
/**
 * Finds a quoted value on a line of its own: `model = "abc"` gives `abc`. Tables are not looked
 * at, so the first matching line of the whole file wins, and a missing setting gives an empty
 * string.
 */
const setting = (name: string): string => new RegExp(`^${name} = "(.*)"$`, 'm').exec(config)?.[1] ?? '';
const PROFILES = [':read-only', ':workspace', ':danger-full-access'].map((id) => ({
  id,
  description: null,
  allowed: true,
}));
/**
 * The first entry is the default and the only one that takes images.
 */
const LISTED = ['gpt-6.3-astra', 'gpt-6-blind'].map((model, index) => ({
  id: model,
  model,
  displayName: model,
  description: 'A model',
  hidden: false,
  supportedReasoningEfforts: ['low', 'high'].map((reasoningEffort) => ({ reasoningEffort, description: '' })),
  inputModalities: index === 0 ? ['text', 'image'] : ['text'],
  isDefault: index === 0,
}));

interface Totals {
  inputTokens: number;
  cachedInputTokens: number;
  cacheWriteInputTokens: number;
  outputTokens: number;
}

let thread: { id: string; notes: { totals: Totals; file: string; profile: string }; keep: () => void } | undefined;
let running: { id: string; controller: AbortController } | undefined;
let requestId = 0;
const asked = new Map<number, (result: Json) => void>();
/**
 * These frames carry no `jsonrpc` member, unlike those of the peer in acp.ts.
 */
const notify = (method: string, params: Json): void => send({ method, params, emittedAtMs: Date.now() });

/**
 * Serves both a new thread and a resumed one; they differ only in where the id comes from.
 */
function openThread(id: string): Json {
  const day = new Date();
  // getMonth counts from zero, hence the 1. Padding turns month 3 into `03`, and the same parts
  // name both the folders and the file.
  const parts = [day.getFullYear(), day.getMonth() + 1, day.getDate()].map((part) => String(part).padStart(2, '0'));
  const file = join(home, '.codex', 'sessions', ...parts, `rollout-${parts.join('-')}T00-00-00-${id}.jsonl`);
  const totals = { inputTokens: 0, cachedInputTokens: 0, cacheWriteInputTokens: 0, outputTokens: 0 };
  thread = { id, ...notesOf('codex', id, { totals, file, profile: ':read-only' }) };
  // Takes the path from the notes and not from `file`, because the notes decide which log belongs
  // to the thread.
  if (readText(thread.notes.file) === '') writeText(thread.notes.file, '');
  thread.keep();
  return {
    thread: { id, turns: [] },
    model: setting('model'),
    approvalPolicy: 'untrusted',
    sandbox: { type: 'readOnly', networkAccess: false },
    activePermissionProfile: { id: thread.notes.profile, extends: null },
  };
}

/**
 * Tells the totals of the whole thread, not of the turn, and sends a copy of them.
 */
function tellTokens(turnId: string): void {
  const { notes, id } = thread!;
  notify('thread/tokenUsage/updated', { threadId: id, turnId, tokenUsage: { total: { ...notes.totals } } });
}

function record(type: string, payload: Json): void {
  appendFileSync(thread!.notes.file, `${JSON.stringify({ timestamp: new Date().toISOString(), type, payload })}\n`);
}

/**
 * Runs one turn up to its `turn/completed`. It is started without being awaited, so its errors
 * have to end in the catch below.
 */
async function turn(turnId: string, params: Json): Promise<void> {
  const { id: threadId, notes, keep } = thread!;
  const controller = new AbortController();
  running = { id: turnId, controller };
  // Stored in the notes, so the profile holds for later turns until another one is given.
  if (typeof params['permissions'] === 'string') notes.profile = params['permissions'];
  const told = { threadId, turnId };
  const content = params['input'] as Json[];
  notify('turn/started', { threadId, turn: { id: turnId, items: [], status: 'inProgress', error: null } });
  // The user's own message is reported as an item that starts and completes at once.
  const said = { type: 'userMessage', id: randomUUID(), content };
  notify('item/started', { ...told, item: said });
  notify('item/completed', { ...told, item: said });
  record('turn_context', { model: setting('model') });
  // Clears the running turn and keeps the notes before the client hears of the end.
  const end = (status: string, error: unknown = null): void => {
    running = undefined;
    keep();
    notify('turn/completed', { threadId, turn: { id: turnId, items: [], status, error } });
  };
  // Leaves without `turn/completed`, so the client sees a turn that started and did not end.
  if (await misbehave(String(content[0]?.['text']))) return;
  try {
    for (;;) {
      const itemId = `item_${randomUUID()}`;
      const url = `${setting('base_url')}/responses`;
      // The config holds only the name of the variable with the key; the key comes from the
      // environment, or is empty.
      const key = process.env[setting('env_key')] ?? '';
      const answer = await askModel(url, key, controller.signal, (delta) =>
        notify('item/agentMessage/delta', { ...told, itemId, delta }),
      );
      // Adds to the thread's totals: calls with 100 and then 150 input tokens report 100 and then
      // 250, to the client and in the log alike.
      notes.totals.inputTokens += answer.usage.input;
      notes.totals.cachedInputTokens += answer.usage.cacheRead;
      notes.totals.outputTokens += answer.usage.output;
      tellTokens(turnId);
      const { inputTokens, cachedInputTokens, outputTokens } = notes.totals;
      const total_token_usage = {
        input_tokens: inputTokens,
        cached_input_tokens: cachedInputTokens,
        output_tokens: outputTokens,
      };
      record('event_msg', { type: 'token_count', info: { total_token_usage } });
      if (!answer.tool) {
        notify('item/completed', { ...told, item: { type: 'agentMessage', id: itemId, text: answer.text } });
        return end('completed');
      }
      // This wrapped form is what the client is shown. The command that runs below is the bare
      // `cmd` from the model.
      const command = `/bin/bash -lc '${String(answer.tool.input['cmd'])}'`;
      const item = {
        type: 'commandExecution',
        id: answer.tool.id,
        command,
        cwd: process.cwd(),
        startedAtMs: Date.now(),
      };
      notify('item/started', { ...told, item: { ...item, status: 'inProgress', aggregatedOutput: null } });
      const { promise, resolve } = Promise.withResolvers<Json>();
      const id = requestId++;
      // Registered before the request goes out, so that the answer finds its resolver.
      asked.set(id, resolve);
      const amendment = { acceptWithExecpolicyAmendment: { execpolicy_amendment: ['touch'] } };
      const availableDecisions = ['accept', amendment, 'cancel'];
      const about = { ...told, itemId: item.id, command, cwd: item.cwd, availableDecisions };
      send({ method: 'item/commandExecution/requestApproval', id, params: about });
      const { decision } = await promise;
      notify('serverRequest/resolved', { threadId, requestId: id });
      // Only the plain string `accept` runs the command. Otherwise the item completes as declined
      // with null output, and the loop calls the model again.
      const isAllowed = decision === 'accept';
      const output = isAllowed
        ? execFileSync('/bin/sh', ['-c', String(answer.tool.input['cmd'])], { encoding: 'utf8' })
        : null;
      const status = isAllowed ? 'completed' : 'declined';
      notify('item/completed', { ...told, item: { ...item, status, aggregatedOutput: output, durationMs: 3 } });
    }
  } catch (error) {
    // An abort lands here as an error too, so the signal is asked first; it ends the turn as
    // interrupted, with no error attached.
    if (controller.signal.aborted) return end('interrupted');
    const httpStatusCode = error instanceof ModelFailure ? error.status : 500;
    const message = `unexpected status ${httpStatusCode} Unauthorized: invalid api key`;
    end('failed', { message, codexErrorInfo: { responseTooManyFailedAttempts: { httpStatusCode } } });
  }
}

onFrames((frame) => {
  const { id, method, params = {} } = frame as { id: string | number; method?: string; params?: Json };
  // An answer to an approval request has an id but no method.
  if (method === undefined) {
    asked.get(id as number)?.(frame['result'] as Json);
    return;
  }
  const reply = (result: Json): void => send({ id, result });
  switch (method) {
    case 'initialize':
      return reply({ userAgent: 'vorn/0.177.3' });
    case 'model/list': {
      // Gives one model a page to make the client follow the cursor: the first page points to
      // `next`, and the second ends with null.
      const page = params['cursor'] === 'next' ? 1 : 0;
      return reply({ data: [LISTED[page]], nextCursor: page === 0 ? 'next' : null });
    }
    case 'permissionProfile/list':
      return reply({ data: PROFILES, nextCursor: null });
    case 'thread/start':
      return reply(openThread(randomUUID()));
    case 'thread/resume':
      reply(openThread(String(params['threadId'])));
      // Sent after the reply, so the client has the thread before its totals. No turn is running,
      // so a fixed word stands in the place of the turn id.
      return tellTokens('earlier');
    case 'turn/start': {
      const turnId = randomUUID();
      // Replies first because `turn` sends `turn/started` as soon as it is called, and the client
      // should know the id by then.
      reply({ turn: { id: turnId, items: [], status: 'inProgress', error: null } });
      return void turn(turnId, params);
    }
    case 'turn/interrupt':
      reply({});
      // Does nothing when no turn is running; otherwise the turn reports its own end after this
      // reply.
      return running?.controller.abort();
    default:
      return id === undefined ? undefined : send({ id, error: { code: -32601, message: 'unknown' } });
  }
});

/** What the scripted agent tools share: lines in and out, a model to ask, and something kept between runs. */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as wait } from 'node:timers/promises';

export type Json = Readonly<Record<string, unknown>>;

export const home = process.env['HOME'] ?? '';

export function send(frame: unknown): void {
  process.stdout.write(`${JSON.stringify(frame)}\n`);
}

/** Ends with the tool's input, as the real tools do. */
export function onFrames(take: (frame: Json) => void): void {
  createInterface({ input: process.stdin })
    .on('line', (line) => line.trim() !== '' && take(JSON.parse(line) as Json))
    .on('close', () => process.exit(0));
}

export interface Answer {
  readonly text: string;
  readonly tool?: { readonly id: string; readonly name: string; readonly input: Json };
  readonly usage: { readonly input: number; readonly output: number; readonly cacheRead: number };
}

export class ModelFailure extends Error {
  readonly status: number;
  constructor(status: number, text: string) {
    super(text);
    this.status = status;
  }
}

const member = (value: unknown, ...names: readonly (string | number)[]): unknown =>
  names.reduce<unknown>((inner, name) => (inner as Record<string | number, unknown> | undefined)?.[name], value);
const count = (value: unknown): number => (typeof value === 'number' ? value : 0);

/** Reads what each of the three protocols says of the same things. */
export async function askModel(
  url: string,
  key: string,
  signal: AbortSignal,
  onText: (piece: string) => void,
  model = 'scripted',
): Promise<Answer> {
  const response = await fetch(url, {
    method: 'POST',
    headers: { 'content-type': 'application/json', authorization: `Bearer ${key}`, 'x-api-key': key },
    body: JSON.stringify({ model, stream: true, tools: [{ name: 'tool' }] }),
    signal,
  });
  if (!response.ok) throw new ModelFailure(response.status, await response.text());
  let text = '';
  let tool: { id: string; name: string; json: string } | undefined;
  const usage = { input: 0, output: 0, cacheRead: 0 };
  const say = (piece: unknown): void => {
    if (typeof piece !== 'string' || piece === '') return;
    text += piece;
    onText(piece);
  };
  let buffered = '';
  for await (const chunk of response.body!.pipeThrough(new TextDecoderStream())) {
    const lines = (buffered + chunk).split('\n');
    buffered = lines.pop()!;
    for (const line of lines) {
      if (!line.startsWith('data: {')) continue;
      const event = JSON.parse(line.slice('data: '.length)) as Json;
      const [delta, item] = [event['delta'], event['item']];
      say(typeof delta === 'string' ? delta : member(delta, 'text'));
      say(member(event, 'choices', 0, 'delta', 'content'));
      const block = member(event, 'content_block');
      if (member(block, 'type') === 'tool_use')
        tool = { id: String(member(block, 'id')), name: String(member(block, 'name')), json: '' };
      if (tool && typeof member(delta, 'partial_json') === 'string') tool.json += String(member(delta, 'partial_json'));
      if (member(item, 'type') === 'function_call')
        tool = {
          id: String(member(item, 'call_id')),
          name: String(member(item, 'name')),
          json: String(member(item, 'arguments')),
        };
      const call = member(event, 'choices', 0, 'delta', 'tool_calls', 0);
      if (call)
        tool = {
          id: String(member(call, 'id')),
          name: String(member(call, 'function', 'name')),
          json: String(member(call, 'function', 'arguments')),
        };
      const told = member(event, 'message', 'usage') ?? member(event, 'response', 'usage') ?? event['usage'];
      usage.input = count(member(told, 'input_tokens') ?? member(told, 'prompt_tokens')) || usage.input;
      usage.output = count(member(told, 'output_tokens') ?? member(told, 'completion_tokens')) || usage.output;
      usage.cacheRead =
        count(
          member(told, 'cache_read_input_tokens') ??
            member(told, 'input_tokens_details', 'cached_tokens') ??
            member(told, 'prompt_tokens_details', 'cached_tokens'),
        ) || usage.cacheRead;
    }
  }
  return { text, usage, ...(tool && { tool: { id: tool.id, name: tool.name, input: JSON.parse(tool.json) as Json } }) };
}

export function readText(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}

export function writeText(path: string, text: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
}

/** A session's own notes, by which it is resumed. */
export function notesOf<Notes>(tool: string, id: string, fresh: Notes): { notes: Notes; keep: () => void } {
  const path = join(home, `.peer-${tool}`, `${id}.json`);
  const notes = JSON.parse(readText(path) || JSON.stringify(fresh)) as Notes;
  return { notes, keep: () => writeText(path, JSON.stringify(notes)) };
}

/** What a test asks of a tool that misbehaves, by the person's words. True when the tool did. */
export async function misbehave(prompt: string): Promise<boolean> {
  switch (prompt) {
    case 'garbage':
      process.stdout.write('{"half": \n');
      return true;
    case 'chatter':
      for (let line = 0; line < 1000; line += 1) process.stdout.write('not a frame\n');
      return true;
    case 'endless line':
      for (let piece = 0; piece < 20; piece += 1) {
        process.stdout.write('x'.repeat(1024 * 1024));
        await wait(1);
      }
      return true;
    case 'exit':
      process.exit(3);
      break;
    case 'silence':
      return true;
    default:
      return false;
  }
}

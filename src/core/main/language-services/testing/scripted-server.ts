/**
 * A language server for tests, started with its script as JSON in the first argument. It keeps the
 * texts as it is told them, and a hover tells what it holds and what it has received.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { appendFileSync, existsSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import type { LspPosition } from '#contracts/shared/lsp/protocol.ts';
import { encodeLspMessage } from '../protocol/frames.ts';
import { LspMessageParser } from '../protocol/message-parser.ts';

export interface ServerScript {
  readonly capabilities?: object;
  /** Gets a line with the process id at every start. */
  readonly startLog?: string;
  /** "initialize" is answered once this file exists. */
  readonly waitFor?: string;
  readonly startDelayMs?: number;
  readonly exitAtStart?: number;
  /** Starts a child that ignores polite signals. */
  readonly withChild?: boolean;
  /** Pushes the text as one diagnostic after every change. */
  readonly pushes?: boolean;
  /** What it does from its first document on. */
  readonly misbehaves?: 'garbage' | 'flood' | 'deaf';
  /** By method. "never" is not answered, a number is an error's code, "echo" is the parameters. */
  readonly answers?: Readonly<Record<string, unknown>>;
}

export interface ServerState {
  readonly text: string | undefined;
  readonly pid: number;
  readonly childPid: number | undefined;
  readonly root: string;
  readonly received: readonly { method: string; params: any }[];
}

const script = JSON.parse(process.argv[2]!) as ServerScript;
const texts = new Map<string, string>();
const received: { method: string; params: any }[] = [];
const asked = new Map<unknown, (result: unknown) => void>();
const stubborn = 'process.on("SIGTERM", () => {}); setInterval(() => {}, 1000)';
const child = script.withChild ? spawn(process.execPath, ['-e', stubborn], { stdio: 'ignore' }) : undefined;
const send = (message: object) => process.stdout.write(encodeLspMessage({ jsonrpc: '2.0', ...message }));

if (script.startLog) appendFileSync(script.startLog, `${process.pid}\n`);
if (script.exitAtStart !== undefined) process.exit(script.exitAtStart);

function offsetOf(text: string, { line, character }: LspPosition): number {
  return text.split('\n', line).reduce((sum, before) => sum + before.length + 1, character);
}

function diagnosticsOf(uri: string): object[] {
  const start = { line: 0, character: 0 };
  const range = { start, end: start };
  return [{ range, message: texts.get(uri), relatedInformation: [{ location: { uri, range }, message: '' }] }];
}

async function misbehave(uri: string): Promise<void> {
  if (script.misbehaves === 'garbage') process.stdout.write('Content-Length: 3\r\n\r\n{{{');
  if (script.misbehaves === 'deaf') {
    process.stdin.pause();
    setInterval(() => {}, 1000);
  }
  while (script.misbehaves === 'flood') {
    const params = { uri, diagnostics: diagnosticsOf(uri) };
    while (send({ method: 'textDocument/publishDiagnostics', params })) await Promise.resolve();
    await once(process.stdout, 'drain');
  }
}

function hear(method: string, { textDocument, contentChanges }: any = {}): void {
  const uri = textDocument?.uri as string;
  if (method === 'exit') process.exit(0);
  if (method === 'textDocument/didClose') texts.delete(uri);
  if (method === 'textDocument/didOpen') texts.set(uri, textDocument.text);
  if (method === 'textDocument/didOpen') void misbehave(uri);
  for (const { range, text } of contentChanges ?? []) {
    const held = texts.get(uri)!;
    texts.set(
      uri,
      range ? held.slice(0, offsetOf(held, range.start)) + text + held.slice(offsetOf(held, range.end)) : text,
    );
  }
  if (script.pushes && /didOpen|didChange$/.test(method))
    send({ method: 'textDocument/publishDiagnostics', params: { uri, diagnostics: diagnosticsOf(uri) } });
}

async function answer(method: string, params: any): Promise<unknown> {
  const uri = params?.textDocument?.uri as string;
  if (method === 'initialize') {
    await sleep(script.startDelayMs ?? 0);
    while (script.waitFor && !existsSync(script.waitFor)) await sleep(10);
    const capabilities = { textDocumentSync: 2, hoverProvider: true, documentSymbolProvider: true };
    return { capabilities: { ...capabilities, ...script.capabilities } };
  }
  if (method === 'textDocument/diagnostic') return { kind: 'full', items: diagnosticsOf(uri) };
  if (method === 'textDocument/definition') return [{ uri, data: { uri } }];
  if (method !== 'workspace/executeCommand')
    return { text: texts.get(uri), pid: process.pid, childPid: child?.pid, root: process.cwd(), received };
  // The command is a request that the server then makes of its client.
  const id = `asked-${received.length}`;
  send({ id, method: params.command, params: params.arguments[0] });
  return await new Promise((resolve) => asked.set(id, resolve));
}

const parser = new LspMessageParser();
process.stdin.on('end', () => process.exit(0));
process.stdin.on('data', (chunk: Buffer) => {
  for (const { id, method, params, result } of parser.push(chunk)) {
    if (typeof method !== 'string') {
      asked.get(id)?.(result);
      continue;
    }
    received.push({ method, params });
    const scripted = script.answers?.[method];
    if (id === undefined) hear(method, params);
    else if (scripted === undefined) void answer(method, params).then((value) => send({ id, result: value }));
    else if (typeof scripted === 'number') send({ id, error: { code: scripted, message: 'scripted' } });
    else if (scripted !== 'never') send({ id, result: scripted === 'echo' ? params : scripted });
  }
});

/**
 * The one way out of a sandbox: a socket on which the program calls the methods that its launch names. Each line is one
 * frame, `{"id", "operation", "params"}` there and `{"id", "result"}` or `{"id", "error"}` back.
 */
import type { Duplex } from 'node:stream';
import { isRecord } from '#contracts/shared/records/members.ts';
import { jsonLine } from '#core/shared/text/json-line.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import { MAX_CHANNEL_CALLS, MAX_CHANNEL_DEPTH, MAX_CHANNEL_FRAME_BYTES } from '../../../platform/containment/limits.ts';

/** Answers a call in the host, which adds the credentials. */
export type ContainedDispatch = (
  operation: string,
  params: Readonly<Record<string, unknown>>,
  signal: AbortSignal,
) => Promise<unknown>;

export type FrameIssue = 'malformed-frame' | 'credential-field' | 'foreign-operation';

/** A program that names a credential has one that it should not have, or wants the host to use another. */
const FORBIDDEN_FIELDS: ReadonlySet<string> = new Set([
  'accesstoken',
  'apikey',
  'authorization',
  'bearer',
  'clientsecret',
  'cookie',
  'credential',
  'credentials',
  'headers',
  'password',
  'privatekey',
  'proxyauthorization',
  'refreshtoken',
  'secret',
  'token',
  'xapikey',
]);

const folded = (name: string): string => name.toLowerCase().replaceAll(/[-_\s]/g, '');

/** What is wrong with the parameters of a frame, or null. */
export function paramsIssue(value: unknown, depth: number, limit: number): FrameIssue | null {
  if (depth > limit) return 'malformed-frame';
  if (typeof value !== 'object' || value === null) return null;
  const isTop = depth === 0 && !Array.isArray(value);
  for (const [name, member] of Object.entries(value)) {
    if (isTop && FORBIDDEN_FIELDS.has(folded(name))) return 'credential-field';
    const issue = paramsIssue(member, depth + 1, limit);
    if (issue !== null) return issue;
  }
  return null;
}

interface Frame {
  readonly id: string | number;
  readonly operation: string;
  readonly params: Readonly<Record<string, unknown>>;
}

export interface ModelChannelPorts {
  readonly operationIds: readonly string[];
  readonly dispatch: ContainedDispatch;
  /** The end of the run. */
  readonly signal: AbortSignal;
  /** The program broke the rules of the channel, which is closed by then. */
  readonly onIssue: (issue: FrameIssue) => void;
}

export function serveModelChannel(
  channel: Duplex,
  { operationIds, dispatch, signal, onIssue }: ModelChannelPorts,
): void {
  let pending: Uint8Array[] = [];
  let pendingBytes = 0;
  let calls = 0;
  let isOpen = true;
  const refuse = (issue: FrameIssue): void => {
    if (!isOpen) return;
    isOpen = false;
    channel.destroy();
    onIssue(issue);
  };
  const answer = (id: Frame['id'], outcome: { readonly result: unknown } | { readonly error: string }): void => {
    if (isOpen && channel.writable) channel.write(jsonLine({ id, ...outcome }));
  };
  const serve = async ({ id, operation, params }: Frame): Promise<void> => {
    calls += 1;
    // The program waits for its answers, so it also waits for room.
    if (calls >= MAX_CHANNEL_CALLS) channel.pause();
    try {
      answer(id, { result: (await dispatch(operation, params, signal)) ?? null });
    } catch (error) {
      // Messages may name what only the host knows.
      answer(id, { error: errorCode(error) ?? 'model_call_failed' });
    } finally {
      calls -= 1;
      if (calls < MAX_CHANNEL_CALLS) channel.resume();
    }
  };
  const receive = (line: Uint8Array): void => {
    const frame = readFrame(line);
    if (typeof frame === 'string') refuse(frame);
    else if (!operationIds.includes(frame.operation)) refuse('foreign-operation');
    else void serve(frame);
  };
  // A program that ends with calls under way breaks the pipe.
  channel.on('error', () => {});
  channel.on('data', (chunk: Uint8Array) => {
    let rest = chunk;
    for (let end = rest.indexOf(0x0a); isOpen && end >= 0; end = rest.indexOf(0x0a)) {
      const line = Buffer.concat([...pending, rest.subarray(0, end)]);
      pending = [];
      pendingBytes = 0;
      rest = rest.subarray(end + 1);
      receive(line);
    }
    pendingBytes += rest.length;
    pending.push(rest);
    if (pendingBytes > MAX_CHANNEL_FRAME_BYTES) refuse('malformed-frame');
  });
  signal.addEventListener(
    'abort',
    () => {
      isOpen = false;
      channel.destroy();
    },
    { once: true },
  );
}

function readFrame(line: Uint8Array): Frame | FrameIssue {
  let frame: unknown;
  try {
    frame = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(line));
  } catch {
    return 'malformed-frame';
  }
  if (!isRecord(frame)) return 'malformed-frame';
  const { id, operation, params } = frame;
  if ((typeof id !== 'string' && typeof id !== 'number') || typeof operation !== 'string' || !isRecord(params)) {
    return 'malformed-frame';
  }
  return paramsIssue(params, 0, MAX_CHANNEL_DEPTH) ?? { id, operation, params };
}

/** Small requests to the gateway, and what a healthy one says of itself. */
import { isRecord, membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { Agent } from '../../../../platform/http.ts';
import { loopbackExchange, type LoopbackAnswer } from '../../../runtime/sidecars/loopback.ts';
import type { MachineGatewayBinding } from '../descriptor.ts';

/**
 * Used only where a caller names no timeout; callers with a descriptor pass its own bounds.
 */
const POST_TIMEOUT_MS = 10_000;
const HEALTH_TIMEOUT_MS = 1500;
/** To connect anew would take a good part of an agent's call. */
const CONNECTIONS = new Agent({ keepAlive: true });

export interface GatewayAnswer {
  readonly status: number;
  readonly text: string;
}

interface Exchange {
  readonly method: 'GET' | 'POST';
  readonly headers?: Readonly<Record<string, string>>;
  readonly body?: string;
  readonly timeoutMs: number;
  readonly lateMessage: string;
  readonly binding: MachineGatewayBinding | undefined;
}

/**
 * With a binding, the descriptor is checked before and after the request and limits the size of
 * the answer. Without one there is neither check nor limit, which lets a gateway be told to exit
 * after its package has changed.
 */
async function exchange(port: number, path: string, request: Exchange): Promise<GatewayAnswer> {
  const { method, headers = {}, body, timeoutMs, lateMessage, binding } = request;
  binding?.assertCurrent();
  const maxBytes = binding?.asset.bounds.resultBytes ?? Infinity;
  const url = `http://127.0.0.1:${port}${path}`;
  const send = (connections?: Agent): Promise<LoopbackAnswer> =>
    loopbackExchange(
      { url, method, headers, body, timeoutMs, maxBytes, ...(connections && { connections }) },
      () => new Error(lateMessage),
    );
  // The second try passes no agent, so it doesn't pick another kept connection from this pool.
  const answer = await send(CONNECTIONS).catch((error: NodeJS.ErrnoException) => {
    // The gateway may close a kept connection just as it is used again. Every request may come twice.
    if (error.code === 'ECONNRESET') return send();
    // Anything but a reset reaches the caller after a single try.
    throw error;
  });
  // An answer that arrives after the package has changed is thrown away.
  binding?.assertCurrent();
  if (answer.overLimit) throw new Error('gateway response exceeded its byte limit');
  return { status: answer.status, text: answer.body };
}

export function postJson(
  port: number,
  path: string,
  token: string,
  value: unknown,
  timeoutMs = POST_TIMEOUT_MS,
  binding?: MachineGatewayBinding,
): Promise<GatewayAnswer> {
  // The length is counted in bytes: `{"a":"é"}` has 9 characters but 10 bytes, and a length of 9
  // would cut off the closing brace.
  const body = JSON.stringify(value);
  const headers = {
    authorization: `Bearer ${token}`,
    'content-type': 'application/json',
    'content-length': String(Buffer.byteLength(body)),
  };
  const lateMessage = 'gateway relay request timed out';
  // The status isn't judged here; a caller that needs success compares it with 200.
  return exchange(port, path, { method: 'POST', headers, body, timeoutMs, lateMessage, binding });
}

/** The answer's JSON, whatever its status. */
export async function getJson(
  port: number,
  path: string,
  timeoutMs = HEALTH_TIMEOUT_MS,
  binding?: MachineGatewayBinding,
): Promise<unknown> {
  const lateMessage = 'gateway health timed out';
  // Rejects when the text is no JSON, which the readiness loop takes as not ready yet.
  return JSON.parse((await exchange(port, path, { method: 'GET', timeoutMs, lateMessage, binding })).text);
}

/**
 * Protocol, instance and generation must all fit. A gateway of the same instance that answers as
 * generation 4 doesn't match when 5 is expected, so a leftover child isn't taken for the new one.
 * The projects capability counts only when it is asked for.
 */
export function machineGatewayHealthMatches(
  answer: unknown,
  { asset }: Pick<MachineGatewayBinding, 'asset'>,
  instanceId: string,
  generation: number,
  needsProjects = false,
): boolean {
  if (!isRecord(answer)) return false;
  const { protocol, coordination, capabilities } = answer;
  const { ownerInstanceId, ownerGeneration } = membersOf(coordination);
  return (
    membersOf(protocol)['name'] === asset.health.protocol &&
    ownerInstanceId === instanceId &&
    ownerGeneration === generation &&
    (!needsProjects || membersOf(capabilities)['projects'] === true)
  );
}

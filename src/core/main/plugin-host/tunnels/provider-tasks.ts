/** Everything that a provider's package decides of a tunnel, asked of its program as JSON and checked. */
import {
  MAX_PLUGIN_UTILITY_REPLY_BYTES,
  MAX_PLUGIN_UTILITY_TASK_BYTES,
} from '#contracts/plugin-api/utility/protocol.ts';
import type { HostCodec } from '../services/contract.ts';
import { HOST_CODEC_DEADLINE_MS } from '../services/limits.ts';
import { isNativeLiteral, PLUGIN_LAUNCH_LIMITS } from '#contracts/plugin-api/native/operations/vocabulary.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  listOf,
  oneOf,
  shape,
  textLike,
  type Tested,
} from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { isIP } from 'node:net';
import { isTunnelPort } from './catalogue.ts';
import { assertTunnelCurrent, providerFailure, TUNNEL_FAILED, TunnelError, type TunnelCurrency } from './errors.ts';

/** "tunnel.resolve" names the target, "tunnel.argv" the program's arguments; "tunnel.readiness" judges its output. */
export type ProviderOperation = 'tunnel.resolve' | 'tunnel.argv' | 'tunnel.readiness';

/** The reply's value. Neither it nor the input stays in memory as bytes. */
async function runCodec(codec: HostCodec, operation: ProviderOperation, input: unknown): Promise<unknown> {
  const bytes = new TextEncoder().encode(JSON.stringify(input));
  let reply: Uint8Array | undefined;
  try {
    if (bytes.length > MAX_PLUGIN_UTILITY_TASK_BYTES) throw new TunnelError(TUNNEL_FAILED);
    const outcome = await codec.run({ operation, bytes, options: {}, deadlineMs: HOST_CODEC_DEADLINE_MS });
    // Its own code could say anything.
    if (!outcome.ok) throw new TunnelError(TUNNEL_FAILED, TUNNEL_FAILED, { cause: new Error(outcome.message) });
    reply = outcome.bytes;
    if (reply.length > MAX_PLUGIN_UTILITY_REPLY_BYTES) throw new TunnelError(TUNNEL_FAILED);
    return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(reply));
  } finally {
    bytes.fill(0);
    reply?.fill(0);
  }
}

export async function runTunnelProvider(
  codec: HostCodec,
  operation: ProviderOperation,
  input: unknown,
  signal: AbortSignal,
  assertCurrent?: () => void,
): Promise<unknown> {
  const currency: TunnelCurrency = { signal, assertCurrent };
  assertTunnelCurrent(currency);
  try {
    const value = await runCodec(codec, operation, input);
    assertTunnelCurrent(currency);
    if (isRecord(value) && Object.hasOwn(value, 'error')) throw providerFailure(value['error']);
    return value;
  } catch (error) {
    assertTunnelCurrent(currency);
    throw error instanceof TunnelError ? error : providerFailure((error as { code?: unknown } | null)?.code, error);
  }
}

const RESOURCE_NAME = /^[a-z][a-z0-9-]*$/;
export const isResourceName = textLike(RESOURCE_NAME, PLUGIN_LAUNCH_LIMITS.identifierLength);

/** One argument: the text itself, or the path of a resource of the launch. */
export type TunnelArgument = string | { readonly resource: string };
export type TunnelArgumentPlan =
  | { readonly ok: true; readonly argv: readonly TunnelArgument[] }
  | { readonly ok: false; readonly code: 'tunnel_arguments_refused' };

const ARGUMENTS_REFUSED: TunnelArgumentPlan = Object.freeze({ ok: false, code: 'tunnel_arguments_refused' });

/** A resource that no argument names would be a key written for nothing. */
export function admitTunnelArguments(plan: unknown, resources: readonly string[]): TunnelArgumentPlan {
  const isResource = shape({ resource: isResourceName });
  if (!Array.isArray(plan) || plan.length === 0 || plan.length > PLUGIN_LAUNCH_LIMITS.argvTokens) {
    return ARGUMENTS_REFUSED;
  }
  const argv: TunnelArgument[] = [];
  const named = new Set<string>();
  for (const item of plan as readonly unknown[]) {
    if (isNativeLiteral(item)) {
      argv.push(item);
    } else if (isResource(item) && resources.includes(item.resource)) {
      named.add(item.resource);
      argv.push(Object.freeze({ resource: item.resource }));
    } else {
      return ARGUMENTS_REFUSED;
    }
  }
  if (!resources.every((name) => named.has(name))) return ARGUMENTS_REFUSED;
  return Object.freeze({ ok: true, argv: Object.freeze(argv) });
}

/** Throws only when the start is no longer current. */
export async function planTunnelArguments(
  codec: HostCodec,
  input: unknown,
  signal: AbortSignal,
  resources: readonly string[],
): Promise<TunnelArgumentPlan> {
  signal.throwIfAborted();
  try {
    const plan = await runCodec(codec, 'tunnel.argv', input);
    signal.throwIfAborted();
    return admitTunnelArguments(plan, resources);
  } catch {
    signal.throwIfAborted();
    return ARGUMENTS_REFUSED;
  }
}

const isLiteralAddress = (value: unknown): value is string | null =>
  value === null || (typeof value === 'string' && isIP(value) !== 0);

const SELECTION = {
  /** The local address of the forward. */
  address: isLiteralAddress,
  /** Where the host tries whether it is open. */
  probeAddress: isLiteralAddress,
  /** Where the program must be the one that listens; null for any address. */
  ownedAddress: isLiteralAddress,
  /** What the plugin learns. */
  shownAddress: oneOf(null, '127.0.0.1', '::1'),
  listenPort: isTunnelPort,
  /** Who chooses the local port; "remote" for a forward toward the remote side, which has none. */
  portSelection: oneOf('host', 'native', 'remote'),
  /** Whether an open port or the program's output tells that the tunnel stands. */
  readiness: oneOf('socket', 'output'),
};
const isLaunchSelection = shape(SELECTION);
export type TunnelLaunchSelection = Tested<typeof isLaunchSelection>;

export function launchSelection(value: unknown): TunnelLaunchSelection {
  const given = isRecord(value) ? value : {};
  const selection: unknown = Object.fromEntries(Object.keys(SELECTION).map((key) => [key, given[key]]));
  if (!isLaunchSelection(selection)) throw new TunnelError(TUNNEL_FAILED);
  return Object.freeze(selection);
}

/** The command line of a query, by which a provider learns more of a target. */
export const isQueryArguments = listOf(isNativeLiteral, 1, PLUGIN_LAUNCH_LIMITS.argvTokens);

/** When a tunnel stands: by its program's output or by an open port, and only if that port is the program's own. */
import type { Readable } from 'node:stream';
import { StringDecoder } from 'node:string_decoder';
import type { HostCodec } from '../services/contract.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { having, nullable, oneOf } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { delay, systemClock } from '#core/shared/lifecycle/clock.ts';
import { isTunnelPort, TUNNEL_LOOPBACK, type TunnelProvider, type TunnelRoute } from './catalogue.ts';
import { assertTunnelCurrent, TUNNEL_FAILED, TunnelError, type TunnelCurrency } from './errors.ts';
import { TUNNEL_SOCKET_TIMINGS as TIMINGS } from './limits.ts';
import { runTunnelProvider, type TunnelLaunchSelection } from './provider-tasks.ts';
import { listenerUnavailable, socketAccepts, type ListenerOwnership } from './sockets.ts';
import type { SupervisedTree } from './supervised-tree.ts';

/**
 * Both are null for a forward whose port is on the remote side. A null address with a port is a
 * listener for which no single address is shown.
 */
export interface TunnelReady {
  readonly address: string | null;
  readonly port: number | null;
}

export interface TunnelReadiness {
  readonly ready: true;
  readonly port: number | null;
}

/**
 * An answer with `ready: false` is valid too and means that more output is needed. The port has to
 * be given in either case, as null if there is none.
 */
const isReadinessAnswer = having(
  isRecord,
  ({ ready, port }) => oneOf(true, false)(ready) && nullable(isTunnelPort)(port),
);
const readinessInvalid = (): TunnelError => new TunnelError('tunnel_readiness_invalid');
const startFailed = (): TunnelError => new TunnelError('tunnel_start_failed');

/**
 * Lets the provider judge what its program has written so far, one judgement at a time and always of the newest text.
 * Null once the start is given up or the program has exited. The stream is read on for as long as the program runs:
 * one that nobody reads would stop it.
 */
export function observeTunnelReadiness(
  stream: Readable | null | undefined,
  descriptor: Pick<TunnelProvider, 'readiness'>,
  codec: HostCodec,
  binding: unknown,
  signal: AbortSignal,
  exited: Promise<unknown>,
): Promise<TunnelReadiness | null> {
  const { maxChars, retain } = descriptor.readiness;
  // A character of several bytes may be split between two chunks. The decoder keeps the first part
  // until the rest comes.
  const decoder = new StringDecoder('utf8');
  const { promise, resolve, reject } = Promise.withResolvers<TunnelReadiness | null>();
  let output = '';
  // Counts the changes of `output`, so that a judgement can tell afterwards whether the text it
  // saw is still the newest.
  let revision = 0;
  let isJudging = false;
  let isFinished = false;

  const give = (): void => finish(() => resolve(null));
  // The first outcome wins, whether an answer, an error, an abort or an exit; later calls do
  // nothing. The kept output is dropped, but the data listener stays so that the stream goes on
  // flowing.
  function finish(settle: () => void): void {
    if (isFinished) return;
    isFinished = true;
    output = '';
    signal.removeEventListener('abort', give);
    settle();
  }

  async function judge(): Promise<void> {
    if (isJudging || isFinished) return;
    isJudging = true;
    // Taken before the wait, together with the `output` that is sent.
    const judged = revision;
    try {
      const answer = await runTunnelProvider(codec, 'tunnel.readiness', { output, binding }, signal);
      if (!isReadinessAnswer(answer)) throw readinessInvalid();
      const { ready, port } = answer as { readonly ready: boolean; readonly port: number | null };
      if (ready) finish(() => resolve(Object.freeze({ ready, port })));
    } catch (error) {
      // If the abort itself made the task fail, `give` has already settled with null and this
      // rejection has no effect.
      finish(() => reject(error as Error));
    } finally {
      isJudging = false;
    }
    // Text that came during the wait found `isJudging` set and started nothing, so it is judged
    // here, once, however many chunks there were. If nothing changed, the next chunk starts the
    // next judgement.
    if (revision !== judged) void judge();
  }

  stream?.on('data', (chunk: Buffer) => {
    if (isFinished) return;
    const whole = output + decoder.write(chunk);
    // With a limit of 8, "debug1: " followed by "one " stays "debug1: " for the head and becomes
    // "g1: one " for the tail.
    const next = retain === 'head' ? whole.slice(0, maxChars) : whole.slice(-maxChars);
    // A full head no longer changes, so further output causes no more judgements.
    if (next === output) return;
    output = next;
    revision += 1;
    void judge();
  });
  signal.addEventListener('abort', give, { once: true });
  // A signal that has already been aborted fires no event for a new listener.
  if (signal.aborted) give();
  void exited.then(give);
  return promise;
}

export interface TunnelReadyInput extends TunnelCurrency {
  readonly tree: SupervisedTree;
  readonly selection: TunnelLaunchSelection;
  readonly route: Pick<TunnelRoute, 'localPort'>;
  /** For readiness by output. */
  readonly observation?: Promise<TunnelReadiness | null> | undefined;
  readonly owns: ListenerOwnership;
}

/** It has no end of its own: the start's signal ends it. */
export async function awaitTunnelReady(input: TunnelReadyInput): Promise<TunnelReady> {
  const { tree, selection } = input;
  // A program that could not be spawned has no pid, and without one no listener could be shown to
  // be its own.
  if (tree.pid === undefined) throw startFailed();
  const port = selection.readiness === 'output' ? await portFromOutput(input) : await portFromSocket(input);
  // The port is on the remote side, so there is no listener here whose owner could be checked.
  if (port === null) return Object.freeze({ address: null, port: null });
  assertTunnelCurrent(input);
  // An open port alone proves little, since another program may have taken it first. The start is
  // checked again afterwards because the question takes time and the turn may end meanwhile.
  const isOwn = await input.owns(tree.pid, selection.ownedAddress, port);
  assertTunnelCurrent(input);
  if (!isOwn) throw listenerUnavailable();
  return Object.freeze({ address: selection.shownAddress, port });
}

function accepts({ probeAddress }: TunnelLaunchSelection, port: number): Promise<boolean> {
  if (probeAddress === null) throw new TunnelError(TUNNEL_FAILED);
  return socketAccepts(probeAddress, port, TIMINGS.connectTimeoutMs);
}

async function portFromOutput(input: TunnelReadyInput): Promise<number | null> {
  const { tree, selection, route } = input;
  const observed = await input.observation;
  assertTunnelCurrent(input);
  // The observation gives null both for a start that was given up and for an exited program. The
  // check above comes first, so that an ended start is not reported as a failed program.
  if (!observed || tree.hasExited()) throw startFailed();
  const { port } = observed;
  // A port chosen by the remote side must not come with a local one: an answer that names a port
  // here contradicts the selection.
  if (selection.portSelection === 'remote') {
    if (port !== null) throw readinessInvalid();
    return null;
  }
  // A route that fixes port 5433 refuses an announced 5432; a route with null takes whichever port
  // the program names.
  if (port === null || (route.localPort !== null && port !== route.localPort)) throw readinessInvalid();
  // Tried only once, as the program has already said that it is ready. The exit is checked after
  // the connection, because a listener of another program might have accepted it.
  if (!(await accepts(selection, port)) || tree.hasExited()) throw startFailed();
  return port;
}

/**
 * Tries the chosen port again and again, with a pause between attempts. The loop ends by an
 * accepted connection, by the program's exit or by the end of the start.
 */
async function portFromSocket(input: TunnelReadyInput): Promise<number> {
  const { tree, selection } = input;
  for (;;) {
    assertTunnelCurrent(input);
    if (tree.hasExited()) throw startFailed();
    if (await accepts(selection, selection.listenPort)) break;
    await delay(systemClock, TIMINGS.probeIntervalMs, input.signal);
  }
  if (tree.hasExited()) throw startFailed();
  return selection.listenPort;
}

/** Whether what became ready is not what the route says. */
export function readinessIssue(route: TunnelRoute, ready: unknown): boolean {
  if (!isRecord(ready)) return true;
  const { address, port } = ready;
  if (route.class === 'remote-forward') return address !== null || port !== null;
  // A local forward needs a valid port even if the route leaves it open; a port that the route
  // fixes must be met exactly.
  if (!isTunnelPort(port) || (route.localPort !== null && route.localPort !== port)) return true;
  return address !== (route.bindScope === 'interface' ? null : TUNNEL_LOOPBACK[route.family]);
}

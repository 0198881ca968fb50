/** The gateway's program while this application is the one that runs it. */
import { loopbackListenerAccepts } from '../../../runtime/listeners/supervisor.ts';
import type { ProjectCredentialSet } from '../credentials/token-record.ts';
import type { MachineGatewayBinding, MachineGatewayIdentity } from '../descriptor.ts';
import { stopMachineGatewayChild, type ReportGateway } from '../launch/child-stop.ts';
import {
  launchMachineGatewayOwner,
  type OwnedIncarnation,
  type OwnerLaunch,
  type OwnerLaunchPorts,
} from '../launch/owner-launch.ts';
import { awaitGatewayReady } from '../launch/readiness.ts';
import { PORT_PROBE_MS } from '../limits.ts';
import type { RelayTarget } from '../relay/contract.ts';
import { postJson } from '../relay/requests.ts';

export interface OwnGatewayPorts {
  readonly launch: OwnerLaunchPorts;
  readonly timings: MachineGatewayIdentity['timings'];
  readonly credentials: () => readonly ProjectCredentialSet[];
  /** Another number after every rotation, whichever application made it. */
  readonly credentialGeneration: () => number | null;
  /** Where the person's settings want it now; null where they want the impossible. */
  readonly port: () => number | null;
  readonly beforeSpawn: () => void;
  readonly renew: (incarnation: number) => void;
  readonly publishPeer: (incarnation: number, token: string) => void;
  /** The package, the port or the tokens are others than those it was started with. */
  readonly onOutdated: () => void;
  /** It has ended by itself. */
  readonly onExited: (owned: OwnedIncarnation, code: number) => void;
  readonly report: ReportGateway;
}

export async function isPortTaken(port: number | null): Promise<boolean> {
  return port !== null && (await loopbackListenerAccepts({ host: '127.0.0.1', port }, PORT_PROBE_MS));
}

export function isStale(binding: MachineGatewayBinding): boolean {
  try {
    binding.assertCurrent();
    return false;
  } catch {
    return true;
  }
}

/** A failed renewal is no end: the next one tries again. */
function quietly(work: () => void): void {
  try {
    work();
  } catch {
    // The journal may be held, or another application's by now.
  }
}

function clearTimers(owned: OwnedIncarnation): void {
  for (const timer of [owned.pingTimer, owned.renewTimer]) if (timer) clearInterval(timer);
  owned.pingTimer = null;
  owned.renewTimer = null;
}

export class OwnGateway {
  readonly #ports: OwnGatewayPorts;
  #owned: OwnedIncarnation | null = null;
  #isReady = false;

  constructor(ports: OwnGatewayPorts) {
    this.#ports = ports;
  }

  /** From its start to its proven end. */
  get incarnation(): number | null {
    return this.#owned?.incarnation ?? null;
  }

  get target(): RelayTarget | null {
    if (!this.#owned || !this.#isReady || this.#owned.stopping) return null;
    const { port, relayToken, incarnation, binding } = this.#owned;
    return { kind: 'owner', port, token: relayToken, generation: incarnation, binding };
  }

  async start(binding: MachineGatewayBinding, incarnation: number): Promise<void> {
    const { launch, timings, credentials, credentialGeneration, beforeSpawn } = this.#ports;
    binding.assertCurrent();
    // Read first: tokens that change during the start are noticed at the first ping.
    const generation = credentialGeneration();
    const launched = await launchMachineGatewayOwner(launch, binding, incarnation, beforeSpawn);
    const { owned } = launched;
    this.#owned = owned;
    this.#isReady = false;
    await awaitGatewayReady(launched, launch.instanceId, timings.readyTimeoutMs, credentials);
    this.#isReady = true;
    void owned.exited.then(() => this.#exited(launched));
    owned.pingTimer = setInterval(() => this.#ping(owned, generation), timings.pingIntervalMs).unref();
    const renew = (): void => quietly(() => this.#ports.renew(incarnation));
    owned.renewTimer = setInterval(renew, timings.renewMs).unref();
    quietly(() => this.#ports.publishPeer(incarnation, owned.peerToken));
  }

  /** Answers whether it is proven that nobody listens any more. `ended` runs once the program is gone. */
  async stop(ended: () => void): Promise<boolean> {
    const owned = this.#owned;
    if (!owned) return true;
    const { timings, report } = this.#ports;
    owned.stopping = true;
    clearTimers(owned);
    if (!(await stopMachineGatewayChild(owned, timings.stopGraceMs, report))) return false;
    this.#owned = null;
    this.#isReady = false;
    await owned.removeRoot();
    if (!owned.bound) return true;
    const isTaken = await isPortTaken(owned.port);
    if (isTaken) report({ code: 'listener_closure_unknown', message: 'The machine gateway port still accepts' });
    ended();
    return !isTaken;
  }

  #ping(owned: OwnedIncarnation, generation: number | null): void {
    if (owned.stopping || this.#owned !== owned) return;
    const { binding, port, relayToken } = owned;
    const isMoved = (this.#ports.port() ?? port) !== port;
    const isOutdated = isStale(binding) || isMoved || this.#ports.credentialGeneration() !== generation;
    if (isOutdated) return this.#ports.onOutdated();
    const { routes, bounds } = binding.asset;
    postJson(port, routes.ping, relayToken, {}, bounds.pingMs, binding).catch(() => {});
  }

  #exited({ owned, launch, exitCode }: OwnerLaunch): void {
    if (owned.stopping || this.#owned !== owned) return;
    const code = exitCode() ?? -1;
    if (code !== 0) launch.onUnexpectedExit(code);
    this.#ports.report({ code: 'machine_gateway_exited', message: `The machine gateway exited (${code})` });
    clearTimers(owned);
    this.#ports.onExited(owned, code);
  }
}

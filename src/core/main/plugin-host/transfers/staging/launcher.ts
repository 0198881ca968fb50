/*
 * Starts a kept sidecar script for one recovery, hands the caller's callback a function that sends
 * control requests to it, and stops the process once the callback ends. The request itself is a
 * separate function, which also serves sidecars that are already running. Every expected failure
 * of a request comes back as undefined, while a closed launcher or a refused window throws. The
 * set of stop functions is shared by running recoveries and close, so that closing can end
 * processes whose callbacks are still waiting.
 */
import { randomUUID } from 'node:crypto';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { ServiceProcessManager } from '../../runtime/sidecars/manager.ts';
import { sidecarEnvelopeOf } from '../sidecar/answers.ts';
import { RECOVERY_CALL_TIMEOUT_MS } from './limits.ts';
import type { CleanupArtifact } from './pins.ts';

type SidecarValue = Readonly<Record<string, unknown>>;
type SidecarCalls = Pick<ServiceProcessManager, 'sidecarReady' | 'sidecarRequest'>;

export interface SidecarProcess {
  readonly window: Page;
  readonly processId: string;
  readonly pluginId: string;
}

/** One private control of a sidecar. Undefined for anything but a sound answer. */
export async function callRecoveryControl(
  services: SidecarCalls,
  { window, processId, pluginId }: SidecarProcess,
  operation: string,
  payload: object,
  requestId: string = randomUUID(),
): Promise<SidecarValue | undefined> {
  const ready = await services.sidecarReady(window, processId, pluginId);
  if (!ready.ok) return undefined;
  // The body has to repeat the protocol that the sidecar reported when it became ready, so
  // readiness is awaited before anything is built.
  const protocol = { name: ready.protocol, version: ready.protocolVersion };
  const body = JSON.stringify({ version: 1, protocol, operation, correlationId: randomUUID(), payload });
  const request = { method: 'POST', body, timeoutMs: RECOVERY_CALL_TIMEOUT_MS } as const;
  // The request id is what a caller can cancel by. The correlation id inside the body is a
  // different, fresh one.
  const response = await services.sidecarRequest(window, processId, pluginId, '/rpc', request, requestId);
  const envelope = response.ok ? sidecarEnvelopeOf(response.body) : null;
  // The transport and the envelope must both report success. An envelope with ok true but a plain
  // string as its value still gives undefined.
  return envelope?.['ok'] === true && isRecord(envelope['value']) ? envelope['value'] : undefined;
}

export interface RecoveryLaunch {
  readonly sender: Page;
  readonly pluginId: string;
  readonly artifact: CleanupArtifact;
  /** The package has changed since: only the authority that was kept with the program still covers it. */
  readonly pinnedAuthority: boolean;
}

export type RecoveryCall = (operation: string, payload: object) => Promise<SidecarValue | undefined>;

export interface RemoteStagingLauncherPorts {
  readonly services: () => Promise<Pick<ServiceProcessManager, 'start' | 'stop' | 'sidecarReady' | 'sidecarRequest'>>;
  readonly verify: (artifact: string) => boolean;
  /** Throws once the plugin may start no sidecar in that window. */
  readonly assertAllowed: (window: Page, pluginId: string) => void;
}

/** Starts a sidecar that was kept, for the time of one recovery. */
export class RemoteStagingLauncher {
  readonly #ports: RemoteStagingLauncherPorts;
  readonly #running = new Set<() => Promise<void>>();
  #isClosed = false;

  constructor(ports: RemoteStagingLauncherPorts) {
    this.#ports = ports;
  }

  async run<Answer>(
    { sender: page, pluginId, artifact }: RecoveryLaunch,
    work: (call: RecoveryCall) => Promise<Answer>,
  ): Promise<Answer | undefined> {
    const { pin, scriptPath } = artifact;
    // Passed on to the start as well, because the launcher can be closed or the permission
    // withdrawn while the services are awaited.
    const assertCurrent = (): void => {
      if (this.#isClosed) throw new Error('staging_recovery_unavailable');
      this.#ports.assertAllowed(page, pluginId);
    };
    assertCurrent();
    const services = await this.#ports.services();
    const { env, sidecarHandshake, profile: pinnedProfile, sidecarId, entryDigest: launchDigest } = pin;
    const started = await services.start(
      { page, pluginId, assertCurrent },
      scriptPath,
      [],
      { env, sidecarHandshake, runAsNode: true },
      {
        sidecarId,
        framed: false,
        pinnedProfile,
        launchDigest,
        // Reads and hashes the kept pin and script again, so that files altered after they were
        // opened raise an error.
        recheck: () => {
          if (!this.#ports.verify(artifact.artifact)) throw new Error('sidecar_digest_changed');
        },
        onUnexpectedExit() {},
      },
    );
    // Without an id there is no process: the callback is not called and nothing needs stopping.
    if (!('id' in started)) return undefined;
    const stop = (): Promise<void> => services.stop(page, started.id, pluginId);
    this.#running.add(stop);
    try {
      const process = { window: page, processId: started.id, pluginId };
      return await work((operation, payload) => callRecoveryControl(services, process, operation, payload));
    } finally {
      // Taken out first, so that a close during the stop does not ask for it again. A failing stop
      // is swallowed and cannot replace the callback's answer or error.
      this.#running.delete(stop);
      await stop().catch(() => {});
    }
  }

  close(): void {
    // Later runs fail at their first check. Processes already registered are told to stop, without
    // waiting for them.
    this.#isClosed = true;
    for (const stop of this.#running) void stop().catch(() => {});
  }
}

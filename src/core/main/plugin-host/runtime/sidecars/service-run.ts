/** The life of one admitted service. Whatever it takes, its scope gives back. */
import { pluginNativeChildCall } from '#contracts/plugin-api/native/child-frames.ts';
import { classifyPluginSidecarFrame } from '#contracts/plugin-api/sidecars/frames.ts';
import type { ServiceStartOptions } from '#contracts/plugin-api/workers/argument-primitives/process-calls.ts';
import { closeChildPipes, endProcessTree } from '../../../platform/process/child-end.ts';
import type { Environment } from '../../../platform/process/environment.ts';
import type { SupervisedChild } from '../../../platform/process/supervised-child.ts';
import { codedError } from '../../services/contract.ts';
import type { PrivateListenerReservation } from '../listeners/supervisor.ts';
import { SidecarProxy } from './calls/proxy.ts';
import type { ServiceManagerPorts, ServiceRecord } from './contract.ts';
import {
  failServiceSidecarHandshake,
  sidecarFailure,
  type HandshakeOutcome,
  type LaunchHandshake,
  type SidecarEndpointRef,
  type SidecarHandshakeBroker,
} from './handshake.ts';
import { prepareServiceNativeLaunch, serviceEnvironment } from './launch/environment.ts';
import { spawnServiceProcess } from './launch/spawn.ts';
import { GATEWAY_TOKEN_ENV_VAR, KILL_CONFIRM_MS, KILL_GRACE_MS } from './limits.ts';
import { createServiceProcessDelivery } from './output/delivery.ts';
import { createFramedStdioGate } from './output/framed-gate.ts';
import { bindServiceRedaction, type OutputStream } from './output/redaction.ts';
import { attachServiceProcessStreams } from './output/streams.ts';

export interface ServiceRunPorts extends ServiceManagerPorts {
  readonly handshakes: SidecarHandshakeBroker;
  /** Stops the service without telling its window. */
  readonly stop: (reason: string) => Promise<void>;
  readonly disposeOwner: () => void;
}

/**
 * `start` hands each resource to the record's scope as soon as it has it, and `#end` is the part
 * of that scope which ends the child. The child's own end, a breach and a failed handshake all
 * meet in `#tellAndStop`, which tells the window and then asks the manager's `stop` port to stop
 * the service.
 */
export class ServiceRun {
  readonly #record: ServiceRecord;
  readonly #ports: ServiceRunPorts;
  readonly #delivery: ReturnType<typeof createServiceProcessDelivery>;
  #handshake: LaunchHandshake | undefined;
  #listener: PrivateListenerReservation | undefined;
  /**
   * True from the outset, so a listener given back before there was a child counts as joined.
   * `#end` overwrites it with the answer of `endProcessTree`, and the listener's release reads it
   * only when it runs.
   */
  #isJoined = true;
  /**
   * Set by `#abort`, so that `#finish` doesn't wait for the native children to settle when the
   * host itself ends the service.
   */
  #endedByHost = false;

  constructor(record: ServiceRecord, ports: ServiceRunPorts) {
    const { reportFailure, disposeOwner } = ports;
    const { sender, scope } = record.owner;
    this.#record = record;
    this.#ports = ports;
    this.#delivery = createServiceProcessDelivery({ sender, ownerId: scope.ownerId, reportFailure, disposeOwner });
  }

  /** All that must be given back is owned before the first wait. When it throws, the caller stops the service. */
  async start(args: readonly string[], launch: ServiceStartOptions, secrets: Environment): Promise<void> {
    const ports = this.#ports;
    const { id, owner, pluginId, command, scope, redaction, profile, declared, gatewayToken } = this.#record;
    const slot = ports.reserveProcess(owner.sender, pluginId);
    scope.own(() => slot.release());
    scope.own(() => gatewayToken?.fill(0));
    scope.own(bindServiceRedaction(id, redaction));
    // The handshake must begin before the environment is put together, because its `launchEnv` is
    // one of the layers. The listener is reserved first, so a refusal throws before any handshake
    // is open.
    if (launch.sidecarHandshake) {
      this.#reserveListener();
      this.#handshake = ports.handshakes.begin(launch.sidecarHandshake);
    }
    const gateway = gatewayToken && { [GATEWAY_TOKEN_ENV_VAR]: gatewayToken.toString() };
    const hidden = serviceEnvironment([], gateway, this.#handshake?.launchEnv, secrets, process.platform);
    // Must come before the spawn, so that the first output is already searched for these values.
    // `keep` rather than `add`, because added secrets are displaced by later ones once the limit
    // is passed, and the process holds these for its whole life.
    redaction.keep('launch', Object.values(hidden).map(String));
    const prepared = scope.own(prepareServiceNativeLaunch(profile, launch, hidden, {}, ports.environment));
    const spawning = spawnServiceProcess({ ...ports, command, args, launch, prepared, declared });
    // Owned while the spawn is still under way: a stop in that time waits for the child to exist
    // and then ends it. A failed spawn gives undefined here, so `#end` just closes the handshake
    // and the proxy, while the error itself comes out of the `await` below.
    scope.own(async () => this.#end(await spawning.catch(() => undefined)));
    const child = await spawning;
    // A stop may have come during the wait. The cleanup owned above sees to the child, so it must
    // not be attached or recorded any more.
    if (scope.disposed) throw new Error('The service was stopped while it started');
    this.#record.child = child;
    this.#attach(child, launch.stdin);
    if (this.#handshake) this.#shakeHands(this.#handshake);
  }

  #reserveListener(): void {
    const { owner, pluginId: packageId, profile, scope } = this.#record;
    const descriptor = profile?.authority?.listener;
    // With no profile, no listener or another mode nothing is reserved. `#listener` stays
    // undefined, and `#admitEndpoint` then accepts the endpoint without asking.
    if (descriptor?.mode !== 'private-service') return;
    const answer = this.#ports.listeners.reserve({ packageId, windowId: owner.sender.id }, descriptor);
    if (!answer.ok) throw codedError(answer.code, `${answer.code}: ${answer.message}`);
    this.#listener = answer.reservation;
    scope.own(() => answer.reservation.close(this.#isJoined));
    scope.own(this.#ports.registerDerivedListener(packageId, () => this.#ports.stop('service-stopped')));
  }

  /** What a listener answers goes to the window, which makes refs of the sensitive texts. A frame goes to the plugin. */
  #classify(text: string, hidesSensitiveText = false): string | null {
    const { declared, redaction } = this.#record;
    const options = { homeDir: this.#ports.homeDirectory, hidesSensitiveText };
    // First the secrets: classifying may cut one in two, and neither half would be found.
    return classifyPluginSidecarFrame(redaction.redact(text), declared?.classification, options);
  }

  #attach(child: SupervisedChild, stdin: string | undefined): void {
    const { id, scope, declared, profile } = this.#record;
    const children = declared?.nativeChildren;
    const framing = declared?.framed
      ? createFramedStdioGate(
          (reason) => {
            this.#report('service.sidecar.frame', 'sidecar_frame_invalid', reason, new Error(reason));
            this.#abort();
          },
          undefined,
          (line) => children?.fromSidecar(line) ?? false,
          (line) => this.#classify(line, true),
          (frame) => children?.holdTerminal(frame) ?? false,
        )
      : undefined;
    // Without a profile, or with one that says nothing of this stream, the output is shown. Any
    // other kind than the two named is kept from the window.
    const isShown = (stream: OutputStream): boolean =>
      ['domain-text', 'framed-protocol', undefined].includes(profile?.authority?.output[stream]);
    const streams = attachServiceProcessStreams({
      child,
      active: () => !scope.disposed,
      // Hidden output answers true, as if it had been sent, so the stream goes on. A false from
      // the delivery drops the rest of that text.
      output: (stream, text) => !isShown(stream) || this.#delivery.output(id, stream, text),
      finish: (code, error) => void this.#finish(code, error),
      sidecar: this.#handshake,
      framing,
    });
    scope.own(streams.cleanup);
    // The native children write to this same pipe later. Without the line break their first text
    // would run into this one: '{"a":1}' followed by '{"b":2}' would be a single line.
    if (stdin) child.stdin?.write(children && !stdin.endsWith('\n') ? `${stdin}\n` : stdin);
    if (!children?.needsStdin) child.stdin?.end();
    children?.attach(
      {
        write: (text, done) => child.stdin?.write(text, done),
        // A held frame has already been through the gate and `#classify`, so it skips both. It
        // still goes through the chunking, the check of what is shown and the delivery's
        // redaction.
        release: (frame) => streams.output('stdout', frame),
        stop: () => this.#abort(),
      },
      pluginNativeChildCall(stdin),
    );
  }

  #shakeHands(handshake: LaunchHandshake): void {
    const record = this.#record;
    const { scope, declared, redaction } = record;
    let endpoint: SidecarEndpointRef | undefined;
    // `endpoint` is set only once the listener has admitted it, and until then the proxy's target
    // is null. The promise gives the admitted outcome, not the broker's, so whoever waits on
    // `sidecarReady` also learns of a refusal by the listener.
    const ready = handshake.ready().then((answer) => {
      const outcome = answer.ok ? this.#admitEndpoint(answer.ref) : answer;
      if (outcome.ok) endpoint = outcome.ref;
      else {
        void failServiceSidecarHandshake(outcome, {
          ownerId: scope.ownerId,
          active: () => !scope.disposed,
          report: this.#ports.reportFailure,
          stop: () => this.#tellAndStop(-1, undefined, 'service-stopped'),
        });
      }
      return outcome;
    });
    const proxy = new SidecarProxy({
      ready: () => ready,
      target: (path) => (endpoint ? this.#ports.handshakes.resolve(endpoint, path) : null),
      // `#classify` redacts by itself before it classifies, so both branches take the secrets out
      // of the body.
      filter: (body) => (declared?.classification ? this.#classify(body) : redaction.redact(body)),
    });
    record.sidecar = proxy;
    record.sidecarReady = ready;
  }

  #admitEndpoint(ref: SidecarEndpointRef): HandshakeOutcome {
    const { hostname, port } = new URL(this.#ports.handshakes.resolve(ref, '/')?.url ?? 'http://gone');
    const answer = this.#listener?.ready({ host: hostname.replaceAll(/[[\]]/g, ''), port: Number(port || 80) });
    return answer?.ok === false ? sidecarFailure(answer.code, answer.message) : { ok: true, ref };
  }

  /** For a breach. The window has not asked for this end, so it hears of it as of any other. */
  #abort(): void {
    this.#endedByHost = true;
    void this.#finish(-1);
  }

  async #finish(code: number, error?: string): Promise<void> {
    const { scope, declared, redaction } = this.#record;
    // Later than the turn of the cause, in which good frames may still be on their way.
    await (this.#endedByHost ? undefined : declared?.nativeChildren?.settled());
    // Asked after the wait, because something else may have stopped the service meanwhile. A
    // breach followed by the exit of the child gets here twice, and once the scope is disposed the
    // later call does nothing.
    if (scope.disposed) return;
    // The -1 of a breach or of a broken pipe counts as unexpected too, as does every other code
    // but 0.
    if (code !== 0) declared?.onUnexpectedExit(code);
    // The delivery redacts output but sends the error text as it gets it, so the secrets must be
    // taken out here.
    await this.#tellAndStop(code, error && redaction.redact(error), 'service-process-exited').catch(
      (failure: unknown) =>
        this.#report(
          'service.process.exit_cleanup',
          'service_exit_cleanup_failed',
          'Service process cleanup after exit failed',
          failure,
        ),
    );
  }

  #tellAndStop(code: number, error: string | undefined, reason: string): Promise<void> {
    const { id, owner } = this.#record;
    // The exit has to go out before the stop: giving back the scope ends the redaction binding,
    // and with it goes the text that `exit` would still flush. When the owner is already disposed
    // nobody is told, but the service is stopped all the same.
    if (!owner.scope.disposed) this.#delivery.exit(id, code, error);
    return this.#ports.stop(reason);
  }

  async #end(child: SupervisedChild | undefined): Promise<void> {
    const { command, declared, immediate, sidecar } = this.#record;
    this.#handshake?.close();
    sidecar?.close();
    if (!child) return;
    const ending = { graceMs: KILL_GRACE_MS, confirmMs: KILL_CONFIRM_MS, label: command, hurry: immediate.signal };
    // The tree and the native children are ended side by side, and the pipes are closed only after
    // both. The throw comes last, so a child that would not die still has its pipes closed and
    // `#isJoined` set to false.
    [this.#isJoined] = await Promise.all([endProcessTree(child, ending), declared?.nativeChildren?.dispose()]);
    closeChildPipes(child);
    if (!this.#isJoined) throw new Error(`Service process '${command}' did not exit after SIGKILL`);
  }

  #report(operationId: string, code: string, message: string, error: unknown): void {
    this.#ports.reportFailure({ ownerId: this.#record.scope.ownerId, operationId, code, message, error });
  }
}

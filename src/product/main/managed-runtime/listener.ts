/** The runtime's place among the private listeners of plugins. */
import type { PluginNativeListener } from '#contracts/plugin-api/native/listeners.ts';
import type {
  ListenerOwner,
  ListenerRefusal,
  ListenerState,
  PluginPrivateListenerSupervisor,
  PrivateListenerReservation,
} from '#core/main/plugin-host/runtime/listeners/supervisor.ts';
import { ManagedOpencodeError } from './errors.ts';

export class ManagedOpencodeListenerError extends ManagedOpencodeError {}

function admitted<Answer extends { readonly ok: true }>(answer: Answer | ListenerRefusal): Answer {
  if (answer.ok) return answer;
  throw new ManagedOpencodeListenerError(answer.code, answer.message);
}

export class ManagedOpencodeListener {
  readonly #reservation: PrivateListenerReservation;

  private constructor(reservation: PrivateListenerReservation) {
    this.#reservation = reservation;
  }

  static reserve(
    supervisor: Pick<PluginPrivateListenerSupervisor, 'reserve'>,
    owner: ListenerOwner,
    descriptor: PluginNativeListener,
  ): ManagedOpencodeListener {
    return new ManagedOpencodeListener(admitted(supervisor.reserve(owner, descriptor)).reservation);
  }

  /** Once the runtime has proved that it is the one who answers there. */
  ready(baseUrl: string): void {
    const { hostname, port } = new URL(baseUrl);
    admitted(this.#reservation.ready({ host: hostname.replaceAll(/[[\]]/g, ''), port: Number(port || 80) }));
  }

  fail(): void {
    this.#reservation.fail();
  }

  /** `joined`: the process and all that it started are known to be gone. */
  close(joined: boolean): Promise<ListenerState> {
    return this.#reservation.close(joined);
  }

  async stop(end: () => Promise<boolean>): Promise<void> {
    await this.close(await end().catch(() => false));
  }
}

/*
 * Keeps the notebook sessions of plugins and leads each request to the right one. A call finds the
 * caller's open session or begins one, checks that root and server are those it began with, and
 * passes the request on. An entry stays in the set until its bridge has ended, so that forget and
 * dispose can wait for it, but lookups and the capacity count skip it once it is stopping.
 */
import type { ChildProcess } from 'node:child_process';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { NotebookRequest } from '#contracts/plugin-api/resources/host-requests.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { assertPluginCallCurrent } from '../../runtime/broker/contract.ts';
import type { PluginFileActor } from '../contract.ts';
import type { PluginRootFiles } from '../roots/root-files.ts';
import { NotebookEffectError, type NotebookRemote, NotebookSession } from './session.ts';

/** Starts the bridge in the Python that a workspace root has selected. Null for any other folder, and without one. */
export type NotebookPython = (root: string, signal: AbortSignal) => Promise<(() => ChildProcess) | null>;

export interface NotebookPorts {
  readonly files: Pick<PluginRootFiles, 'rootLocation'>;
  readonly clock: Clock;
  /** Judges a server as any other that the plugin connects to. */
  bindNotebook(actor: PluginFileActor, server: NonNullable<NotebookRequest['server']>): Promise<NotebookRemote>;
}

type Holder = Pick<PluginFileActor, 'ownerId' | 'installationId'>;

interface Entry extends Holder {
  readonly id: string;
  /**
   * The path at the start. A later call whose root leads elsewhere is refused as a mismatch.
   */
  readonly root: string;
  readonly session: NotebookSession;
}

/** Each is two Python processes. */
const SESSIONS_PER_INSTALLATION = 8;
const MAX_KEPT_FAILURES = 16;

/** Plugins' notebook kernels, by window, installation and id. "discover" and "start" begin a session. */
export class PluginNotebookSessions {
  readonly #ports: NotebookPorts;
  /** Also those that are stopping. */
  readonly #entries = new Set<Entry>();
  readonly #failures: unknown[] = [];
  #disposed = false;

  constructor(ports: NotebookPorts) {
    this.#ports = ports;
  }

  get active(): number {
    return [...this.#entries].filter(({ session }) => !session.isStopping).length;
  }

  async call(
    actor: PluginFileActor,
    rootRef: PluginRef,
    request: NotebookRequest,
    python: NotebookPython,
  ): Promise<unknown> {
    const { id, server, ...asked } = request;
    let entry = this.#find(actor, id);
    // Handled before the root is resolved, so closing depends on neither root nor server. It waits
    // for the bridge's end and rejects if that failed; with no open session it answers null.
    if (asked.operation === 'close') {
      entry?.session.stop();
      return (await entry?.session.stopped) ?? null;
    }
    const root = this.#ports.files.rootLocation(actor, rootRef).path;
    if (asked.operation === 'discover' || asked.operation === 'start')
      entry ??= await this.#begin(actor, id, root, server, python);
    if (!entry) throw new NotebookEffectError('notebook_session_closed');
    const { session } = entry;
    // Compared as parsed addresses, so a missing final slash makes no difference. A request
    // without a server fits any session, but one with a server never fits a local kernel.
    const isSameServer = !server || (session.remote && new URL(server.url).href === new URL(session.remote.url).href);
    if (entry.root !== root || !isSameServer) throw new NotebookEffectError('notebook_session_mismatch');
    session.remote?.assertCurrent(actor);
    return session.request(asked, actor.signal);
  }

  /** Waits for their end. A failure is kept for `dispose`. */
  async forget(isMeant: (holder: Holder) => boolean): Promise<void> {
    const ending = [...this.#entries].filter(isMeant).map(({ session }) => session);
    for (const session of ending) session.stop();
    await Promise.allSettled(ending.map(({ stopped }) => stopped));
  }

  async dispose(): Promise<void> {
    // Set before the sessions are listed: a start still waiting for Python or its server then
    // finds it and adds nothing after the list was taken.
    this.#disposed = true;
    await this.forget(() => true);
    if (this.#failures.length > 0) throw new AggregateError(this.#failures, 'notebook_shutdown_failed');
  }

  #open({ installationId }: Holder): Entry[] {
    return [...this.#entries].filter((each) => each.installationId === installationId && !each.session.isStopping);
  }

  #find(holder: Holder, id: string): Entry | undefined {
    return this.#open(holder).find((each) => each.ownerId === holder.ownerId && each.id === id);
  }

  async #begin(
    actor: PluginFileActor,
    id: string,
    root: string,
    server: NotebookRequest['server'],
    python: NotebookPython,
  ): Promise<Entry> {
    const startBridge = await python(root, actor.signal);
    if (!startBridge) throw new NotebookEffectError('notebook_python_not_selected');
    assertPluginCallCurrent(actor);
    let remote = server && (await this.#ports.bindNotebook(actor, server));
    try {
      assertPluginCallCurrent(actor);
      // The awaits above let another start with the same id finish first; its session is then
      // shared. From here to the adding of the entry nothing awaits, so neither a duplicate nor a
      // ninth open session can slip in.
      const meanwhile = this.#find(actor, id);
      if (meanwhile) return meanwhile;
      if (this.#disposed) throw new NotebookEffectError('notebook_session_closed');
      if (this.#open(actor).length >= SESSIONS_PER_INSTALLATION)
        throw new NotebookEffectError('notebook_capacity_exceeded');
      const session = new NotebookSession(startBridge(), this.#ports.clock, remote);
      // The session closes the remote from now on. On every earlier way out, a throwing
      // startBridge included, the finally block does.
      remote = undefined;
      const entry = { ownerId: actor.ownerId, installationId: actor.installationId, id, root, session };
      this.#entries.add(entry);
      // Attached before anyone can wait for the end, so a failure is already listed when dispose
      // looks. The entry goes after a failure too.
      void session.stopped
        .catch((error: unknown) => this.#failures.length < MAX_KEPT_FAILURES && this.#failures.push(error))
        .then(() => this.#entries.delete(entry));
      return entry;
    } finally {
      remote?.close();
    }
  }
}

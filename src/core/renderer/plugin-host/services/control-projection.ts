/** What the host's service calls hold of this window, by ticket. */
import { isPluginOpaqueRef, type PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginServiceControlRequest } from '#contracts/plugin-api/services/control-requests.ts';
import {
  isPluginServiceControlCode,
  type PluginServiceControlCode,
  type PluginServiceControlIdentity,
  type PluginServiceControlResponse,
} from '#contracts/plugin-api/services/control.ts';
import type { PluginServiceDocumentReceiver } from '#contracts/plugin-api/services/ref-delegation.ts';
import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';
import type { ActionSlotHold } from '../api/action-slots.ts';
import { deriveDocumentRefChild } from '../api/documents/document-refs.ts';
import type { PluginServiceUi } from './provider-activation.ts';

/**
 * One row for each ticket. The optional members say what the ticket holds, and #rowOf refuses a
 * request whose member is absent. `closed` turns true once and never back, so a callback that
 * comes late can tell that its row has ended.
 */
interface HeldRow {
  readonly request: PluginServiceControlRequest;
  deadline?: CancelTimer | undefined;
  slot?: ActionSlotHold | undefined;
  document?: { close(): void } | undefined;
  closeScope?: (() => Promise<void>) | undefined;
  closed: boolean;
}

export interface PluginServiceControlProjectionPorts {
  /**
   * Deadlines of requests and `expiresAt` of slots are compared with its `now()`, so all of them
   * must count from the same origin.
   */
  readonly clock: Clock;
  /** Of exactly that generation; undefined once it has ended. */
  readonly projection: (session: PluginServiceDocumentReceiver) => PluginServiceUi | undefined;
  readonly activate: (
    ui: PluginServiceUi,
    providerIds: readonly string[],
    deadlineAt: number,
    assertCurrent: () => void,
  ) => Promise<void>;
  /** Lets the provider open the tunnel that its consumer has paid for, until the answer is called. */
  readonly openTunnel: (session: PluginServiceDocumentReceiver, invocationId: string, proof: unknown) => () => void;
  /** As that generation counts it, from now on at the latest. Undefined while no editor has the file. */
  readonly documentRevision: (session: PluginServiceDocumentReceiver, path: string) => number | undefined;
  /** The receiver has closed a document that was handed to it. */
  readonly documentClosed: (document: PluginServiceControlIdentity) => void;
  readonly reportFailure: (error: unknown) => void;
}

type Phase = PluginServiceControlRequest['phase'];
type Request<Asked extends Phase> = Extract<PluginServiceControlRequest, { readonly phase: Asked }>;
/** One that is answered. */
type Question = PluginServiceControlRequest & { readonly phase: Exclude<Phase, 'release'> };
/** The members of an answer beside those that name its request. */
type Answer = Readonly<Record<string, unknown>>;

const SLOT = 'service-gesture';
const DONE: Answer = {};
/** No count of edits ever is this. */
const STALE_REVISION = -1;

function refusal(code: PluginServiceControlCode): Error {
  return Object.assign(new Error(code), { code });
}

/** Refusals of action contexts say their code as their message. Any other failure tells the host no more than that. */
export function serviceControlCodeOf(error: unknown): PluginServiceControlCode {
  // The code is tried before the message, and the first that is a known control code wins. A
  // thrown value that is no Error gives an empty list, and so ends as 'service_operation_failed'.
  const named = error instanceof Error ? [(error as { code?: unknown }).code, error.message] : [];
  return named.find(isPluginServiceControlCode) ?? 'service_operation_failed';
}

/**
 * Whatever a ticket holds is given back through `release`, whether the host asks for it, the
 * deadline passes, the receiver closes its document or the window disposes of everything.
 */
export class PluginServiceControlProjection {
  readonly #ports: PluginServiceControlProjectionPorts;
  readonly #held = new Map<string, HeldRow>();

  constructor(ports: PluginServiceControlProjectionPorts) {
    this.#ports = ports;
  }

  get size(): number {
    return this.#held.size;
  }

  /** Null for a request that takes no answer. */
  async handle(request: PluginServiceControlRequest): Promise<PluginServiceControlResponse | null> {
    const { ticket, pluginId, sessionId, generation, phase } = request;
    if (phase === 'release') {
      const row = this.#held.get(ticket);
      if (row) this.release(row);
      return null;
    }
    const identity = { ticket, pluginId, sessionId, generation, phase };
    try {
      const answer = await this.#answer(request as Question);
      return { ...identity, ok: true, ...answer } as PluginServiceControlResponse;
    } catch (error) {
      const code = serviceControlCodeOf(error);
      // A refusal with a more telling code is an ordinary answer and is not reported here. The
      // host learns nothing more of the others, so their details are kept in this window.
      if (code === 'service_operation_failed') this.#ports.reportFailure(error);
      return { ...identity, ok: false, code };
    }
  }

  release(row: HeldRow): void {
    if (row.closed) return;
    // Marked before anything is closed: if closing the document sets off the callback that #derive
    // attached, it finds a closed row and does not tell the host of a closing that began here.
    row.closed = true;
    // A row that #keep turns away has the ticket of an earlier one. Without this comparison,
    // releasing it would drop the earlier row from the map.
    if (this.#held.get(row.request.ticket) === row) this.#held.delete(row.request.ticket);
    row.deadline?.();
    row.slot?.release();
    row.document?.close();
    // Not awaited, since `release` also runs from timers; a failure is reported instead of
    // becoming an unhandled rejection.
    row.closeScope?.().catch((error: unknown) => this.#report(error));
  }

  dispose(): void {
    for (const row of this.#held.values()) this.release(row);
  }

  async #answer(request: Question): Promise<Answer> {
    const ui = this.#ports.projection(request);
    // Holds for every phase but release, which `handle` deals with before: a ticket can still be
    // given back after its plugin has ended.
    if (!ui?.runtime.active) throw refusal('plugin_revoked');
    switch (request.phase) {
      case 'hold':
        return this.#hold(request, ui);
      case 'spend':
        return this.#spend(request);
      case 'scope-open':
        return this.#openScope(request, ui);
      case 'scope-close':
        return this.#closeScope(request);
      case 'activate':
        return this.#activate(request, ui);
      case 'document-derive':
        return this.#derive(request, ui);
      case 'document-adopt':
        return this.#adopt(request);
      case 'document-close':
        this.release(this.#rowOf(request, 'document'));
        return DONE;
    }
  }

  /** It gives back by itself what the host has neither used nor released in time. */
  #keep(request: PluginServiceControlRequest, until: number | null, held: Partial<HeldRow>): HeldRow {
    // Built before the ticket is checked, because the caller has already acquired what is in
    // `held`. On a duplicate ticket, releasing this row gives it back.
    const row: HeldRow = { request, closed: false, ...held };
    if (this.#held.has(request.ticket)) {
      this.release(row);
      throw refusal('service_scope_refused');
    }
    this.#held.set(request.ticket, row);
    const { clock } = this.#ports;
    // A deadline already past becomes a delay of 0: with `until` 1000 and a clock at 1200, the row
    // goes as soon as the timer runs. Null sets no timer, and the caller must release the row
    // itself.
    if (until !== null) row.deadline = clock.after(Math.max(0, until - clock.now()), () => this.release(row));
    return row;
  }

  /** A ticket that holds nothing of the kind has run out, or is another plugin's. */
  #rowOf(
    request: PluginServiceControlRequest,
    member: 'slot' | 'document' | 'closeScope',
    gone: PluginServiceControlCode = 'service_scope_refused',
  ): HeldRow {
    const row = this.#held.get(request.ticket);
    const isOwn = row?.request.sessionId === request.sessionId && row.request.generation === request.generation;
    if (!isOwn || !row[member]) throw refusal(gone);
    return row;
  }

  #hold(request: Request<'hold'>, { actions }: PluginServiceUi): Answer {
    const slot = actions.hold(SLOT, { invocation: request.invocationId });
    // Without a slot no row is kept, so a later spend with this ticket is refused as expired.
    if (!slot) return { held: false };
    this.#keep(request, slot.expiresAt, { slot });
    return { held: true, expiresAt: slot.expiresAt };
  }

  #spend(request: PluginServiceControlRequest): Answer {
    const row = this.#rowOf(request, 'slot', 'action_context_expired');
    const { slot } = row;
    // The timer may run late, so the time is checked again. A slot that expires at 5000 is refused
    // at 5000 already.
    if (!slot || this.#ports.clock.now() >= slot.expiresAt) throw refusal('action_context_expired');
    // Taken off the row before it is spent: a second spend is refused, and the later release of
    // the row no longer touches the slot.
    row.slot = undefined;
    slot.spend();
    return DONE;
  }

  #openScope(request: Request<'scope-open'>, { actions, scopes }: PluginServiceUi): Answer {
    const { invocationId, deadlineAt, permission, tunnel } = request;
    const closers: (() => unknown)[] = [() => scopes.close(invocationId)];
    const closeScope = async (): Promise<void> => {
      // Last opened, first closed: the tunnel, the location opener, then the scope. `splice(0)`
      // empties the list before the first await, so a second call closes nothing twice.
      for (const close of closers.splice(0).reverse()) await close();
    };
    scopes.open(invocationId, { entrypoint: 'service' });
    try {
      scopes.assertCallable(invocationId, undefined);
      if (permission) closers.push(actions.enterLocationOpener(invocationId));
      if (tunnel) closers.push(this.#ports.openTunnel(request, invocationId, tunnel));
    } catch (error) {
      // The caller gets the failure that stopped the opening; one that comes from closing is only
      // reported.
      closeScope().catch((failure: unknown) => this.#report(failure));
      throw error;
    }
    // May stand outside the try, because #keep releases the row, and with it the scope, before it
    // refuses a duplicate ticket.
    this.#keep(request, deadlineAt, { closeScope });
    return DONE;
  }

  async #closeScope(request: PluginServiceControlRequest): Promise<Answer> {
    const row = this.#rowOf(request, 'closeScope');
    // Awaited, so that the host's answer follows the closing and carries its failure. The release
    // after it calls `closeScope` again, which finds an empty list.
    await row.closeScope?.();
    this.release(row);
    return DONE;
  }

  async #activate(request: Request<'activate'>, ui: PluginServiceUi): Promise<Answer> {
    const { providerIds, deadlineAt } = request;
    // This row holds nothing. It lets a release of the ticket cancel the activation: `closed`
    // turns true, and the next `assertCurrent` throws. The deadline is left to the port, hence no
    // timer.
    const row = this.#keep(request, null, {});
    const assertCurrent = (): void => {
      if (row.closed) throw refusal('service_call_cancelled');
      // Compared by identity, so another projection under the same session and generation also
      // ends the activation.
      if (this.#ports.projection(request) !== ui) throw refusal('plugin_revoked');
    };
    try {
      await this.#ports.activate(ui, providerIds, deadlineAt, assertCurrent);
      return DONE;
    } finally {
      this.release(row);
    }
  }

  #derive(request: Request<'document-derive'>, { refs }: PluginServiceUi): Answer {
    const { receiver, ref, mode, deadlineAt } = request;
    const target = this.#ports.projection(receiver);
    if (!target?.runtime.active) throw refusal('plugin_revoked');
    const child = deriveDocumentRefChild(refs, ref, target.refs, mode, ({ path, revision }) => {
      // The caller's reference must be at the caller's present revision before the receiver's own
      // count is given. With a reference at 4 and the caller at 4, a receiver at 2 yields 2; with
      // the caller at 5, or no count for the receiver, the result is -1.
      const isCurrent = this.#ports.documentRevision(request, path) === revision;
      return (isCurrent ? this.#ports.documentRevision(receiver, path) : undefined) ?? STALE_REVISION;
    }).dto;
    const document = { close: () => target.refs.close('DocumentRef', child) };
    const row = this.#keep(request, deadlineAt, { document });
    // For a closing that did not start with `release`. The row goes first, so the ticket is free
    // by the time the host is told.
    target.refs.attachDependent('DocumentRef', child.handle, () => {
      if (row.closed) return;
      this.release(row);
      const { ticket, pluginId, sessionId, generation } = request;
      this.#ports.documentClosed({ ticket, pluginId, sessionId, generation });
    });
    return { ref: copyOf(child) };
  }

  #adopt(request: PluginServiceControlRequest): Answer {
    const row = this.#rowOf(request, 'document');
    // From here on time no longer ends the document. The row stays, so that document-close, a
    // release, the receiver's own closing or `dispose` still can.
    row.deadline?.();
    row.deadline = undefined;
    return DONE;
  }

  #report(error: unknown): void {
    // Called from the catch handlers of promises that nobody awaits, where a throwing reporter
    // would cause an unhandled rejection.
    try {
      this.#ports.reportFailure(error);
    } catch {
      // Nobody is left to tell.
    }
  }
}

function copyOf(ref: PluginRef): PluginRef {
  // Just the handle and the revision go to the host; any other member of the reference stays in
  // this window.
  if (!isPluginOpaqueRef(ref)) throw refusal('invalid_document_ref');
  return { handle: ref.handle, revision: ref.revision };
}

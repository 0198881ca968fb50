/*
 * Keeps the host's books on which invocations of a plugin worker are live, and decides whether a
 * broker call may act under one of them. Messages to the worker pass through observeHost, where a
 * dispatch opens an invocation and a cancel or fence closes it; messages from the worker pass
 * through observeClient, where the matching reply closes it. A detach needs both directions: the
 * worker's request is parked until the window's broker-result turns it into a child invocation
 * with its own deadline. All scopes hang from one generation scope, which is replaced as children
 * open and settle. Endings share one close path, which marks the id as spent.
 */
import { ACTION_CONTEXT_CONSUMED_REFUSAL } from '#contracts/plugin-api/contracts/action-slots.ts';
import { mapRows, ownRow } from '#contracts/plugin-api/contracts/own.ts';
import { isNumber, isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { PLUGIN_LANE_CALLS } from '#contracts/plugin-api/workers/lanes/calls.ts';
import { PLUGIN_LANE_CODES, PLUGIN_LANE_LIMITS } from '#contracts/plugin-api/workers/lanes/limits.ts';
import { DIALOG_DEADLINE_MS } from '#contracts/plugin-api/workers/methods/dialogs.ts';
import { PLUGIN_WORKER_METHOD_POLICY, pluginBrokerCallPolicy } from '#contracts/plugin-api/workers/methods/table.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import {
  createPluginInvocationScope,
  planPluginInvocationDetach,
  PLUGIN_INVOCATION_SCOPE_LIMITS,
  PLUGIN_INVOCATION_SCOPE_REFUSALS as REFUSALS,
  pluginInvocationCallIssue,
  settlePluginInvocationEffect,
  type PluginInvocationScope,
} from '#core/shared/plugin-api/activation/invocation-scope-lifecycle.ts';
import { InvocationWorkDeadline } from '#core/shared/plugin-api/activation/invocation-work-deadline.ts';
import { pluginLaneCancelledType } from '#core/shared/plugin-api/lanes/host/invocation-lane.ts';
import type { PluginWireMessage } from '#core/shared/plugin-api/lanes/ports.ts';
import { remember } from '#core/shared/plugin-api/lanes/recent.ts';
import { assertPluginCallCurrent, type PluginCallActor } from './contract.ts';

/**
 * Thrown when the window's answer to a detach names another child, comes after the parent has
 * closed, or carries a deadline that has passed or exceeds the budget.
 */
export const DETACH_REFUSED = 'invocation_detach_refused';

/** Each call to the worker that has an id, with the type of the reply that ends it. */
const DISPATCHES = mapRows(PLUGIN_LANE_CALLS, ({ from, terminals }, type) =>
  from === 'host' && type !== 'init' ? terminals[0] : undefined,
);
/** The invocations that a person began, by their reply. Only these may ask, spend a permission or detach. */
const FOREGROUND: Readonly<Record<string, string>> = {
  'command-result': 'command',
  'view-event-result': 'view-action',
};
/** The requests of the window for which it keeps a scope of its own. */
const SCOPED_IN_WINDOW: ReadonlySet<string> = new Set([
  'invoke-command',
  'invoke-schedule',
  'invoke-service',
  'view-event',
  'file-save-request',
]);
/**
 * Fills the terminal field of an invocation that began by a detach, where others hold a reply
 * type. It ends by "scope.detach.close", its deadline, a fence or disposal.
 */
const DETACHED = 'detached';
/**
 * Messages that end all invocations at once.
 */
const FENCES: ReadonlySet<string> = new Set(['lifecycle-fence', 'lifecycle-deactivate', 'deactivate']);

export interface PluginSessionAuthorityPorts {
  readonly pluginId: string;
  readonly installationId: string;
  readonly ownerId: string;
  readonly generation: string;
  readonly clock: Clock;
  /** Throws once the captured package is no longer current. */
  assertCurrent(): void;
  invocationClosed(id: string): void;
}

interface Invocation {
  readonly scope: PluginInvocationScope;
  /**
   * The type of the worker message that closes this invocation, or DETACHED. The foreground and
   * detach checks also read the kind of invocation from it.
   */
  readonly terminal: string;
  /**
   * Null when the dispatch named no numeric deadline; such an invocation is never overdue.
   */
  readonly deadline: InvocationWorkDeadline | null;
  /** How to end each of its waits for the person, by the id of the worker's call. */
  readonly dialogs: Map<string, () => void>;
  /**
   * Goes from false to true once and is not reset, so one gesture pays for one permission.
   */
  permissionSpent: boolean;
  /**
   * When false, forWindow takes the invocation id off the call before the window sees it.
   */
  readonly inWindow: boolean;
}

/** The host's own record of a worker's live invocations. They open by a dispatch to it, never by its own word. */
export class PluginSessionAuthority {
  readonly #ports: PluginSessionAuthorityPorts;
  readonly #invocations = new Map<string, Invocation>();
  /**
   * Ids of closed invocations. They block a second opening under the same id and let a late detach
   * be told from one with an unknown id.
   */
  readonly #spent = new Set<string>();
  /** By the id of the worker's "scope.detach.open", until the window has answered it. */
  readonly #detachedRequests = new Map<string, { readonly parent: string; readonly child: unknown }>();
  /**
   * The generation scope that the next child is made from. The lifecycle helpers return a new
   * value, so a result that is not stored here would lose the change.
   */
  #root: PluginInvocationScope;
  #closed = false;

  constructor(ports: PluginSessionAuthorityPorts) {
    const { generation } = ports;
    const { refusal, scope } = createPluginInvocationScope({
      id: `main:${generation}`,
      kind: 'generation',
      generation,
    });
    if (refusal !== null) throw new Error(refusal);
    this.#ports = ports;
    this.#root = scope;
  }

  assertCurrent(): void {
    if (this.#closed) throw new Error(REFUSALS.generationFenced);
    this.#ports.assertCurrent();
  }

  /**
   * Binds a call to the invocation that is live right now. Without an id, the actor checks just
   * the session and its signal, and its foreground methods throw; with an unknown id,
   * assertCurrent throws scopeClosed.
   */
  authority({ signal }: { readonly signal: AbortSignal }, invocationId?: string): PluginCallActor {
    const { pluginId, installationId, ownerId, generation } = this.#ports;
    const captured = invocationId === undefined ? undefined : this.#invocations.get(invocationId);
    const assertCurrent = (): void => {
      this.assertCurrent();
      if (invocationId === undefined) return;
      // Compares the record itself and not just the id, so an actor stays dead even if another
      // invocation were later opened under the same id.
      const isLive = captured && this.#invocations.get(invocationId) === captured && !this.#isOverdue(captured);
      if (!isLive) throw new Error(REFUSALS.scopeClosed);
    };
    const foreground = (): Invocation => {
      assertPluginCallCurrent({ signal, assertCurrent });
      if (!captured || !ownRow(FOREGROUND, captured.terminal)) throw new Error('interaction_wait_not_available');
      signal.throwIfAborted();
      return captured;
    };
    return Object.freeze({
      pluginId,
      installationId,
      ownerId,
      generation,
      invocationId,
      signal,
      assertCurrent,
      assertForeground: () => void foreground(),
      consumePermission() {
        // The foreground check comes first, so a stale or cancelled call fails without spending
        // the permission. Nothing is awaited between the test and the set, so two calls can't both
        // pass.
        const invocation = foreground();
        const code = ACTION_CONTEXT_CONSUMED_REFUSAL;
        if (invocation.permissionSpent) throw Object.assign(new Error(code), { code });
        invocation.permissionSpent = true;
      },
    });
  }

  /** Throws unless a call of this method may run under this invocation now. */
  assertInvocation(invocationId: string | undefined, method: string): void {
    this.assertCurrent();
    if (invocationId === undefined) return;
    const invocation = this.#invocations.get(invocationId);
    if (!invocation) throw new Error(REFUSALS.proxyForeign);
    const call = { scopeId: invocationId, generation: this.#ports.generation };
    const issue = pluginInvocationCallIssue(invocation.scope, call);
    if (issue) throw new Error(issue);
    // The deadline's timer may not have fired yet, so an overdue invocation is closed here as
    // well.
    if (this.#isOverdue(invocation)) {
      this.#close(invocationId);
      throw new Error(REFUSALS.scopeClosed);
    }
    // A detached invocation may run just the methods whose policy row says detachable; a method
    // without a row is refused too.
    if (invocation.terminal === DETACHED && ownRow(PLUGIN_WORKER_METHOD_POLICY, method)?.detachable !== true) {
      throw new Error(REFUSALS.detachNotDeclared);
    }
  }

  /** A valid message is about to go to the worker. */
  observeHost(message: PluginWireMessage, inWindow = SCOPED_IN_WINDOW.has(message.type)): void {
    const { type, requestId, deadlineMs } = message;
    // Comes before the currency check, because a fence has to close the invocations even when the
    // package is no longer current.
    if (FENCES.has(type)) return this.#closeAll();
    this.assertCurrent();
    if (typeof requestId !== 'string') return;
    // The id here is that of the worker's call, not of an invocation. The answer stops a wait for
    // the person and may also settle a parked detach.
    if (type === 'broker-result') {
      this.#endDialog(requestId);
      return this.#confirmDetach(requestId, message);
    }
    const terminal = ownRow(DISPATCHES, type);
    if (terminal) {
      // Turns a relative budget into a point in time: 5000 ms given at 1000 becomes 6000.
      const deadlineAt = isNumber(deadlineMs) ? this.#now() + deadlineMs : null;
      return this.#open(requestId, terminal, deadlineAt, { inWindow });
    }
    const cancelled = pluginLaneCancelledType(type);
    if (cancelled) this.retireInvocation(cancelled, requestId);
  }

  /** A valid message has come from the worker. */
  observeClient(message: PluginWireMessage): void {
    const { type, requestId, method, args } = message;
    if (this.#closed || typeof requestId !== 'string') return;
    // The type must match as well as the id, so a reply of another kind leaves the invocation
    // open.
    if (this.#invocations.get(requestId)?.terminal === type) this.#close(requestId);
    if (type !== 'broker-call') return;
    const invocationId = message['invocationId'] as string | undefined;
    const terminal = invocationId === undefined ? undefined : this.#invocations.get(invocationId)?.terminal;
    if (invocationId !== undefined && ownRow(FOREGROUND, terminal)) this.#beginDialog(invocationId, requestId, method);
    if (method === 'scope.detach.close' && invocationId !== undefined && terminal === DETACHED) {
      this.#close(invocationId);
    }
    // The late check has to run before assertInvocation, which would throw proxyForeign for an
    // invocation that has just closed. A late wish is dropped without an error.
    if (method !== 'scope.detach.open' || this.isLateDetach(message)) return;
    this.assertInvocation(invocationId, method);
    if (invocationId === undefined || !ownRow(FOREGROUND, terminal)) throw new Error(REFUSALS.detachNotAvailable);
    // Bounds the detaches that still await the window's answer, not the detached invocations that
    // are open.
    if (this.#detachedRequests.size >= PLUGIN_LANE_LIMITS.reserveSlots) {
      throw new Error(PLUGIN_LANE_CODES.queueExhausted);
    }
    // The first argument is the child id that the worker proposes; the window's answer must repeat
    // it.
    this.#detachedRequests.set(requestId, { parent: invocationId, child: (args as readonly unknown[])[0] });
  }

  /** Such an invocation carries no gesture, so within it a call is worth what it is outside of any. */
  forWindow(message: PluginWireMessage): PluginWireMessage {
    const invocation = this.#invocations.get(String(message['invocationId']));
    // The id stays on the message if the invocation is unknown, overdue or scoped in the window.
    if (!invocation || invocation.inWindow || this.#isOverdue(invocation)) return message;
    const { invocationId: _hostsOwn, ...call } = message;
    return call;
  }

  /** A wish to detach that crossed its invocation's cancel or deadline. It is no fault of the plugin. */
  isLateDetach({ method, invocationId }: PluginWireMessage): boolean {
    if (method !== 'scope.detach.open' || typeof invocationId !== 'string') return false;
    const invocation = this.#invocations.get(invocationId);
    // Closing it first puts the id among the spent ones, so the next line reports the wish as late
    // even if the timer hasn't fired.
    if (invocation && this.#isOverdue(invocation)) this.#close(invocationId);
    return this.#spent.has(invocationId);
  }

  /** Closes the invocation only if it is a dispatch of this type. */
  retireInvocation(type: string, requestId: string): void {
    const terminal = ownRow(DISPATCHES, type);
    if (terminal && this.#invocations.get(requestId)?.terminal === terminal) this.#close(requestId);
  }

  dispose(): void {
    // Set before the closing, so that an invocationClosed callback already finds the session
    // fenced. The spent ids are cleared last, since each close adds one.
    this.#closed = true;
    this.#closeAll();
    this.#spent.clear();
  }

  #confirmDetach(requestId: string, { ok, value: slot }: PluginWireMessage): void {
    const request = this.#detachedRequests.get(requestId);
    // Removed before any check, so a failed or malformed answer uses up the request too.
    this.#detachedRequests.delete(requestId);
    if (!request || ok !== true) return;
    const now = this.#now();
    const parent = this.#invocations.get(request.parent);
    const entrypoint = ownRow(FOREGROUND, parent?.terminal);
    // An answer that is no record becomes nulls and fails the check on the id below.
    const { id, deadlineAt } = isRecord(slot) ? slot : { id: null, deadlineAt: null };
    if (typeof id !== 'string' || id !== request.child || !isNumber(deadlineAt) || deadlineAt <= now || !entrypoint) {
      throw new Error(DETACH_REFUSED);
    }
    const policy = { entrypoint, detachable: true };
    const plan = planPluginInvocationDetach({
      parent: parent?.scope,
      generation: this.#root,
      policy,
      childId: id,
      now,
    });
    if (plan.refusal !== null) throw new Error(plan.refusal);
    // The window's deadline is absolute, so the time left is what counts against the budget.
    if (deadlineAt - now > PLUGIN_INVOCATION_SCOPE_LIMITS.detachedBudgetMs) throw new Error(DETACH_REFUSED);
    // Opens before the new root is stored. If the id is taken or the table is full, this throws
    // and the root stays as it was.
    this.#open(id, DETACHED, deadlineAt, { detached: plan.child });
    this.#root = plan.generation;
  }

  #open(
    id: string,
    terminal: string,
    deadlineAt: number | null,
    { detached, inWindow = true }: { readonly detached?: PluginInvocationScope; readonly inWindow?: boolean },
  ): void {
    // Both checks precede the making of a scope, since that already replaces the root.
    if (this.#invocations.has(id) || this.#spent.has(id)) throw new Error(REFUSALS.scopeIdInvalid);
    if (this.#invocations.size >= PLUGIN_LANE_LIMITS.queuedMessages) throw new Error(PLUGIN_LANE_CODES.queueExhausted);
    // At least 1 ms, so a deadline that is already due still gets a timer: due at 6000 with the
    // clock at 6010 gives 1, not -10.
    const leftMs = deadlineAt === null ? null : Math.max(1, deadlineAt - this.#now());
    const scope = detached ?? this.#callScope(id, leftMs);
    const clock: Pick<Clock, 'now' | 'after'> = {
      now: () => this.#now(),
      after: (delayMs, run) => this.#ports.clock.after(delayMs, run, { background: true }),
    };
    const deadline = leftMs === null ? null : new InvocationWorkDeadline(leftMs, () => this.#close(id), clock);
    this.#invocations.set(id, { scope, terminal, deadline, dialogs: new Map(), permissionSpent: false, inWindow });
  }

  /** As in the window, the time that a person takes to answer is not the invocation's. */
  #beginDialog(invocationId: string, requestId: string, method: unknown): void {
    // The caller has just found this invocation by the same id, so it is present.
    const { deadline, dialogs } = this.#invocations.get(invocationId)!;
    const waitsForPerson = pluginBrokerCallPolicy(method)?.deadlineMs === DIALOG_DEADLINE_MS;
    // Over the limit, or for a repeated id, no new wait is recorded and the deadline keeps running
    // as before.
    if (!deadline || !waitsForPerson || dialogs.has(requestId) || dialogs.size >= PLUGIN_LANE_LIMITS.reserveSlots)
      return;
    dialogs.set(requestId, deadline.waitForDialog());
  }

  #endDialog(requestId: string): void {
    // An answer names just the call, so each invocation is searched; those without that id are
    // left unchanged.
    for (const { dialogs } of this.#invocations.values()) {
      dialogs.get(requestId)?.();
      dialogs.delete(requestId);
    }
  }

  #callScope(id: string, budgetMs: number | null): PluginInvocationScope {
    const { generation } = this.#ports;
    const input = { id, kind: 'call', parent: this.#root, generation, now: this.#now(), budgetMs } as const;
    const made = createPluginInvocationScope(input);
    if (made.refusal !== null) throw new Error(made.refusal);
    // Making a child also yields an updated parent, which must become the root for the next child
    // and for settling this one.
    this.#root = made.parent ?? this.#root;
    return made.scope;
  }

  #close(id: string): void {
    const invocation = this.#invocations.get(id);
    if (!invocation) return;
    // Removed before the callbacks run, so a nested close of the same id finds nothing and
    // invocationClosed is called once.
    this.#invocations.delete(id);
    // Detaches that still wait for an answer fall with their parent. A child that was already
    // confirmed has its own entry and stays open.
    for (const [requestId, { parent }] of this.#detachedRequests) {
      if (parent === id) this.#detachedRequests.delete(requestId);
    }
    // If settling yields no scope, the old root is kept.
    this.#root = settlePluginInvocationEffect(this.#root, id).scope ?? this.#root;
    invocation.deadline?.dispose();
    remember(this.#spent, id, PLUGIN_LANE_LIMITS.tombstones);
    this.#ports.invocationClosed(id);
  }

  #closeAll(): void {
    // A Map allows entries to be deleted while its keys are walked, so no copy is needed.
    for (const id of this.#invocations.keys()) this.#close(id);
  }

  #isOverdue({ deadline }: Invocation): boolean {
    // Without a deadline this compares undefined with 0 and gives false.
    return deadline?.remainingMs() === 0;
  }

  #now(): number {
    return this.#ports.clock.now();
  }
}

import {
  ACTION_CONTEXT_CONSUMED_REFUSAL,
  CONSENT_REQUIRED_REFUSAL,
  PLUGIN_DIALOG_WAIT_TIMEOUT_MS,
  type ActionSlotClass,
} from '#contracts/plugin-api/contracts/action-slots.ts';
import { PLUGIN_REF_POLICY } from '#contracts/plugin-api/contracts/ref-policy.ts';
import { PluginRefRefusedError } from '#contracts/plugin-api/contracts/refs.ts';
import { systemClock, type CancelTimer, type Clock } from '#core/shared/lifecycle/clock.ts';
import { PLUGIN_INVOCATION_SCOPE_REFUSALS } from '#core/shared/plugin-api/activation/invocation-scope-lifecycle.ts';
import {
  consumeActionSlot,
  holdActionSlot,
  mintActionContext,
  type ActionContextPayload,
  type ActionSlotHold,
} from './action-slots.ts';
import { PluginAutomationLeases } from './automation-leases.ts';
import { DIALOG_CONTINUATION_SLOTS, mintDialogContinuation } from './dialog-continuation.ts';
import type { PluginRefRegistry } from './ref-registry.ts';

const GESTURE = 'ActionContext';
/** Those that need no capability. */
const DEFAULT_GESTURE_SLOTS = DIALOG_CONTINUATION_SLOTS;
const MAX_LOCATION_OPENERS = 64;

export interface ActionSlotOptions {
  readonly now?: number;
  /** Only this dispatch's own gesture may pay. Without it, only an ambient one. */
  readonly invocation?: string | undefined;
}

export type DialogWaitObserver = (invocationId: string, waiting: boolean) => void;

interface PendingDialog {
  readonly handle: string;
  readonly cancelTimer: CancelTimer;
}

/**
 * The person's actions that one plugin generation may still act on. A gesture is ambient when it begins, and belongs
 * to a dispatch once that is bound to it.
 */
export class PluginActionContexts extends PluginAutomationLeases {
  /** Handles by invocation id, the first bound first. */
  readonly #bound = new Map<string, string>();
  /** Handles, oldest first. */
  readonly #ambient = new Set<string>();
  readonly #continuationHandles = new Set<string>();
  /** The dispatches that an action began, whatever has become of its slots. */
  readonly #attended = new Set<string>();
  /** Who has paid for a dialog that has not begun. Undefined stands for the calls outside any dispatch. */
  readonly #spentDialogs = new Set<string | undefined>();
  readonly #pendingContinuations = new Map<string, PendingDialog>();
  readonly #dialogWaitObservers = new Set<DialogWaitObserver>();
  /** How many questions to the person each dispatch waits for. */
  readonly #dialogWaits = new Map<string, number>();
  readonly #locationOpeners = new Map<string, object>();
  #ambientDialogOpen = false;
  /** The gesture of this turn of the event loop: no later dispatch may take it for its own. */
  #justBegun: string | null = null;

  constructor(registry: PluginRefRegistry, clock: Clock = systemClock) {
    super(registry, clock);
  }

  /** The plugin is handling something that the person did. */
  get foreground(): boolean {
    return this.#attended.size > 0 || this.acting();
  }

  get hasOpenDialog(): boolean {
    return this.#ambientDialogOpen || this.#pendingContinuations.size > 0;
  }

  acting(): boolean {
    const now = this.clock.now();
    return [...this.#ambient, ...this.#bound.values()].some((handle) => (this.#payload(handle)?.expiresAt ?? 0) > now);
  }

  /** Call it right before the event is posted or the dispatch is bound, in the same turn. Throws at the ceiling. */
  beginGesture(slots: readonly ActionSlotClass[] = DEFAULT_GESTURE_SLOTS): void {
    this.#justBegun = null;
    this.makeRoomForGesture();
    const { handle } = mintActionContext(this.registry, slots, this.clock.now());
    this.#ambient.add(handle);
    this.#justBegun = handle;
    queueMicrotask(() => {
      if (this.#justBegun === handle) this.#justBegun = null;
    });
  }

  /** Takes back the gesture that was just begun, unless a dispatch has it by now. */
  endGesture(): void {
    if (this.#justBegun !== null) this.#close(this.#justBegun);
    this.#justBegun = null;
  }

  /** Gives the gesture that was just begun to the dispatch that carries the action. False when there is none. */
  bind(invocationId: string): boolean {
    const handle = this.#justBegun;
    if (handle === null || this.#bound.has(invocationId)) return false;
    this.#justBegun = null;
    this.#ambient.delete(handle);
    if (!this.registry.rescope(GESTURE, handle, invocationId, 'call')) return false;
    this.#bound.set(invocationId, handle);
    this.#attended.add(invocationId);
    return true;
  }

  /** The dispatch has settled. */
  end(invocationId: string): void {
    this.#locationOpeners.delete(invocationId);
    this.cancelDialogContinuation(invocationId);
    this.#spentDialogs.delete(invocationId);
    this.#attended.delete(invocationId);
    this.#closeBound(invocationId);
  }

  /**
   * The newest action keeps its authority. Expired gestures go first, then the ambient ones: those without a slot, and
   * what the person did without the plugin asking anything. Then those of the dispatches that began first.
   */
  makeRoomForGesture(): void {
    this.#closeExpired([...this.#ambient, ...this.#bound.values()], this.clock.now());
    const slotless = [...this.#ambient].filter((handle) => {
      const { open, held } = this.#payload(handle) ?? {};
      return !open?.size && !held?.size;
    });
    for (const handle of [...slotless, ...this.#ambient, ...this.#bound.values()]) {
      if (this.registry.count(GESTURE) < PLUGIN_REF_POLICY[GESTURE].capacity.parent) return;
      this.#close(handle);
    }
  }

  /** Answers when the gesture expires. Spend right before the effect starts. */
  consume(slot: ActionSlotClass, { now = this.clock.now(), invocation }: ActionSlotOptions = {}): number {
    const handle = this.#payer(slot, invocation, now);
    if (handle === undefined) throw new Error(CONSENT_REQUIRED_REFUSAL);
    try {
      const { expiresAt } = consumeActionSlot(this.registry, handle, slot, now);
      if (slot === 'dialog') this.#spentDialogs.add(invocation);
      return expiresAt;
    } finally {
      this.#forgetIfClosed(handle);
    }
  }

  /** Null where `consume` would refuse. The holder tests `expiresAt` again before it spends. */
  hold(slot: ActionSlotClass, { now = this.clock.now(), invocation }: ActionSlotOptions = {}): ActionSlotHold | null {
    const handle = this.#payer(slot, invocation, now);
    if (handle === undefined) return null;
    let hold: ActionSlotHold;
    try {
      hold = holdActionSlot(this.registry, handle, slot, now, () => this.clock.now());
    } catch (error) {
      if (!(error instanceof PluginRefRefusedError)) throw error;
      this.#forgetIfClosed(handle);
      return null;
    }
    const settling = (operation: 'spend' | 'release') => (): void => {
      hold[operation]();
      this.#forgetIfClosed(handle);
    };
    return Object.freeze({ expiresAt: hold.expiresAt, spend: settling('spend'), release: settling('release') });
  }

  /** The dispatch's gesture came from the answer to a dialog. */
  isContinuation(invocationId: string): boolean {
    return this.#continuationHandles.has(this.#bound.get(invocationId) ?? '');
  }

  /** Answers how to stop observing. */
  observeDialogWaits(observer: DialogWaitObserver): () => void {
    this.#dialogWaitObservers.add(observer);
    return () => void this.#dialogWaitObservers.delete(observer);
  }

  /**
   * A dialog opens, for which the "dialog" slot was spent. Call what it answers with the person's answer, and
   * `cancelDialogContinuation` on every other end. Outside a dispatch an answer leaves no gesture behind.
   */
  beginDialogContinuation(invocationId: string | undefined): (answer: unknown, schema: unknown) => void {
    if (!this.#spentDialogs.delete(invocationId)) throw new Error(CONSENT_REQUIRED_REFUSAL);
    if (invocationId === undefined) {
      this.#ambientDialogOpen = true;
      return () => this.cancelDialogContinuation(undefined);
    }
    this.#closeBound(invocationId);
    const { handle } = this.registry.mint('DialogRef', (handle, revision) => ({
      dto: { handle, revision },
      payload: { invocationId },
      onClose: () => this.cancelDialogContinuation(invocationId),
    }));
    const cancelTimer = this.clock.after(PLUGIN_DIALOG_WAIT_TIMEOUT_MS, () =>
      this.cancelDialogContinuation(invocationId),
    );
    const pending = { handle, cancelTimer };
    this.#pendingContinuations.set(invocationId, pending);
    this.#countDialogWaits(invocationId, 1);
    return (answer, schema) => {
      if (this.#pendingContinuations.get(invocationId) !== pending) throw new Error(CONSENT_REQUIRED_REFUSAL);
      this.cancelDialogContinuation(invocationId);
      if (this.#bound.has(invocationId)) throw new Error(ACTION_CONTEXT_CONSUMED_REFUSAL);
      this.makeRoomForGesture();
      const slots = DIALOG_CONTINUATION_SLOTS;
      const next = mintDialogContinuation(this.registry, invocationId, slots, answer, schema, this.clock.now());
      this.#bound.set(invocationId, next.handle);
      this.#continuationHandles.add(next.handle);
    };
  }

  cancelDialogContinuation(invocationId: string | undefined): void {
    if (invocationId === undefined) {
      this.#ambientDialogOpen = false;
      return;
    }
    const pending = this.#pendingContinuations.get(invocationId);
    if (!pending) return;
    this.#pendingContinuations.delete(invocationId);
    pending.cancelTimer();
    this.registry.close('DialogRef', pending.handle);
    this.#countDialogWaits(invocationId, -1);
  }

  /** For a question of the workbench's own, such as its file dialog: that time is not the dispatch's either. */
  async whileHostAsks<Answer>(invocationId: string | undefined, ask: () => Promise<Answer>): Promise<Answer> {
    if (invocationId === undefined) return ask();
    let isWaiting = true;
    const stop = (): void => {
      if (isWaiting) this.#countDialogWaits(invocationId, -1);
      isWaiting = false;
    };
    this.#countDialogWaits(invocationId, 1);
    const cancelTimer = this.clock.after(PLUGIN_DIALOG_WAIT_TIMEOUT_MS, stop);
    try {
      return await ask();
    } finally {
      cancelTimer();
      stop();
    }
  }

  /** A service operation that the person paid for lends its own invocation the right to open locations. */
  enterLocationOpener(invocationId: string | undefined): () => void {
    if (!invocationId || this.#locationOpeners.has(invocationId)) {
      throw new Error(PLUGIN_INVOCATION_SCOPE_REFUSALS.scopeIdInvalid);
    }
    if (this.#locationOpeners.size >= MAX_LOCATION_OPENERS) throw new Error('Service call capacity exceeded');
    const lease = {};
    this.#locationOpeners.set(invocationId, lease);
    return () => {
      if (this.#locationOpeners.get(invocationId) === lease) this.#locationOpeners.delete(invocationId);
    };
  }

  isLocationOpener(invocationId: string | undefined): boolean {
    return invocationId !== undefined && this.#locationOpeners.has(invocationId);
  }

  #countDialogWaits(invocationId: string, change: 1 | -1): void {
    const before = this.#dialogWaits.get(invocationId) ?? 0;
    const after = before + change;
    if (after > 0) this.#dialogWaits.set(invocationId, after);
    else this.#dialogWaits.delete(invocationId);
    if (before > 0 && after > 0) return;
    for (const observer of this.#dialogWaitObservers) observer(invocationId, after > 0);
  }

  /** An older click that lacks the slot does not stand in the way of a newer one that has it. */
  #payer(slot: ActionSlotClass, invocation: string | undefined, now: number): string | undefined {
    if (invocation !== undefined) return this.#bound.get(invocation);
    this.#closeExpired([...this.#ambient], now);
    const live = [...this.#ambient];
    return live.find((handle) => this.#payload(handle)?.open.has(slot)) ?? live[0];
  }

  #payload(handle: string): ActionContextPayload | undefined {
    return this.registry.records.get(handle)?.payload as ActionContextPayload | undefined;
  }

  #closeExpired(handles: readonly string[], now: number): void {
    for (const handle of handles) if ((this.#payload(handle)?.expiresAt ?? 0) <= now) this.#close(handle);
  }

  #closeBound(invocationId: string): void {
    const handle = this.#bound.get(invocationId);
    if (handle !== undefined) this.#close(handle);
  }

  #close(handle: string): void {
    this.registry.close(GESTURE, handle);
    this.#forgetIfClosed(handle);
  }

  #forgetIfClosed(handle: string): void {
    if (this.registry.has(GESTURE, handle)) return;
    this.#ambient.delete(handle);
    this.#continuationHandles.delete(handle);
    for (const [invocationId, bound] of this.#bound) if (bound === handle) this.#bound.delete(invocationId);
  }
}

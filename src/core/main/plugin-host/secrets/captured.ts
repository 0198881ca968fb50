/*
 * Holds captured credentials in memory and hands their text out only for uses that their
 * declaration allows. A request first reserves room for what it may capture, `held` reports stored
 * and reserved sizes together for the planner, and `retain` then keeps the text under its ref's
 * handle. Each capture passes through two stages: after one lifetime its text is emptied, and its
 * record lasts for two. Every lookup goes through `#find`, which asks for the right holder, handle
 * and revision.
 */
import { planPluginCapturedSecretUse, type PlannedCapture } from '#contracts/plugin-api/secrets/captures.ts';
import { PLUGIN_SENSITIVE_REF_LIMITS } from '#contracts/plugin-api/secrets/limits.ts';
import type { CapturedSecretRef } from '#contracts/plugin-api/secrets/refs.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { PluginSecretHolder } from './contract.ts';
import { PluginSecretError } from './errors.ts';
import { SecretHoldings } from './holdings.ts';

interface Captured {
  readonly revision: string;
  /**
   * Kept as it came from the manifest and handed to the planner at each use.
   */
  readonly declaration: unknown;
  readonly issuedAt: number;
  /** Emptied when its time is over; the record stays a while longer, to say so. */
  text: string;
  readonly stopTimer: () => void;
}

export type CapturedSecretUse =
  | { readonly use: 'secret-slot'; readonly target: string; readonly mode: 'direct' | 'tx' }
  | { readonly use: 'http-binding'; readonly target: { readonly originScopeId: string; readonly slotId: string } };

const { lifetimeMs } = PLUGIN_SENSITIVE_REF_LIMITS.captured;

/** Credentials that the host took out of HTTP answers, until they are stored, closed or too old. */
export class PluginCapturedSecrets {
  readonly #clock: Clock;
  /**
   * The callback stops a record's timer, so that a capture which is let go early leaves no timer
   * behind.
   */
  readonly #held = new SecretHoldings<Captured>(({ stopTimer }) => stopTimer());
  /**
   * Rows are told apart by object identity, so two equal reservations of one plugin both count and
   * each is given back separately.
   */
  readonly #reserved = new Set<{ readonly pluginId: string; readonly sizes: readonly number[] }>();

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  /** Keeps the room of planned captures while their request is under way. Answers how to give it back. */
  reserve(pluginId: string, captures: readonly PlannedCapture[]): () => void {
    // The true sizes are not known before the answer arrives, so each capture reserves its
    // declared maximum.
    const reservation = { pluginId, sizes: captures.map(({ declaration }) => Number(declaration['maxBytes'])) };
    this.#reserved.add(reservation);
    // Giving the room back twice does no harm, since the second delete finds nothing.
    return () => void this.#reserved.delete(reservation);
  }

  /** What `planPluginSecretCapture` counts. */
  held(pluginId: string): Record<'refs' | 'bytes' | 'applicationRefs' | 'applicationBytes', number> {
    // Without a holder this counts all plugins. Expired captures have empty text and take no room.
    // If a plugin holds 40 bytes and reserves 100 while another holds 60, the first gets `refs` 2,
    // `bytes` 140, `applicationRefs` 3 and `applicationBytes` 200.
    const sizes = (holder?: { pluginId: string }): number[] => [
      ...this.#held.entries(holder).flatMap(([, { text }]) => (text === '' ? [] : Buffer.byteLength(text))),
      ...[...this.#reserved].flatMap((row) => (!holder || row.pluginId === holder.pluginId ? row.sizes : [])),
    ];
    const sum = (all: number[]): number => all.reduce((total, size) => total + size, 0);
    const [own, all] = [sizes({ pluginId }), sizes()];
    return { refs: own.length, bytes: sum(own), applicationRefs: all.length, applicationBytes: sum(all) };
  }

  /** A leaf that `capturePluginSecrets` has passed, with its declaration in the manifest. */
  retain(
    holder: PluginSecretHolder,
    { handle, revision }: CapturedSecretRef,
    text: string,
    declaration: unknown,
  ): void {
    const clock = this.#clock;
    // The callback names `captured`, which is declared on the next line. That works because it
    // runs only once the lifetime is over.
    const stopTimer = clock.after(lifetimeMs, () => (captured.text = ''), { background: true });
    const captured: Captured = { revision, declaration, issuedAt: clock.now(), text, stopTimer };
    // The record outlives its text by one more lifetime. In that time a use is told that the
    // capture is too old; later it is told that no such capture is held.
    this.#held.add(holder, handle, captured, { clock, ms: 2 * lifetimeMs });
  }

  /** For a use that its declaration allows. */
  textFor(holder: PluginSecretHolder, ref: CapturedSecretRef, use: CapturedSecretUse): string {
    const captured = this.#find(holder, ref);
    if (!captured) throw new PluginSecretError('invalid_captured_secret_ref', 'that capture is not held here');
    const { declaration, issuedAt, text } = captured;
    if (text === '') throw new PluginSecretError('captured_secret_expired', 'that capture is too old');
    // The planner gets the time of issue and the present time along with the use, so it can judge
    // age as well as target. Reading the text does not retire the capture; that takes a separate
    // call.
    const plan = planPluginCapturedSecretUse({ ...use, ref, declaration, issuedAt, now: this.#clock.now() });
    if (!plan.ok) throw new PluginSecretError(plan.refusal, 'that capture may not be used so');
    return text;
  }

  /**
   * A ref that is unknown or has a stale revision is passed over in silence, so closing twice is
   * harmless.
   */
  retireCaptured(holder: PluginSecretHolder, ref: CapturedSecretRef): void {
    if (this.#find(holder, ref)) this.#held.remove(holder, ref.handle);
  }

  forget(ownerId: string, pluginId?: string): void {
    this.#held.forget(ownerId, pluginId);
  }

  /**
   * A handle with the wrong revision counts as not held, so an old ref cannot reach or remove a
   * newer capture under the same handle.
   */
  #find(holder: PluginSecretHolder, { handle, revision }: CapturedSecretRef): Captured | undefined {
    const captured = this.#held.find(holder, handle);
    return captured?.revision === revision ? captured : undefined;
  }
}

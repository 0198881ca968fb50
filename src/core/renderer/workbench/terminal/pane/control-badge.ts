/*
 * Shows a short status text when a terminal's control connection failed or its shell takes too
 * long to reach a first prompt. `show` stores the mode and, for an active one, starts a timer;
 * `promptReady` stops it, and if it runs out first the badge speaks. Each change ends in
 * `refreshLabels`, which derives text and tooltip from the stored mode and the starting flag.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { TerminalControlFailure } from '#contracts/shared/terminal/control-messages.ts';
import { element } from '../../../ui/kit/element.ts';
import { STARTUP_PATIENCE_MS } from '../limits.ts';
import type { ControlMode } from '../process/shell-session.ts';

const PROTOCOL = 'terminal.controlReasonProtocol';

/**
 * Failures of the protocol share one text, as the person can do nothing different about them.
 * `satisfies` makes a failure without an entry a compile error, while `as const` keeps the exact
 * keys for the return type below.
 */
const REASONS = {
  invalid_transition: PROTOCOL,
  invalid_hello: PROTOCOL,
  pending_barrier: PROTOCOL,
  wrong_protocol: PROTOCOL,
  wrong_session: PROTOCOL,
  unexpected_sequence: PROTOCOL,
  invalid_frame: PROTOCOL,
  feature_not_negotiated: PROTOCOL,
  missing_barrier: PROTOCOL,
  unexpected_barrier: PROTOCOL,
  authentication_failed: 'terminal.controlReasonAuthentication',
  unsupported_protocol: 'terminal.controlReasonVersion',
  handshake_timeout: 'terminal.controlReasonTimeout',
  barrier_timeout: 'terminal.controlReasonTimeout',
  channel_closed: 'terminal.controlReasonClosed',
  unsupported_platform: 'terminal.controlReasonPlatform',
  transport_unavailable: 'terminal.controlReasonTransport',
  attach_buffer_overflow: 'terminal.controlReasonOverflow',
  projection_invalid: 'terminal.controlReasonProjection',
  shell_replaced: 'terminal.controlReasonReplaced',
  shell_settings: 'terminal.controlReasonSettings',
} as const satisfies Record<TerminalControlFailure, string>;

/** The key of the words for a failure. */
export function terminalControlFailureReason(reason: TerminalControlFailure): (typeof REASONS)[TerminalControlFailure] {
  return REASONS[reason];
}

/** Says why a terminal has no marks. While all is well there is nothing to see. */
export class ControlBadge {
  readonly el = element('span', {
    class: 'terminal-control-badge v-badge v-warn',
    role: 'status',
    // It may cover what a program draws.
    onclick: () => (this.el.hidden = true),
  });
  #shown: ControlMode = { mode: 'plain' };
  #patience: ReturnType<typeof setTimeout> | undefined;
  /**
   * True only once the patience has run out, not during the wait itself.
   */
  #isStarting = false;

  constructor() {
    this.refreshLabels();
  }

  show(mode: ControlMode): void {
    // Comes before the labels are refreshed, since it also resets the starting flag; otherwise
    // words about an earlier wait could show under the new mode.
    this.#awaitPrompt(mode.mode === 'active');
    this.#shown = mode;
    // A click hides the badge only until the next mode arrives.
    this.el.hidden = false;
    this.refreshLabels();
  }

  /** The shell is through with its start-up files, which may run another shell or `tmux` for hours. */
  promptReady(): void {
    // The timer's id stays set after it has fired, so a late prompt gets past this check and
    // clears the text. Undefined means that no prompt was awaited, and a failure's words stay as
    // they are.
    if (this.#patience === undefined) return;
    this.#awaitPrompt(false);
    this.refreshLabels();
  }

  dispose(): void {
    // Without this a pending timer would still write to the badge after its terminal is gone.
    this.#awaitPrompt(false);
  }

  #awaitPrompt(isAwaited: boolean): void {
    // At most one timer is pending, so a second `show` starts the full patience again.
    clearTimeout(this.#patience);
    this.#isStarting = false;
    const tell = (): void => {
      this.#isStarting = true;
      this.refreshLabels();
    };
    this.#patience = isAwaited ? setTimeout(tell, STARTUP_PATIENCE_MS) : undefined;
  }

  refreshLabels(): void {
    const shown = this.#shown;
    const hasFailed = shown.mode === 'failed';
    const reason = hasFailed ? terminalControlFailureReason(shown.reason) : 'terminal.controlReasonStarting';
    const hint = hasFailed ? 'terminal.controlFailedHint' : 'terminal.controlStartingHint';
    const isTold = hasFailed || this.#isStarting;
    this.el.dataset['mode'] = shown.mode;
    // Silence is an empty text and not `hidden`, which belongs to the person's click.
    this.el.textContent = isTold ? t('terminal.controlFailed', { reason: t(reason) }) : '';
    this.el.title = isTold ? t(hint) : '';
  }
}

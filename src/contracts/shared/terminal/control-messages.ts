import type { TerminalLocationRef } from './locations.ts';
import type { TerminalExit, TerminalHistoryDecision, TerminalRun } from './runs.ts';

/** Why a shell's control channel has ended. Its terminal goes on without marks. */
export type TerminalControlFailure =
  | 'invalid_transition'
  | 'invalid_hello'
  | 'authentication_failed'
  | 'unsupported_protocol'
  | 'pending_barrier'
  | 'wrong_protocol'
  | 'wrong_session'
  | 'unexpected_sequence'
  | 'invalid_frame'
  | 'feature_not_negotiated'
  | 'missing_barrier'
  | 'unexpected_barrier'
  | 'handshake_timeout'
  | 'barrier_timeout'
  | 'channel_closed'
  | 'unsupported_platform'
  | 'transport_unavailable'
  | 'attach_buffer_overflow'
  | 'projection_invalid'
  | 'shell_replaced'
  | 'shell_settings';

/** "failed" and "closed" are final. */
export type TerminalControlStatus =
  | { readonly state: 'requested' | 'handshaking' | 'closed' }
  | { readonly state: 'active'; readonly protocol: number; readonly features: readonly string[] }
  | { readonly state: 'failed'; readonly reason: TerminalControlFailure };

/** What may be done with a command line beyond showing it: remember it for good, or while its window lives. */
export type TerminalConsumerPolicy = 'persist' | 'session-only' | 'display-only';

/**
 * What a shell tells, in this order for each command: "prompt.started", "prompt.ready", "command.accepted",
 * "history.decision", "command.started", "command.finished". A prompt may follow a prompt. The shells tell both prompt
 * events before they draw the prompt's text.
 */
export type TerminalControlEvent =
  | { readonly kind: 'prompt.started' | 'prompt.ready' | 'command.started' }
  | { readonly kind: 'input.snapshot' | 'features.changed' }
  | {
      readonly kind: 'command.accepted';
      /** The text is redacted, and empty when the shell does not know it. */
      readonly command: {
        readonly text: string;
        readonly consumerPolicy: TerminalConsumerPolicy;
        readonly redactions: number;
      };
    }
  | {
      readonly kind: 'history.decision';
      /** Its policy replaces that of the accepted command, and never allows more. */
      readonly history: {
        readonly decision: TerminalHistoryDecision;
        readonly reason: string;
        readonly consumerPolicy: TerminalConsumerPolicy;
      };
    }
  | { readonly kind: 'command.finished'; readonly exit: TerminalExit; readonly journal: TerminalRun }
  | { readonly kind: 'location.changed'; readonly location: TerminalLocationRef };

interface Addressed {
  /** The terminal. */
  readonly id: string;
  /** The `controlGeneration` that the terminal was created with. */
  readonly generation: string;
}

export type TerminalControlStatusMessage = Addressed & { readonly type: 'status' } & TerminalControlStatus;
export type TerminalControlEventMessage = Addressed & { readonly type: 'event' } & TerminalControlEvent;

/** Comes between the pieces of a terminal's output, at the place where it belongs. */
export type TerminalControlMessage = TerminalControlStatusMessage | TerminalControlEventMessage;

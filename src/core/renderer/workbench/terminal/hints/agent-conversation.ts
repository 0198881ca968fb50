/** What follows on handing a failure to an agent: bounded calls, and their turns on the card. */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { TerminalFailure, TerminalTurn } from '#core/shared/terminal/assistant.ts';
import { TERMINAL_POLICY } from '#core/shared/terminal/policy.ts';

/**
 * A value that is replaced and not changed. The provider's id and generation are those that opened
 * it, so a follow-up can be refused once the plugin has restarted.
 */
export interface Conversation {
  readonly pluginId: string;
  readonly providerGeneration: number;
  readonly failure: TerminalFailure;
  readonly turns: readonly TerminalTurn[];
  /** Earlier turns that the card no longer shows. */
  readonly dropped: number;
}

export class TerminalAssistantTimeoutError extends Error {
  override readonly name = 'TerminalAssistantTimeoutError';
}

/**
 * Leaves the given conversation as it was. Turns over the limit fall off the front: with a limit
 * of 4, a fifth turn gives an excess of 1, so the oldest goes and `dropped` grows by 1.
 */
export function addTurn(conversation: Conversation, role: TerminalTurn['role'], text: string): Conversation {
  const turns = [...conversation.turns, { role, text }];
  const excess = Math.max(0, turns.length - TERMINAL_POLICY.assistant.cardTurns);
  return { ...conversation, turns: turns.slice(excess), dropped: conversation.dropped + excess };
}

export function conversationMarkdown({ turns, dropped }: Conversation, pending: boolean): string {
  const said = turns.map(({ role, text }) =>
    role === 'agent' ? text : `> **${t('terminal.hintFollowUpQuestion')}:** ${text.replaceAll('\n', '\n> ')}`,
  );
  return [
    ...(dropped > 0 ? [`*${t('terminal.hintConversationTrimmed', { count: dropped })}*`] : []),
    said.join('\n\n---\n\n'),
    ...(pending ? [t('terminal.hintFollowUpWorking')] : []),
  ].join('\n\n');
}

/** Ends with the signal or the time limit, also when the agent heeds neither. */
export async function runAgentBounded<T>(
  signal: AbortSignal,
  run: (signal: AbortSignal) => Promise<T>,
  timeoutMs = TERMINAL_POLICY.timeouts.assistantAgentMs,
): Promise<T> {
  const child = new AbortController();
  const stopped = Promise.withResolvers<never>();
  const stop = (reason: unknown): void => {
    // Rejecting before the abort lets the race settle with this reason, not with whatever error
    // the call throws when its signal fires.
    stopped.reject(reason);
    child.abort(reason);
  };
  const relay = (): void => stop(signal.reason);
  // A signal that has already fired sends no event, so the listener below would miss it.
  signal.throwIfAborted();
  signal.addEventListener('abort', relay);
  const timer = setTimeout(() => stop(new TerminalAssistantTimeoutError()), timeoutMs);
  try {
    // A call that fails after the race is settled causes no unhandled rejection, as the race still
    // listens to it.
    return await Promise.race([stopped.promise, Promise.try(run, child.signal)]);
  } finally {
    clearTimeout(timer);
    signal.removeEventListener('abort', relay);
  }
}

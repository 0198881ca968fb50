/** Tells the person which tasks wait for them: by the application's badge, and by a notice when a session has failed. */
import {
  deriveTaskAttention,
  type AttentionTask,
  type TaskAttentionReason,
} from '#contracts/shared/ai-tasks/attention.ts';
import type { AgentSessionRecord } from '#contracts/shared/ai-tasks/ledger/sessions.ts';
import { agentStructuredSessionProfile } from '../providers/admission/profiles.ts';

export interface AttentionRow {
  readonly task?: AttentionTask;
  readonly session: AgentSessionRecord | null;
  /** Turns whose changes wait for the person's review. */
  readonly reviewCount: number;
  readonly projectKey: string;
  readonly windowId: number;
}

export interface AttentionNotice {
  readonly title: string;
  readonly body: string;
  readonly click: () => void;
}

export interface AttentionPorts {
  badge(count: number): void;
  /** Whether the person wants notices of the project. */
  enabled(projectKey: string): boolean;
  focused(windowId: number): boolean;
  notify(notice: AttentionNotice): { close(): void };
  open(windowId: number, taskId: string, attemptId: string, generation: number): void;
  /** In the person's language. */
  caption(reason: TaskAttentionReason): string;
}

/**
 * A row without a task gets a minimal one made from its session, so that a session alone can also
 * ask for attention. With neither of them, null is passed on. The reasons are copied, so the
 * caller owns the array.
 */
export function sessionAttentionReasons({ task, session, reviewCount }: AttentionRow): TaskAttentionReason[] {
  const known =
    task ?? (session && { id: session.taskId, generation: session.generation, kind: 'structured-session' as const });
  const { reasons } = deriveTaskAttention(known, { session, readSeq: session?.readSeq ?? null, reviewCount });
  return [...reasons];
}

/**
 * Names one failure of one attempt. Another attempt or generation gives another key, so its
 * failure is told anew. JSON keeps the parts apart, whatever characters they contain.
 */
function keyOf({ projectKey, taskId, attemptId, generation }: AgentSessionRecord, reason: string): string {
  return JSON.stringify([projectKey, taskId, attemptId, generation, reason, reason]);
}

/** Asks once for each key. */
function remembered<Key>(ask: (key: Key) => boolean): (key: Key) => boolean {
  const answers = new Map<Key, boolean>();
  return (key) => {
    // An answer of false counts as known too, because `??` asks again just for a missing one.
    const answer = answers.get(key) ?? ask(key);
    answers.set(key, answer);
    return answer;
  };
}

export class AgentSessionAttention {
  readonly #ports: AttentionPorts;
  readonly #delivered = new Set<string>();
  readonly #notifications = new Map<string, { close(): void }>();
  /**
   * Undefined until the first update, so that a first count of 0 also reaches the port.
   */
  #badgeCount: number | undefined;

  constructor(ports: AttentionPorts) {
    this.#ports = ports;
  }

  /**
   * Takes the complete list of rows at every call: a failure that is absent from it counts as
   * over, and its notice is closed. The badge counts rows, not reasons, and ignores the project's
   * setting for notices.
   */
  update(rows: readonly AttentionRow[]): void {
    const waiting = rows.map((row) => ({ row, reasons: sessionAttentionReasons(row) }));
    this.#badge(waiting.filter(({ reasons }) => reasons.length > 0).length);
    const isEnabled = remembered((projectKey: string) => this.#ports.enabled(projectKey));
    const isFocused = remembered((windowId: number) => this.#ports.focused(windowId));
    const active = new Set<string>();
    for (const { row, reasons } of waiting) {
      const { session } = row;
      if (!session || !reasons.includes('failed') || !isEnabled(session.projectKey)) continue;
      const key = keyOf(session, 'failed');
      // Marked as active before the focus is looked at, so an open notice stays when the person
      // returns to the window. A failure skipped for focus isn't marked as delivered and can be
      // told by a later update.
      active.add(key);
      if (this.#delivered.has(key) || isFocused(session.windowId)) continue;
      this.#delivered.add(key);
      this.#notifications.set(key, this.#notify(session));
    }
    // Forgetting the key lets the same failure be told again if it returns, for example after
    // notices were switched off and on.
    for (const key of this.#delivered) if (!active.has(key)) this.#delivered.delete(key);
    this.#closeExcept(active);
  }

  dispose(): void {
    this.#delivered.clear();
    this.#closeExcept(new Set());
    this.#badge(0);
  }

  #notify({ providerId, windowId, taskId, attemptId, generation }: AgentSessionRecord): { close(): void } {
    return this.#ports.notify({
      title: `Vorn \u2014 ${agentStructuredSessionProfile(providerId)?.displayName ?? providerId}`,
      body: this.#ports.caption('failed'),
      click: () => this.#ports.open(windowId, taskId, attemptId, generation),
    });
  }

  #closeExcept(active: ReadonlySet<string>): void {
    for (const [key, notification] of this.#notifications) {
      if (active.has(key)) continue;
      // Removed before it is closed, so a close that throws isn't tried again at the next update.
      this.#notifications.delete(key);
      notification.close();
    }
  }

  #badge(count: number): void {
    if (count === this.#badgeCount) return;
    this.#badgeCount = count;
    this.#ports.badge(count);
  }
}

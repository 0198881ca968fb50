/** What a session holds, and how an idle one gives way. Each step looks again after its wait. */
import type { PluginContainerControlFromWorkbench } from '#contracts/plugin-api/workers/container-messages.ts';
import {
  isPluginContainerHoldList,
  type PluginContainerHold,
} from '#contracts/plugin-api/workers/container-session.ts';
import {
  PLUGIN_CONTAINER_RELEASED_REASON,
  type PluginContainerDomain,
  type PluginContainerSession,
  type PluginContainerSupervisorPorts,
} from './contract.ts';
import { PLUGIN_CONTAINER_IDLE_ANSWER_MS } from './limits.ts';

export interface PluginContainerEvictionPorts {
  idle(session: PluginContainerSession): boolean;
  confirm(session: PluginContainerSession): Promise<boolean>;
  kill(containerId: string): boolean;
  /** Tells the window why, and the loader. */
  end(session: PluginContainerSession): void;
  /** False once the admission that asked has been overtaken. */
  current?(): boolean;
}

/**
 * A session that is still opening counts as held by a call, and one without a report as
 * unreported. The list is therefore empty only when an empty report is stored.
 */
export function containerSessionHolds(session: PluginContainerSession): readonly PluginContainerHold[] {
  return session.opening ? ['call'] : (session.reportedHolds ?? ['unreported']);
}

export function replaceContainerSessionHolds(
  session: PluginContainerSession | undefined,
  windowId: number,
  generation: string,
  holds: unknown,
): boolean {
  if (!session || session.ended || session.opening || session.domain.gone) return false;
  if (session.request.workbench.id !== windowId || session.request.claim !== generation) return false;
  // A malformed or repeating list is refused whole and the former report stays. Two equal holds
  // make a set of size 1 against a length of 2.
  if (!isPluginContainerHoldList(holds) || new Set(holds).size !== holds.length) return false;
  session.reportedHolds = [...holds];
  return true;
}

/** Asks the window, whose last report may be old. One that answers "idle" lets go of the session at once. */
export async function confirmContainerSessionIdle(
  session: PluginContainerSession,
  ports: Pick<PluginContainerSupervisorPorts, 'clock' | 'randomId'>,
  idle: (session: PluginContainerSession) => boolean,
): Promise<boolean> {
  const { control, sessionId, request } = session;
  // One question at a time: a second asker gets false at once instead of sharing the pending
  // answer.
  if (!control || session.challenge) return false;
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const cancel = ports.clock.after(PLUGIN_CONTAINER_IDLE_ANSWER_MS, () => resolve(false));
  const challenge = { id: ports.randomId(), resolve };
  // Stored before the post, so that the answer finds the challenge it belongs to.
  session.challenge = challenge;
  try {
    control.post({ type: 'idle-challenge', challengeId: challenge.id, sessionId, generation: request.claim });
    // The session may have taken a new hold while the question was out, so the window's yes is not
    // enough by itself.
    return (await promise) && idle(session);
  } catch {
    return false;
  } finally {
    cancel();
    // After an accepted answer the field is already null and may by now hold a later challenge,
    // which must stay.
    if (session.challenge === challenge) session.challenge = null;
  }
}

export function acceptContainerIdleAck(
  session: PluginContainerSession,
  message: PluginContainerControlFromWorkbench,
): void {
  const { challenge, sessionId, request } = session;
  // An answer counts once, and only for the challenge that is pending now. A late one finds null
  // or another id and changes nothing.
  if (message.type !== 'idle-ack' || message.challengeId !== challenge?.id) return;
  if (message.sessionId !== sessionId || message.generation !== request.claim) return;
  session.challenge = null;
  // Its end may arrive before whoever asked goes on.
  if (message.idle) session.terminalReason = PLUGIN_CONTAINER_RELEASED_REASON;
  challenge.resolve(message.idle);
}

export async function releaseOldestIdleSession(
  sessions: Iterable<PluginContainerSession>,
  ports: PluginContainerEvictionPorts,
): Promise<boolean> {
  const [oldest] = [...sessions].filter((session) => ports.idle(session)).sort((a, b) => a.openedAt - b.openedAt);
  if (!oldest || !(await ports.confirm(oldest)) || !ports.idle(oldest)) return false;
  // A container with just this session goes as a whole. With more sessions in it, only the chosen
  // one is ended.
  if (oldest.domain.sessions.size === 1) return ports.kill(oldest.domain.containerId);
  ports.end(oldest);
  return true;
}

export async function releaseIdleContainer(
  domain: PluginContainerDomain,
  ports: PluginContainerEvictionPorts,
): Promise<boolean> {
  // Asked before each question and once more before the kill, because a session can become busy,
  // or the admission be overtaken, during a wait.
  const isReleasable = (): boolean =>
    !domain.gone && ports.current?.() !== false && domain.sessions.values().every((session) => ports.idle(session));
  for (const session of domain.sessions) {
    if (!isReleasable() || !(await ports.confirm(session))) return false;
  }
  return isReleasable() && ports.kill(domain.containerId);
}

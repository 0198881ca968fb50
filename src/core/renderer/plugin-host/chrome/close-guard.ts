import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { CloseGuards } from '../../application/lifecycle/close-guards.ts';
import { PendingAnswers } from '../workers/pending-answers.ts';
import type { WorkerLink } from '../workers/worker-link.ts';

/** Within the window's own deadline for all its guards. */
export const PREPARE_TIMEOUT_MS = 3000;

export interface WorkerCloseGuardPorts extends Pick<WorkerLink, 'post'> {
  readonly guards: Pick<CloseGuards, 'register'>;
  readonly clock: Clock;
  isActive(): boolean;
}

/** Lets a plugin warn the person of closing the window, and finish its work when the window closes all the same. */
export function createWorkerCloseGuard(ports: WorkerCloseGuardPorts, name = 'plugin worker') {
  /** Each is answered with the plugin's error, or with none. */
  const preparations = new PendingAnswers<string>('close-', ports.clock);
  let reason: string | null = null;
  let unregister: (() => void) | undefined;
  let disposed = false;

  async function prepare(): Promise<void> {
    if (!ports.isActive()) return;
    const error = await preparations.ask(PREPARE_TIMEOUT_MS, (requestId) =>
      ports.post({ type: 'prepare-close', requestId }),
    );
    if (error !== null) throw new Error(error);
  }

  return {
    set(next: string | null): void {
      if (disposed) return;
      reason = next;
      unregister ??= ports.guards.register({ name, busyReason: () => reason, prepare });
    },
    settle: (requestId: string, error: string | undefined): void => preparations.settle(requestId, error ?? null),
    dispose(): void {
      disposed = true;
      reason = null;
      unregister?.();
      preparations.settleAll();
    },
  };
}

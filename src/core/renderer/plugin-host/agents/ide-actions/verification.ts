import {
  inspectTaskCenterVerification,
  type VerificationReason,
} from '#contracts/shared/ai-tasks/ledger/verification-currency.ts';
import type { VerificationReport } from '#contracts/shared/ai-tasks/ledger/attempts.ts';
import { fail, type ActionHandle, type TaskSnapshot, type VerificationView } from './contract.ts';
import { VERIFICATION_WAIT_MS } from './limits.ts';

const UNFINISHED_FAILURES: readonly string[] = ['failed', 'cancelled', 'abandoned', 'interrupted', 'recoverable'];
const SETTLED: readonly string[] = ['ready_to_apply', 'completed'];

interface Ports {
  /** Throws for a task that this window did not start. */
  capture(taskId: string): { readonly handle: ActionHandle; current(): boolean };
  snapshot(taskId: string, signal?: AbortSignal): Promise<TaskSnapshot>;
  /** Calls `changed` at once and after each change of the task, until it answers something. */
  follow<Found>(handle: ActionHandle, signal: AbortSignal, changed: () => Promise<Found | undefined>): Promise<Found>;
}

/** The reports of the host's verifiers, as far as they still hold for their task. */
export class CoreIdeActionVerification {
  readonly #ports: Ports;

  constructor(ports: Ports) {
    this.#ports = ports;
  }

  async current(taskId: string, signal?: AbortSignal): Promise<VerificationView> {
    const { current } = this.#ports.capture(taskId);
    const assertCurrent = (): unknown => current() || fail('ide_action_source_stale');
    assertCurrent();
    const { task, attempts, verifications, effects } = await this.#ports.snapshot(taskId, signal);
    assertCurrent();
    const verdict = inspectTaskCenterVerification(verifications.at(-1), { task, effects, attempt: attempts.at(-1) });
    return {
      task,
      report: verdict.current ? (verdict.report as VerificationReport) : null,
      reasonCode: verdict.reasonCode,
    };
  }

  /** Settles once the named verifier has reported on the task as it stands. */
  async wait(
    taskId: string,
    verifier: string,
    signal?: AbortSignal,
  ): Promise<VerificationView & { readonly report: VerificationReport }> {
    const { handle } = this.#ports.capture(taskId);
    const deadline = AbortSignal.timeout(VERIFICATION_WAIT_MS);
    return await this.#ports.follow(handle, signal ? AbortSignal.any([signal, deadline]) : deadline, async () => {
      const view = await this.current(taskId, signal);
      const { task, report, reasonCode } = view;
      if (report?.verifier === verifier) return { ...view, report };
      if (UNFINISHED_FAILURES.includes(task.state)) fail(`ide_action_${task.state}`);
      const missing: VerificationReason = 'verification_missing';
      // Nobody verifies a task that has ended, nor one on which another verifier has reported.
      if (report || SETTLED.includes(task.state)) fail(report ? missing : reasonCode);
      return undefined;
    });
  }
}

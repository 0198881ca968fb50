/*
 * Watches the shipped packages and, at the first sign that they changed or can no longer be
 * observed, retires for good. The constructor subscribes and then checks once. Both a watch report
 * and a call of assertCurrent run the same check, and a failing check leads to retire, which ends
 * the watch and runs revoke before notify. After that assertCurrent throws the restart error on
 * each call.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import {
  diagnosticEventFromFailure,
  type FailureInput,
  writeDiagnosticToConsole,
} from '#core/shared/diagnostics/diagnostic-event.ts';
import { isThenable } from '#core/shared/lifecycle/thenable.ts';
import { type ObservationTarget, subscribeWatchedObservations } from '../../../../platform/paths/observations.ts';

/** The builtin packages as they were shipped. `assertCurrent` throws once they are others. */
export interface PluginDeclarationDeployment {
  readonly watchTargets: readonly ObservationTarget[];
  assertCurrent(): void;
}

/** Once the shipped packages change, all authority of plugins is revoked. Only a restart leaves that state. */
export class PluginDeclarationDeploymentLifecycle {
  readonly #deployment: PluginDeclarationDeployment;
  readonly #actions: readonly (() => unknown)[];
  readonly #reportFailure: (failure: FailureInput) => void;
  #unsubscribe: (() => void) | undefined;
  #retired = false;

  constructor(
    deployment: PluginDeclarationDeployment,
    revoke: () => unknown,
    notify: () => unknown,
    reportFailure: (failure: FailureInput) => void = (failure) =>
      writeDiagnosticToConsole(diagnosticEventFromFailure(failure)),
  ) {
    this.#deployment = deployment;
    this.#actions = [revoke, notify];
    this.#reportFailure = reportFailure;
    // Subscribed before the first check, so that a change that comes after the check still has a
    // listener.
    this.#unsubscribe = subscribeWatchedObservations(
      deployment.watchTargets,
      (unavailable) => (unavailable ? this.retire() : this.#check()),
      (error) => this.#report(error),
    );
    try {
      this.assertCurrent();
    } catch (error) {
      // The caller gets no instance to dispose when the constructor throws, so the watch is
      // released here. After a retirement this does nothing more.
      this.dispose();
      throw error;
    }
  }

  assertCurrent(): void {
    this.#check();
    if (!this.#retired) return;
    const error = new Error(t('pluginErrors.productDeclarationRestartRequired'));
    throw Object.assign(error, { code: 'product_declaration_restart_required' });
  }

  retire(): void {
    if (this.#retired) return;
    // Set before the actions run, so that an action that calls back into retire or assertCurrent
    // cannot start them a second time.
    this.#retired = true;
    this.dispose();
    for (const action of this.#actions) {
      try {
        const answer = action();
        // A promise is not awaited: notify starts even while revoke is pending or after it threw,
        // and a late rejection is still reported.
        if (isThenable(answer)) answer.then(undefined, (error: unknown) => this.#report(error));
      } catch (error) {
        this.#report(error);
      }
    }
  }

  dispose(): void {
    this.#unsubscribe?.();
    this.#unsubscribe = undefined;
  }

  #check(): void {
    try {
      if (!this.#retired) this.#deployment.assertCurrent();
    } catch {
      // Whatever assertCurrent threw counts as a change, and the cause itself is not kept.
      this.retire();
    }
  }

  #report(error: unknown): void {
    try {
      this.#reportFailure({
        ownerId: 'main:plugin-declaration-deployment',
        operationId: 'plugin.declaration.retire',
        code: 'plugin_declaration_retirement_failed',
        message: 'A product declaration cohort owner failed to retire',
        error,
      });
    } catch {
      console.warn('plugin_declaration_retirement_failure_report_failed');
    }
  }
}

import type { EnvironmentLanguage } from '#contracts/shared/developer/environment.ts';
import { runnerLanguage } from '#contracts/shared/developer/test/runs.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import { isUnderWay, type TestControllerSnapshot } from '../../../model/developer/test/contract.ts';
import type { TestWorkflowPorts } from './contract.ts';
import type { TestController } from './test-controller.ts';

/** Keeps runs in step with the selected toolchains, and offers the picker to a run that lacks one. */
export class TestToolchains {
  readonly #ports: TestWorkflowPorts;
  readonly #controller: TestController;
  readonly #subscription: Subscription;
  #bindings: ReadonlyMap<string, string>;
  #generation = 0;
  #pickerOfferedFor: EnvironmentLanguage | null = null;
  #picking: Promise<void> = Promise.resolve();
  #switchTail: Promise<void> = Promise.resolve();

  constructor(ports: TestWorkflowPorts, controller: TestController, changed: () => void) {
    this.#ports = ports;
    this.#controller = controller;
    this.#bindings = this.#selected();
    this.#subscription = ports.onEnvironmentChanged(() => this.#follow() && changed());
  }

  /** Advances with every other selection, but not with a search that changed none. */
  get generation(): number {
    return this.#generation;
  }

  /** Settles when the picker has closed, and the refused run was started again if it can be. */
  get picking(): Promise<void> {
    return this.#picking;
  }

  runStarted(): void {
    this.#pickerOfferedFor = null;
  }

  /** Once for each missing language, until a run starts. */
  offerEnvironmentPicker(snapshot: TestControllerSnapshot): void {
    const { openEnvironmentPicker, runBackground } = this.#ports;
    if (snapshot.failureCode !== 'test_runtime_missing' || !snapshot.runner || isUnderWay(snapshot)) return;
    const language = runnerLanguage(snapshot.runner);
    if (language === 'cmake' || !openEnvironmentPicker || this.#pickerOfferedFor === language) return;
    this.#pickerOfferedFor = language;
    const picking = openEnvironmentPicker(language).then(async () => {
      const isStillShown = this.#controller.snapshot().generation === snapshot.generation;
      if (isStillShown && this.#selected().has(language)) await this.#controller.rerun();
    });
    runBackground('choose a toolchain', () => picking);
    this.#picking = picking.catch(() => undefined);
  }

  /** Settles when the last switch is over. */
  dispose(): Promise<void> {
    this.#subscription.dispose();
    return this.#switchTail;
  }

  /** Answers whether a selection changed. A run on a toolchain that was just given up is stopped. */
  #follow(): boolean {
    const [before, now] = [this.#bindings, this.#selected()];
    if (before.size === now.size && [...now].every(([language, id]) => before.get(language) === id)) return false;
    this.#bindings = now;
    this.#generation += 1;
    const { runner, environmentGeneration } = this.#controller.snapshot();
    const language = runner ? runnerLanguage(runner) : '';
    const isOlder =
      environmentGeneration !== null && environmentGeneration < (this.#ports.environment()?.generation ?? 0);
    if (isOlder && before.has(language) && before.get(language) !== now.get(language))
      this.#switchTail = this.#controller.stop();
    return true;
  }

  #selected(): ReadonlyMap<string, string> {
    const languages = this.#ports.environment()?.languages ?? [];
    return new Map(languages.flatMap(({ language, bindingId }) => (bindingId === null ? [] : [[language, bindingId]])));
  }
}

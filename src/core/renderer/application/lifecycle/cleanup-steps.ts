import { runAsyncCleanupSequence } from '#core/shared/lifecycle/cleanup-sequence.ts';
import type { Cleanup } from '#core/shared/lifecycle/resource-scope.ts';

/** Only when the window's operations did not stop in time: what resumes late finds nothing that it could commit to. */
const ADMISSION_STEPS = ['testWorkbench', 'persistence', 'workspaceShell', 'explorer'] as const;

/** The end of every window. A step that stands in both lists must do nothing the second time. */
const FINALIZATION_STEPS = [
  'sessionSave',
  'features',
  'panels',
  'comparisons',
  'persistence',
  'workspaceShell',
  'documentSessions',
  'fileHandlers',
  'fileHandlerWaitlist',
  'pluginThemes',
  'pluginLanguages',
  'editorExtensionFactories',
  'explorer',
  'welcome',
  'statusBar',
  'sidePanels',
  'environment',
  'runWorkflow',
  'frame',
] as const;

/** "code" is the stage of its own, before the finalization, in which language servers end. */
export type CleanupStep = (typeof ADMISSION_STEPS)[number] | (typeof FINALIZATION_STEPS)[number] | 'code';

export type Cleanups = { readonly [Step in CleanupStep]?: Cleanup };

/** What a window releases at its end, each at its fixed place. At one place, what came last goes first. */
export class WindowCleanups {
  #entries: readonly Cleanups[] = [];

  add(cleanups: Cleanups): void {
    this.#entries = [cleanups, ...this.#entries];
  }

  disposeAdmissionResources(): Promise<void> {
    return this.#run('Renderer admission cleanup', ADMISSION_STEPS);
  }

  disposeCode(): Promise<void> {
    return this.#run('Language server shutdown', ['code']);
  }

  finalize(): Promise<void> {
    return this.#run('Renderer finalization', FINALIZATION_STEPS);
  }

  #run(label: string, steps: readonly CleanupStep[]): Promise<void> {
    return runAsyncCleanupSequence(
      label,
      steps.flatMap((step) => this.#entries.flatMap((entry) => entry[step] ?? [])),
    );
  }
}

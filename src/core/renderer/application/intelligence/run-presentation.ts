/*
 * Opens one tab for each answer of the run assistant and routes the buttons in it back to that
 * assistant. `configure` and `whyFailed` wait for the answer first and open a tab only if the
 * owner isn't disposed by then. The open views are kept in one set, which `clear` and `dispose` go
 * through.
 */
import type { IdeRuntimeSource } from '#contracts/plugin-api/evidence/runtime-source.ts';
import type { FactSource } from '#contracts/shared/intelligence/code-facts.ts';
import type { RunProposal } from '#contracts/shared/intelligence/run-assistance.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { RunAssistantView } from '../../ui/intelligence/run-assistant-view.ts';
import type { RunAssistant } from './run-assistant.ts';

export interface RunPresentationPorts {
  readonly openCoreView: (title: string, render: (root: HTMLElement) => void, onClose: () => void) => unknown;
  readonly notify: (message: string, isError?: boolean) => void;
}

export interface IntelligenceRunPresentation {
  proposals(list: readonly RunProposal[]): void;
  configure(): Promise<void>;
  whyFailed(source: IdeRuntimeSource): Promise<void>;
  clear(): void;
  dispose(): void;
}

/** Shows in tabs what the run assistant says, and brings it the person's choice. */
export function createIntelligenceRunPresentation(
  { openCoreView, notify }: RunPresentationPorts,
  run: Omit<RunAssistant, 'dispose'>,
  disposed: () => boolean,
  openSource: (source: FactSource) => Promise<unknown>,
): IntelligenceRunPresentation {
  const views = new Set<RunAssistantView>();

  function open(title: string, fill: (view: RunAssistantView) => void): void {
    // Set by `render` and read by the close handler, which therefore allows for a tab closed
    // before it was rendered.
    let view: RunAssistantView | undefined;
    const render = (root: HTMLElement): void => {
      const texts = {
        configure: t('ai.intelligence.configure'),
        save: t('ai.intelligence.save'),
        execute: t('ai.intelligence.execute'),
        environment: t('ai.intelligence.environment'),
        whyFailed: t('ai.intelligence.whyFailed'),
        reviewFix: t('ai.intelligence.reviewFix'),
        source: t('ai.intelligence.source'),
      };
      view = new RunAssistantView(root, texts, {
        // The view passes its own list back, and the assistant compares it by identity, so an
        // older tab saves what it shows and not the newest list.
        save: (ids, list) => run.saveSelected(ids, list),
        execute: (command, report) => run.executeSelected(command, report),
        review: (report) => run.reviewConfiguration(report),
        openSource,
        // Failures of a tab's actions end up here as error notices, whereas those of `configure`
        // and `whyFailed` reject to their caller.
        failed: (error) => notify(failureText(error), true),
      });
      // Added before it is filled, so that a view whose filling throws can still be disposed of
      // with the rest.
      views.add(view);
      fill(view);
    };
    openCoreView(title, render, () => {
      view?.dispose();
      // Without this the set would hold on to closed views, and `clear` would still call them.
      if (view) views.delete(view);
    });
  }

  const presentation: IntelligenceRunPresentation = {
    proposals: (list) => open(t('ai.intelligence.configure'), (view) => view.proposals(list)),
    async configure() {
      const list = await run.propose();
      // The agent's answer can arrive after the window is gone; the list is then dropped without
      // opening a tab.
      if (!disposed()) presentation.proposals(list);
    },
    async whyFailed(source) {
      const report = await run.whyFailed(source);
      if (!disposed()) open(t('ai.intelligence.whyFailed'), (view) => view.failure(report));
    },
    // Empties the views but keeps them in the set, since their tabs may still be open.
    clear: () => views.forEach((view) => view.clear()),
    dispose() {
      for (const view of views) view.dispose();
      views.clear();
    },
  };
  return presentation;
}

/*
 * Draws one of two screens into a given root element: a list of proposals to choose from and save,
 * or a report on a failed run with its sources and commands. Each screen replaces the one before
 * it through `#show`, which does nothing once the view is disposed. What the person starts goes
 * out through the callbacks, by way of `#button`, which locks the button while the work runs and
 * hands a rejection to `failed`. The view keeps no list or report itself: the handlers of each
 * screen hold on to the one they were drawn from.
 */
import type { FactSource } from '#contracts/shared/intelligence/code-facts.ts';
import type { RunFailureExplanation, RunProposal } from '#contracts/shared/intelligence/run-assistance.ts';
import { element } from '../kit/element.ts';
import { kitButton } from '../kit/kit-button.ts';
import './run-assistant-view.css';

export interface RunAssistantTexts {
  readonly configure: string;
  readonly save: string;
  readonly execute: string;
  /** Marks a command that changes more than the project. */
  readonly environment: string;
  readonly whyFailed: string;
  readonly reviewFix: string;
  readonly source: string;
}

/** An explanation as the agent gives it: it may hold a change of a run configuration. */
export type RunFailureReport = RunFailureExplanation & { readonly configurationFix?: unknown };

export type RunCommand = RunFailureExplanation['commands'][number];

export interface RunAssistantCallbacks {
  /** With the list or report that the tab shows: an agent gives the same ids again and again. */
  readonly save: (ids: readonly string[], list: readonly RunProposal[]) => Promise<unknown>;
  readonly execute: (command: RunCommand, report: RunFailureReport) => Promise<unknown>;
  readonly review: (report: RunFailureReport) => Promise<unknown>;
  readonly openSource: (source: FactSource) => Promise<unknown>;
  /**
   * Receives the rejections of the four callbacks above, so these needn't report their own.
   */
  readonly failed: (error: unknown) => void;
}

/** Shows proposals for run configurations, or why a run failed. All that an agent wrote is shown as text. */
export class RunAssistantView {
  readonly #root: HTMLElement;
  readonly #texts: RunAssistantTexts;
  readonly #callbacks: RunAssistantCallbacks;
  /**
   * Stays true once set. A save that ends after `dispose` still calls `#show`, which must not fill
   * the root again.
   */
  #isDisposed = false;

  constructor(root: HTMLElement, texts: RunAssistantTexts, callbacks: RunAssistantCallbacks) {
    this.#root = root;
    this.#texts = texts;
    this.#callbacks = callbacks;
    root.classList.add('run-assistant');
  }

  proposals(list: readonly RunProposal[]): void {
    // Belongs to this drawing alone: calling `proposals` again begins with nothing chosen.
    const chosen = new Set<string>();
    const save = this.#button(this.#texts.save, 'primary', async () => {
      // When saving is rejected, the next line is skipped: the list and the choice stay for
      // another try. On success only the title remains.
      await this.#callbacks.save([...chosen], list);
      this.#show(this.#texts.configure, []);
    });
    // Nothing is chosen at first; from then on each change of a checkbox decides anew whether
    // saving is possible.
    save.disabled = true;
    const rows = list.map(({ id, name, explanation, configuration, requiredFiles, errors }) => {
      // A proposal with errors can't be ticked, so its id doesn't get into `chosen`; its faults
      // are still listed below.
      const box = element('input', {
        type: 'checkbox',
        disabled: errors.length > 0,
        onchange: () => {
          if (box.checked) chosen.add(id);
          else chosen.delete(id);
          save.disabled = chosen.size === 0;
        },
      });
      // Errors that aren't strings are written as JSON, as plain conversion would show an object
      // as `[object Object]`.
      const faults = errors.map((error) => (typeof error === 'string' ? error : JSON.stringify(error)));
      return element(
        'li',
        {},
        element('label', { class: 'v-check' }, box, element('strong', {}, name)),
        element('p', {}, explanation),
        requiredFiles.length > 0 && element('p', { class: 'run-assistant-files' }, requiredFiles.join(', ')),
        ...faults.map((fault) => element('p', { class: 'run-assistant-fault' }, fault)),
        element('pre', {}, JSON.stringify(configuration, null, 2)),
      );
    });
    this.#show(this.#texts.configure, [element('ul', {}, ...rows), save]);
  }

  failure(report: RunFailureReport): void {
    const { explanation, sources, commands, configurationFix } = report;
    // Taken off their object, these are called without a `this`, so an implementation must not
    // rely on one.
    const { execute, openSource, review } = this.#callbacks;
    // A rule's button is labelled with its address, any other source with the common text. A
    // command that changes the environment is only marked; its button works like the others. The
    // button for the fix is left out for null as well as undefined, and passes on the whole
    // report, not just the fix.
    this.#show(this.#texts.whyFailed, [
      element('p', {}, explanation),
      ...sources.map((source) =>
        this.#button(source.kind === 'rule' ? source.url : this.#texts.source, 'ghost', () => openSource(source)),
      ),
      element(
        'ul',
        {},
        ...commands.map((proposed) => {
          // Renamed because `explanation` already stands for that of the whole report.
          const { command, cwd, explanation: reason, changesEnvironment } = proposed;
          return element(
            'li',
            {},
            element('p', {}, reason),
            changesEnvironment && element('p', { class: 'run-assistant-fault' }, this.#texts.environment),
            element('pre', {}, command),
            element('p', { class: 'run-assistant-files' }, cwd),
            this.#button(this.#texts.execute, 'default', () => execute(proposed, report)),
          );
        }),
      ),
      configurationFix != null && this.#button(this.#texts.reviewFix, 'primary', () => review(report)),
    ]);
  }

  /**
   * Leaves the view usable, unlike `dispose`: the next list or report is drawn as usual.
   */
  clear(): void {
    this.#root.replaceChildren();
  }

  dispose(): void {
    this.#isDisposed = true;
    this.clear();
  }

  #show(title: string, children: readonly (Node | false)[]): void {
    if (this.#isDisposed) return;
    // `replaceChildren` would write a false child as the word "false", so the parts left out by a
    // condition are dropped first.
    this.#root.replaceChildren(element('h2', {}, title), ...children.filter((child) => child !== false));
  }

  #button(label: string, variant: 'default' | 'primary' | 'ghost', act: () => Promise<unknown>): HTMLButtonElement {
    const button = kitButton({
      label,
      variant,
      onClick: () => {
        // Locked until the promise settles, so that a second click can't start the same work
        // twice. It is unlocked after a failure too, for another try.
        button.disabled = true;
        act()
          .catch((error: unknown) => this.#callbacks.failed(error))
          .finally(() => (button.disabled = false));
      },
    });
    return button;
  }
}

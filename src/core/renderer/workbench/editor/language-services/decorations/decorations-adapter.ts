/*
 * Decides when the editors of a window ask servers for inlay hints and semantic tokens, and passes
 * refreshes and resets on to the presentation and lens adapters. Asking a tab for its extensions
 * starts a record with a timer, which edits, scrolling and changed settings start again; when it
 * fires, `#refresh` asks for hints and tokens. Document revision and server generation together
 * form the key by which an answer is matched to the present state. A reset raises the generation,
 * clears what is drawn in steps, and then schedules every followed tab.
 */
import './decorations.css';
import type { Extension } from '@codemirror/state';
import { EditorView, type ViewUpdate } from '@codemirror/view';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import type { CodeContext, CodeDecorations } from '../../code/contract.ts';
import { viewportRange } from '../../refactoring/actions/viewport-range.ts';
import type { AutomaticRequests } from '../automatic-requests.ts';
import { CodeLensAdapter } from '../lenses/lens-adapter.ts';
import type { CodeLensHost } from '../lenses/lens-host.ts';
import { RestartableTimer } from '../restartable-timer.ts';
import { InlayHintController, inlayHintField, pushInlayHints, type DecorationKey } from './inlay-hints.ts';
import { DECORATION_REFRESH_DELAY_MS } from './limits.ts';
import { LanguagePresentationAdapter } from './presentation-adapter.ts';
import { pushSemanticTokens, semanticTokenField, SemanticTokenPublications } from './semantic-publications.ts';

/**
 * Exists from the first `#follow` of a tab until `forget`; without it the tab has no key and its
 * updates are ignored.
 */
interface DecoratedDocument {
  readonly timer: RestartableTimer;
  /** The two settings as the editor last followed them. */
  switches: string;
  /**
   * Starts at 1 and goes up with each change of the text.
   */
  revision: number;
}

/** All that servers draw into the editors of a window. No answer about an older text or from an older server shows. */
export class LanguageDecorationsAdapter implements CodeDecorations {
  readonly #context: CodeContext;
  readonly #requests: AutomaticRequests;
  readonly #hints: InlayHintController;
  readonly #tokens: SemanticTokenPublications;
  readonly #presentation: LanguagePresentationAdapter;
  readonly #lenses: CodeLensAdapter;
  readonly #documents = new Map<string, DecoratedDocument>();
  /**
   * Shared by all tabs and raised by each reset.
   */
  #generation = 1;
  /** The generation of the reset that is running; 0 for none. */
  #resetting = 0;
  #isDisposed = false;

  constructor(context: CodeContext, requests: AutomaticRequests, codeLens: CodeLensHost) {
    // Read anew at each call, so a key taken before an edit or a reset differs from the one given
    // afterwards.
    const current = (tabId: string): DecorationKey | null => {
      const document = this.#documents.get(tabId);
      return document ? { documentRevision: document.revision, serverGeneration: this.#generation } : null;
    };
    this.#context = context;
    this.#requests = requests;
    this.#hints = new InlayHintController({
      current,
      supported: (tabId) => context.settings().inlayHints && requests.owns(tabId, 'inlay-hints'),
      async request(tabId, signal) {
        const view = context.resolve(tabId)?.handle.view;
        if (!view) return null;
        return requests.value(
          tabId,
          { method: 'textDocument/inlayHint', range: viewportRange(view) },
          () => !signal.aborted,
        );
      },
    });
    this.#tokens = new SemanticTokenPublications({
      current,
      requests,
      resolve: context.resolve,
      // Tokens count as unsupported during a reset too, while its steps are still clearing the
      // editors.
      supported: () => !this.#isDisposed && !this.#resetting && context.settings().semanticHighlighting,
    });
    this.#presentation = new LanguagePresentationAdapter(context, requests);
    this.#lenses = new CodeLensAdapter(codeLens, requests);
  }

  extensionsFor(tabId: string): Extension {
    if (this.#isDisposed) return [];
    this.#follow(tabId);
    return [
      inlayHintField,
      semanticTokenField,
      this.#presentation.extensionsFor(tabId),
      this.#lenses.extensionsFor(tabId),
      EditorView.updateListener.of((update) => this.#editorUpdated(tabId, update)),
    ];
  }

  documentOpened(tabId: string): void {
    const view = this.#context.editor(tabId)?.view;
    // An editor of a large file has none of this.
    if (this.#isDisposed || this.#documents.has(tabId) || !view?.state.field(inlayHintField, false)) return;
    // Extensions start the record themselves, so this point is reached when the record has since
    // gone, for instance through `forget`.
    this.#follow(tabId);
    // With no server for the tab, no answer would replace what the editor still shows.
    if (!this.#requests.owns(tabId, 'inlay-hints')) pushInlayHints(view, null);
    if (!this.#requests.owns(tabId, 'semantic-tokens')) pushSemanticTokens(view, null);
    this.#presentation.refresh(tabId);
    this.#lenses.refresh(tabId);
  }

  refresh(tabId: string): void {
    // The tab may show another file now, or its server be another.
    this.#tokens.invalidate(tabId);
    // Asks at once and cancels the waiting timer, so the same request does not follow a moment
    // later.
    void this.#refresh(tabId);
    this.#presentation.refresh(tabId);
    this.#lenses.refresh(tabId);
  }

  forget(tabId: string): void {
    this.#documents.get(tabId)?.timer.cancel();
    this.#documents.delete(tabId);
    this.#dropAnswers(tabId);
  }

  /**
   * The work is cut at each `yield`, so tabs can open, close or change between two steps, and a
   * second reset can begin.
   */
  *resetSteps(): Steps {
    const generation = ++this.#generation;
    this.#resetting = generation;
    const inner = [this.#presentation.resetSteps(), this.#lenses.resetSteps()];
    try {
      // Both inner resets take their first step before control is given away for the first time.
      for (const steps of inner) steps.next();
      yield;
      // A copy of the keys, as tabs may come and go between the steps.
      for (const tabId of Array.from(this.#documents.keys())) {
        this.#dropAnswers(tabId);
        const view = this.#context.editor(tabId)?.view;
        if (view) {
          pushInlayHints(view, null);
          pushSemanticTokens(view, null);
        }
        yield;
      }
      for (const steps of inner) yield* steps;
    } finally {
      // Also closes the inner resets when this one is given up halfway; on finished ones it does
      // nothing.
      for (const steps of inner) steps.return();
      // If reset 3 began while reset 2 was running, the end of 2 must leave the mark of 3 in
      // place.
      if (this.#resetting === generation) this.#resetting = 0;
    }
    // Comes after the mark is cleared, since `#refresh` does nothing during a reset. The keys are
    // read again to include tabs opened meanwhile.
    for (const tabId of Array.from(this.#documents.keys())) {
      this.#schedule(tabId);
      yield;
    }
  }

  dispose(): void {
    this.#isDisposed = true;
    // A `Map` allows its entries to be deleted while its keys are walked.
    for (const tabId of this.#documents.keys()) this.forget(tabId);
    for (const owned of [this.#tokens, this.#hints, this.#presentation, this.#lenses]) owned.dispose();
  }

  #follow(tabId: string): void {
    // A tab that is already followed keeps its revision and only has its timer started again.
    if (!this.#documents.has(tabId)) {
      const timer = new RestartableTimer(this.#context.clock, () => this.#refresh(tabId));
      this.#documents.set(tabId, { timer, switches: this.#switches(), revision: 1 });
    }
    this.#schedule(tabId);
  }

  async #refresh(tabId: string): Promise<void> {
    if (this.#isDisposed || this.#resetting) return;
    this.#documents.get(tabId)?.timer.cancel();
    const showHints = async (): Promise<void> => {
      const projection = await this.#hints.refresh(tabId);
      const view = this.#context.editor(tabId)?.view;
      // The view is looked up after the wait, as the tab may have lost its editor. Without a
      // projection the drawn hints stay.
      if (projection && view) pushInlayHints(view, projection);
    };
    await Promise.all([showHints(), this.#tokens.refresh(tabId)]);
  }

  #editorUpdated(tabId: string, { view, docChanged, viewportChanged }: ViewUpdate): void {
    const document = this.#documents.get(tabId);
    if (!document) return;
    if (docChanged) {
      document.revision += 1;
      this.#hints.cancel(tabId);
    }
    if (docChanged || viewportChanged) this.#schedule(tabId);
    // With every update: an editor that is given another language is drawn anew, and tells of no reconfiguration.
    if (document.switches === this.#switches()) return;
    // Recorded before anything is pushed, so an update caused by the pushes does not enter this
    // branch again.
    document.switches = this.#switches();
    const { inlayHints, semanticHighlighting } = this.#context.settings();
    this.#dropAnswers(tabId);
    // Only what is switched off is cleared here; what is switched on arrives with the scheduled
    // refresh.
    if (!inlayHints) pushInlayHints(view, null);
    if (!semanticHighlighting) pushSemanticTokens(view, null);
    this.#schedule(tabId);
  }

  #switches(): string {
    const { inlayHints, semanticHighlighting } = this.#context.settings();
    return `${inlayHints}:${semanticHighlighting}`;
  }

  #schedule(tabId: string): void {
    this.#documents.get(tabId)?.timer.start(DECORATION_REFRESH_DELAY_MS);
  }

  #dropAnswers(tabId: string): void {
    this.#tokens.invalidate(tabId);
    this.#hints.cancel(tabId);
  }
}

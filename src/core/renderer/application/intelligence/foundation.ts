/*
 * Wires the window's intelligence together: one store of facts per file, which knowledge reads and
 * review findings fill and which editors and lenses draw from. A change in the store runs the
 * listeners of that file and then repaints its editor; unchanged lists keep their identity, and
 * that is how lenses and painting see that there is nothing to do. Questions about a line or a
 * problem go to the engine, and their answers are shown if the window is still there when they
 * arrive. Resetting empties what belongs to a project, while disposing also ends the parts for
 * good, so work that resumes after an await checks `disposed` or its own entry first.
 */
import type { Extension } from '@codemirror/state';
import { type EditorView, ViewPlugin } from '@codemirror/view';
import type { IdeRuntimeOrigin, IdeRuntimeSource } from '#contracts/plugin-api/evidence/runtime-source.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { CODE_FACT_KINDS, type CodeFact, type FactSource } from '#contracts/shared/intelligence/code-facts.ts';
import type { IntelligenceSymbol } from '#contracts/shared/intelligence/semantic-index.ts';
import type { LspDiagnostic } from '#contracts/shared/lsp/records.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { element } from '../../ui/kit/element.ts';
import { semanticIndexReason } from '../../ui/intelligence/index-state.ts';
import { kitButton } from '../../ui/kit/kit-button.ts';
import type { QuickPickItem, QuickPickOptions } from '../../ui/quick-pick/contract.ts';
import { pushCodeLayers } from '../../workbench/editor/contract.ts';
import { WhyPeek } from '../../workbench/editor/intelligence/why-peek.ts';
import { codeLayersExtension } from '../../workbench/editor/layers/layers-extension.ts';
import type { DiagnosticInput, IntelligencePorts, IntentResult } from './contract.ts';
import { IdeIntelligence } from './engine.ts';
import { isDeclaration, knowledgeFacts, lensFacts } from './fact-sources.ts';
import { CodeFactStore } from './fact-store.ts';
import { openIntelligenceSource } from './open-source.ts';
import { ReviewFindings } from './review-findings.ts';
import { RunAssistant, type RunAssistantPorts } from './run-assistant.ts';
import { createIntelligenceRunPresentation, type IntelligenceRunPresentation } from './run-presentation.ts';
import { whyKey } from './why-key.ts';

/**
 * `action` is left out because the constructor supplies it from `engine`, so that run questions
 * and code questions reach agents by the same port.
 */
export interface IntelligenceFoundationPorts extends Omit<RunAssistantPorts, 'action' | 'host'> {
  readonly host: RunAssistantPorts['host'] & Pick<HostApi, 'ideIntelligenceRefresh'>;
  readonly engine: IntelligencePorts;
  /** The same text for every spelling of a path. */
  readonly comparable: (file: string) => string;
  readonly revisionOf: (file: string) => string | undefined;
  readonly editorOf: (file: string) => EditorView | undefined;
  /** Waits for the symbols of a file's present text. */
  readonly prepareSymbols: (file: string) => Promise<unknown>;
  readonly openFile: (path: string, line?: number) => Promise<unknown>;
  readonly openTask: (taskId: string) => Promise<unknown>;
  readonly openCoreView: (title: string, render: (root: HTMLElement) => void, onClose?: () => void) => unknown;
  readonly pick: (options: QuickPickOptions<QuickPickItem>) => Promise<QuickPickItem | null>;
  readonly background: (label: string, work: () => Promise<unknown>) => void;
}

/** A problem as editors and the Problems view have it. */
export type DiagnosedProblem = {
  readonly [Member in 'message' | 'code' | 'source' | 'codeDescription']?: LspDiagnostic[Member] | undefined;
};

/**
 * `facts` is compared by identity and `key` by its text; both must match for `lenses` to be given
 * out again.
 */
interface LensCache {
  readonly facts: readonly CodeFact[];
  readonly key: string;
  readonly lenses: readonly { readonly line: number; readonly title: string }[];
}

/** Each is a question of its own. */
const MAX_KNOWN_SYMBOLS = 50;
/**
 * The one rule with a page of its own here, used when the problem brings no link.
 */
const HOOKS_RULE = 'react-hooks/exhaustive-deps';
const HOOKS_RULE_PAGE = 'https://react.dev/reference/eslint-plugin-react-hooks/lints/exhaustive-deps';
const ESLINT_PAGE = 'https://eslint.org/docs/latest/use/configure/rules';

/** The window's code intelligence: its index, what it paints on lines, and its answers to "why". */
export class AppIdeIntelligenceFoundation {
  readonly ports: IntelligenceFoundationPorts;
  readonly facts: CodeFactStore;
  readonly intelligence: IdeIntelligence;
  readonly run: RunAssistant;
  readonly runPresentation: IntelligenceRunPresentation;
  readonly peek: WhyPeek;
  readonly reviews: ReviewFindings;
  /** Of each file's facts. */
  readonly listeners = new Map<string, Set<() => void>>();
  /** The reads of each file that are under way or done. */
  readonly churnReads = new Map<string, Promise<unknown>>();
  /**
   * Keyed by comparable path. The promise also serves as a token: a read whose promise is no
   * longer the entry has been overtaken and must not write.
   */
  readonly knowledgeReads = new Map<string, Promise<unknown>>();
  disposed = false;
  /**
   * The project whose refresh was begun last; it stays set after the refresh has ended, which is
   * what makes `ensureIndex` run once.
   */
  refreshRoot: string | null = null;
  /**
   * Set while a refresh is under way and null otherwise.
   */
  refreshing: Promise<void> | null = null;
  readonly #lenses = new Map<string, LensCache>();
  /** The layers that each editor shows. */
  readonly #painted = new WeakMap<EditorView, unknown>();
  /**
   * Ends the knowledge lookups on disposal; a mere reset leaves it alone, as it cannot be used
   * again once aborted.
   */
  readonly #ended = new AbortController();

  constructor(ports: IntelligenceFoundationPorts) {
    const { engine, comparable, background, revisionOf } = ports;
    this.ports = ports;
    this.facts = new CodeFactStore(comparable);
    this.intelligence = new IdeIntelligence(engine);
    // `action` comes after the spread, so it wins over a member of that name in `ports`.
    this.run = new RunAssistant({ ...ports, action: (...given) => engine.action(...given) });
    const openSource = (source: FactSource): Promise<void> => this.openSource(source);
    // Disposal is handed over as a function, since the plain value would stay false for the
    // presentation.
    this.runPresentation = createIntelligenceRunPresentation(ports, this.run, () => this.disposed, openSource);
    this.peek = new WhyPeek({
      open: (source) => background('open why source', () => openSource(source)),
    });
    // Findings land in the same store as the other facts, under their own kind, so replacing them
    // leaves coverage or owners untouched.
    this.reviews = new ReviewFindings({
      resolveFile: (root, relative) => engine.resolveReviewFile(root, relative),
      revisionOf,
      replace: (file, facts) => this.facts.replace(file, 'review', facts),
    });
    this.facts.onChange((file) => {
      // Null tells that the painted kinds changed; no file's facts did, so no listener of a file
      // has anything to learn.
      if (file === null) return;
      for (const listener of this.listeners.get(comparable(file)) ?? []) listener();
      const view = ports.editorOf(file);
      if (view) this.#paint(view, file);
    });
  }

  /** Refreshes the index of the project, once. */
  async ensureIndex(): Promise<void> {
    const root = this.ports.root();
    if (root === null || this.disposed) return;
    // Joins a refresh that is under way and returns at once when it has ended, even if it failed.
    // Trying again for the same project takes `refreshIndex` or a reset.
    if (root === this.refreshRoot) await this.refreshing;
    else await this.refreshIndex();
  }

  refreshIndex(): Promise<void> {
    const root = this.ports.root();
    if (root === null || this.disposed) return Promise.resolve();
    this.refreshRoot = root;
    const refreshing = this.ports.host.ideIntelligenceRefresh(root).finally(() => {
      // A newer refresh may have taken the place meanwhile: if A ends after B has begun, clearing
      // here without the check would make callers stop waiting for B.
      if (this.refreshing === refreshing) this.refreshing = null;
    });
    this.refreshing = refreshing;
    return refreshing;
  }

  async intent(query: string): Promise<IntentResult> {
    try {
      return await this.intelligence.intent(query);
    } catch (error) {
      const reason = failureText(error);
      // The person gets a readable reason, and the first error stays reachable as the cause.
      throw new Error(semanticIndexReason(reason), { cause: error });
    }
  }

  onFacts(file: string, listener: () => void): () => void {
    const key = this.ports.comparable(file);
    // Spellings of one path share a set. A function added twice is in it once, so the first
    // removal ends both subscriptions.
    const listeners = this.listeners.get(key) ?? new Set();
    this.listeners.set(key, listeners.add(listener));
    return () => {
      listeners.delete(listener);
      // The comparison protects a newer set: after the map was emptied and filled anew, a late or
      // repeated removal still holds the old set and must not delete its successor.
      if (listeners.size === 0 && this.listeners.get(key) === listeners) this.listeners.delete(key);
    };
  }

  /** What stands above the file's declarations. The same list until something of it changes. */
  lenses(file: string): LensCache['lenses'] {
    const facts = this.facts.facts(file);
    // Without facts no declaration has anything above it, so the symbols are not even asked for.
    const symbols = facts.length > 0 ? this.ports.engine.symbols(file) : [];
    // The count catches symbols that arrive after the facts: going from 0 to 12 changes the key
    // although revision and facts stay the same.
    const key = `${this.ports.revisionOf(file)}:${symbols.length}`;
    const known = this.#lenses.get(file);
    if (known?.facts === facts && known.key === key) return known.lenses;
    const lenses = lensFacts(facts, symbols);
    this.#lenses.set(file, { facts, key, lenses });
    return lenses;
  }

  /** For the editor of a file. */
  extensions(file: string): Extension {
    const { background } = this.ports;
    const labels = Object.fromEntries(CODE_FACT_KINDS.map((kind) => [kind, t(`ai.intelligence.${kind}`)]));
    return [
      codeLayersExtension<FactSource>(
        {
          disable: t('ai.intelligence.disableLayers'),
          empty: t('ai.intelligence.layerEmpty'),
          labels: labels as Record<(typeof CODE_FACT_KINDS)[number], string>,
        },
        () => this.facts.disableLayers(),
        (source) => background('open code fact source', () => this.openSource(source)),
      ),
      this.#collector(file),
      whyKey((line) => background('peek why', () => this.why(file, line))),
    ];
  }

  async layers(): Promise<void> {
    const { pick, engine } = this.ports;
    // Without these nobody could ever fill them.
    const hasOwners = await engine.hasKnowledge();
    // Review facts can come from the team's knowledge or from an agent's work, so either is enough
    // to offer the layer.
    const hasReviews = hasOwners || engine.supported('code.why');
    const kinds = CODE_FACT_KINDS.filter(
      (kind) => (kind !== 'owner' || hasOwners) && (kind !== 'review' || hasReviews),
    );
    const item = await pick({
      placeholder: t('ai.intelligence.layers'),
      items: [
        ...kinds.map((kind) => ({
          id: kind,
          label: t(`ai.intelligence.${kind}`),
          description: this.facts.enabled.has(kind) ? t('ai.intelligence.layerOn') : undefined,
        })),
        { id: 'disable', label: t('ai.intelligence.disableLayers') },
      ],
    });
    // The person may have dismissed the list, or the window may have ended while it was open.
    if (!item || this.disposed) return;
    // The other ids all come from `kinds`, and that is what makes the cast below hold.
    if (item.id === 'disable') this.facts.disableLayers();
    else this.facts.toggle(item.id as (typeof CODE_FACT_KINDS)[number]);
  }

  /** The line counts from one. */
  async why(file: string, line: number): Promise<void> {
    const { engine, editorOf, notify, prepareSymbols } = this.ports;
    const view = editorOf(file);
    if (!view) return;
    // An empty list may just mean that the text has not been analysed yet, so it is asked for
    // again after the wait.
    if (engine.symbols(file).length === 0) await prepareSymbols(file);
    // Symbol ranges count lines from zero, hence the subtraction; the peek below takes the line as
    // it was given.
    const symbol = smallestAt(engine.symbols(file), line - 1);
    if (!symbol) return notify(t('ai.intelligence.noSymbol'));
    const report = await this.intelligence.why(symbol);
    // The editor may have been closed or replaced during the waits, and the answer belongs to the
    // view in which it was asked.
    if (!this.disposed && editorOf(file) === view) this.peek.show(view, line, report);
  }

  async diagnostic(file: string, diagnostic: DiagnosedProblem, fix: boolean): Promise<void> {
    const { revisionOf, notify, openCoreView, background } = this.ports;
    const revision = revisionOf(file);
    const rule = String(diagnostic.code ?? '');
    const ruleUrl = diagnostic.codeDescription?.href ?? (rule === HOOKS_RULE ? HOOKS_RULE_PAGE : undefined);
    // Both are required parts of the input, so without a known revision or a page for the rule no
    // agent is asked.
    if (revision === undefined || ruleUrl === undefined) return notify(t('ai.intelligence.ruleUnavailable'), true);
    // The source's name decides in any case of letters; the prefix catches hook rules whose source
    // does not mention ESLint. Other tools have the rule's page stand in for their documentation.
    const isOfEslint = /eslint/i.test(diagnostic.source ?? '') || rule.startsWith('react-hooks/');
    const input: DiagnosticInput = {
      filePath: file,
      revision,
      rule,
      message: diagnostic.message ?? '',
      ruleUrl,
      toolDocumentationUrl: isOfEslint ? ESLINT_PAGE : ruleUrl,
    };
    const report = await this.intelligence.diagnostic(input);
    if (this.disposed) return;
    // The fix gets the same input as the explanation, so it carries the revision from before the
    // agent was asked, not that of a text edited since. No view opens on this path.
    if (fix) return this.intelligence.fixDiagnostic(input, report);
    openCoreView(t('ai.intelligence.explain'), (root) => {
      root.classList.add('run-assistant');
      root.append(
        element('p', {}, report.explanation),
        ...report.sources.map((source) =>
          kitButton({
            label: source.kind === 'rule' ? source.url : t('ai.intelligence.source'),
            variant: 'ghost',
            onClick: () => background('diagnostic source', () => this.openSource(source)),
          }),
        ),
      );
    });
  }

  configure(): Promise<void> {
    return this.runPresentation.configure();
  }

  whyFailed(source: IdeRuntimeSource): Promise<void> {
    return this.runPresentation.whyFailed(source);
  }

  openSource(source: FactSource): Promise<void> {
    const { openFile, openTask, engine } = this.ports;
    return openIntelligenceSource(
      {
        openFile,
        openTask,
        openCommit: (commit, file) => engine.openCommit(commit, file),
        openKnowledge: (id) => engine.openKnowledge(id),
      },
      source,
    );
  }

  acceptActionReport(taskId: string, projection: unknown, origin: IdeRuntimeOrigin): void {
    if (!this.disposed) this.reviews.accept(taskId, projection, origin);
  }

  /** The window has another project. */
  reset(): void {
    // Lets the next `ensureIndex` refresh even if the same project is opened again.
    this.refreshRoot = null;
    this.churnReads.clear();
    // Emptying the map also disowns reads still under way: their promise no longer matches, so
    // facts of the former project are not written into the new one.
    this.knowledgeReads.clear();
    this.#lenses.clear();
    this.reviews.clear();
    this.peek.close();
    // Dropping the facts tells the listeners of each file that had some, so they can clear what
    // they show.
    this.facts.retain([]);
    this.runPresentation.clear();
  }

  dispose(): void {
    if (this.disposed) return;
    // Set before anything is torn down, so that callbacks run by the steps below and work that
    // resumes later already find it true. It also makes a second call do nothing.
    this.disposed = true;
    this.#ended.abort();
    // Must come before the store is disposed and `listeners` is emptied, since otherwise nobody
    // would hear that the facts are gone.
    this.reset();
    this.peek.dispose();
    this.facts.dispose();
    this.intelligence.dispose();
    this.run.dispose();
    this.listeners.clear();
    this.runPresentation.dispose();
  }

  /** Asks the team's knowledge of a file's declarations, once until `knowledgeReads` forgets it. */
  readKnowledge(file: string): void {
    const key = this.ports.comparable(file);
    if (this.knowledgeReads.has(key)) return;
    // The callback can refer to `read` because it runs after this method has stored the promise,
    // even when the facts are there at once.
    const read = this.#knownFacts(file).then((facts) => {
      if (this.disposed || this.knowledgeReads.get(key) !== read) return;
      // The file's symbols may come later.
      if (!facts) return void this.knowledgeReads.delete(key);
      const of = (kind: CodeFact['kind']): CodeFact[] => facts.filter((fact) => fact.kind === kind);
      // Replaces the owners even when there are none now, which removes earlier ones. Reviews go
      // through `reviews` instead, which writes that kind to the store.
      this.facts.replace(file, 'owner', of('owner'));
      this.reviews.acceptKnown(file, of('review'));
    });
    this.knowledgeReads.set(key, read);
    // The read has already begun; this hands its outcome, failures included, to the background
    // work.
    this.ports.background('team knowledge', () => read);
  }

  /**
   * Null means that it is too early or too late to tell, and an empty list that nobody has
   * anything to say; `readKnowledge` treats the two differently.
   */
  async #knownFacts(file: string): Promise<readonly CodeFact[] | null> {
    const { engine, prepareSymbols } = this.ports;
    if (!(await engine.hasKnowledge())) return [];
    if (engine.symbols(file).length === 0) await prepareSymbols(file);
    const symbols = engine.symbols(file);
    if (symbols.length === 0) return null;
    const facts: CodeFact[] = [];
    // The questions go out one after the other, so disposal is noticed between them. Declarations
    // past the limit get no facts, in the order in which the symbols are listed.
    for (const symbol of symbols.filter(isDeclaration).slice(0, MAX_KNOWN_SYMBOLS)) {
      if (this.disposed) return null;
      const citations = await engine.knowledge(symbol, this.#ended.signal);
      facts.push(...knowledgeFacts({ filePath: file, revision: symbol.revision }, symbol, citations));
    }
    return facts;
  }

  /** Brings a file's facts into one of its editors, and does nothing while they are the same. */
  #collector(file: string): Extension {
    // CodeMirror forbids updating a view while it is being updated, so the painting waits for a
    // microtask. Many updates before then lead to one pass.
    return ViewPlugin.define((view) => {
      let isQueued = false;
      let isDestroyed = false;
      const collect = (): void => {
        // Cleared before painting, so that an update caused by the painting can queue another
        // pass; that pass finds the same layers and ends there.
        isQueued = false;
        if (isDestroyed || this.disposed) return;
        this.#paint(view, file);
      };
      const queue = (): void => {
        if (isQueued) return;
        isQueued = true;
        queueMicrotask(collect);
      };
      queue();
      // The microtask may still be pending when the editor closes, and the flag keeps it from
      // touching a destroyed view.
      return { update: queue, destroy: () => (isDestroyed = true) };
    });
  }

  #paint(view: EditorView, file: string): void {
    const layers = this.facts.layers(file);
    // The store returns the same list while neither the file's facts nor the painted kinds have
    // changed, so identity is enough.
    if (this.#painted.get(view) === layers) return;
    // Noted before the push, so that a call made during it already sees these layers as painted.
    this.#painted.set(view, layers);
    pushCodeLayers(view, layers);
  }
}

/** Of the symbols on a line the one with the fewest lines; of equal ones the outer. */
function smallestAt(symbols: readonly IntelligenceSymbol[], line: number): IntelligenceSymbol | undefined {
  const lengthOf = ({ range }: IntelligenceSymbol): number => range.end.line - range.start.line;
  return symbols
    .filter(({ range }) => range.start.line <= line && line <= range.end.line)
    .reduce<IntelligenceSymbol | undefined>(
      (best, symbol) => (best && lengthOf(best) <= lengthOf(symbol) ? best : symbol),
      undefined,
    );
}

import type { Text } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { LspDocument } from '#contracts/shared/lsp/records.ts';
import type { PathComparison } from '#core/shared/platform/path-comparison.ts';
import { NavigationRefusal } from './failures.ts';

/** The editor from which a question is asked, and its document at that moment. */
export interface NavigationSource {
  readonly view: EditorView;
  readonly document: LspDocument;
}

export interface SymbolNavigationPorts {
  readonly paths: PathComparison;
  capture(tabId: string): NavigationSource | null;
  /** Settles once the servers have the document; rejects when they refused it. */
  ready(document: LspDocument): Promise<void>;
  report(error: unknown): void;
}

/** Checks `current` after every wait, and `takesFocus` before it moves the keyboard. */
export type NavigationWork = (
  source: NavigationSource,
  current: () => boolean,
  takesFocus: () => boolean,
) => Promise<void>;

interface Flight {
  readonly key: string;
  readonly source: NavigationSource;
  readonly doc: Text;
  readonly promise: Promise<void>;
}

export function isSameDocument(paths: PathComparison, first: LspDocument | null, second: LspDocument | null): boolean {
  if (!first || !second || !paths.isSame(first.filePath, second.filePath) || first.text !== second.text) return false;
  return JSON.stringify(first.workspaceFolders) === JSON.stringify(second.workspaceFolders);
}

/** Whether the keyboard is where the question was asked, or nowhere: a late answer leaves it where the person went. */
function watchFocus({ view }: NavigationSource): () => boolean {
  const before = document.activeElement;
  return () => {
    const now = document.activeElement;
    if (!now || now === document.body || now === before || view.dom.contains(now)) return true;
    // What the answer itself has covered is about to lose it.
    return !now.checkVisibility();
  };
}

/** Only the newest question of a window gets its answer, and only while its text stands. A repeated one joins it. */
export class SymbolNavigation {
  readonly #ports: SymbolNavigationPorts;
  #generation = 0;
  #flight: Flight | null = null;

  constructor(ports: SymbolNavigationPorts) {
    this.#ports = ports;
  }

  /** Never rejects. */
  run(tabId: string, question: string, work: NavigationWork): Promise<void> {
    const ports = this.#ports;
    const source = ports.capture(tabId);
    if (!source) {
      this.cancel();
      ports.report(new NavigationRefusal(t('navigation.notAvailable')));
      return Promise.resolve();
    }
    const key = `${tabId}:${question}`;
    if (this.#flight?.key === key && this.#stands(this.#flight, source)) return this.#flight.promise;
    const generation = ++this.#generation;
    const current = (): boolean => this.#generation === generation && this.#stands(flight, ports.capture(tabId));
    const takesFocus = watchFocus(source);
    const promise = Promise.resolve()
      .then(async () => {
        if (current()) await ports.ready(source.document);
        if (current()) await work(source, current, takesFocus);
      })
      .catch((error: unknown) => {
        if (current()) ports.report(error);
      })
      .finally(() => {
        if (this.#flight === flight) this.#flight = null;
      });
    const flight: Flight = { key, source, doc: source.view.state.doc, promise };
    this.#flight = flight;
    return promise;
  }

  /** With a path, only a question from that file. Answers whether one was on its way. */
  cancel(filePath?: string): boolean {
    const flight = this.#flight;
    if (filePath !== undefined && !(flight && this.#ports.paths.isSame(flight.source.document.filePath, filePath))) {
      return false;
    }
    this.#generation += 1;
    this.#flight = null;
    return flight !== null;
  }

  #stands({ source, doc }: Flight, now: NavigationSource | null): boolean {
    if (now?.view !== source.view || now.view.state.doc !== doc) return false;
    return isSameDocument(this.#ports.paths, source.document, now.document);
  }
}

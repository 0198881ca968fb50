import type { ViewState } from '#contracts/shared/shell/index.ts';
import type { Arrival } from '../wire/view-notes.ts';
import { ViewHistory } from './view-history.ts';

export type LoadEvent = 'loading' | 'loaded' | 'failed' | 'changed';

/** A load that the host asked for. */
export interface HostLoad {
  readonly url: string;
  readonly done: PromiseWithResolvers<void>;
  /** Its place in the history, until it has taken it. */
  arrival: Arrival | number | null;
  hasDocument: boolean;
  /** The browser's name for why it failed, where that is known before its error page comes. */
  errorText?: string;
}

/** What a view shows and is about to show, from the host's wishes and the browser's news. */
export class ViewLoads {
  readonly history = new ViewHistory();
  readonly #emit: (event: LoadEvent) => void;
  #pending: HostLoad | null = null;
  /** Whether the view has a document that works. */
  hasPage = false;

  constructor(emit: (event: LoadEvent) => void) {
    this.#emit = emit;
  }

  get state(): ViewState {
    return this.history.state;
  }

  isPending(load: HostLoad): boolean {
    return this.#pending === load;
  }

  begin(url: string, arrival: Arrival | number): HostLoad {
    this.abandon(new Error('Another load took its place'));
    const load: HostLoad = { url, arrival, hasDocument: false, done: Promise.withResolvers() };
    this.#pending = load;
    this.#emit('loading');
    return load;
  }

  /** The load brought no new document: it was refused, or only went to a place within the present one. */
  endWithoutDocument(load: HostLoad, error: Error | null): void {
    if (!this.isPending(load)) return;
    if (!error) this.entered(load.url, 'push');
    this.#end(error, this.hasPage ? 'loaded' : 'failed');
  }

  /** A new document has taken the place of the old one. */
  committed(): void {
    this.hasPage = true;
    this.history.title = '';
    if (this.#pending) this.#pending.hasDocument = true;
    else this.#emit('loading');
  }

  entered(url: string, arrival: Arrival): void {
    const load = this.#pending;
    const isOfLoad = load !== null && (load.hasDocument || load.url === url);
    this.history.record(url, (isOfLoad ? load.arrival : null) ?? arrival);
    if (isOfLoad) load.arrival = null;
    this.#emit('changed');
  }

  titled(title: string): void {
    this.history.title = title;
    this.#emit('changed');
  }

  loaded(): void {
    // Otherwise it is the old document that has finished.
    if (this.#pending?.hasDocument !== false) this.#end(null, 'loaded');
  }

  /** The browser's error page has taken the place of the document. */
  failed(url: string): void {
    const reason = this.#pending?.errorText;
    this.committed();
    this.hasPage = false;
    this.entered(url, 'push');
    this.#end(new Error(`${url} could not be loaded${reason ? `: ${reason}` : ''}`), 'failed');
  }

  /** The document's process is gone. A load that has no document yet gets another. */
  lost(): void {
    this.hasPage = false;
    if (this.#pending?.hasDocument !== false) this.#end(new Error('The page is gone'), 'failed');
  }

  abandon(error: Error): void {
    this.#pending?.done.reject(error);
    this.#pending = null;
  }

  #end(error: Error | null, event: 'loaded' | 'failed'): void {
    if (error) this.#pending?.done.reject(error);
    else this.#pending?.done.resolve();
    this.#pending = null;
    this.#emit(event);
  }
}

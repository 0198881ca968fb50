import type { ViewState } from '#contracts/shared/shell/index.ts';
import type { Arrival } from '../wire/view-notes.ts';

/** As many as a browser keeps. */
const MOST_ENTRIES = 50;

/** Where a view has been. The browser's own history is one with the window's, and forgets other origins. */
export class ViewHistory {
  #urls: string[] = [];
  #at = -1;
  title = '';

  get state(): ViewState {
    const url = this.#urls[this.#at] ?? '';
    return { url, title: this.title, canGoBack: this.#at > 0, canGoForward: this.#at < this.#urls.length - 1 };
  }

  /** The entry a step away, or null at the end. */
  beside(step: -1 | 1): { readonly url: string; readonly place: number } | null {
    const url = this.#urls[this.#at + step];
    return url === undefined ? null : { url, place: this.#at + step };
  }

  /** A number is the place of the entry that the host went to. */
  record(url: string, arrival: Arrival | number): void {
    const place = this.#placeOf(url, arrival);
    if (place >= 0 && place < this.#urls.length) {
      this.#at = place;
      this.#urls[place] = url;
      return;
    }
    this.#urls = [...this.#urls.slice(0, this.#at + 1), url].slice(-MOST_ENTRIES);
    this.#at = this.#urls.length - 1;
  }

  #placeOf(url: string, arrival: Arrival | number): number {
    if (typeof arrival === 'number') return arrival;
    if (arrival === 'push') return url === this.#urls[this.#at] ? this.#at : -1;
    if (arrival !== 'traverse') return this.#at;
    const earlier = this.#urls.lastIndexOf(url, this.#at);
    return earlier >= 0 ? earlier : this.#urls.indexOf(url);
  }
}

import type { StateEffect } from '@codemirror/state';
import { EditorView, ViewPlugin, type ViewUpdate } from '@codemirror/view';

/** Keeps an editor at the text that it shows, also when lines come or go above it while it is hidden. */
export const hiddenScroll = ViewPlugin.fromClass(
  class {
    readonly #owner = new AbortController();
    #place: StateEffect<unknown> | undefined;

    constructor(view: EditorView) {
      const { scrollDOM } = view;
      const notePlace = (): void => {
        // A hidden editor reads as scrolled to the top.
        if (scrollDOM.clientHeight > 0) this.#place = view.scrollSnapshot();
      };
      scrollDOM.addEventListener('scroll', notePlace, { passive: true, signal: this.#owner.signal });
    }

    follow({ view, changes }: ViewUpdate): void {
      this.#place = this.#place?.map(changes);
      if (this.#place && !view.hasFocus && view.scrollDOM.clientHeight === 0) view.dispatch({ effects: this.#place });
    }

    destroy(): void {
      this.#owner.abort();
    }
  },
  {
    provide: (plugin) =>
      EditorView.updateListener.of((update) => {
        if (update.docChanged) update.view.plugin(plugin)?.follow(update);
      }),
  },
);

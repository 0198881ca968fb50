import { lineStartsOf, positionAt } from '#contracts/plugin-api/views/documents/edits.ts';
import type { OwnDocumentBinding, OwnDocumentState } from '../surface/contract.ts';
import type { PluginDocumentBufferStore } from './buffer-store.ts';

/** An editor holds line feeds only. Every position has the same line and character in both texts. */
function shown({ text, revision }: OwnDocumentState): OwnDocumentState {
  return { text: text.replaceAll('\r\n', '\n').replaceAll('\r', '␍'), revision };
}

/** A live buffer as an embedded editor sees it; null for one that has gone. */
export function bindOwnDocument(store: PluginDocumentBufferStore, key: string): OwnDocumentBinding | null {
  const bound = store.get(key);
  if (!bound) return null;
  return {
    ...shown(bound),
    language: bound.language,
    apply(edits, expectedRevision) {
      const own = store.require(key);
      const starts = lineStartsOf(shown(own).text);
      const hasReturns = /\r?\n/.exec(own.text)?.[0] === '\r\n';
      const ranged = edits.map(({ from, to, insert }) => ({
        range: { start: positionAt(starts, from), end: positionAt(starts, to) },
        text: hasReturns ? insert.replaceAll('\n', '\r\n') : insert,
      }));
      return store.apply(key, expectedRevision, ranged);
    },
    current() {
      const buffer = store.get(key);
      return buffer ? shown(buffer) : null;
    },
    subscribe: (listener) => store.subscribe(key, (buffer) => listener(shown(buffer))),
  };
}

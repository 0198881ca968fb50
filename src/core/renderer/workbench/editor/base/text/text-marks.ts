import { ChangeSet, type ChangeDesc, type Text } from '@codemirror/state';
import { ViewPlugin, type EditorView, type ViewUpdate } from '@codemirror/view';

/** Links point forward only: what no mark can reach any more is collected. */
interface Revision {
  next?: { readonly changes: ChangeDesc; readonly revision: Revision };
}

interface Span {
  readonly from: number;
  readonly to: number;
}

/** An editor's text at some moment. An answer that was computed for it can be moved to where that text is now. */
export interface TextMark {
  readonly doc: Text;
  changesSince(): ChangeDesc;
}

export const textRevisions = ViewPlugin.fromClass(
  class {
    latest: Revision = {};
    hasChanged = false;

    update({ docChanged, changes }: ViewUpdate): void {
      if (!docChanged) return;
      this.hasChanged = true;
      const revision: Revision = {};
      this.latest.next = { changes: changes.desc, revision };
      this.latest = revision;
    }
  },
);

/** Whether an editor's text has changed since the editor was made. */
export function hasChanged(view: EditorView): boolean {
  return view.plugin(textRevisions)?.hasChanged ?? false;
}

/** Needs `textRevisions` in the editor, which every code editor has. Not for use inside a view plugin's update. */
export function markText(view: EditorView): TextMark {
  const { doc } = view.state;
  let revision: Revision = view.plugin(textRevisions)?.latest ?? {};
  let changes = ChangeSet.empty(doc.length).desc;
  return {
    doc,
    changesSince() {
      while (revision.next) {
        changes = changes.composeDesc(revision.next.changes);
        revision = revision.next.revision;
      }
      return changes;
    },
  };
}

const WORD_END = /[\p{L}\p{N}_$]$/u;
const WORD_START = /^[\p{L}\p{N}_$]/u;

/**
 * Where a range of a marked text is now. Null when it has changed itself: also by a letter at the end of a word, and by
 * anything at the place of an empty one.
 */
export function rangeSince(text: TextMark, now: Text, { from, to }: Span): Span | null {
  const changes = text.changesSince();
  if (changes.touchesRange(from, to) === false) return { from: changes.mapPos(from), to: changes.mapPos(to) };
  const [start, end] = [changes.mapPos(from, 1), changes.mapPos(to, -1)];
  const content = now.sliceString(start, end);
  if (from === to || content !== text.doc.sliceString(from, to)) return null;
  const [before, after] = [now.sliceString(start - 2, start), now.sliceString(end, end + 2)];
  const isLonger =
    (changes.touchesRange(from) !== false && WORD_START.test(content) && WORD_END.test(before)) ||
    (changes.touchesRange(to) !== false && WORD_END.test(content) && WORD_START.test(after));
  return isLonger ? null : { from: start, to: end };
}

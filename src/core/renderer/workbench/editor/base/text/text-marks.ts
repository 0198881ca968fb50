import { ChangeSet, type ChangeDesc, type Text } from '@codemirror/state';
import { ViewPlugin, type EditorView, type ViewUpdate } from '@codemirror/view';

/** Links point forward only: what no mark can reach any more is collected. */
interface Revision {
  next?: { readonly changes: ChangeDesc; readonly revision: Revision };
}

/** An editor's text at some moment. An answer that was computed for it can be moved to where that text is now. */
export interface TextMark {
  readonly doc: Text;
  changesSince(): ChangeDesc;
}

export const textRevisions = ViewPlugin.fromClass(
  class {
    latest: Revision = {};

    update({ docChanged, changes }: ViewUpdate): void {
      if (!docChanged) return;
      const revision: Revision = {};
      this.latest.next = { changes: changes.desc, revision };
      this.latest = revision;
    }
  },
);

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

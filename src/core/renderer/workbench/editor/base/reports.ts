import type { EditorState, Extension } from '@codemirror/state';
import { EditorView, ViewPlugin } from '@codemirror/view';
import type { CursorRecord } from '../contract.ts';

/** The main cursor as the status bar shows it. */
function cursorRecord({ doc, selection }: EditorState): CursorRecord {
  const { head } = selection.main;
  const line = doc.lineAt(head);
  return {
    line: line.number,
    column: head - line.from + 1,
    selected: selection.ranges.reduce((sum, range) => sum + range.to - range.from, 0),
    selections: selection.ranges.length,
  };
}

export function reportCursor(report: (cursor: CursorRecord) => void): Extension {
  return EditorView.updateListener.of((update) => {
    if (update.docChanged || update.selectionSet) report(cursorRecord(update.state));
  });
}

/** Reports the scroll position as a share of the way from top to end. */
export function reportScroll(report: (ratio: number) => void): Extension {
  return ViewPlugin.define((view) => {
    const { scrollDOM } = view;
    const owner = new AbortController();
    // Read with the editor's own sizes: in the event itself the page would be laid out once more.
    const measure = {
      key: report,
      read: (): number => {
        const range = scrollDOM.scrollHeight - scrollDOM.clientHeight;
        return range > 0 ? Math.min(1, scrollDOM.scrollTop / range) : 0;
      },
      // Until the editor has done measuring, it lets nobody read what is in sight.
      write: (ratio: number) => queueMicrotask(() => owner.signal.aborted || report(ratio)),
    };
    scrollDOM.addEventListener('scroll', () => view.requestMeasure(measure), { passive: true, signal: owner.signal });
    return { destroy: () => owner.abort() };
  });
}

import type { EditorView } from '@codemirror/view';
import type { SourceView } from './scroll-link.ts';

/** An editor, as a preview of its text scrolls it and follows it. */
export function scrolledSource(view: EditorView): SourceView {
  const { doc } = view.state;
  /** How much of the text is above the view. */
  const hidden = (): number => view.scrollDOM.getBoundingClientRect().top - view.documentTop;
  return {
    lines: doc.lines,
    get topLine() {
      const top = hidden();
      const { from, to, top: start, height } = view.lineBlockAtHeight(top);
      const first = doc.lineAt(from).number;
      const part = height > 0 ? Math.min(1, Math.max(0, (top - start) / height)) : 0;
      // Folded lines stand in one.
      return first - 1 + part * (doc.lineAt(to).number - first + 1);
    },
    showLine(line) {
      const whole = Math.min(Math.floor(line), doc.lines - 1);
      const { top, height } = view.lineBlockAt(doc.line(whole + 1).from);
      view.scrollDOM.scrollTop += top + (line - whole) * height - hidden();
    },
  };
}

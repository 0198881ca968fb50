/*
 * Wraps an open tab and its CodeMirror view as the target that plugin writes go through. Title,
 * dirty state, encoding and line ending are read from the tab at each access, and offsets are
 * checked against the document of that moment. Edits pass through one helper that refuses a
 * read-only editor.
 */
import { isolateHistory } from '@codemirror/commands';
import { Text, type ChangeSpec } from '@codemirror/state';
import { textChanges } from '../../workbench/editor/base/text/text-changes.ts';
import { wholeOffset, type EditorHandle } from '../../workbench/editor/contract.ts';
import type { Tab } from '../../workbench/tabs/contract.ts';
import type { WriteTarget } from './contract.ts';

/** Editors hold line feeds only. The file's own ending comes back when it is saved. */
export function withLineFeeds(text: string): string {
  // The optional "\n" makes a CRLF pair one match, so "a\r\nb\rc" becomes "a\nb\nc" without an
  // extra blank line.
  return text.replaceAll(/\r\n?/g, '\n');
}

export function writeTargetOf(tab: Tab, editor: EditorHandle, save: () => Promise<boolean>): WriteTarget {
  const { view } = editor;
  const change = (changes: ChangeSpec): boolean => {
    if (view.state.readOnly) return false;
    // Full isolation makes each plugin edit an undo step of its own, not merged with typing before
    // or after it.
    view.dispatch({ changes, annotations: isolateHistory.of('full') });
    return true;
  };
  // NaN counts as 0. In a document of length 10, 25 becomes 10, and 3 with a least of 5 becomes 5.
  const within = (offset: number, least: number): number =>
    wholeOffset(view.state.doc, Math.min(Math.max(Math.trunc(offset) || 0, least), view.state.doc.length));
  return {
    get title() {
      return tab.title;
    },
    get dirty() {
      return tab.dirty;
    },
    get encoding() {
      return tab.encoding;
    },
    get eol() {
      return tab.eol;
    },
    identity: editor,
    // CodeMirror's Text is immutable, so a changed document is another object and identity is
    // enough to compare revisions.
    revision: () => view.state.doc,
    getText: () => editor.getDoc(),
    replaceText: (next) => void change(textChanges(view.state.doc, Text.of(withLineFeeds(next).split('\n')), true)),
    replaceRange: (from, to, text) =>
      from <= to &&
      to <= view.state.doc.length &&
      change({ from: within(from, 0), to: within(to, 0), insert: withLineFeeds(text) }),
    select(from, to) {
      const anchor = within(from, 0);
      // The anchor is the lower bound, so a reversed request such as 8 to 3 collapses to a caret
      // at 8.
      const head = within(to, anchor);
      view.dispatch({ selection: { anchor, head }, scrollIntoView: true });
      return { from: anchor, to: head };
    },
    selection() {
      const { from, to } = view.state.selection.main;
      return { from, to };
    },
    save,
  };
}

/*
 * Finds web addresses and relative paths in the comments on screen and keeps them as links in
 * `linksField`. The plugin waits for a quiet moment after an edit, a scroll or progress of the
 * parser, then scans the visible ranges. Addresses are taken as they stand, while relative paths
 * are first resolved one after another. A generation number ends a scan that a later change has
 * overtaken.
 */
import { syntaxTree } from '@codemirror/language';
import type { EditorState, Extension } from '@codemirror/state';
import { ViewPlugin, type EditorView } from '@codemirror/view';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { outward } from '../../base/syntax-nodes.ts';
import type { Span } from '../../contract.ts';
import { RestartableTimer } from '../restartable-timer.ts';
import { linksField, setLinks, type DocumentLink } from './document-links.ts';
import {
  COMMENT_SCAN_DELAY_MS,
  MAX_COMMENT_LINKS,
  MAX_COMMENT_SCAN_LINE_CHARS,
  MAX_RELATIVE_COMMENT_LINKS,
} from './limits.ts';

/** The address of the file that a relative path names, if there is one. */
export type ResolveRelative = (target: string) => Promise<string | null>;

/**
 * A path must follow a line start, a space, an opening bracket or a quote, so `x./far.ts` gives
 * none. `matchAll` throws without the `g` flag.
 */
const PATTERNS = [
  { pattern: /\bhttps?:\/\/[^\s<>"'`]+/g, shortest: 8 },
  { pattern: /(?<=^|[\s([{"'`])\.\.?[/\\][^\s<>"'`()[\]{}*?|]+/g, shortest: 3 },
];

/** The sentence's own punctuation; a closing bracket belongs to an address that opened it. */
function withoutTrailingPunctuation(match: string): string {
  // The end of a block comment goes first, since the loop below stops at a slash.
  let text = match.replace(/\*\/$/, '');
  // `b_(c)` has as many opening as closing brackets and keeps its last one; `b)` loses it.
  const closesOwn = (): boolean => text.endsWith(')') && text.split('(').length >= text.split(')').length;
  while (/[.,;:!?*)\]}]/.test(text.at(-1) ?? '') && !closesOwn()) text = text.slice(0, -1);
  return text;
}

/**
 * Side 1 enters a node that begins right at the offset. Only what is parsed so far can match.
 */
function isInComment(state: EditorState, offset: number): boolean {
  return outward(syntaxTree(state).resolveInner(offset, 1)).some(({ name }) => /comment/i.test(name));
}

/** Web addresses and relative paths in the comments of some ranges. */
export function commentLinks(state: EditorState, ranges: readonly Span[]): DocumentLink[] {
  const { doc } = state;
  const links: DocumentLink[] = [];
  let scanned = 0;
  for (const range of ranges) {
    const last = doc.lineAt(Math.min(range.to, doc.length)).number;
    for (let number = Math.max(scanned + 1, doc.lineAt(range.from).number); number <= last; scanned = number++) {
      const line = doc.line(number);
      if (line.length > MAX_COMMENT_SCAN_LINE_CHARS) continue;
      for (const { pattern, shortest } of PATTERNS) {
        for (const match of line.text.matchAll(pattern)) {
          const target = withoutTrailingPunctuation(match[0]);
          const from = line.from + match.index;
          if (target.length < shortest || !isInComment(state, from)) continue;
          links.push({ from, to: from + target.length, target, tooltip: null, source: 'comment' });
          if (links.length === MAX_COMMENT_LINKS) return links;
        }
      }
    }
  }
  return links;
}

/** Keeps the links of the comments in view. A relative path becomes one only if its file exists. */
export function commentScanPlugin(clock: Clock, resolveRelative: ResolveRelative): Extension {
  return ViewPlugin.define((view) => {
    // Raised by each relevant update and by `destroy`, so a scan that is waiting for a path sees
    // that it is out of date and does not dispatch.
    let generation = 0;
    const timer = new RestartableTimer(clock, () => {
      const own = generation;
      return scan(view, resolveRelative, () => generation === own);
    });
    timer.start(COMMENT_SCAN_DELAY_MS);
    return {
      update({ docChanged, viewportChanged, state, startState }) {
        // The parser can go on without an edit, and a new tree may reveal comments that the last
        // scan missed.
        if (!docChanged && !viewportChanged && syntaxTree(state) === syntaxTree(startState)) return;
        generation += 1;
        timer.start(COMMENT_SCAN_DELAY_MS);
      },
      destroy() {
        generation += 1;
        timer.cancel();
      },
    };
  });
}

async function scan(view: EditorView, resolveRelative: ResolveRelative, isCurrent: () => boolean): Promise<void> {
  const found = commentLinks(view.state, view.visibleRanges);
  const comment = found.filter(({ target }) => !target.startsWith('.'));
  const resolved = new Map<string, string | null>();
  // The limit counts repeated paths too, but each different path is resolved once. A failed lookup
  // counts as no file.
  for (const link of found.filter(({ target }) => target.startsWith('.')).slice(0, MAX_RELATIVE_COMMENT_LINKS)) {
    if (!resolved.has(link.target)) resolved.set(link.target, await resolveRelative(link.target).catch(() => null));
    if (!isCurrent()) return;
    const target = resolved.get(link.target);
    // The span still covers the path as written; only the target becomes the resolved address.
    if (target) comment.push({ ...link, target });
  }
  // Paths were added after all addresses, and the comparison below goes by index.
  comment.sort((first, second) => first.from - second.from);
  const held = view.state.field(linksField).comment;
  const isHeld = ({ from, to, target }: DocumentLink, index: number): boolean =>
    held[index]?.from === from && held[index].to === to && held[index].target === target;
  if (held.length !== comment.length || !comment.every(isHeld)) view.dispatch({ effects: setLinks.of({ comment }) });
}

/*
 * Keeps the links of a document in a state field and makes them clickable while the jump key is
 * held. Links come in two lists, from the server and from comments, which are replaced separately
 * through one effect and otherwise follow the edits. Mouse and key events look up the link under
 * the pointer in the merged lists and store it as the active one, which is the only link drawn. A
 * click asks the lookup again and hands the link to the callback.
 */
import { Prec, StateEffect, StateField, type ChangeDesc, type EditorState, type Extension } from '@codemirror/state';
import { Decoration, EditorView } from '@codemirror/view';
import type { LspDocumentLink } from '#contracts/shared/lsp/presentation.ts';
import { jumpsOnClick } from '../../base/navigation.ts';
import { editorPointerOffset } from '../../base/text/pointer-offset.ts';
import type { Span } from '../../contract.ts';
import { spanOf } from './spans.ts';

export interface DocumentLink extends Span {
  readonly target: string;
  readonly tooltip: string | null;
  readonly source: 'server' | 'comment';
}

interface Links {
  /** Both lists are sorted by start. */
  readonly server: readonly DocumentLink[];
  readonly comment: readonly DocumentLink[];
  /** The link under the pointer while the key is held. */
  readonly active: DocumentLink | null;
}

/**
 * Carries only the parts to replace: pushing the server's list leaves the comment links and the
 * active link alone.
 */
export const setLinks = StateEffect.define<Partial<Links>>();

export const linksField = StateField.define<Links>({
  create: () => ({ server: [], comment: [], active: null }),
  update(before, { effects, docChanged, changes }) {
    let links = before;
    if (docChanged)
      links = { server: mapped(links.server, changes), comment: mapped(links.comment, changes), active: null };
    // Effects come after the mapping, so their offsets must already be those of the new document.
    // Several effects in one transaction add up, the later one winning for the same part.
    for (const effect of effects) if (effect.is(setLinks)) links = { ...links, ...effect.value };
    return links;
  },
  provide: (field) =>
    EditorView.decorations.from(field, ({ active }) => {
      if (!active) return Decoration.none;
      const attributes = { title: active.tooltip ?? active.target };
      return Decoration.set(Decoration.mark({ class: 'cm-lsp-link-active', attributes }).range(active.from, active.to));
    }),
});

function mapped(links: readonly DocumentLink[], changes: ChangeDesc): readonly DocumentLink[] {
  // Both ends map inwards: a link at 5 to 10 stays so when text is typed at 10, and one that is
  // deleted whole is dropped.
  return links
    .map((link) => ({ ...link, from: changes.mapPos(link.from, 1), to: changes.mapPos(link.to, -1) }))
    .filter(({ from, to }) => from < to);
}

export function resolveDocumentLinks({ doc }: EditorState, links: readonly LspDocumentLink[]): DocumentLink[] {
  return links
    .flatMap<DocumentLink>(({ range, target, tooltip = null }) => {
      const span = spanOf(doc, range);
      return span && span.from < span.to ? [{ ...span, target, tooltip, source: 'server' }] : [];
    })
    .sort((first, second) => first.from - second.from);
}

export function pushServerLinks(view: EditorView, links: readonly LspDocumentLink[]): void {
  const server = resolveDocumentLinks(view.state, links);
  // Skips the transaction when there is nothing to show and nothing to remove.
  if (server.length > 0 || view.state.field(linksField).server.length > 0)
    view.dispatch({ effects: setLinks.of({ server }) });
}

/**
 * Remembers the merged list by the server's list. This relies on lists being replaced and not
 * changed in place. A change of the active link keeps both lists, so moving the pointer does not
 * merge them again.
 */
const presented = new WeakMap<Links['server'], { readonly comment: Links['comment']; readonly all: DocumentLink[] }>();

/** The server's links, and then those of comments that overlap none of them. */
export function visibleLinks({ server, comment }: Links): readonly DocumentLink[] {
  const known = presented.get(server);
  if (known?.comment === comment) return known.all;
  // Ranges that only touch do not overlap: a comment link at 10 to 15 stays beside a server link
  // at 5 to 10.
  const apart = comment.filter((link) => !server.some(({ from, to }) => from < link.to && link.from < to));
  const all = [...server, ...apart];
  presented.set(server, { comment, all });
  return all;
}

export function linkAt(state: EditorState, offset: number | null): DocumentLink | null {
  if (offset === null) return null;
  // Both ends count, so offset 10 still finds a link at 5 to 10. Where two links touch, the
  // server's comes first in the list and wins.
  return visibleLinks(state.field(linksField)).find(({ from, to }) => from <= offset && offset <= to) ?? null;
}

/** A link shows, and opens, only while the key is held that turns a click into a jump. */
export function documentLinksExtension(open: (link: DocumentLink) => void): Extension {
  // The last place of the pointer, kept because a key event has no coordinates of its own.
  let pointer: { readonly x: number; readonly y: number } | undefined;
  const linkUnder = (view: EditorView, event: MouseEvent | KeyboardEvent, place = pointer): DocumentLink | null =>
    place && jumpsOnClick(event) ? linkAt(view.state, editorPointerOffset(view, event, place)) : null;
  const activate = (view: EditorView, active: DocumentLink | null): void => {
    const shown = view.state.field(linksField).active;
    // Dispatches only when the range differs, since this runs on every move of the mouse.
    if (shown?.from !== active?.from || shown?.to !== active?.to) view.dispatch({ effects: setLinks.of({ active }) });
  };
  let pressed: DocumentLink | null = null;
  const handlers = EditorView.domEventHandlers({
    mousemove(event, view) {
      pointer = { x: event.clientX, y: event.clientY };
      activate(view, linkUnder(view, event));
    },
    mouseleave(_event, view) {
      pointer = undefined;
      activate(view, null);
    },
    keydown(event, view) {
      if (event.key === 'Control' || event.key === 'Meta') activate(view, linkUnder(view, event));
    },
    keyup(event, view) {
      if (!jumpsOnClick(event)) activate(view, null);
    },
    // After the focus is gone, the release of the key would no longer arrive here to clear the
    // link.
    blur: (_event, view) => activate(view, null),
    mousedown(event, view) {
      // True marks the press as handled, which keeps the editor from moving the cursor.
      pressed = event.button === 0 ? linkUnder(view, event, event) : null;
      return pressed !== null;
    },
    click(event, view) {
      // A press on plain text may have jumped elsewhere, and brought a link under the pointer.
      const link = pressed && event.button === 0 ? linkUnder(view, event, event) : null;
      if (link) open(link);
      return link !== null;
    },
  });
  // Highest precedence lets a press on a link be claimed before other handlers see it.
  return [linksField, Prec.highest(handlers)];
}

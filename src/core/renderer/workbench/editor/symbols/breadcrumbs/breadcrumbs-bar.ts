/*
 * Puts a row of buttons above an editor: the path of its file, then the symbols around the cursor.
 * Editor updates and news from the source both lead to refresh, which works out the segments and
 * draws them again only when their signature differs. A crumb opens the shared picker with a
 * folder's entries or with the symbols beside its own. Such a list captures the state it was made
 * from, and choosing from it after that state has changed does nothing. Every refresh therefore
 * raises the revision and closes the picker, even when the crumbs stay the same.
 */
import './breadcrumbs.css';
import { Prec, type Extension } from '@codemirror/state';
import { keymap, showPanel, type EditorView, type Panel, type ViewUpdate } from '@codemirror/view';
import { onLanguageChanged, t } from '#contracts/shared/i18n/translation.ts';
import type { DocumentSymbolNode, SymbolTree } from '../../../../model/symbols/contract.ts';
import { symbolChainAt } from '../../../../model/symbols/symbol-lookup.ts';
import type { TreeEntry } from '../../../../ui/explorer/contract.ts';
import { element } from '../../../../ui/kit/element.ts';
import { workspaceEntryIcon } from '../../../../ui/kit/file-icon.ts';
import { icon } from '../../../../ui/kit/icon.ts';
import { positionAtOffset } from '../../base/text/positions.ts';
import type { BreadcrumbSource } from '../contract.ts';
import { revealSymbol } from '../reveal-symbol.ts';
import { symbolKindIcon } from '../symbol-icon.ts';
import { prepareBreadcrumbItems, type BreadcrumbItem, type BreadcrumbList } from './breadcrumb-items.ts';
import { breadcrumbPath, type BreadcrumbPathSegment } from './breadcrumb-path.ts';
import { openBreadcrumbPicker, type PickerSurface } from './breadcrumb-picker.ts';

/**
 * The two shapes are told apart by the presence of "node". The siblings are the list the node was
 * found in, which is what its picker shows.
 */
type BreadcrumbSegment = BreadcrumbPathSegment | { readonly node: DocumentSymbolNode; readonly siblings: SymbolTree };

const ICON_PX = 14;

/**
 * Leads the key binding from a view to its bar, and tells a bar whether it is still the one in
 * charge. The weak keys don't keep a discarded view alive.
 */
const bars = new WeakMap<EditorView, BreadcrumbsBar>();

/** The way to the file and to the symbol at the cursor, above the text. */
export function breadcrumbsExtension(source: BreadcrumbSource): Extension {
  // The key answers false without a bar or crumbs, which lets CodeMirror try the next binding.
  return [
    Prec.high(showPanel.of((view) => new BreadcrumbsBar(view, source))),
    keymap.of([{ key: 'Mod-Shift-.', run: (view) => bars.get(view)?.focus() ?? false }]),
  ];
}

export class BreadcrumbsBar implements Panel {
  readonly top = true;
  readonly dom = element('nav', {
    class: 'breadcrumbs',
    'aria-label': t('breadcrumbs.label'),
    // The editor keeps its focus and its selection.
    onmousedown: (event) => event.preventDefault(),
    onkeydown: (event) => this.onKey(event),
  });
  readonly #view: EditorView;
  readonly #source: BreadcrumbSource;
  readonly #subscriptions: readonly (() => void)[];
  #segments: readonly BreadcrumbSegment[] = [];
  #buttons: readonly HTMLElement[] = [];
  #signature = '';
  #focused = -1;
  #picker: PickerSurface | undefined;
  /**
   * Compared for equality by the lists on display; refresh and destroy raise it to make them
   * stale.
   */
  #pickerRevision = 0;

  constructor(view: EditorView, source: BreadcrumbSource) {
    this.#view = view;
    this.#source = source;
    bars.set(view, this);
    this.#subscriptions = [
      source.subscribe(() => this.refresh()),
      onLanguageChanged(() => (this.dom.ariaLabel = t('breadcrumbs.label'))),
    ];
    this.refresh();
  }

  update({ docChanged, selectionSet, transactions }: ViewUpdate): void {
    // Other updates, such as scrolling or new decorations, must not get through, since a refresh
    // closes an open picker.
    if (docChanged || selectionSet || transactions.some((each) => each.reconfigured)) this.refresh();
  }

  /** Touches the page only when the crumbs are others. */
  refresh(): void {
    // Read before closing, which takes the input out of the page and its focus with it.
    const pickerHadFocus = this.#picker?.hasFocus;
    // Raised ahead of the early return below, so that open lists go stale even if no crumb is
    // drawn anew.
    this.#pickerRevision += 1;
    this.#picker?.close();
    // Keys must go somewhere when symbols that arrive take the picker away.
    if (pickerHadFocus) queueMicrotask(() => document.activeElement === document.body && this.#view.focus());
    // Replaced even when the buttons stay: a click looks its segment up by index and so gets the
    // newest node and siblings.
    this.#segments = this.#findSegments();
    const isHidden = this.#segments.length === 0;
    if (this.dom.hidden !== isHidden) this.dom.hidden = isHidden;
    const signature = this.#segments.map(signatureOf).join('\n');
    if (signature === this.#signature) return;
    // Read before render, which removes the focused button from the page.
    const hadFocus = this.dom.contains(document.activeElement);
    this.#signature = signature;
    this.render();
    // The index is clamped: with the focus on crumb 4 of 0 to 4 and three crumbs left, it moves to
    // crumb 2.
    if (hadFocus) this.focusSegment(this.#focused);
  }

  render(): void {
    // All buttons start outside the tab order; focusSegment lets one in.
    this.#buttons = this.#segments.map((segment, index) => {
      const [glyph, label, title] =
        'node' in segment
          ? [symbolKindIcon(segment.node.kind, ICON_PX), segment.node.name, segment.node.detail || undefined]
          : [workspaceEntryIcon(segment.label, segment.directory), segment.label, segment.path];
      return element(
        'button',
        {
          type: 'button',
          title,
          tabindex: -1,
          'data-index': index,
          'aria-haspopup': 'listbox',
          onclick: () => this.open(index),
        },
        glyph,
        element('span', { class: 'breadcrumb-label' }, label),
      );
    });
    // A chevron goes before each button but the first, so three crumbs make five children.
    this.dom.replaceChildren(
      ...this.#buttons.flatMap((button, index) => (index === 0 ? [button] : [icon('chevron-right'), button])),
    );
  }

  /** Answers false while there are no crumbs. */
  focus(): boolean {
    // Clamped to the last crumb, the innermost symbol or else the file.
    this.focusSegment(Infinity);
    return this.#buttons.length > 0;
  }

  focusSegment(index: number): void {
    // One button holds tabindex 0, so Tab enters the bar at a single place and the arrows move
    // within it. Without buttons the index becomes 0 and nothing takes the focus.
    this.#focused = Math.max(0, Math.min(index, this.#buttons.length - 1));
    for (const [at, button] of this.#buttons.entries()) button.tabIndex = at === this.#focused ? 0 : -1;
    this.#buttons[this.#focused]?.focus();
  }

  onKey(event: KeyboardEvent): void {
    const { key } = event;
    const index = this.#buttons.findIndex((button) => button === event.target);
    // Leaves alone keys that didn't come from a crumb, and shortcuts with a modifier.
    if (index < 0 || event.ctrlKey || event.metaKey || event.altKey) return;
    if (key === 'ArrowLeft' || key === 'ArrowRight') this.focusSegment(index + (key === 'ArrowRight' ? 1 : -1));
    else if (key === 'Home' || key === 'End') this.focusSegment(key === 'Home' ? 0 : Infinity);
    else if (key === 'Enter' || key === ' ' || key === 'ArrowDown') this.open(index);
    else if (key === 'Escape') this.#view.focus();
    else return;
    event.preventDefault();
    // Keeps handled keys from also reaching handlers further up the page.
    event.stopPropagation();
  }

  open(index: number): void {
    const segment = this.#segments[index];
    const button = this.#buttons[index];
    if (!segment || !button) return;
    this.#focused = index;
    // A folder crumb lists what is inside it, a file crumb the folder around it. For /a/b/c.ts,
    // both "b" and "c.ts" list /a/b, but only the latter finds its own path there and selects it.
    const list =
      'node' in segment
        ? this.symbolList(segment.siblings, segment.node)
        : this.folderList(segment.directory ? segment.path : segment.parent, segment.path);
    if (!list) return;
    const picker = openBreadcrumbPicker(button, list, {
      onClose: (restoreFocus) => {
        // A picker that closes late must not clear a newer one. The constant is assigned once
        // openBreadcrumbPicker returns, so that call must not close the new picker before then.
        if (this.#picker === picker) this.#picker = undefined;
        if (restoreFocus) this.focusSegment(index);
      },
    });
    this.#picker = picker;
  }

  folderList(directory: string, currentPath?: string): BreadcrumbList | undefined {
    if (directory === '') return undefined;
    const { listDirectory, openFile, paths } = this.#source;
    // Captured when the list is made, not when it is loaded, so a change during the read spoils it
    // too.
    const isCurrent = this.capturePickerCurrent();
    const project = ({ name, path, type }: TreeEntry): BreadcrumbItem => ({
      label: name,
      current: currentPath !== undefined && paths.isSame(path, currentPath),
      icon: () => workspaceEntryIcon(name, type === 'directory'),
      // Answering a list keeps the picker open one folder deeper; undefined closes it, whether a
      // file was opened or the list was stale.
      choose: () => {
        if (!isCurrent()) return undefined;
        if (type === 'directory') return this.folderList(path);
        openFile(path);
        return undefined;
      },
    });
    return {
      // A folder that can't be read gives an empty list. The read itself isn't handed the signal;
      // the preparation after it checks for aborts.
      items: async (signal) =>
        prepareBreadcrumbItems((await listDirectory(directory)) ?? [], project, signal, foldersFirst, isCurrent),
    };
  }

  /**
   * No comparison is passed, so the symbols keep the order of the tree. A choice moves the editor
   * to the node if the list is still current, and answers undefined either way.
   */
  symbolList(siblings: SymbolTree, selected: DocumentSymbolNode): BreadcrumbList {
    const isCurrent = this.capturePickerCurrent();
    const project = (node: DocumentSymbolNode): BreadcrumbItem => ({
      label: node.name,
      detail: node.detail || undefined,
      current: node === selected,
      icon: () => symbolKindIcon(node.kind),
      choose: () => {
        if (isCurrent()) revealSymbol(this.#view, node, true);
        return undefined;
      },
    });
    return { items: (signal) => prepareBreadcrumbItems(siblings, project, signal, undefined, isCurrent) };
  }

  /**
   * Holds as long as what a picker lists is still true. Every change of the text or the selection counts as a new
   * revision; problems and hints that arrive meanwhile change the editor's state too, but spoil no choice.
   */
  capturePickerCurrent(): () => boolean {
    const { enabled, filePath, symbols, workspaceContext, workspaceFolders } = this.#source;
    // Values are compared with ===. The folders are turned into text so that an equal list in a
    // new array still counts as the same, while the symbols count as changed when another tree
    // object is published.
    const read = (): readonly unknown[] => [
      this.#pickerRevision,
      symbols(),
      filePath(),
      JSON.stringify(workspaceFolders()),
      workspaceContext?.(),
    ];
    const captured = read();
    return () => bars.get(this.#view) === this && enabled() && read().every((value, at) => value === captured[at]);
  }

  destroy(): void {
    // Makes a list that is still loading or on display stale before the picker closes.
    this.#pickerRevision += 1;
    for (const unsubscribe of this.#subscriptions) unsubscribe();
    this.#picker?.close();
    // When the view is reconfigured, another bar may already be registered for it, and that entry
    // must stay.
    if (bars.get(this.#view) === this) bars.delete(this.#view);
  }

  #findSegments(): BreadcrumbSegment[] {
    const { enabled, filePath, paths, symbols, workspaceFolders } = this.#source;
    // Without a path there are no segments, and refresh hides the bar.
    const path = enabled() ? filePath() : null;
    if (path === null) return [];
    const { doc, selection } = this.#view.state;
    const roots = symbols();
    const chain = symbolChainAt(roots, positionAtOffset(doc, selection.main.head));
    // The siblings of a node are its parent's children. For a class holding a method, the class
    // gets the roots and the method gets the children of the class.
    return [
      ...breadcrumbPath(path, workspaceFolders(), paths),
      ...chain.map((node, depth) => ({ node, siblings: chain[depth - 1]?.children ?? roots })),
    ];
  }
}

function signatureOf(segment: BreadcrumbSegment): string {
  if (!('node' in segment)) return `p:${segment.path}`;
  const { kind, name, selectionRange } = segment.node;
  return `s:${kind}:${name}:${selectionRange.start.line}`;
}

function foldersFirst(left: TreeEntry, right: TreeEntry): number {
  // A folder on the right and a file on the left give 1 - 0 = 1, which puts the folder first. Two
  // of the same type give 0 and fall through to the names.
  return Number(right.type === 'directory') - Number(left.type === 'directory') || left.name.localeCompare(right.name);
}

/*
 * Keeps the outline in step with the active editor. Events from symbols, diagnostics, language and
 * settings go through `schedule`, which gathers them into one `render`; a change of filter, order
 * or collapsed branches renders at once. `render` either shows a sentence or starts a preparation,
 * whose callbacks first follow the cursor and then publish the rows. `#revision` counts the
 * changes and `#shownRevision` tells which of them is on display, so rows made from older data are
 * noticed and made again.
 */
import { onLanguageChanged, t } from '#contracts/shared/i18n/translation.ts';
import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';
import type { DiagnosticsStore } from '../../../../model/diagnostics/diagnostics-store.ts';
import type { DiagnosticRecord } from '../../../../model/diagnostics/file-entry.ts';
import type { SymbolTree } from '../../../../model/symbols/contract.ts';
import { symbolChainAt } from '../../../../model/symbols/symbol-lookup.ts';
import { showContextMenu, type MenuEntry } from '../../../../ui/menus/context-menu.ts';
import type { CodeWorkbenchSymbols } from '../code-symbols.ts';
import type { SymbolEvent } from '../contract.ts';
import { FOLLOW_DELAY_MS, RENDER_DELAY_MS } from '../limits.ts';
import { outlineEmptyMessage, OutlineFrame, type OutlineSettings } from './outline-frame.ts';
import { OutlinePreparation, type PreparedOutline } from './outline-preparation.ts';
import type { OutlineRow, OutlineSort, SymbolKeys } from './outline-rows.ts';
import { installOutlineSash } from './outline-sash.ts';
import { OutlineTree, type OutlineMemory } from './outline-tree.ts';

export interface OutlinePorts {
  readonly clock: Clock;
  readonly diagnostics: Pick<DiagnosticsStore, 'recordsFor' | 'onChange' | 'onScopeChange'>;
  readonly config: {
    readonly current: OutlineSettings;
    /** Call `applyLayout` when the settings have changed. */
    update(partial: Partial<OutlineSettings>): void;
  };
}

interface Shown {
  readonly tabId: string;
  readonly nodes: SymbolTree;
  /**
   * Kept to compare with later records by identity.
   */
  readonly records: readonly DiagnosticRecord[];
  readonly memory: OutlineMemory;
  readonly prepared: PreparedOutline;
  /** What the rows were made for; they serve again for the same. */
  context: string;
}

/** The symbols of the active document, below the files in the explorer. */
export class OutlineSection {
  readonly #ports: OutlinePorts;
  readonly #tree = new OutlineTree({
    toggleRow: (row, expand) => this.toggleRow(row, expand),
    open: (row, focus) => this.open(row, focus),
    typed: (character) => this.#typeIntoFilter(character),
  });
  readonly #frame = new OutlineFrame(this.#tree.element);
  readonly #preparation = new OutlinePreparation(MessageChannel);
  /** By file path, or by tab for a document without a file. */
  readonly #memories = new Map<string, OutlineMemory>();
  /**
   * Run in this order by `dispose`; `connect` adds one more.
   */
  readonly #cleanups: (() => void)[];
  #symbols: CodeWorkbenchSymbols | undefined;
  #shown: Shown | undefined;
  #sort: OutlineSort = 'position';
  #timer: CancelTimer | undefined;
  /**
   * A wish to follow the cursor, kept until a preparation takes it up or an action of the user
   * drops it.
   */
  #wantsFollow = false;
  #revision = 0;
  #shownRevision = -1;
  /**
   * Part of the context, so opening or closing a branch by hand replaces a running preparation
   * instead of being taken for the same request.
   */
  #collapseRevision = 0;
  #wasFollowing: boolean;
  /**
   * Set when a drawing was due while the outline could not be seen; the resize that comes with its
   * return makes up for it.
   */
  #missedRender = false;
  #hasFailed = false;
  #isDisposed = false;

  constructor(panel: HTMLElement, ports: OutlinePorts) {
    const { config, diagnostics } = ports;
    const { content, element, filter, header, sash } = this.#frame;
    this.#ports = ports;
    this.#wasFollowing = config.current.outlineFollowCursor;
    header.addEventListener('click', () => config.update({ outlineCollapsed: !config.current.outlineCollapsed }));
    filter.addEventListener('input', () => this.#renderWithoutFollowing());
    filter.addEventListener('keydown', (event) => this.#onFilterKey(event));
    element.addEventListener('contextmenu', (event) => {
      // The text field keeps the menu of the platform.
      if (event.target === filter) return;
      event.preventDefault();
      this.showMenu(event.clientX, event.clientY);
    });
    const resizes = new ResizeObserver(() => this.#missedRender && this.schedule(true));
    resizes.observe(content);
    this.#cleanups = [
      () => this.#preparation.dispose(),
      () => this.#tree.dispose(),
      () => resizes.disconnect(),
      diagnostics.onChange(() => this.#diagnosticsChanged()),
      diagnostics.onScopeChange(() => this.#diagnosticsChanged()),
      onLanguageChanged(() => {
        this.#frame.refreshLabels();
        this.schedule(false);
      }),
      installOutlineSash(sash, {
        content,
        panel,
        enabled: () => !config.current.outlineCollapsed,
        height: () => config.current.outlineHeight,
        persist: (outlineHeight) => config.update({ outlineHeight }),
      }),
    ];
    this.applyLayout();
    this.#showInstead(outlineEmptyMessage({ state: 'no-editor' }));
    panel.append(element);
  }

  get isVisible(): boolean {
    return this.#frame.content.checkVisibility();
  }

  /** The symbols come with the window's first editor. */
  connect(symbols: CodeWorkbenchSymbols): void {
    // Further calls change nothing, so one subscription is held at most.
    if (this.#isDisposed || this.#symbols) return;
    this.#symbols = symbols;
    this.#cleanups.push(symbols.subscribe((event) => this.onSymbolEvent(event)));
    this.schedule(true);
  }

  /** Many calls in a row become one drawing. */
  schedule(follow: boolean, projectionChanged = true): void {
    if (this.#isDisposed) return;
    // Joined with what is pending: a later call that doesn't follow must not cancel a wish made
    // before it.
    this.#wantsFollow ||= follow;
    if (projectionChanged) this.#revision += 1;
    // Only the cursor moved: the selection waits until it rests, or each key press would look it up.
    const isOnlyFollowing = follow && !projectionChanged && this.#shownRevision === this.#revision;
    // Each cursor move starts the wait again, so a held arrow key leads to one lookup after 150 ms
    // of rest.
    if (isOnlyFollowing) this.#timer?.();
    // For other changes a running timer is left alone. Restarting it would put the drawing off for
    // as long as someone types.
    if (isOnlyFollowing || !this.#timer) {
      this.#timer = this.#ports.clock.after(isOnlyFollowing ? FOLLOW_DELAY_MS : RENDER_DELAY_MS, () => this.render());
    }
  }

  onSymbolEvent({ tabId, reason }: SymbolEvent): void {
    if (reason === 'install') this.schedule(false);
    else if (tabId === this.#symbols?.activeEditor()?.tabId) this.schedule(true, reason === 'symbols');
    else if (reason === 'focus' || tabId === this.#shown?.tabId) this.schedule(false);
  }

  /** Draws now what is due, and resolves when the newest symbols are on display. */
  async whenReady(): Promise<void> {
    // An invisible outline never draws, so waiting for it would not end.
    while (!this.#isDisposed && this.isVisible) {
      this.render();
      await this.#preparation.whenReady();
      // After a failure the shown revision stays behind, and without this check the loop would try
      // again forever.
      if (this.#hasFailed || (!this.#preparation.busy && this.#shownRevision === this.#revision)) return;
    }
  }

  render(): void {
    // Cancels the timer as well, so that a direct call takes the place of the pending one.
    this.#timer?.();
    this.#timer = undefined;
    // Noted before the return, since the resize observer relies on it.
    this.#missedRender = !this.isVisible;
    if (this.#isDisposed || this.#missedRender) return;
    this.#hasFailed = false;
    const symbols = this.#symbols;
    const active = symbols?.activeEditor();
    const availability = symbols?.availability(active?.tabId) ?? { state: 'no-editor' };
    if (!symbols || !active || availability.state !== 'ready') this.#showInstead(outlineEmptyMessage(availability));
    else this.#prepare(symbols, active.tabId, active.filePath);
  }

  /** Selects the innermost symbol around the cursor and opens the way to it. Answers whether it opened a branch. */
  followCursor(tabId: string, nodes: SymbolTree, keys: SymbolKeys, memory: OutlineMemory): boolean {
    const position = this.#symbols?.cursorPosition(tabId);
    const chain = (position ? symbolChainAt(nodes, position) : []).map((node) => keys.get(node) ?? node.name);
    if (chain.length === 0) return false;
    // Taken off the chain before the next line, so the selected symbol's own branch stays as it is
    // and only those around it open.
    memory.selectedKey = chain.pop();
    // `delete` is true only for a key that was collapsed. `filter` visits each key, where `some`
    // would stop at the first and leave deeper branches closed.
    return chain.filter((key) => memory.collapsed.delete(key)).length > 0;
  }

  toggleRow(row: OutlineRow, expand = !row.expanded): void {
    const collapsed = this.#shown?.memory.collapsed;
    if (!row.hasChildren || !collapsed || !this.#symbols?.activeEditor()) return;
    if (expand) collapsed.delete(row.key);
    else collapsed.add(row.key);
    this.#collapseRevision += 1;
    // Following here could open the very branch that was just closed around the cursor.
    this.#renderWithoutFollowing();
  }

  open(row: OutlineRow, focus: boolean): void {
    if (this.#shown) this.#symbols?.reveal(this.#shown.tabId, row.node, focus);
  }

  showMenu(x: number, y: number): void {
    const { config } = this.#ports;
    const isFollowing = config.current.outlineFollowCursor;
    const option = (label: string, isOn: boolean, action: () => void): MenuEntry => ({
      label: `${isOn ? '✓' : '\u2003'} ${label}`,
      action,
    });
    const order = (label: string, sort: OutlineSort): MenuEntry =>
      option(label, this.#sort === sort, () => {
        this.#sort = sort;
        // The order is part of the context, so this replaces a running preparation and doesn't
        // reuse the old rows.
        this.render();
      });
    showContextMenu(x, y, [
      order(t('outline.sortPosition'), 'position'),
      order(t('outline.sortName'), 'name'),
      order(t('outline.sortKind'), 'kind'),
      'sep',
      option(t('outline.followCursor'), isFollowing, () => config.update({ outlineFollowCursor: !isFollowing })),
    ]);
  }

  applyLayout(): void {
    const settings = this.#ports.config.current;
    this.#frame.applyLayout(settings);
    // Only switching the setting on asks for the cursor's symbol; a change of height or collapse
    // passes through here too.
    if (settings.outlineFollowCursor && !this.#wasFollowing) this.schedule(true, false);
    this.#wasFollowing = settings.outlineFollowCursor;
  }

  dispose(): void {
    if (this.#isDisposed) return;
    this.#isDisposed = true;
    const failures: unknown[] = [];
    // `splice` empties the list first. A cleanup that throws doesn't keep the others from running;
    // the errors are thrown together at the end.
    for (const cleanup of this.#cleanups.splice(0)) {
      try {
        cleanup();
      } catch (error) {
        failures.push(error);
      }
    }
    this.#shown = undefined;
    this.#memories.clear();
    this.#timer?.();
    this.#frame.element.remove();
    if (failures.length > 0) throw new AggregateError(failures, 'Outline cleanup failed');
  }

  #prepare(symbols: CodeWorkbenchSymbols, tabId: string, filePath: string | undefined): void {
    // Under the file's path, collapsed branches and selection outlast a closed tab. A document
    // without a file has only its tab id.
    const memory = this.#memories.get(filePath ?? tabId) ?? { collapsed: new Set<string>() };
    this.#memories.set(filePath ?? tabId, memory);
    const nodes = symbols.symbols(tabId);
    const records = this.#recordsOf(filePath);
    const filter = this.#frame.filter.value;
    // Holds what the user can change about the view. Newer symbols or diagnostics leave it alone:
    // they raise the revision, so a running preparation finishes and is then caught up.
    const context = JSON.stringify([tabId, filePath, this.#sort, filter, this.#collapseRevision]);
    const revision = this.#revision;
    const shown = this.#shown;
    let hasFollowed = false;
    // Each reuse has its own condition: the keys need the same node array, the diagnostic index
    // the same records, and the whole outline the same context and revision. The diagnostics are a
    // lazy iterator, which can be read only once.
    this.#preparation.request({
      context,
      revision,
      nodes,
      filter,
      sort: this.#sort,
      collapsed: memory.collapsed,
      diagnostics: records.values().flatMap(({ diagnostics }) => diagnostics),
      keys: shown?.nodes === nodes ? shown.prepared.keys : undefined,
      diagnosticIndex: shown && areSame(shown.records, records) ? shown.prepared.diagnostics : undefined,
      previous: shown?.context === context && this.#shownRevision === revision ? shown.prepared : undefined,
      // A result for a tab that is no longer active is dropped.
      current: () => symbols.activeEditor()?.tabId === tabId,
      currentRevision: () => this.#revision,
      follow: (keys) => {
        hasFollowed = this.#wantsFollow && this.#ports.config.current.outlineFollowCursor;
        // Cleared here and not at publishing, so a cursor move during the rest of the preparation
        // sets it again and is noticed there.
        this.#wantsFollow = false;
        const hasOpened = hasFollowed && this.followCursor(tabId, nodes, keys, memory);
        // Opening a branch changed the memory without raising `#collapseRevision`. The old rows no
        // longer fit, and without a context they can't be served again if this preparation is
        // cancelled.
        if (hasOpened && shown) shown.context = '';
        return hasOpened;
      },
      publish: (prepared) => {
        this.#shown = { tabId, nodes, records, memory, prepared, context };
        // The revision of the request, not the newest one, or changes made meanwhile would count
        // as shown.
        this.#shownRevision = revision;
        this.#frame.say(prepared.rows.length === 0 ? t('outline.noMatches') : '', true);
        this.#tree.show(prepared, memory, hasFollowed);
        // The cursor moved on while the rows were made.
        if (this.#wantsFollow) this.schedule(true, false);
      },
      failed: () => (this.#hasFailed = true),
      catchUp: () => this.render(),
    });
  }

  #showInstead(message: string): void {
    // Comes first, so that no running preparation can publish rows over the message.
    this.#preparation.cancel();
    this.#shown = undefined;
    // A message is up to date as well; otherwise `whenReady` would go on drawing.
    this.#shownRevision = this.#revision;
    this.#tree.clear();
    this.#frame.say(message, false);
  }

  #recordsOf(filePath: string | undefined): readonly DiagnosticRecord[] {
    return filePath === undefined ? [] : this.#ports.diagnostics.recordsFor(filePath);
  }

  #diagnosticsChanged(): void {
    const records = this.#recordsOf(this.#symbols?.activeEditor()?.filePath);
    // A running preparation may hold older records that `#shown` knows nothing of, so it counts as
    // outdated without a comparison.
    if (this.#preparation.busy || (this.#shown && !areSame(this.#shown.records, records))) this.schedule(false);
  }

  #renderWithoutFollowing(): void {
    this.#wantsFollow = false;
    this.render();
  }

  #typeIntoFilter(character: string): void {
    this.#frame.filter.focus();
    this.#frame.filter.value += character;
    this.#renderWithoutFollowing();
  }

  #onFilterKey(event: KeyboardEvent): void {
    const { filter } = this.#frame;
    // While an input method composes text, Enter and the arrows belong to it.
    if (event.isComposing) return;
    // With an empty filter Escape is left to whatever listens further out.
    if (event.key === 'Escape' && filter.value !== '') {
      filter.value = '';
      this.#renderWithoutFollowing();
    } else if (event.key === 'ArrowDown' || event.key === 'Enter') {
      this.#tree.element.focus();
      this.#tree.moveSelection(0);
    } else {
      return;
    }
    // Reached only by the keys handled above; ordinary typing has returned and goes into the
    // field.
    event.preventDefault();
    event.stopPropagation();
  }
}

/**
 * Compares by identity and order: an equal copy counts as a change, which costs a new index but
 * never shows old counts.
 */
function areSame(left: readonly DiagnosticRecord[], right: readonly DiagnosticRecord[]): boolean {
  return left.length === right.length && left.every((record, index) => record === right[index]);
}

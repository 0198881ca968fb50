/*
 * Opens one quick pick for several kinds of items and carries out the choice. Each input is split
 * into mode and text, the mode selects a method that makes the items, and the picked item's id
 * tells `#accept` what to do. Ranges and paths that the ids do not hold wait in two maps under
 * those ids, so a list and its map must be made together. Since most work is asynchronous, `run`
 * compares a counter and the workspace's revision to notice that its opening or its project has
 * been replaced.
 */
import { onLanguageChanged, t } from '#contracts/shared/i18n/translation.ts';
import { pathOfFileUri } from '#core/shared/files/file-uri.ts';
import type { QuickPickItem, QuickPickList } from '../quick-pick/contract.ts';
import { showQuickPick } from '../quick-pick/quick-pick.ts';
import { paletteCommandItems } from './command-items.ts';
import type { IntentAnswer, IntentSymbol, PalettePorts, TextRange } from './contract.ts';
import { PaletteFileItems } from './file-items.ts';
import { modeOf, PLACEHOLDERS, PREFIX, type PaletteMode } from './modes.ts';
import { relativeTo } from './paths.ts';
import { notice, projectPaletteItems } from './project-items.ts';
import { RecentFiles } from './recent-files.ts';
import { symbolIcon } from './symbol-icons.ts';

const MAX_RECENT_COMMANDS = 20;
/** Language servers answer a single letter with half the project. */
const MIN_SYMBOL_QUERY = 2;
/** Deeper symbols are indented no further, so that their names stay in sight. */
const MAX_INDENT = 4;

interface Location {
  readonly path: string;
  readonly range: TextRange;
}

/** The one entry to files, commands, symbols and lines: the first characters typed say which are meant. */
export class CommandPalette {
  readonly #ports: PalettePorts;
  readonly #files: PaletteFileItems;
  readonly #recentFiles: RecentFiles;
  #recentCommands: readonly string[] = [];
  /**
   * Counts the calls of `run`; one that finds a higher number than its own has been replaced.
   */
  #opening = 0;
  /** The command router's generation when the last list of commands was made. */
  #listedGeneration: number | undefined;
  #symbolRanges: ReadonlyMap<string, TextRange> = new Map();
  #locations: ReadonlyMap<string, Location> = new Map();

  constructor(ports: PalettePorts) {
    this.#ports = ports;
    this.#files = new PaletteFileItems(ports);
    this.#recentFiles = new RecentFiles(ports);
  }

  open(mode: PaletteMode = 'commands'): Promise<void> {
    return this.run(PREFIX[mode]);
  }

  /** Call it when files were made, moved or removed. */
  invalidateFiles(): void {
    this.#files.invalidate();
  }

  /** Call it whenever another file is shown in the window, or none. */
  fileShown(path: string | undefined): void {
    this.#recentFiles.note(path);
  }

  async run(initialValue: string): Promise<void> {
    this.#opening += 1;
    const opening = this.#opening;
    const revision = this.#ports.workspaceRevision();
    const isCurrent = (): boolean => revision === this.#ports.workspaceRevision();
    // Taken before the list appears, because highlighting a symbol already moves the editor.
    const returnToPlace = this.#ports.rememberPlace();
    let hasLeftPlace = false;
    let lastInput = initialValue;
    // Afterwards, since everybody else still has to hear of a new language.
    const openAnew = (): void => queueMicrotask(() => opening === this.#opening && void this.run(lastInput));
    // The texts on show were made in the old language, so the palette is opened again with what
    // was typed last.
    const stopLanguageListener = onLanguageChanged(openAnew);
    const picked = await showQuickPick({
      placeholder: t(PLACEHOLDERS[modeOf(initialValue).mode]),
      value: initialValue,
      emptyText: t('palette.noFiles'),
      items: async (input, signal) => {
        lastInput = input;
        if (!isCurrent()) {
          // Whoever opened it while the project changed means the new one.
          openAnew();
          return [];
        }
        const { mode, text } = modeOf(input);
        return this.#itemsFor(mode, text, signal);
      },
      // Where the answer has an order of its own, or is what was typed, it is not ranked again.
      filterText(input) {
        const { mode, text } = modeOf(input);
        return mode === 'intent' || mode === 'line' ? '' : text;
      },
      onItemsChanged: (changed) =>
        this.#ports.onPluginCommandsChanged(() => {
          // Judged by the latest input, since another prefix may have been typed after the
          // opening. Lists of other modes hold no plugin commands.
          if (modeOf(lastInput).mode === 'commands') changed();
        }),
      onHighlight: (item) => {
        // Only symbols of the active document have a range here, so highlighting anything else
        // moves nothing.
        const range = item && this.#symbolRanges.get(item.id);
        if (!range || !isCurrent()) return;
        hasLeftPlace = true;
        this.#ports.revealRange(range);
      },
    });
    stopLanguageListener();
    // A replaced run leaves before it touches the file list, which its successor may be waiting
    // for.
    if (opening !== this.#opening) return;
    // Nobody waits for files any more: an unfinished listing is ended, a complete one serves the
    // next opening.
    this.#files.cancelPending();
    // In another project neither the picked item nor the remembered place applies.
    if (!isCurrent()) return;
    if (picked) this.#accept(picked);
    else if (hasLeftPlace) returnToPlace();
  }

  #itemsFor(mode: PaletteMode, text: string, signal: AbortSignal): Promise<QuickPickList<QuickPickItem>> {
    switch (mode) {
      case 'commands':
        return this.#commandItems(signal);
      case 'symbols':
        return this.#symbolItems(signal);
      case 'workspaceSymbols':
        return this.#workspaceSymbolItems(text.trim(), signal);
      case 'intent':
        return this.#intentItems(text.trim(), signal);
      case 'line':
        return Promise.resolve(lineItems(text));
      case 'files':
        return this.#ports.workspaceFolders().length === 0
          ? Promise.resolve([notice('hint', t('palette.openFolderFirst'))])
          : this.#files.source(signal).then((files) => this.#recentFiles.atTop(files));
    }
  }

  async #commandItems(signal: AbortSignal): Promise<readonly QuickPickItem[]> {
    // Read before the wait: if the commands change while the list is being made, the list still
    // carries the older number, and `dispatch` is told so. A build that throws leaves the previous
    // number in place.
    const generation = this.#ports.commandDispatch.generation();
    const items = await paletteCommandItems(this.#ports, this.#recentCommands, signal);
    this.#listedGeneration = generation;
    return items;
  }

  async #symbolItems(signal: AbortSignal): Promise<readonly QuickPickItem[]> {
    const symbols = await this.#ports.documentSymbols();
    // Null means that the editor has no symbols to offer, an empty list that none were found; each
    // has its own message.
    if (!symbols) return [notice('empty', t('palette.noSymbols'))];
    if (symbols.length === 0) return [notice('empty', t('language.noSymbols'))];
    // Nesting shows as indentation of the label, so a symbol at depth 6 stands as far in as one at
    // depth 4.
    const items = await projectPaletteItems(
      symbols,
      ({ name, kind, depth, detail }, index) => ({
        id: `symbol:${index}`,
        icon: symbolIcon(kind),
        label: '  '.repeat(Math.min(depth, MAX_INDENT)) + name,
        description: detail,
      }),
      signal,
    );
    // Replaced only once the items are finished, so a build that fails leaves the earlier ranges.
    // The index must be the one used in the items' ids.
    this.#symbolRanges = new Map(symbols.map(({ range }, index) => [`symbol:${index}`, nameOrStart(range)]));
    return items;
  }

  async #workspaceSymbolItems(query: string, signal: AbortSignal): Promise<readonly QuickPickItem[]> {
    // Where a search by meaning exists, its entry leads every result below, the hint and the empty
    // one included.
    const before: readonly QuickPickItem[] = this.#ports.semanticIntent
      ? [{ id: 'semantic-mode', label: t('ai.intent.byMeaning'), icon: 'sparkle', pinned: true }]
      : [];
    if (query.length < MIN_SYMBOL_QUERY) return [...before, notice('hint', t('language.workspaceSymbolHint'))];
    const folders = this.#ports.workspaceFolders();
    const symbols = await this.#ports.workspaceSymbols(query);
    // The search takes no signal, so an answer that comes too late is dropped here, before
    // `#locations` is replaced.
    signal.throwIfAborted();
    if (symbols.length === 0) return [...before, notice('empty', t('palette.noSymbols'))];
    const locations = new Map<string, Location>();
    const items = await projectPaletteItems(
      symbols,
      ({ name, kind, containerName, location }, index) => {
        const id = `wsymbol:${index}`;
        const path = pathOfFileUri(location.uri, this.#ports.platform);
        // A symbol whose address yields no path is still listed, but has no location, and choosing
        // it opens nothing.
        if (path) locations.set(id, { path, range: nameOrStart(location.range) });
        // Missing parts are dropped together with their separator: `Foo` and `src/a.ts` give `Foo
        // · src/a.ts`, without a container just `src/a.ts`.
        const description = [containerName, path && relativeTo(path, folders)].filter(Boolean).join(' · ');
        return { id, icon: symbolIcon(kind), label: name, description };
      },
      signal,
      before,
    );
    this.#locations = locations;
    return items;
  }

  async #intentItems(query: string, signal: AbortSignal): Promise<readonly QuickPickItem[]> {
    const search = this.#ports.semanticIntent;
    if (!search) return [notice('intent-unavailable', t('ai.intent.disabled'))];
    const folders = this.#ports.workspaceFolders();
    const { state, matches, fallback } = await search(query);
    signal.throwIfAborted();
    // Fallback symbols are put into the shape of matches, without an explanation, so one
    // projection serves both.
    const found: readonly { readonly symbol: IntentSymbol; readonly explanation?: string }[] =
      matches.length > 0 ? matches : fallback.map((symbol) => ({ symbol }));
    const locations = new Map<string, Location>();
    const items = await projectPaletteItems(
      found,
      ({ symbol, explanation }, index) => {
        // Up to the first colon this is the id of a workspace symbol, so `#accept` opens both in
        // the same way.
        const id = `wsymbol:intent:${index}`;
        locations.set(id, { path: symbol.filePath, range: startOf(symbol.range) });
        const description = relativeTo(symbol.filePath, folders);
        return { id, icon: symbolIcon(symbol.kind), label: symbol.name, description, detail: explanation };
      },
      signal,
      intentStatus(state),
    );
    this.#locations = locations;
    return items;
  }

  #accept(item: QuickPickItem): void {
    // Only the first colon divides: `file:C:/a.ts` gives `file` and `C:/a.ts`. A kind without a
    // case below does nothing.
    const [kind = ''] = item.id.split(':', 1);
    const rest = item.id.slice(kind.length + 1);
    const location = this.#locations.get(item.id);
    const range = this.#symbolRanges.get(item.id);
    const [line, column] = rest.split(':');
    switch (kind) {
      case 'semantic-mode':
        void this.open('intent');
        break;
      case 'command':
      case 'plugin':
        // The full id is remembered, prefix included, as the command list compares it; `dispatch`
        // gets the id without it.
        this.#remember(item.id);
        this.#ports.commandDispatch.dispatch(rest, this.#listedGeneration);
        break;
      case 'file':
        this.#ports.openFile(rest);
        break;
      case 'symbol':
        if (range) this.#ports.revealRange(range);
        break;
      case 'wsymbol':
        if (location) this.#ports.openLocation(location.path, location.range);
        break;
      case 'line':
        // `line:12:5` arrives as 12 and 5. In `line:12:` the column is an empty string and is
        // passed on as undefined.
        this.#ports.goToLine(Number(line), column ? Number(column) : undefined);
        break;
    }
  }

  #remember(id: string): void {
    // Taken out first, a repeated command moves to the front and is not listed twice: a, b, c with
    // c chosen becomes c, a, b.
    const others = this.#recentCommands.filter((recent) => recent !== id);
    this.#recentCommands = [id, ...others].slice(0, MAX_RECENT_COMMANDS);
  }
}

/**
 * An empty range puts the cursor there and selects nothing.
 */
function startOf({ start }: TextRange): TextRange {
  return { start, end: start };
}

/** Some servers give no name but the whole symbol, as a chapter: it would be selected, and the next key replace it. */
function nameOrStart(range: TextRange): TextRange {
  return range.start.line === range.end.line ? range : startOf(range);
}

function lineItems(text: string): readonly QuickPickItem[] {
  const typed = /^([0-9]+)(?::([0-9]+))?/.exec(text.trim());
  if (!typed) return [notice('hint', t('palette.linePlaceholder'))];
  const [, line = '', column = ''] = typed;
  // The label shows column 1 where none was typed, while the id leaves it empty.
  return [{ id: `line:${line}:${column}`, label: t('problems.position', { line, column: column || 1 }) }];
}

/**
 * Makes the entry that tells how far the search by meaning is; a ready one needs none.
 */
function intentStatus(state: IntentAnswer['state']): readonly QuickPickItem[] {
  switch (state.kind) {
    case 'ready':
      return [];
    case 'building':
      return [notice('intent-status', t('ai.intent.building', { count: state.completed }))];
    case 'disabled':
    case 'failed':
      return [notice('intent-status', t('ai.intent.disabled'), state.reason)];
  }
}

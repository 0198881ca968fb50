/*
 * Gathers the lens rows of one editor from the server's lenses, counted references, tests, program
 * entries and facts, and pushes them as one list. A refresh asks for the lenses, rebuilds the
 * targets, renders, and then resolves what is visible; answers that are still current render
 * again. Edits first move the known lines and then schedule a refresh. `#doc` ties the results to
 * one text, and while it differs from the editor's text neither rendering nor clicks take effect.
 */
import { MapMode, type Text } from '@codemirror/state';
import type { EditorView, PluginValue, ViewUpdate } from '@codemirror/view';
import { normalizeCodeLens, normalizeCodeLenses } from '#contracts/shared/lsp/items.ts';
import { LSP_CODE_LENS_ROUTE } from '#contracts/shared/lsp/methods.ts';
import { offsetOf, positionAtOffset } from '../../base/text/positions.ts';
import type { LanguageRequest, RequestOutcome } from '../../code/contract.ts';
import { normalizeLocations } from '../../navigation/locations.ts';
import type { AutomaticRequests } from '../automatic-requests.ts';
import { RestartableTimer } from '../restartable-timer.ts';
import { entryPointLines } from './entry-points.ts';
import type { CodeLensHost } from './lens-host.ts';
import {
  composeCodeLensLines,
  lensLine,
  referenceTargets,
  serverLensCoverage,
  targetKey,
  type LensAction,
  type ReferenceTarget,
  type ServerLens,
} from './lens-lines.ts';
import { pushCodeLenses } from './lens-rows.ts';
import {
  CODE_LENS_REFRESH_DELAY_MS,
  CODE_LENS_RESOLVE_DELAY_MS,
  MAX_CODE_LENS_DOCUMENT_LINES,
  MAX_ENTRY_SCAN_LINES,
  MAX_RESOLVES_PER_PASS,
} from './limits.ts';

export interface CodeLensPorts extends Pick<AutomaticRequests, 'owns'> {
  readonly host: CodeLensHost;
  readonly currentGeneration: number;
  enabled(): boolean;
  track(view: CodeLensView, isLive: boolean): void;
  request(tabId: string, params: LanguageRequest, isCurrent: () => boolean): Promise<RequestOutcome>;
  run(tabId: string, view: EditorView, action: LensAction): void;
}

/** Their servers call every rule a class, and find no uses of it. */
const STYLE_SHEET = /\.(?:css|scss|less)$/i;

/** Keeps the lens rows of one editor current. Only what is in view is resolved and counted. */
export class CodeLensView implements PluginValue {
  readonly tabId: string;
  readonly #view: EditorView;
  readonly #adapter: CodeLensPorts;
  readonly #timer: RestartableTimer;
  readonly #resolveTimer: RestartableTimer;
  readonly #renderTimer: RestartableTimer;
  readonly #stopSymbols: () => void;
  /**
   * The subscription to facts, with the path it was made for, so that a rename can replace it.
   */
  #factsOf: { readonly filePath: string; readonly stop: () => void } | undefined;
  #isDestroyed = false;
  #isEnabled: boolean;
  /** The text that the lenses describe. */
  #doc: Text | undefined;
  #server: ServerLens[] = [];
  #references: ReferenceTarget[] = [];
  #hasNewSymbols = false;
  /**
   * False once the server has declared references unsupported; `recount` allows them again.
   */
  #canCount = true;
  /** The gutter drops its lines with every edit; these follow the text. */
  #tests: number[] = [];
  #gutter: unknown;
  /**
   * Reused while text and path are the same, since one text is rendered many times as answers
   * arrive.
   */
  #entries: { readonly doc: Text; readonly filePath: string; readonly lines: number[] } | undefined;
  #actions = new Map<string, LensAction | null>();
  /** Server entries, and the keys of targets, whose request is under way. */
  #pending = new Set<ServerLens | string>();

  constructor(view: EditorView, tabId: string, adapter: CodeLensPorts) {
    const { host } = adapter;
    this.#view = view;
    this.tabId = tabId;
    this.#adapter = adapter;
    this.#timer = new RestartableTimer(host.clock, () => this.#refresh());
    this.#resolveTimer = new RestartableTimer(host.clock, () => this.#resolveVisible());
    this.#renderTimer = new RestartableTimer(host.clock, () => this.#renderDeferred());
    this.#isEnabled = adapter.enabled();
    adapter.track(this, true);
    this.#takeTestLines();
    this.#stopSymbols = host.onSymbols(tabId, () => this.#deferRender(true));
    // Nothing is drawn before this refresh, because rendering needs `#doc`, which it sets.
    this.schedule();
  }

  update(update: ViewUpdate): void {
    if (this.#isDestroyed) return;
    if (update.docChanged) {
      this.#mapThrough(update);
      this.schedule();
      return;
    }
    if (update.transactions.some(({ reconfigured }) => reconfigured)) {
      // Turning lenses on or off needs a full refresh, which fetches or clears.
      if (this.#isEnabled !== this.#adapter.enabled()) this.schedule(0);
      // The interface's language may be another.
      else this.#deferRender(false);
      this.#isEnabled = this.#adapter.enabled();
    }
    if (this.#takeTestLines()) this.#deferRender(false);
    if (update.viewportChanged) this.#resolveTimer.start(CODE_LENS_RESOLVE_DELAY_MS);
  }

  schedule(delayMs = CODE_LENS_REFRESH_DELAY_MS): void {
    if (!this.#isDestroyed) this.#timer.start(delayMs);
  }

  /** The servers are new: their counts stay on screen until they are asked again. */
  recount(): void {
    this.#canCount = true;
    // A target is due when this differs from the present text, so undefined brings it up again.
    for (const target of this.#references) target.countedFor = undefined;
    this.schedule();
  }

  destroy(): void {
    if (this.#isDestroyed) return;
    this.#isDestroyed = true;
    for (const timer of [this.#timer, this.#resolveTimer, this.#renderTimer]) timer.cancel();
    this.#stopSymbols();
    this.#factsOf?.stop();
    this.#adapter.track(this, false);
  }

  get #describesText(): boolean {
    // Texts are immutable, so identity is enough to tell that no edit came between.
    return !this.#isDestroyed && this.#doc === this.#view.state.doc;
  }

  /** Holds as long as the text and the servers are those of this moment. */
  #fence(): () => boolean {
    const { doc } = this.#view.state;
    const generation = this.#adapter.currentGeneration;
    return () => !this.#isDestroyed && this.#view.state.doc === doc && this.#adapter.currentGeneration === generation;
  }

  async #refresh(): Promise<void> {
    const adapter = this.#adapter;
    const { doc } = this.#view.state;
    if (!adapter.enabled() || doc.lines > MAX_CODE_LENS_DOCUMENT_LINES) return this.#clear();
    const isCurrent = this.#fence();
    // Without a server for lenses the outcome stays undefined, and rows can still come from the
    // other sources.
    const outcome = adapter.owns(this.tabId, 'code-lens')
      ? await adapter.request(this.tabId, { method: 'textDocument/codeLens' }, isCurrent)
      : undefined;
    // The setting may have been switched off during the wait, which the fence does not cover.
    if (!isCurrent() || !adapter.enabled()) return;
    if (outcome?.status === 'cancelled') return this.schedule();
    this.#doc = doc;
    // A new set also outdates the resolving passes still under way, whose server entries are about
    // to be replaced.
    this.#pending = new Set();
    const lenses = normalizeCodeLenses(outcome?.status === 'answered' ? outcome.value : null);
    this.#server = lenses.map((lens) => ({ lens, state: lens.command ? 'resolved' : 'pending' }));
    this.#followFacts();
    this.#ownReferences();
    this.#render();
    await this.#resolveVisible();
  }

  async #resolveVisible(): Promise<void> {
    if (!this.#describesText) return;
    const { state, viewport } = this.#view;
    const [first, last] = [state.doc.lineAt(viewport.from).number, state.doc.lineAt(viewport.to).number];
    const pending = this.#pending;
    const isSameText = this.#fence();
    const isCurrent = (): boolean => isSameText() && this.#pending === pending;
    const isDue = (key: ServerLens | string, line: number): boolean =>
      line >= first && line <= last && !pending.has(key);
    const covered = serverLensCoverage(this.#server).references;
    const lenses = this.#server.filter((entry) => entry.state === 'pending' && isDue(entry, lensLine(entry.lens)));
    // Left out are targets already asked about for this text, and those on lines where a server's
    // lens shows references.
    const targets = this.#references.filter(
      (target) => target.countedFor !== state.doc && !covered.has(target.line) && isDue(targetKey(target), target.line),
    );
    const resolve = async (due: ServerLens | ReferenceTarget): Promise<boolean> => {
      // Server entries are known by identity. Targets are known by position, as new symbols
      // replace their objects while a request runs.
      const key = 'lens' in due ? due : targetKey(due);
      pending.add(key);
      const outcome = await this.#adapter.request(this.tabId, requestFor(due), isCurrent);
      pending.delete(key);
      if (!isCurrent() || outcome.status === 'cancelled') return false;
      if ('lens' in due) takeResolution(due, outcome);
      else this.#takeCount(targetKey(due), outcome);
      this.#render();
      return true;
    };
    // These start together, but the adapter lets those of one file through one after another.
    const progress = await Promise.all([...lenses, ...targets].slice(0, MAX_RESOLVES_PER_PASS).map(resolve));
    // Another pass picks up what the limit left over. A pass without progress ends the chain, so
    // repeated cancellations do not keep it going.
    if (progress.includes(true) && isCurrent()) this.#resolveTimer.start(CODE_LENS_RESOLVE_DELAY_MS);
  }

  #takeCount(key: string, outcome: RequestOutcome): void {
    // An unsupported answer drops all targets. If it brings an error text, counting also stays off
    // until `recount`.
    if (outcome.status === 'unsupported' && outcome.error !== '') this.#canCount = false;
    if (outcome.status === 'unsupported') this.#references = [];
    // New symbols may have come meanwhile, and with them new targets.
    const target = this.#references.find((each) => targetKey(each) === key);
    if (!target) return;
    target.count = outcome.status === 'answered' ? normalizeLocations(outcome.value).length : undefined;
    // Set after a failure too, which keeps the same text from being asked about without end.
    target.countedFor = this.#doc;
  }

  #render(): void {
    if (!this.#describesText) return;
    const { host } = this.#adapter;
    const { doc } = this.#view.state;
    const filePath = host.filePath(this.tabId) ?? '';
    const lines = composeCodeLensLines({
      server: this.#server,
      references: this.#references,
      tests: host.runTest ? this.#tests : [],
      debugTests: host.debugTest ? this.#tests : [],
      entries: host.runFile ? this.#entryLines(doc, filePath) : [],
      filePath,
    });
    const rows = new Map(lines.map((row) => [row.line, row]));
    // Facts come last in their row and may add rows of their own, so the list is sorted again
    // below.
    for (const [index, { line, title }] of (filePath ? (host.facts?.facts(filePath) ?? []) : []).entries()) {
      if (line < 1 || line > doc.lines) continue;
      const row = rows.get(line) ?? { line, items: [] };
      row.items.push({ key: `fact:${index}`, title, action: null });
      rows.set(line, row);
    }
    const ordered = [...rows.values()].sort((first, second) => first.line - second.line);
    // Replaced before the push, so that a click on a new row finds its action.
    this.#actions = new Map(ordered.flatMap(({ items }) => items.map(({ key, action }) => [key, action] as const)));
    pushCodeLenses(this.#view, ordered, this.#activate);
  }

  /**
   * Widgets kept from an earlier push still call this with their key, and reach the action of the
   * latest render. After an edit it does nothing until the refresh.
   */
  readonly #activate = (view: EditorView, key: string): void => {
    const action = this.#describesText && this.#actions.get(key);
    if (action) this.#adapter.run(this.tabId, view, action);
  };

  #deferRender(hasNewSymbols: boolean): void {
    this.#hasNewSymbols ||= hasNewSymbols;
    // A timer, because this is also called from `update`, where the editor forbids dispatching.
    // With an outdated text the coming refresh renders instead.
    if (this.#describesText) this.#renderTimer.start(0);
  }

  #renderDeferred(): void {
    if (!this.#describesText) return;
    if (this.#hasNewSymbols) this.#ownReferences();
    this.#followFacts();
    this.#render();
    this.#resolveTimer.start(0);
  }

  #ownReferences(): void {
    const { host } = this.#adapter;
    this.#hasNewSymbols = false;
    const isCounted = this.#canCount && this.#adapter.owns(this.tabId, 'navigation');
    const symbols = isCounted && !STYLE_SHEET.test(host.filePath(this.tabId) ?? '') ? host.symbols(this.tabId) : [];
    // An empty list removes the targets, whereas undefined, for symbols not known at present,
    // leaves the old ones in place.
    if (!symbols) return;
    const known = new Map(this.#references.map((target) => [targetKey(target), target]));
    // The fresh line and position win, and the count is carried over by position: a target known
    // at `3:6` with count 2 still shows 2 if the new symbols have one at `3:6`.
    this.#references = referenceTargets(symbols).map((target) => ({ ...known.get(targetKey(target)), ...target }));
  }

  /** Files are renamed, and whoever has facts may join the window late. */
  #followFacts(): void {
    const { host } = this.#adapter;
    const filePath = host.filePath(this.tabId);
    if (!host.facts || filePath === undefined || this.#factsOf?.filePath === filePath) return;
    this.#factsOf?.stop();
    this.#factsOf = { filePath, stop: host.facts.onFacts(filePath, () => this.#deferRender(false)) };
  }

  /** Answers whether the gutter has another list. */
  #takeTestLines(): boolean {
    const gutter = this.#adapter.host.testGutterLines(this.#view);
    if (gutter === this.#gutter) return false;
    this.#gutter = gutter;
    this.#tests = gutter?.map(({ line }) => line) ?? [];
    return true;
  }

  #mapThrough({ changes, startState: { doc: before }, state: { doc } }: ViewUpdate): void {
    const mapLine = (line: number): number[] => {
      if (line < 1 || line > before.lines) return [];
      const { from, to } = before.line(line);
      // The start of a line lies at the edge of its own deletion, where the editor does not count it as deleted.
      const isGone = from < to && changes.mapPos(from, 1) === changes.mapPos(to, -1);
      // Deleting a whole line from 10 to 20 maps both ends to 10, so it is gone. An empty line has
      // no such span and is left to the tracking of deletions.
      const start = isGone ? null : changes.mapPos(from, 1, MapMode.TrackDel);
      return start === null ? [] : [doc.lineAt(start).number];
    };
    this.#references = this.#references.flatMap((target) => {
      const offset = changes.mapPos(offsetOf(before, target.position), 1, MapMode.TrackDel);
      if (offset === null) return [];
      // The count travels along, but `countedFor` is still the old text, so the target becomes due
      // again.
      return mapLine(target.line).map((line) => ({ ...target, line, position: positionAtOffset(doc, offset) }));
    });
    // Two joined lines may give one number twice; composing the rows removes repeats.
    this.#tests = this.#tests.flatMap(mapLine);
    // Noted as seen, so that the list the gutter emptied for this edit does not replace the moved
    // lines.
    this.#gutter = this.#adapter.host.testGutterLines(this.#view);
  }

  #entryLines(doc: Text, filePath: string): number[] {
    if (this.#entries?.doc !== doc || this.#entries.filePath !== filePath) {
      // The end is exclusive, hence the added one: 10 lines within the limit are read as 1 up to
      // 11.
      const first = [...doc.iterLines(1, Math.min(doc.lines, MAX_ENTRY_SCAN_LINES) + 1)];
      this.#entries = { doc, filePath, lines: entryPointLines(filePath, first) };
    }
    return this.#entries.lines;
  }

  #clear(): void {
    // With no text described, deferred renders and clicks have no effect.
    this.#doc = undefined;
    this.#server = [];
    this.#references = [];
    this.#actions = new Map();
    this.#pending = new Set();
    pushCodeLenses(this.#view, [], this.#activate);
  }
}

function requestFor(due: ServerLens | ReferenceTarget): LanguageRequest {
  if ('lens' in due) return { method: 'codeLens/resolve', extra: { item: due.lens } };
  // The declaration is left out, as in the list that a click opens, so that both agree.
  const extra = { includeDeclaration: false };
  return { method: 'textDocument/references', route: LSP_CODE_LENS_ROUTE, position: due.position, extra };
}

function takeResolution(entry: ServerLens, outcome: RequestOutcome): void {
  // An answer without a command counts as a failure. A failed entry is not asked about again; the
  // next refresh replaces it.
  const command = outcome.status === 'answered' ? normalizeCodeLens(outcome.value)?.command : undefined;
  if (command) entry.lens = { ...entry.lens, command };
  entry.state = command ? 'resolved' : 'failed';
}

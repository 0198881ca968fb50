/*
 * Keeps an editor's document in step with a log that grows at its end and loses rows at its start.
 * An update stores the newest content, then brings the matches and the document after it, by a
 * small edit or by a rebuild in slices. Two contents are held, because decorations look up the
 * rows of the text on screen while searching and counting use the newest. Rebuild and search are
 * jobs in one map, and settling marks the element busy, reports counts and takes queued steps as
 * the jobs allow. A failure or disposal ends all this for good.
 */
import type { PluginViewTextLog } from '#contracts/plugin-api/views/operations/widget-properties.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { StateEffect, Text } from '@codemirror/state';
import { EditorView, keymap, ViewPlugin, type ViewUpdate } from '@codemirror/view';
import { element as createElement } from '../../../../ui/kit/element.ts';
import { clamp } from '../drawings.ts';
import { SLICE_ROWS } from '../limits.ts';
import type { TextLogChange, TextLogRow } from './ingestion.ts';
import { firstSequence, logDecorations, mapSelection, present, type LogContent } from './log-document.ts';
import { LogMatches } from './log-matches.ts';
import { LogViewport } from './log-viewport.ts';
import { TextLogTask } from './text-log-task.ts';
import { liveLabel } from '../../../../ui/kit/live-label.ts';

type JobKind = 'search' | 'build';
/** True when the counts were delivered. */
type CountPort = (matches: number, lines: number) => boolean;

/** Only makes the decorations be computed again. */
const redraw = StateEffect.define<null>();

/** Shows the rows of a log, follows their end and searches them. Large changes are made in slices. */
export class TextLogEditor {
  readonly #element: HTMLElement;
  readonly #changed: CountPort;
  readonly #banner = createElement('div', { class: 'plugin-log-banner' });
  readonly #viewport: LogViewport;
  readonly #matches = new LogMatches(() => this.#content);
  /** A job is here from before its first slice until its last. */
  readonly #jobs = new Map<JobKind, { task?: TextLogTask }>();
  #spec: PluginViewTextLog;
  #content: LogContent;
  /** Behind `#content` while a rebuild runs. */
  #displayed: LogContent;
  #followBuild = false;
  #queuedFind = 0;
  #posted: string | undefined;
  #failure: Error | undefined;
  #isDisposed = false;

  constructor(element: HTMLElement, spec: PluginViewTextLog, changed: CountPort) {
    this.#element = element;
    this.#spec = spec;
    this.#changed = changed;
    // Both contents and the query must be set before the viewport exists, since its editor
    // computes decorations as it is made.
    this.#content = this.#displayed = { rows: [], pending: null, timestamps: spec.timestamps };
    this.#matches.restart(spec.query);
    element.replaceChildren(this.#banner);
    const decorate = (view: EditorView) =>
      logDecorations(view, this.#displayed, this.#spec.classes, (row) => this.#matchOf(row));
    const decorating = ViewPlugin.define(
      (view) => ({
        decorations: decorate(view),
        update({ docChanged, viewportChanged, transactions }: ViewUpdate) {
          const isAsked = transactions.some(({ effects }) => effects.some((effect) => effect.is(redraw)));
          if (docChanged || viewportChanged || isAsked) this.decorations = decorate(view);
        },
      }),
      { decorations: ({ decorations }) => decorations },
    );
    const step = (direction: number) => (): boolean => (this.find(direction), true);
    this.#viewport = new LogViewport(
      element,
      [decorating, keymap.of([{ key: 'Enter', run: step(1), shift: step(-1) }])],
      () => this.#spec.follow,
    );
  }

  get #view(): EditorView {
    return this.#viewport.view;
  }

  get #isLive(): boolean {
    return !this.#isDisposed && !this.#failure;
  }

  /** `toEnd` follows the end wherever the log is scrolled to. */
  update(spec: PluginViewTextLog, { model, appended, removed }: TextLogChange, toEnd: boolean): void {
    if (!this.#isLive) return;
    // Read before the document changes, since new rows move the end away from what is shown.
    const follow = spec.follow && (toEnd || this.#viewport.isAtEnd);
    const isNewQuery = spec.query !== this.#spec.query;
    const isWhole = spec.timestamps !== this.#spec.timestamps || appended.length > SLICE_ROWS;
    const isBuilding = this.#jobs.has('build');
    this.#spec = spec;
    this.#content = { rows: model.lines, pending: model.pendingRow, timestamps: spec.timestamps };
    this.#followBuild = follow || (isBuilding && this.#followBuild);
    this.#matches.remove(removed);
    if (isNewQuery) [this.#matches.current, this.#queuedFind] = [undefined, 0];
    if (isNewQuery || isWhole) {
      this.#matches.restart(spec.query);
      this.#cancel('search');
      if (spec.query !== '') this.#start('search', this.#matches.search());
    } else {
      // A running search sees only the rows it began with, so the new ones are tested here.
      this.#matches.add(appended);
    }
    this.#drawBanner(model.cut);
    // A rebuild counts the rows it has taken from the front, so a removal shifts them and it must
    // start over. Mere additions are left to the one that runs.
    if (isWhole || (isBuilding && removed.length > 0)) this.#start('build', this.#rebuild());
    else if (!isBuilding) this.#append(removed.length, follow);
    this.#settle();
  }

  /** So many matches forward, or backward. */
  find(direction: number): void {
    this.#queuedFind += direction;
    this.#settle();
  }

  /** Ends when no rebuild runs, so that no delivery races one. */
  async whenReady(): Promise<void> {
    // Asks the map again after each wait, because a new rebuild may have taken the place of the
    // one waited for. A rejection is ignored here, as errors are thrown from the stored failure
    // below.
    for (let job = this.#jobs.get('build'); job?.task; job = this.#jobs.get('build')) {
      await job.task.done.catch(() => null);
    }
    if (this.#failure) throw this.#failure;
  }

  /**
   * The first failure stays: later updates and errors are ignored, and waiting for readiness
   * throws it.
   */
  fail(error: unknown): void {
    if (!this.#isLive) return;
    this.#failure = error instanceof Error ? error : new Error('Log presentation unavailable', { cause: error });
    this.#cancel('search', 'build');
    this.#view.dom.hidden = true;
    this.#banner.hidden = false;
    this.#banner.role = 'alert';
    liveLabel(this.#banner, (banner) => (banner.textContent = t('plugins.logUnavailable')));
    this.#element.ariaBusy = 'false';
  }

  dispose(): void {
    if (this.#isDisposed) return;
    // Set before anything is torn down, so that a settling still queued as a microtask returns
    // early and leaves the destroyed view alone.
    this.#isDisposed = true;
    this.#cancel('search', 'build');
    this.#banner.remove();
    this.#element.ariaBusy = null;
    this.#matches.restart('');
    this.#content = this.#displayed = { rows: [], pending: null, timestamps: false };
    this.#viewport.dispose();
  }

  #matchOf(row: TextLogRow): 'current' | 'other' | undefined {
    if (!this.#matches.isMatch(row)) return undefined;
    return row.sequence === this.#matches.current ? 'current' : 'other';
  }

  #start(kind: JobKind, steps: Steps): void {
    const job: { task?: TextLogTask } = {};
    this.#cancel(kind);
    // The entry goes in before the task is made, since a job of one slice ends during that and
    // deletes it. Entered afterwards, it would stay and keep the log busy.
    this.#jobs.set(kind, job);
    job.task = new TextLogTask(this.#run(kind, steps), 1);
  }

  *#run(kind: JobKind, steps: Steps): Steps {
    try {
      yield* steps;
      this.#jobs.delete(kind);
      // A job of one slice ends inside the update that began it, which settles by itself.
      queueMicrotask(() => this.#settle());
    } catch (error) {
      this.fail(error);
    }
  }

  #cancel(...kinds: readonly JobKind[]): void {
    for (const kind of kinds) {
      this.#jobs.get(kind)?.task?.cancel();
      this.#jobs.delete(kind);
    }
  }

  /** What waits for the jobs: the busy mark, the counts, and the steps that the person asked for. */
  #settle(): void {
    if (!this.#isLive) return;
    this.#element.ariaBusy = String(this.#jobs.size > 0);
    // Counts wait for the search, as they would be partial until it ends.
    if (!this.#jobs.has('search')) this.#report();
    const effects: StateEffect<unknown>[] = [redraw.of(null)];
    if (this.#jobs.size === 0 && this.#queuedFind !== 0) {
      const sequence = this.#matches.advance(this.#queuedFind);
      this.#queuedFind = 0;
      if (sequence !== undefined) {
        const { doc } = this.#view.state;
        const line = doc.line(clamp(sequence - firstSequence(this.#content) + 1, 1, doc.lines));
        effects.push(EditorView.scrollIntoView(line.from, { y: 'center' }));
      }
    }
    this.#view.dispatch({ effects });
  }

  #report(): void {
    const { rows, pending } = this.#content;
    const matches = this.#matches.count;
    const lines = rows.length + Number(pending !== null);
    // The query is part of the key, so a new query with equal counts is reported too. The key is
    // kept only after a delivery, which lets a refused report be tried again at the next settling.
    const key = `${matches}:${lines}:${this.#spec.query}`;
    if (key !== this.#posted && this.#changed(matches, lines)) this.#posted = key;
  }

  #drawBanner(isCut: boolean): void {
    const { classes, labels } = this.#spec;
    const { rows, pending } = this.#content;
    // A log with a single blank row counts as empty too. The text is tested with its timestamp,
    // whatever the setting, so a row of a timestamp alone is not blank.
    const isEmpty = rows.length + Number(pending !== null) <= 1 && !(rows[0] ?? pending)?.shown.text;
    const texts = [...(isCut ? [labels.cut] : []), ...(isEmpty ? [labels.empty] : [])];
    this.#banner.replaceChildren(...texts.map((text) => createElement('span', { class: classes.cut }, text)));
    this.#banner.hidden = texts.length === 0;
    this.#view.dom.hidden = isEmpty;
  }

  #textOf(rows: readonly (TextLogRow | null)[]): Text {
    return Text.of(rows.map((row) => (row ? present(row, this.#content.timestamps).text : '')));
  }

  #append(removedCount: number, follow: boolean): void {
    const { doc } = this.#view.state;
    const { rows, pending } = this.#content;
    const complete = this.#displayed.rows.length;
    const dropped = Math.min(removedCount, complete);
    const tail = this.#textOf([...rows.slice(complete - dropped), pending]);
    const pendingLine = doc.line(complete + 1);
    const isSame = tail.lines === 1 && tail.toString() === pendingLine.text;
    // Must precede the dispatch, during which the decorations for the new text are computed from
    // it.
    this.#displayed = this.#content;
    this.#view.dispatch({
      changes: [
        { from: 0, to: doc.line(dropped + 1).from },
        isSame ? [] : { from: pendingLine.from, to: doc.length, insert: tail },
      ],
    });
    if (follow) this.#viewport.showEnd();
  }

  /** Takes in the rows that are appended meanwhile; a removal starts it again. */
  *#rebuild(): Steps {
    const startedAt = this.#element.scrollTop;
    let text = Text.empty;
    let taken = 0;
    for (; this.#content.rows.length - taken > SLICE_ROWS; taken += SLICE_ROWS) {
      // The null adds an empty last line, which the next append continues: rows a and b, then c,
      // give three lines and no gap.
      text = text.append(this.#textOf([...this.#content.rows.slice(taken, taken + SLICE_ROWS), null]));
      yield;
    }
    // From here to the dispatch nothing yields, so the text that goes in matches the newest
    // content.
    text = text.append(this.#textOf([...this.#content.rows.slice(taken), this.#content.pending]));
    const { state } = this.#view;
    const { scrollTop } = this.#element;
    // Needs the content that the old document was made from, so it comes before the exchange
    // below.
    const selection = mapSelection(state, this.#displayed, this.#content, text);
    // The person may have scrolled up while the slices ran.
    const follow = this.#spec.follow && this.#followBuild && (scrollTop >= startedAt || this.#viewport.isAtEnd);
    this.#displayed = this.#content;
    this.#view.dispatch({ changes: { from: 0, to: state.doc.length, insert: text }, selection });
    if (follow) this.#viewport.showEnd();
    else this.#element.scrollTop = scrollTop;
  }
}

/*
 * Draws a plugin's text streams into log editors. A node's operation finds or makes its log, which
 * starts reading its stream as soon as it is built: every page with text or a gap is ingested in
 * slices into an immutable-style model, and the resulting change goes to the editor. Deliveries
 * queue behind one another, and the reading loop waits for its own delivery, so a slow editor
 * holds back the reads. One abort signal ends all of this; what resumes after an await checks it
 * before touching the editor.
 */
import type { PluginViewTextLog } from '#contracts/plugin-api/views/operations/widget-properties.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import type { SurfaceWidget, ViewSurface } from '../../surface/contract.ts';
import type { TextStreamSource } from '../contract.ts';
import { markWidget, NodeDrawings } from '../drawings.ts';
import { LOG_WAIT_MS } from '../limits.ts';
import { EMPTY_TEXT_LOG, ingest, type TextLogChange } from './ingestion.ts';
import { TextLogEditor } from './text-log-editor.ts';
import { TextLogTask } from './text-log-task.ts';

/** An ingestion's steps are small, so mostly the time ends its slices. */
const INGESTION_STEPS_PER_SLICE = 64;

/** The logs of one view. Their streams stay the plugin's, which closes them. */
export class PluginViewTextLogs extends NodeDrawings<TextLog> {
  readonly components: NonNullable<SurfaceWidget['components']> = {
    'text-log': (nodeId, _element, spec) => this.#apply(nodeId, spec),
  };
  readonly #streams: TextStreamSource;

  constructor(surface: ViewSurface, streams: TextStreamSource) {
    super(surface);
    this.#streams = streams;
  }

  listenerAdded(nodeId: number, type: string): void {
    // Runs the editor's update again with an unchanged spec, since text-log events come out of the
    // editor and the new listener has missed the earlier ones.
    const log = type === 'text-log' ? this.drawings.get(nodeId) : undefined;
    log?.update(log.spec);
  }

  *#apply(nodeId: number, spec: PluginViewTextLog): Steps {
    const shown = this.drawings.get(nodeId)?.spec.ref;
    // A log is bound to one stream for life, because its loop takes the ref once. Another handle
    // or revision therefore needs a new log, while any other change of the spec goes to the
    // present one.
    if (shown?.handle !== spec.ref.handle || shown.revision !== spec.ref.revision) this.release(nodeId);
    (yield* this.take(nodeId, () => new TextLog(this.surface, nodeId, spec, this.#streams))).update(spec);
  }
}

/** Follows one stream into one editor, a delivery at a time. */
class TextLog {
  spec: PluginViewTextLog;
  readonly #pluginId: string;
  readonly #editor: TextLogEditor;
  readonly #life = new AbortController();
  #model = EMPTY_TEXT_LOG;
  #ingestion: TextLogTask<TextLogChange> | undefined;
  #endWait: (() => void) | undefined;
  /** Each ingestion starts from the model of the one before. */
  #lastTurn: Promise<void> = Promise.resolve();

  constructor(surface: ViewSurface, nodeId: number, spec: PluginViewTextLog, streams: TextStreamSource) {
    const element = surface.element(nodeId);
    this.spec = spec;
    this.#pluginId = surface.ports.pluginId;
    markWidget(element, 'log', this.#life.signal);
    this.#editor = new TextLogEditor(element, spec, (logMatches, logLines) =>
      surface.emit(nodeId, 'text-log', { logMatches, logLines }),
    );
    this.#follow(streams).catch((error: unknown) => this.#fail(error));
  }

  update(spec: PluginViewTextLog): void {
    const before = this.spec;
    this.spec = spec;
    // The model goes along with no lines added or removed. The last argument is true only when
    // following is switched on by this spec, not while it merely stays on.
    this.#editor.update(spec, { model: this.#model, appended: [], removed: [] }, spec.follow && !before.follow);
    // A lower cap must also reach the lines already held, so an empty text is put through
    // ingestion. It queues like any delivery and can't overtake one that is running.
    if (spec.lineCap < before.lineCap) this.#deliver('', false).catch((error: unknown) => this.#fail(error));
  }

  /**
   * The abort comes first, so that whatever the next steps wake or cancel finds the log ended and
   * neither draws nor reports a failure.
   */
  dispose(): void {
    this.#life.abort();
    this.#endWait?.();
    this.#ingestion?.cancel();
    this.#model = EMPTY_TEXT_LOG;
    this.#editor.dispose();
  }

  async #follow(streams: TextStreamSource): Promise<void> {
    const { ref } = this.spec;
    const { signal } = this.#life;
    let hasRead = false;
    try {
      for (let cursor = 0; !signal.aborted;) {
        const page = await streams.read(ref, cursor);
        hasRead = true;
        // An empty page that isn't open ends the loop, but one with text is delivered first and
        // the stream read again, so text left in a closed stream still arrives.
        cursor = page.cursor;
        if (page.text !== '' || page.dropped > 0) await this.#deliver(page.text, page.dropped > 0);
        else if (page.state !== 'open') return;
        else if (!signal.aborted) await Promise.race([streams.wait(ref, cursor, LOG_WAIT_MS), this.#nextEnd()]);
      }
    } catch (error) {
      // A plugin may close the stream under its log, which keeps what it shows.
      const isClosed = hasRead && error instanceof Error && 'code' in error && error.code === 'text_stream_unknown';
      // An unknown stream at the very first read is still a failure, as hasRead is set only once a
      // read has succeeded.
      if (!isClosed) throw error;
    }
  }

  /** For one wait, which would otherwise keep a closed log in memory until its time is over. */
  #nextEnd(): Promise<void> {
    const end = Promise.withResolvers<void>();
    this.#endWait = end.resolve;
    return end.promise;
  }

  #deliver(text: string, followsGap: boolean): Promise<void> {
    // The new turn is stored before it runs, so two callers can't start from the same model. When
    // a turn fails, those chained after it are skipped and fail with its error.
    return (this.#lastTurn = this.#lastTurn.then(async () => {
      const { signal } = this.#life;
      if (signal.aborted) return;
      // The line that had begun before the gap doesn't go on after it.
      const model = followsGap ? { ...this.#model, pending: '', pendingBytes: 0, cut: true } : this.#model;
      // The cap is handed over as a function, so that ingestion can ask for that of the newest
      // spec and not the one its turn began with.
      const steps = ingest(model, text, () => this.spec.lineCap);
      this.#ingestion = new TextLogTask(steps, INGESTION_STEPS_PER_SLICE);
      const change = await this.#ingestion.done;
      if (!change || signal.aborted) return;
      this.#model = change.model;
      this.#editor.update(this.spec, change, false);
      await this.#editor.whenReady();
    }));
  }

  #fail(error: unknown): void {
    if (this.#life.signal.aborted) return;
    console.error(`[plugin ${this.#pluginId}] log failed:`, error);
    this.#editor.fail(error);
  }
}

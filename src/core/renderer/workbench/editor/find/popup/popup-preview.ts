/*
 * Turns a chosen hit into coloured lines of its file. The path leads from show through the file
 * read and a highlight worker to the viewport, and a signal made for that load keeps it from
 * touching the screen once another file is chosen. The last coloured file is held, so moving
 * between its hits renders at once. A message and the lines exclude each other: telling a message
 * clears the viewport.
 */
import type { SearchHit } from '#contracts/shared/channels/search.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import { element } from '../../../../ui/kit/element.ts';
import type { FilePreviewResult } from '../../contract.ts';
import type { CodePreviewModel } from '../../highlight/preview-model.ts';
import { runWorkerJob, type CreateWorker } from '../../jobs/worker-job.ts';
import { FindPreviewViewport, type PreviewLease } from '../preview-viewport.ts';

export interface PopupPreviewPorts {
  /** A file's text as the search saw it, unless it is too large for a preview. */
  readFile(path: string): Promise<FilePreviewResult>;
  readonly createHighlightWorker: CreateWorker;
}

type PreviewMessage = 'previewLoading' | 'previewTooLarge' | 'previewUnavailable';

type HighlightReply =
  | { readonly ok: true; readonly value: CodePreviewModel }
  | { readonly ok: false; readonly error: string };

/** The file of the chosen hit, or why it is not shown. A slow file never takes the place of a later one. */
export class PopupPreview {
  readonly #note = element('div', { class: 'find-popup-preview-message', role: 'status' });
  readonly el = element('div', { class: 'find-popup-preview' }, this.#note);
  readonly #viewport = new FindPreviewViewport(this.el, (error) => this.#fail(error));
  readonly #ports: PopupPreviewPorts;
  /**
   * Kept while another file loads, so going back to this one needs no new read.
   */
  #held: { readonly path: string; readonly lease: PreviewLease } | null = null;
  #loading: { readonly abandon: AbortController; hit: SearchHit } | null = null;
  #message: PreviewMessage | null = null;

  constructor(ports: PopupPreviewPorts) {
    this.#ports = ports;
  }

  async show(hit: SearchHit): Promise<void> {
    if (this.#loading?.hit.path === hit.path) {
      this.#loading.hit = hit;
      return;
    }
    this.#abandon();
    if (this.#held?.path === hit.path) {
      this.#render(hit, this.#held.lease);
      return;
    }
    const loading = { abandon: new AbortController(), hit };
    const { signal } = loading.abandon;
    this.#loading = loading;
    this.#tell('previewLoading');
    try {
      const read = await this.#ports.readFile(hit.path);
      // The signal is not passed to the read, so a result that comes after the abort is dropped
      // here.
      if (signal.aborted) return;
      if (!read.ok) {
        this.#tell(read.reason === 'too-large' ? 'previewTooLarge' : 'previewUnavailable');
        return;
      }
      const lease = await this.#colour(hit.path, read.content, signal);
      if (signal.aborted) return;
      this.#held = { path: hit.path, lease };
      this.#render(loading.hit, lease);
    } catch (error) {
      if (!signal.aborted) this.#fail(error);
    } finally {
      // A later show may have put its own load here, which this one must not remove.
      if (this.#loading === loading) this.#loading = null;
    }
  }

  /** Gives up what is on its way, and the file that is held: the next search may see another text. */
  invalidate(): void {
    // The lines on screen stay, since telling null does not clear the viewport; clear removes them
    // too.
    this.#abandon();
    this.#held = null;
    this.#tell(null);
  }

  clear(): void {
    this.invalidate();
    this.#viewport.clear();
  }

  refreshLabels(): void {
    // Without a message, null empties the note.
    this.#note.textContent = this.#message && t(`findPopup.${this.#message}`);
    this.#viewport.el.setAttribute('role', 'region');
    this.#viewport.el.setAttribute('aria-label', t('findPopup.preview'));
  }

  dispose(): void {
    this.invalidate();
    this.#viewport.dispose();
  }

  async #colour(path: string, source: string, signal: AbortSignal): Promise<PreviewLease> {
    const job = { mode: 'preview', source, fileName: baseName(path) };
    const reply = (await runWorkerJob(this.#ports.createHighlightWorker, job, signal)) as HighlightReply;
    // Turned into a throw, so that show handles it like a failed read or worker.
    if (!reply.ok) throw new Error(reply.error);
    return { source, model: reply.value };
  }

  #render(hit: SearchHit, lease: PreviewLease): void {
    this.#tell(null);
    this.#viewport.show(hit, lease);
  }

  #abandon(): void {
    this.#loading?.abandon.abort();
    this.#loading = null;
  }

  #fail(error: unknown): void {
    console.error('[editor] preview of a search result failed', error);
    this.#tell('previewUnavailable');
  }

  #tell(message: PreviewMessage | null): void {
    this.#message = message;
    if (message) this.#viewport.clear();
    this.refreshLabels();
  }
}

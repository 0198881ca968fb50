/*
 * Ties one element of a view to a session in the host and keeps the two in step. Observers,
 * scrolling, focus and new props lead to refresh, which opens, places or hides the session by what
 * can be seen at that moment. Opening and retiring run through a queue handle, so #open and
 * #commit look at the state again after they have waited. Two holds, on the view's first drawing
 * and on the loading display, are released when there is nothing left to wait for. A failure is
 * final for the mount.
 */
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import type { VisualBounds, VisualOpenAnswer, VisualProps, VisualSessionEvent, VisualSessionPort } from './contract.ts';
import { followVisualVisibility, registerVisualSession, type VisualSessionHandle } from './document-followers.ts';
import { measureVisualBackdrop, measureVisualBounds, visualElementVisible } from './geometry.ts';
import { liveLabel } from '../../../ui/kit/live-label.ts';

/**
 * On these codes #open tries to evict a hidden session and then asks once more; other codes fail
 * at once.
 */
const CEILINGS = new Set(['visual_session_instance_limit', 'visual_session_window_limit', 'visual_session_app_limit']);

/** The view around a visual. Each hold answers its release. */
export interface VisualMountPorts {
  readonly host: VisualSessionPort;
  readonly viewId: string;
  readonly contentRoot: HTMLElement;
  /** Whether a dialog, a menu or the like lies over the window, and the element is not in it. */
  isCovered(element: HTMLElement): boolean;
  /** Keeps the view's first drawing back. */
  holdStage(): (() => void) | undefined;
  holdLoading(element: HTMLElement): () => void;
  report?(nodeId: number, code: string, detail: string): void;
}

/** Binds one element to at most one session, which lies over it while it can be seen. */
export class VisualMount {
  readonly nodeId: number;
  readonly #element: HTMLElement;
  readonly #ports: VisualMountPorts;
  readonly #queue: VisualSessionHandle;
  readonly #unfollow: () => void;
  readonly #onDetached: () => void;
  #props: VisualProps;
  #sessionId: string | undefined;
  #opening: Promise<void> | undefined;
  /**
   * What the host was last told. It is cleared together with the session id, so that a new session
   * gets its bounds even if they equal the old ones.
   */
  #layout: (VisualBounds & { readonly visible: boolean }) | undefined;
  #releasePresentation: (() => void) | undefined;
  #releaseLoading: (() => void) | undefined;
  /** The intersection observer's last answer. */
  #visible = true;
  #failureText: Text | undefined;
  /**
   * Set once the element has been in the document. Before that, a disconnected element is still on
   * its way in; afterwards it means that the node is gone.
   */
  #attached = false;
  /**
   * Whether the current model revision no longer holds the view back, because it was prepared or
   * because the host refused it.
   */
  #prepared = false;
  /**
   * Nothing sets it back. Another try needs a new mount, which comes with another visual id, other
   * resources, or after the node's visual was closed.
   */
  #failed = false;
  #closed = false;

  constructor(
    nodeId: number,
    element: HTMLElement,
    props: VisualProps,
    ports: VisualMountPorts,
    onDetached: () => void,
  ) {
    this.nodeId = nodeId;
    this.#element = element;
    this.#props = props;
    this.#ports = ports;
    this.#onDetached = onDetached;
    element.role = 'img';
    element.ariaLabel = props.accessibleLabel;
    element.tabIndex = 0;
    this.#queue = registerVisualSession(element.ownerDocument, {
      visible: () => this.#isDrawn(),
      retire: () => this.#retire(),
      retained: () => this.#sessionId !== undefined,
    });
    this.#unfollow = this.#follow();
  }

  get sessionId(): string | undefined {
    return this.#sessionId;
  }

  /** Other props need another session. */
  takes({ visualId, resources }: VisualProps): boolean {
    // Resources are compared as JSON text: missing ones equal an empty object, and another order
    // of keys counts as a difference.
    const own = this.#props;
    return own.visualId === visualId && JSON.stringify(own.resources ?? {}) === JSON.stringify(resources ?? {});
  }

  update(props: VisualProps): void {
    if (props.modelRevision !== this.#props.modelRevision) this.#prepared = false;
    this.#props = props;
    if (this.#failed) return;
    if (this.#element.ariaLabel !== props.accessibleLabel) this.#element.ariaLabel = props.accessibleLabel;
    this.refresh();
    void this.#commit();
  }

  refresh(): void {
    if (this.#closed) return;
    const { contentRoot } = this.#ports;
    if (this.#element.isConnected) this.#attached = true;
    else if (this.#attached) return this.#onDetached();
    if (!this.#isShowable()) {
      // The view must not wait for a visual that cannot be seen.
      this.#endPresentation();
      // The last layout is used again, so that nothing but the visible flag changes and a repeated
      // refresh sends nothing.
      if (this.#sessionId !== undefined) this.#place(this.#layout ?? this.#measure(), false);
      return;
    }
    // Nothing would ever release the hold of a failed visual.
    if (this.#failed) return;
    const isStaging = contentRoot.dataset['viewStaging'] === 'true';
    if (!this.#prepared && isStaging) this.#releasePresentation ??= this.#ports.holdStage();
    this.#queue.touch();
    // While the view is staged, the session already gets its bounds but stays invisible; a refresh
    // after the staging shows it.
    if (this.#sessionId !== undefined) this.#place(this.#measure(), !isStaging);
    else this.#opening ??= this.#queueOpen();
  }

  /** An event with a status. */
  changeStatus({ status, payload }: VisualSessionEvent): void {
    const { code, modelRevision } = membersOf(payload);
    if (status === 'presented') this.#endLoading();
    else if (status === 'failed') this.#fail(typeof code === 'string' ? code : 'visual_failed', 'sandbox stopped');
    else this.#stopPreparing(modelRevision);
  }

  close(): void {
    if (this.#closed) return;
    // Set first, because #isDrawn reads it: an #open that still waits for its answer then retires
    // the session it gets. Whichever #retire comes second finds no id and returns.
    this.#closed = true;
    this.#endPresentation();
    this.#unfollow();
    this.#failureText?.remove();
    this.#endLoading();
    this.#queue.dispose();
    void this.#queue.run(() => this.#retire());
  }

  #follow(): () => void {
    const element = this.#element;
    const owner = new AbortController();
    const { signal } = owner;
    const refresh = (): void => this.refresh();
    const resizes = new ResizeObserver(refresh);
    const intersections = new IntersectionObserver((entries) => {
      // They are one element's, oldest first.
      this.#visible = entries.at(-1)!.isIntersecting;
      refresh();
    });
    resizes.observe(element);
    intersections.observe(element);
    const unvisibility = followVisualVisibility(element.ownerDocument, refresh);
    let frame = 0;
    const onScroll = (): void => {
      // However many scroll events come, there is at most one refresh a frame.
      frame ||= requestAnimationFrame(() => {
        frame = 0;
        refresh();
      });
    };
    const onFocus = (): void => {
      if (this.#sessionId !== undefined && this.#visible) this.#tell(this.#ports.host.focus?.(this.#sessionId));
      refresh();
    };
    // Scroll events of inner elements do not bubble to the window, so it has to listen in the
    // capture phase.
    addEventListener('scroll', onScroll, { capture: true, passive: true, signal });
    element.addEventListener('focus', onFocus, { signal });
    return () => {
      owner.abort();
      cancelAnimationFrame(frame);
      resizes.disconnect();
      intersections.disconnect();
      unvisibility();
    };
  }

  /**
   * Covering is left out on purpose of the rule: under a dialog the visual is drawn but not
   * showable. So #open keeps a session whose answer arrives then, and the refresh that follows
   * places it invisible.
   */
  #isDrawn(): boolean {
    return !this.#closed && this.#visible && visualElementVisible(this.#element);
  }

  #isShowable(): boolean {
    return this.#isDrawn() && !this.#ports.isCovered(this.#element);
  }

  #measure(): VisualBounds {
    return measureVisualBounds(this.#element, this.#ports.contentRoot);
  }

  #place({ x, y, width, height }: VisualBounds, visible: boolean): void {
    const layout = { x, y, width, height, visible };
    if (JSON.stringify(layout) === JSON.stringify(this.#layout)) return;
    this.#layout = layout;
    this.#tell(this.#ports.host.bounds(this.#sessionId!, { x, y, width, height }, visible));
  }

  async #queueOpen(): Promise<void> {
    this.#releaseLoading ??= this.#ports.holdLoading(this.#element);
    await this.#queue.run(() => this.#open());
    // Without a session, #open gave up, failed or retired it at once, and nothing else would
    // release the holds.
    if (this.#sessionId === undefined) {
      this.#endPresentation();
      this.#endLoading();
    }
    // Cleared before the refresh, whose ??= would otherwise keep this promise and not open again.
    this.#opening = undefined;
    this.refresh();
  }

  async #open(): Promise<void> {
    // The queue may run this later than refresh asked for it, and the element may be hidden or
    // covered by then.
    if (!this.#isShowable()) return;
    let answer = await this.#ask();
    if (!answer.ok && CEILINGS.has(answer.code) && (await this.#queue.evictHidden()) && this.#isDrawn()) {
      answer = await this.#ask();
    }
    if (answer.ok) {
      this.#sessionId = answer.sessionId;
      // The element may have vanished during the request. The id is stored first because #retire
      // reads it.
      if (!this.#isDrawn()) await this.#retire();
    } else if (!this.#closed) this.#fail(answer.code, answer.detail ?? '');
  }

  async #ask(): Promise<VisualOpenAnswer> {
    const { host, viewId } = this.#ports;
    const backdrop = measureVisualBackdrop(this.#element);
    try {
      return await host.open({ viewId, props: this.#props, bounds: this.#measure(), ...(backdrop && { backdrop }) });
    } catch (error) {
      return { ok: false, code: 'visual_open_failed', detail: pluginErrorText(error) };
    }
  }

  async #commit(): Promise<void> {
    // The props are read after this wait, so an update made during an open sends the newest model,
    // not the one at the time of the call.
    await this.#opening;
    if (this.#closed || this.#sessionId === undefined) return;
    const { model, modelRevision } = this.#props;
    // A rejected request becomes null and is treated like a refusal.
    const answer = await this.#ports.host.model(this.#sessionId, model, modelRevision).catch(() => null);
    if (answer?.ok || this.#closed) return;
    // That revision will never be prepared.
    this.#stopPreparing(modelRevision);
    this.#ports.report?.(this.nodeId, answer?.code ?? 'visual_model_refused', 'model update refused');
  }

  async #retire(): Promise<void> {
    const sessionId = this.#sessionId;
    if (sessionId === undefined) return;
    // Forgotten before the host is asked, so that late events find no mount and a second call
    // returns at once.
    this.#sessionId = this.#layout = undefined;
    this.#endLoading();
    try {
      await this.#ports.host.close(sessionId);
    } catch (error) {
      this.#failed = true;
      this.#ports.report?.(this.nodeId, 'visual_close_failed', pluginErrorText(error));
    }
  }

  #fail(code: string, detail: string): void {
    this.#failed = true;
    this.#sessionId = this.#layout = undefined;
    this.#endLoading();
    this.#endPresentation();
    this.#element.role = 'alert';
    const text = new Text();
    this.#failureText = this.#element.appendChild(text);
    liveLabel(text, () => (text.data = t('plugins.visualUnavailable', { code })));
    this.#ports.report?.(this.nodeId, code, detail);
  }

  #stopPreparing(modelRevision: unknown): void {
    // A report on revision 1 must not release the view when the props are already at 2.
    if (modelRevision !== this.#props.modelRevision) return;
    this.#prepared = true;
    this.#endPresentation();
  }

  #endPresentation(): void {
    this.#releasePresentation?.();
    this.#releasePresentation = undefined;
  }

  #endLoading(): void {
    this.#releaseLoading?.();
    this.#releaseLoading = undefined;
  }

  #tell(request: Promise<unknown> | undefined): void {
    request?.catch((error: unknown) =>
      console.error(`[plugins] a visual of ${this.#ports.viewId} was not reached`, error),
    );
  }
}

/*
 * Shows a resource's text in a node, either as rendered markdown or as a scrolled window of lines.
 * The node opens one reader and keeps it while the kind of showing changes; each kind gets its own
 * cleanup stack, whose disposal ends listeners, observers and late drawing of that kind alone.
 * Another handle or revision replaces the whole drawing. A failure of the current kind closes the
 * reader and leaves a banner in the node.
 */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginViewOp } from '#contracts/plugin-api/views/operations/operations.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { element as createElement } from '../../../../ui/kit/element.ts';
import type { PluginResourceTextReader } from '../../../workers/runtime/resource-text.ts';
import type { SurfaceWidget, ViewSurface } from '../../surface/contract.ts';
import type { ViewWidgetPorts } from '../contract.ts';
import { markWidget, NodeDrawings } from '../drawings.ts';
import { MAX_RESOURCE_MARKDOWN_BYTES } from '../limits.ts';
import { ResourceTextWindow } from './text-window.ts';

export interface ResourceTextPorts extends Pick<ViewWidgetPorts, 'paging'> {
  /** Answers what releases the drawing. */
  renderMarkdown(parent: HTMLElement, text: string): () => void;
}

/** The nodes of one view that show a resource's text. A node owns its resource, and closes it when it goes. */
export class PluginViewResourceText extends NodeDrawings<ResourceText> {
  readonly ops: NonNullable<SurfaceWidget['ops']> = { 'resource-text': (op) => this.#bind(op) };
  protected override readonly cleanupFailure = 'Resource text cleanup failed';
  readonly #ports: ResourceTextPorts;

  constructor(surface: ViewSurface, ports: ResourceTextPorts) {
    super(surface);
    this.#ports = ports;
  }

  *#bind({ id, ref, kind }: PluginViewOp<'resource-text'>): Steps {
    const shown = this.drawings.get(id)?.ref;
    // With nothing shown yet, the optional access gives undefined, which differs from the handle,
    // so the second comparison is reached only when there is a drawing.
    if (shown?.handle !== ref.handle || shown.revision !== ref.revision) this.release(id);
    (yield* this.take(id, () => new ResourceText(this.surface.element(id), ref, this.#ports))).show(kind);
  }
}

class ResourceText {
  readonly ref: PluginRef;
  readonly #element: HTMLElement;
  readonly #ports: ResourceTextPorts;
  readonly #reader: Promise<PluginResourceTextReader>;
  /** One way of showing the text. What comes late for an earlier one changes nothing. */
  #generation: { readonly kind: string; readonly cleanup: DisposableStack } | undefined;

  constructor(element: HTMLElement, ref: PluginRef, ports: ResourceTextPorts) {
    this.ref = ref;
    this.#element = element;
    this.#ports = ports;
    // The promise is kept, not awaited, so that a change of kind or a disposal can come before the
    // reader is open. Every later showing awaits the same one.
    this.#reader = ports.paging(ref);
  }

  show(kind: string): void {
    // Drawing the same kind again would throw away the scroll position and read anew, so a
    // repeated operation does nothing.
    if (kind === this.#generation?.kind) return;
    this.#generation?.cleanup.dispose();
    const cleanup = new DisposableStack();
    this.#generation = { kind, cleanup };
    this.#draw(kind, cleanup).catch((error: unknown) => this.#fail(cleanup, error));
  }

  dispose(): void {
    // A reader that failed to open has closed the resource, and its failure was shown.
    this.#reader.then(
      (reader) => reader.close(),
      () => undefined,
    );
    this.#generation?.cleanup.dispose();
  }

  async #draw(kind: string, cleanup: DisposableStack): Promise<void> {
    const element = this.#element;
    // Adopted first and thus released last, as a DisposableStack works backwards: the observer and
    // the markdown are released before the signal aborts.
    const { signal } = cleanup.adopt(new AbortController(), (life) => life.abort());
    const isMarkdown = kind === 'markdown';
    element.replaceChildren();
    markWidget(element, isMarkdown ? 'resource-markdown' : 'resource-text', signal, {
      'aria-busy': 'true',
      ...(!isMarkdown && { tabindex: '0' }),
    });
    const reader = await this.#reader;
    // Markdown needs the whole text and is read with a byte limit. The other kinds leave text
    // undefined, which also selects the line window below; an empty markdown text is still
    // markdown.
    const text = isMarkdown ? await reader.readAll(MAX_RESOURCE_MARKDOWN_BYTES) : undefined;
    // The kind may have changed during either await. Without this check the old drawing would
    // replace the content of the new one.
    if (signal.aborted) return;
    if (text !== undefined) {
      cleanup.defer(this.#ports.renderMarkdown(element, text));
    } else {
      const lines = new ResourceTextWindow(element, reader, kind, signal);
      const follow = (): void => void lines.follow().catch((error: unknown) => this.#fail(cleanup, error));
      element.classList.add('plugin-resource-text');
      cleanup.defer(() => element.classList.remove('plugin-resource-text'));
      element.addEventListener('scroll', follow, { passive: true, signal });
      // The observer also reports once when it begins to observe, so follow may be called twice at
      // the start. The window lets only one of the calls read.
      cleanup.adopt(new ResizeObserver(follow), (observer) => observer.disconnect()).observe(element);
      await lines.follow();
    }
    // A showing that has ended must not clear the mark, which by now may belong to its successor.
    if (!signal.aborted) element.removeAttribute('aria-busy');
  }

  #fail(cleanup: DisposableStack, error: unknown): void {
    // An ended showing often fails just because it was ended, and its error must not cover what
    // replaced it.
    if (cleanup.disposed) return;
    try {
      // Cleanup runs before the banner goes in, while the nodes it may want to release are still
      // in the element. An error in it is logged and doesn't keep the banner away.
      this.dispose();
    } catch (failure) {
      console.error('[plugin-resource-text] cleanup failed:', failure instanceof Error ? failure.name : 'unknown');
    }
    const text = error instanceof Error ? error.message : t('plugins.resourceTextUnavailable');
    this.#element.replaceChildren(createElement('div', { class: 'v-banner', role: 'alert' }, text));
  }
}

/*
 * Listens on the nodes of a view for the event types the plugin asked for and emits each as plain
 * data. An event first passes the tests that can silence it, then has its default prevented, its
 * data read and its paste or drag data added; at that last step a widget can still take a paste or
 * a drop for itself. The listeners are kept by node and type with the function that stops them,
 * whereas those on the document end with the signal given to the constructor. They track whether a
 * drag began in this document, which decides between moving and copying.
 */
import type { PluginViewEventData, PluginViewListenerOptions } from '#contracts/plugin-api/views/operations/events.ts';
import { PLUGIN_VIEW_LIMITS } from '#contracts/plugin-api/views/operations/limits.ts';
import type { PluginViewEventName } from '#contracts/plugin-api/workers/events.ts';
import type { SurfaceWidget, ViewSurface, ViewTransferEvent } from './contract.ts';
import { cutText, placeData } from './event-data.ts';

/**
 * Their handlers may have to cancel the event even when the plugin asked for no such thing, so
 * these types are not listened to passively.
 */
const DRAG_EVENTS: ReadonlySet<string> = new Set(['dragstart', 'dragover', 'dragleave', 'drop', 'dragend']);
/** No element fires these: the widget posts them while the node listens. */
const HOST_DRAWN_EVENTS: ReadonlySet<string> = new Set(
  'split-resize diff-anchor suggestion text-log list-range list-select tree-expand tree-select visual'.split(' '),
);

interface Listener {
  readonly options: PluginViewListenerOptions;
  stop(): void;
}

/**
 * With "modifier", a click with Ctrl or Meta held is prevented and a plain click is not. The
 * listed keys count only for keyboard events and need no modifier.
 */
export function applyPreventDefault(event: Event, options: PluginViewListenerOptions): void {
  const { preventDefault, preventDefaultKeys } = options;
  const { ctrlKey, metaKey } = event as Partial<KeyboardEvent>;
  const isListed = event instanceof KeyboardEvent && preventDefaultKeys?.includes(event.key);
  if (preventDefault === true || (preventDefault === 'modifier' && (ctrlKey || metaKey)) || isListed) {
    event.preventDefault();
  }
}

/** The listeners of one view's nodes, which turn the page's events into data for the plugin. */
export class ViewListeners {
  readonly #surface: ViewSurface;
  readonly #widgets: readonly SurfaceWidget[];
  readonly #byNode = new Map<number, Map<PluginViewEventName, Listener>>();
  /**
   * True from a "dragstart" anywhere in this document, in another view too, until the drag is seen
   * to be over.
   */
  #isDragFromHere = false;

  constructor(surface: ViewSurface, widgets: readonly SurfaceWidget[], signal: AbortSignal) {
    this.#surface = surface;
    this.#widgets = widgets;
    // A source that is removed meanwhile hears no "dragend"; the pointer moves again only when the drag is over.
    for (const type of ['dragstart', 'dragend', 'pointermove']) {
      const follow = (): void => void (this.#isDragFromHere = type === 'dragstart');
      // In the capture phase the flag is set before the handlers on the elements below run.
      surface.root.ownerDocument.addEventListener(type, follow, { capture: true, passive: true, signal });
    }
  }

  options(nodeId: number, type: PluginViewEventName): PluginViewListenerOptions | undefined {
    return this.#byNode.get(nodeId)?.get(type)?.options;
  }

  listen(nodeId: number, element: HTMLElement, type: PluginViewEventName, options: PluginViewListenerOptions): void {
    const listeners = this.#byNode.get(nodeId) ?? new Map<PluginViewEventName, Listener>();
    // A second call for the same type keeps the first options; to change them, the type has to be
    // unlistened first.
    if (listeners.has(type)) return;
    // Checked before anything is attached, so a refused type leaves no listener behind.
    if (listeners.size >= PLUGIN_VIEW_LIMITS.eventTypesPerNode) throw new Error('too many event types on one node');
    listeners.set(type, { options, stop: this.#attach(nodeId, element, type, options) });
    this.#byNode.set(nodeId, listeners);
    // Told last, so that a widget which looks up the options of this listener already finds them.
    for (const widget of this.#widgets) widget.listenerAdded?.(nodeId, type);
  }

  unlisten(nodeId: number, type: PluginViewEventName): void {
    const listeners = this.#byNode.get(nodeId);
    listeners?.get(type)?.stop();
    listeners?.delete(type);
  }

  release(nodeId: number): void {
    for (const listener of this.#byNode.get(nodeId)?.values() ?? []) listener.stop();
    this.#byNode.delete(nodeId);
  }

  #attach(nodeId: number, element: HTMLElement, type: PluginViewEventName, options: PluginViewListenerOptions) {
    // Nothing is attached, but the entry still counts towards the limit and lets the options be
    // looked up.
    if (HOST_DRAWN_EVENTS.has(type)) return () => undefined;
    if (type === 'resize') return this.#observeSize(nodeId, element);
    const surface = this.#surface;
    // Kept per field, because one listening element can have several fields in it.
    const revisionsSeen = type === 'select' ? new WeakMap<Element, number>() : undefined;
    const handle = (event: Event): void => {
      if (surface.disposed || !(event.target instanceof Element) || !surface.tells(event)) return;
      // An embedded editor tells of its text and its caret itself.
      if ((type === 'input' || type === 'select') && event.target.closest('[data-view-editor]')) return;
      if (revisionsSeen) {
        const revision = surface.inputRevision(event.target);
        // Typing moves the caret too. If the revision went from 0 to 1 since the last look, this
        // event is skipped; the next one finds 1 again and is told as a move of the caret.
        const hasTextChanged = revision !== (revisionsSeen.get(event.target) ?? 0);
        revisionsSeen.set(event.target, revision);
        if (hasTextChanged) return;
      }
      // Done before the transfer data is looked at, so it holds even when nothing is posted in the
      // end.
      applyPreventDefault(event, options);
      const data = surface.eventData(event, element);
      const more = this.#transferData(event, { nodeId, element, data, options });
      // An empty object still posts the event; only undefined keeps it back.
      if (more) surface.emit(nodeId, type, { ...data, ...more });
    };
    // The page's own "select" is silent when only the caret moves.
    const name = type === 'select' ? 'selectionchange' : type;
    // A passive listener cannot prevent a default, so it is used only where nothing here may need
    // to. The browser then need not wait for the handler before it scrolls.
    const mayPrevent = options.preventDefault !== undefined || options.preventDefaultKeys !== undefined;
    element.addEventListener(name, handle, { passive: !(mayPrevent || type === 'paste' || DRAG_EVENTS.has(type)) });
    return () => element.removeEventListener(name, handle);
  }

  #observeSize(nodeId: number, element: HTMLElement): () => void {
    const observer = new ResizeObserver((entries) => {
      // Only the newest entry matters. The rectangle is that of the content, without padding.
      const { width, height } = entries.at(-1)!.contentRect;
      const size = { width: Math.round(width), height: Math.round(height) };
      // The place is read when the size changes; a move alone is not reported.
      this.#surface.emit(nodeId, 'resize', { ...size, ...placeData(element) });
    });
    observer.observe(element);
    return () => observer.disconnect();
  }

  /** What a paste or a drag adds to the data. Undefined when nothing is to be posted here. */
  #transferData(event: Event, on: ViewTransferEvent): PluginViewEventData | undefined {
    const isSecret = this.#surface.isSecret(event.target);
    if (event.type === 'paste' && !isSecret) {
      const paste = event as ClipboardEvent;
      // The first widget that takes the paste ends the search, and the plugin is not told. A paste
      // into a secret field skips this block and is told without its text.
      if (this.#widgets.some((widget) => widget.paste?.(paste, on))) return undefined;
      return { clipboardText: cutText(paste.clipboardData?.getData('text/plain') ?? '') };
    }
    if (event.type !== 'dragstart' && event.type !== 'dragover' && event.type !== 'drop') return {};
    const drag = event as DragEvent;
    const transfer = drag.dataTransfer;
    if (!transfer || isSecret) return undefined;
    if (event.type === 'dragstart') {
      const declared = this.#surface.dragOf(on.element);
      if (!declared) return undefined;
      transfer.setData(declared.dragType, declared.value);
      // A browser refuses a drop whose effect the source does not allow, so this has to agree with
      // the "move" that is answered below for a drag from here.
      transfer.effectAllowed = 'move';
      return { dragType: declared.dragType, dragValue: declared.value };
    }
    // The order of the plugin's list decides: accepting "a" and "b", it gets "a" even if the
    // transfer names "b" first.
    const dragType = on.options.acceptDrag?.find((accepted) => transfer.types.includes(accepted));
    if (dragType === undefined) return undefined;
    // Without this on "dragover" the browser would not let anything be dropped here, and on "drop"
    // it might open what was dropped.
    event.preventDefault();
    // To another program "move" means: delete your original.
    transfer.dropEffect = this.#isDragFromHere ? 'move' : 'copy';
    // While a drag is only passing over, the browser does not reveal its data, so the type is all
    // there is to tell.
    if (event.type === 'dragover') return { dragType };
    const dropped = { ...on, data: { ...on.data, dragType } };
    if (this.#widgets.some((widget) => widget.drop?.(drag, dropped, dragType))) return undefined;
    return { dragType, dragValue: cutText(transfer.getData(dragType)) };
  }
}

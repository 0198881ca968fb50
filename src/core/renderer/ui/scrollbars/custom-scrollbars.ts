/*
 * Installs listeners on the document that find scrolling elements as the pointer or a scroll event
 * reaches them, and gives each one a `ScrollbarOverlay` on first contact. The overlays are kept by
 * element in a map until a sweep finds the element disconnected or the installation is disposed.
 * Which elements scroll is remembered in `verdicts`, which is thrown away at each sweep and
 * whenever a disclosure element toggles, since either answer may have changed by then.
 */
import { element } from '../kit/element.ts';
import { PRUNE_INTERVAL_MS } from './limits.ts';
import { scrollAxes, type ScrollAxes } from './scroll-axes.ts';
import { ScrollbarOverlay, type PointerPosition } from './scrollbar-overlay.ts';
import './scrollbars.css';

export interface CustomScrollbars {
  dispose(): void;
}

/** What floats over the panels: the thumbs of scrolling elements inside it are drawn above it. */
const FLOATING = '[aria-modal="true"], [role="menu"]';

let installed: CustomScrollbars | undefined;

/**
 * Draws thin scrollbars above the page for whatever scrolls in it, in place of the system's own. Nothing needs to be
 * registered: the pointer and the scroll events lead to the elements. While installed, a second call answers the same
 * handle.
 */
export function installCustomScrollbars(): CustomScrollbars {
  installed ??= install();
  return installed;
}

function install(): CustomScrollbars {
  const root = document.documentElement;
  const previous = root.getAttribute('data-vorn-scrollbars');
  root.setAttribute('data-vorn-scrollbars', 'true');
  const layer = element('div', { id: 'cscroll-layer', 'aria-hidden': true });
  const floatingLayer = element('div', { id: 'cscroll-layer-floating', 'aria-hidden': true });
  document.body.append(layer, floatingLayer);

  const listeners = new AbortController();
  const overlays = new Map<Element, ScrollbarOverlay>();
  let verdicts = new WeakMap<Element, ScrollAxes>();
  let pointer: PointerPosition | undefined;
  // Lets the first call sweep whatever the clock says.
  let prunedAt = Number.NEGATIVE_INFINITY;

  function pruneDisconnectedOverlays(): void {
    const now = performance.now();
    if (now - prunedAt < PRUNE_INTERVAL_MS) return;
    prunedAt = now;
    verdicts = new WeakMap();
    for (const [scroller, overlay] of overlays) {
      if (scroller.isConnected) continue;
      overlay.dispose();
      overlays.delete(scroller);
    }
  }

  function overlayOf(scroller: Element): ScrollbarOverlay {
    let overlay = overlays.get(scroller);
    if (!overlay) {
      // Chosen once, when the overlay is made; an element that moves into a dialog later keeps its
      // layer.
      const itsLayer = scroller.closest(FLOATING) ? floatingLayer : layer;
      overlay = new ScrollbarOverlay(scroller, itsLayer, () => pointer);
      overlays.set(scroller, overlay);
    }
    return overlay;
  }

  /** The nearest element at or above the target that scrolls, also across the edge of a shadow tree. */
  function scrollerAt(target: EventTarget | null): Element | undefined {
    let node = target instanceof Node ? target : null;
    while (node) {
      if (node instanceof Element) {
        const axes = verdicts.get(node) ?? scrollAxes(node);
        verdicts.set(node, axes);
        if (axes.vertical || axes.horizontal) return node;
      }
      // A shadow root has no parent node, so the walk goes on at its host.
      node = node instanceof ShadowRoot ? node.host : node.parentNode;
    }
    return undefined;
  }

  // Scroll events of elements and toggle events do not bubble, so the document sees them only
  // while capturing.
  const watch = { capture: true, passive: true, signal: listeners.signal };
  const notePointer = (event: PointerEvent): void => void (pointer = { x: event.clientX, y: event.clientY });
  document.addEventListener('pointermove', notePointer, watch);
  document.addEventListener(
    'pointerover',
    (event) => {
      notePointer(event);
      pruneDisconnectedOverlays();
      // Outside a shadow tree `event.target` is the host; the composed path begins with the
      // element inside it, if the tree is open.
      const scroller = scrollerAt(event.composedPath()[0] ?? null);
      if (scroller) overlayOf(scroller).wake();
    },
    watch,
  );
  document.addEventListener(
    'scroll',
    ({ target }) => {
      pruneDisconnectedOverlays();
      // Needed for the first scroll only, since an overlay listens to its element itself. A scroll
      // of the page has the document as its target and is passed over.
      if (target instanceof Element && !overlays.has(target)) overlayOf(target).wake();
    },
    watch,
  );
  document.addEventListener(
    'toggle',
    ({ target }) => {
      if (!(target instanceof HTMLDetailsElement)) return;
      // Elements in a closed section were judged as not scrolling, which no longer holds once it
      // opens.
      verdicts = new WeakMap();
      for (const [scroller, overlay] of overlays) if (target.contains(scroller)) overlay.update();
    },
    watch,
  );

  const handle: CustomScrollbars = {
    dispose() {
      // A second call does nothing, and an old handle cannot take down a newer installation.
      if (installed !== handle) return;
      installed = undefined;
      listeners.abort();
      for (const overlay of overlays.values()) overlay.dispose();
      layer.remove();
      floatingLayer.remove();
      if (previous === null) root.removeAttribute('data-vorn-scrollbars');
      else root.setAttribute('data-vorn-scrollbars', previous);
    },
  };
  return handle;
}

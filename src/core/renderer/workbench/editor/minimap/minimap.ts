/*
 * Draws a narrow picture of the whole text beside the editor, with tints for the code layers and a
 * box for the visible part, and scrolls the editor when the picture is pressed or dragged. Editor
 * updates, scrolling and new colours all end in one requested frame, where a signature of
 * everything drawn decides whether there is work. The bars are kept on a canvas of their own and
 * copied, so that scrolling repaints just tints and box. Versions counted in `update` tell the
 * drawing that text or layers have changed, and typing is held back by a timer.
 */
import type { Extension } from '@codemirror/state';
import { EditorView, ViewPlugin, type PluginValue, type ViewUpdate } from '@codemirror/view';
import { element } from '../../../ui/kit/element.ts';
import type { EditorContext } from '../contract.ts';
import { CODE_LAYER_COLORS, codeLayersOf, layerRunsOf } from '../layers/code-layers.ts';
import { MIN_VIEWPORT_PX, TYPING_REDRAW_MS, WIDTH_PX } from './limits.ts';
import { changesBars, paintContent, rowStep } from './line-bars.ts';

interface MinimapColors {
  readonly text: string;
  readonly viewport: string;
  readonly border: string;
}

/** The whole text in small at the editor's right edge. A press or a drag on it scrolls there. */
class MinimapView implements PluginValue {
  readonly #view: EditorView;
  readonly #canvas = element('canvas');
  readonly #strip = element('div', { class: 'cm-minimap', 'aria-hidden': true }, this.#canvas);
  /** The bars alone: scrolling reuses them. */
  readonly #content = element('canvas');
  /**
   * One signal ends all listeners, including those on the window, which would otherwise outlive
   * the editor.
   */
  readonly #listeners = new AbortController();
  /**
   * Zero while no drawing is requested.
   */
  #frame = 0;
  #typingPause: ReturnType<typeof setTimeout> | undefined;
  #dragging = false;
  /** Read with the next drawing, when the page has its styles anyway. */
  #colors: MinimapColors | undefined;
  /** Of the last drawing. */
  #height = 0;
  /**
   * Each of the two signatures stands for what its canvas shows: this one for the whole strip, the
   * next for the bars.
   */
  #lastSignature = '';
  #contentSignature = '';
  /** Length and line count don't tell a text: a moved line changes neither. */
  #docVersion = 0;
  #layerVersion = 0;

  constructor(view: EditorView) {
    this.#view = view;
    const { signal } = this.#listeners;
    this.#strip.addEventListener('mousedown', (event) => this.#press(event), { signal });
    this.#strip.addEventListener('wheel', (event) => this.#wheel(event), { passive: true, signal });
    // Moves and releases are heard on the window, so that a drag goes on when the pointer leaves
    // the strip.
    window.addEventListener('mousemove', (event) => this.#drag(event), { signal });
    window.addEventListener('mouseup', () => (this.#dragging = false), { signal });
    view.scrollDOM.addEventListener('scroll', () => this.#schedule(), { passive: true, signal });
    view.dom.append(this.#strip);
    this.#schedule();
  }

  update(update: ViewUpdate): void {
    const { startState, state, changes } = update;
    // Before the first drawing the height is unknown, so it can't be told which lines have a bar,
    // and each edit counts.
    const barsChanged =
      update.docChanged && (this.#height === 0 || changesBars(startState.doc, state.doc, changes, this.#height));
    // Compared by identity, so a new list counts as a change even if its contents are equal.
    const layersChanged = codeLayersOf(startState) !== codeLayersOf(state);
    if (layersChanged) this.#layerVersion++;
    if (barsChanged && isTyping(update)) {
      // Later keys don't put the timer off: with keys at 0, 100 and 400 ms, one drawing is
      // requested at 500 ms, with the text as it is by then. Starting anew with each key would
      // freeze the strip while somebody types on.
      this.#typingPause ??= setTimeout(() => this.#redrawBars(), TYPING_REDRAW_MS);
    } else if (barsChanged) this.#redrawBars();
    // Asking too often costs little, since a drawing with an unchanged signature ends early.
    if (update.viewportChanged || update.geometryChanged || layersChanged) this.#schedule();
  }

  refreshColors(): void {
    this.#colors = undefined;
    // The colours of box and border are not part of the signature, so it has to be dropped for
    // them to be painted again.
    this.#lastSignature = '';
    this.#schedule();
  }

  /**
   * A frame or timer left behind would still draw for an editor that is gone.
   */
  destroy(): void {
    cancelAnimationFrame(this.#frame);
    clearTimeout(this.#typingPause);
    this.#listeners.abort();
    this.#strip.remove();
  }

  #press(event: MouseEvent): void {
    // Keeps the browser from starting a text selection or moving the focus, whichever button is
    // pressed.
    event.preventDefault();
    if (event.button !== 0) return;
    this.#dragging = true;
    this.#scrollTo(event.clientY);
  }

  #drag({ clientY }: MouseEvent): void {
    if (this.#dragging) this.#scrollTo(clientY);
  }

  #wheel({ deltaY }: WheelEvent): void {
    // The strip lies beside the scroller, not in it, so the wheel has to be passed on.
    this.#view.scrollDOM.scrollTop += deltaY;
    this.#schedule();
  }

  #scrollTo(clientY: number): void {
    const { doc } = this.#view.state;
    const { top, height } = this.#strip.getBoundingClientRect();
    if (height <= 0) return;
    const line = Math.round((clientY - top) / rowStep(height, doc.lines)) + 1;
    const { from } = doc.line(Math.max(1, Math.min(doc.lines, line)));
    this.#view.dispatch({ effects: EditorView.scrollIntoView(from, { y: 'center' }) });
  }

  /**
   * Also called while the timer still runs, for a paste after typing, say: the waiting redraw is
   * then part of this one.
   */
  #redrawBars(): void {
    clearTimeout(this.#typingPause);
    this.#typingPause = undefined;
    this.#docVersion++;
    this.#schedule();
  }

  #schedule(): void {
    // Any number of requests before the next frame share one drawing, which reads the state as it
    // is then.
    this.#frame ||= requestAnimationFrame(() => {
      this.#frame = 0;
      this.#draw();
    });
  }

  #draw(): void {
    const height = this.#view.dom.clientHeight;
    // An editor without height leaves the signatures alone, so the next request with a height
    // draws.
    if (height <= 0) return;
    this.#height = height;
    const ratio = window.devicePixelRatio || 1;
    const colors = (this.#colors ??= readColors(this.#view.dom));
    const { scrollTop, scrollHeight, clientHeight } = this.#view.scrollDOM;
    // The scroll position is left out, which is what lets the bars be reused.
    const contentSignature = [this.#docVersion, height, ratio, colors.text].join(':');
    const scroll = [Math.round(scrollTop), Math.round(scrollHeight), clientHeight];
    const signature = [contentSignature, this.#layerVersion, ...scroll].join(':');
    if (signature === this.#lastSignature) return;
    this.#lastSignature = signature;

    if (this.#canvas.style.height !== `${height}px`) this.#canvas.style.height = `${height}px`;
    const context = cleared(this.#canvas, height, ratio);
    if (!context) return;
    const { doc } = this.#view.state;
    if (contentSignature !== this.#contentSignature) {
      this.#contentSignature = contentSignature;
      const bars = cleared(this.#content, height, ratio);
      if (bars) paintContent(bars, doc, height, colors.text);
    }
    // The size is given in CSS pixels and the context is scaled by the ratio, so the copy is pixel
    // for pixel.
    context.drawImage(this.#content, 0, 0, WIDTH_PX, height);
    const step = rowStep(height, doc.lines);
    this.#paintLayers(context, step);

    // Maps scrolled pixels to the part of the strip that has rows. 100 lines fill 300 of 600
    // pixels; with a scroll height of 2000 the scale is 0.15, and a window of 600 becomes a box of
    // 90.
    const scale = Math.min(height, doc.lines * step) / Math.max(1, scrollHeight);
    const boxHeight = Math.max(MIN_VIEWPORT_PX, Math.round(clientHeight * scale));
    // In a long text the least height makes the box larger than its share, so its top is held back
    // to keep it inside at the end.
    const boxTop = Math.min(Math.round(scrollTop * scale), height - boxHeight);
    context.globalAlpha = 0.35;
    context.fillStyle = colors.viewport;
    context.fillRect(0, boxTop, WIDTH_PX, boxHeight);
    context.globalAlpha = 1;
    context.strokeStyle = colors.border;
    // A stroke lies half on each side of its path; the half pixel puts it on whole CSS pixels.
    context.strokeRect(0.5, boxTop + 0.5, WIDTH_PX - 1, boxHeight - 1);
  }

  #paintLayers(context: CanvasRenderingContext2D, step: number): void {
    const { state, dom } = this.#view;
    for (const { kind } of codeLayersOf(state)) {
      // A canvas can't resolve a custom property, so its value is read from the editor's style.
      context.fillStyle = getComputedStyle(dom).getPropertyValue(CODE_LAYER_COLORS[kind]);
      const runs = layerRunsOf(state).iter();
      for (; runs.value; runs.next()) {
        if (runs.value.kind !== kind) continue;
        const [first, last] = [state.doc.lineAt(runs.from).number, state.doc.lineAt(runs.to).number];
        // An intensity of 1 gives an opacity of 0.65, and anything below about 0.23 is held at
        // 0.15, so that it can still be seen.
        context.globalAlpha = Math.max(0.15, runs.value.entry.intensity * 0.65);
        context.fillRect(0, (first - 1) * step, WIDTH_PX, Math.max(1, (last - first + 1) * step));
      }
    }
  }
}

/** A key within a line moves the end of one bar by less than a pixel, and drawing for it costs as much as the key. */
function isTyping({ startState, state, transactions }: ViewUpdate): boolean {
  // An update without transactions passes too, but `update` asks only when the text has changed. A
  // new line or a joined one changes the line count, and is drawn at once.
  const isKey = transactions.every((each) => each.isUserEvent('input.type') || each.isUserEvent('delete.backward'));
  return isKey && startState.doc.lines === state.doc.lines;
}

/** An empty canvas of the strip's size that is drawn on in the page's pixels. */
function cleared(canvas: HTMLCanvasElement, height: number, ratio: number): CanvasRenderingContext2D | null {
  const [pixelsAcross, pixelsDown] = [Math.round(WIDTH_PX * ratio), Math.round(height * ratio)];
  // Assigning a size makes the canvas anew, even when it is the same.
  if (canvas.width !== pixelsAcross) canvas.width = pixelsAcross;
  // Both sizes are compared first, since an assignment would throw the pixels and the context's
  // state away for nothing.
  if (canvas.height !== pixelsDown) canvas.height = pixelsDown;
  const context = canvas.getContext('2d');
  if (!context) return null;
  // The canvas is kept between drawings. `scale` would multiply with the last ratio, while this
  // replaces it.
  context.setTransform(ratio, 0, 0, ratio, 0, 0);
  context.globalAlpha = 1;
  context.clearRect(0, 0, WIDTH_PX, height);
  return context;
}

/**
 * A theme without the two custom properties gets box and border in the text's colour.
 */
function readColors(editor: HTMLElement): MinimapColors {
  const style = getComputedStyle(editor);
  return {
    text: style.color,
    viewport: style.getPropertyValue('--bg-inactive') || style.color,
    border: style.getPropertyValue('--border') || style.color,
  };
}

/**
 * Also the key by which `refreshMinimapColors` finds the strip of an editor.
 */
const minimapPlugin = ViewPlugin.fromClass(MinimapView);

/**
 * One value for all editors. CodeMirror counts the same extension value once, even if a
 * configuration holds it twice.
 */
const minimapParts: Extension = [
  minimapPlugin,
  // A long line goes on behind the strip; the cursor must not.
  EditorView.scrollMargins.of(() => ({ right: WIDTH_PX })),
  EditorView.theme({
    '.cm-scroller': { paddingRight: `${WIDTH_PX}px` },
    '.breadcrumbs': { marginRight: `${WIDTH_PX}px` },
    '.cm-minimap': {
      position: 'absolute',
      zIndex: '2',
      inset: '0 0 0 auto',
      width: `${WIDTH_PX}px`,
      overflow: 'hidden',
      backgroundColor: 'color-mix(in srgb, var(--bg-alt) 60%, var(--editor-bg))',
      boxShadow: '-1px 0 var(--line)',
      cursor: 'pointer',
    },
    '.cm-minimap canvas': { display: 'block', width: `${WIDTH_PX}px` },
  }),
];

export function minimapExtension(): Extension {
  return minimapParts;
}

export function minimap({ settings, largeFile }: EditorContext): Extension {
  return settings.minimap && !largeFile ? minimapExtension() : [];
}

/** A canvas does not follow the theme by itself. */
export function refreshMinimapColors(view: EditorView): void {
  // An editor without a strip has no such plugin, and nothing happens.
  view.plugin(minimapPlugin)?.refreshColors();
}

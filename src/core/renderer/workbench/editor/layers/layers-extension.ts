/*
 * Draws the layers kept in `codeLayersField` in three places that follow the state in different
 * ways. Tints are computed when layers are pushed and then mapped through edits, gutter markers
 * are looked up among the moving runs, and the legend is redrawn when the list of layers is
 * another one. Tints and legend rely on `codeLayersOf` giving the same list until the next push.
 * The legend's button pushes an empty list, which clears all three by the same path.
 */
import { StateField, type EditorState, type Extension, type Range } from '@codemirror/state';
import {
  Decoration,
  EditorView,
  gutter,
  GutterMarker,
  ViewPlugin,
  type DecorationSet,
  type PluginValue,
  type ViewUpdate,
} from '@codemirror/view';
import { element } from '../../../ui/kit/element.ts';
import { kitButton } from '../../../ui/kit/kit-button.ts';
import {
  CODE_LAYER_COLORS,
  codeLayersField,
  codeLayersOf,
  layerRunsOf,
  pushCodeLayers,
  type CodeLayer,
  type CodeLayerKind,
  type LayerRun,
} from './code-layers.ts';
import { MAX_TINTED_LINES } from './limits.ts';

export interface CodeLayersCopy {
  /** The text of the button that switches the layers off. */
  readonly disable: string;
  /** Stands in the place of the scale of a layer without lines. */
  readonly empty?: string;
  readonly labels: Readonly<Record<CodeLayerKind, string>>;
}

/** Shows the layers that `pushCodeLayers` brings: tinted lines, a gutter and a legend. With `openSource` markers are buttons. */
export function codeLayersExtension<Source>(
  copy: CodeLayersCopy,
  disable: () => void,
  openSource?: (source: Source) => void,
): Extension {
  // Without the field in the state, `pushCodeLayers` answers false and nothing is ever shown.
  return [
    codeLayersField,
    layerTints,
    ViewPlugin.define((view) => new Legend(view, copy, disable)),
    gutter({
      class: 'cm-code-layers-gutter',
      lineMarker(view, line) {
        const run = firstRunAt(view.state, line.from, line.to);
        return run ? new LayerMarker(run, openSource as ((source: unknown) => void) | undefined) : null;
      },
      // A push changes no text, so the gutter has to be told; the runs are a new set after a push
      // and after an edit that moved them.
      lineMarkerChange: ({ startState, state }) => layerRunsOf(startState) !== layerRunsOf(state),
    }),
    layersTheme,
  ];
}

const layerTints = StateField.define<DecorationSet>({
  create: tintsOf,
  update(tints, { startState, state, changes }) {
    // Entries keep the line numbers of their push. Computing tints anew after an edit would colour
    // the wrong lines, so the old ones are moved.
    return codeLayersOf(startState) === codeLayersOf(state) ? tints.map(changes) : tintsOf(state);
  },
  provide: (field) => EditorView.decorations.from(field),
});

function tintsOf(state: EditorState): DecorationSet {
  const { doc } = state;
  const tints: Range<Decoration>[] = [];
  for (const { kind, lines } of codeLayersOf(state)) {
    for (const { from, to, intensity } of lines) {
      // From 5% at intensity 0 over 15% at 0.5 to 25% at 1, so even the weakest entry has a tint.
      const share = Math.round(5 + intensity * 20);
      const style = `background-color: color-mix(in srgb, ${colorOf(kind)} ${share}%, transparent)`;
      const tint = Decoration.line({ attributes: { style } });
      // `to` may lie beyond the text, where `doc.line` would throw. The limit counts the lines of
      // all layers together, so earlier layers are served first.
      for (let line = from; line <= Math.min(to, doc.lines) && tints.length < MAX_TINTED_LINES; line++) {
        tints.push(tint.range(doc.line(line).from));
      }
    }
  }
  // Layers may overlap and come in any order, but a decoration set must be sorted; `true` has
  // CodeMirror sort it.
  return Decoration.set(tints, true);
}

/**
 * Of the runs that touch the line, the one with the lowest `order` wins, so an earlier layer hides
 * later ones in the gutter. Neighbouring lines don't mix, as the line break lies between them: in
 * 'a\nb' the runs are 0 to 1 and 2 to 3.
 */
function firstRunAt(state: EditorState, from: number, to: number): LayerRun | undefined {
  let first: LayerRun | undefined;
  layerRunsOf(state).between(from, to, (_from, _to, run) => {
    if (!first || run.order < first.order) first = run;
  });
  return first;
}

class LayerMarker extends GutterMarker {
  readonly run: LayerRun;
  readonly #open: ((source: unknown) => void) | undefined;

  constructor(run: LayerRun, open: ((source: unknown) => void) | undefined) {
    super();
    this.run = run;
    this.#open = open;
  }

  /**
   * When this is true CodeMirror keeps the marker's element. Sources are compared by content too,
   * so a provider that builds equal ones anew for each push causes no redrawing.
   */
  override eq({ run }: LayerMarker): boolean {
    const [one, other] = [this.run.entry, run.entry];
    if (run.kind !== this.run.kind || one.intensity !== other.intensity || one.label !== other.label) return false;
    return one.source === other.source || JSON.stringify(one.source) === JSON.stringify(other.source);
  }

  override toDOM(): HTMLElement {
    const { label, intensity, source } = this.run.entry;
    const open = this.#open;
    const attributes = { class: 'cm-code-layer-marker', title: label, 'aria-label': label };
    // Buttons stay out of the Tab order, where a long file would add one for each marked line.
    const marker = open
      ? element('button', { ...attributes, type: 'button', tabindex: -1, onclick: () => open(source) }, '▌')
      : element('span', { ...attributes, role: 'img' }, '▌');
    marker.style.color = colorOf(this.run.kind);
    // An intensity of 0 would otherwise make the marker invisible.
    marker.style.opacity = String(Math.max(0.2, intensity));
    return marker;
  }
}

class Legend implements PluginValue {
  readonly #row = element('div', { class: 'cm-code-layers-legend' });
  readonly #view: EditorView;
  readonly #copy: CodeLayersCopy;
  readonly #disable: () => void;

  constructor(view: EditorView, copy: CodeLayersCopy, disable: () => void) {
    this.#view = view;
    this.#copy = copy;
    this.#disable = disable;
    // The state may hold layers already when the view is made, and no update would announce them.
    this.#draw(codeLayersOf(view.state));
    view.dom.append(this.#row);
  }

  update({ startState, state }: ViewUpdate): void {
    if (codeLayersOf(startState) !== codeLayersOf(state)) this.#draw(codeLayersOf(state));
  }

  destroy(): void {
    // The row was added to the editor's element by hand, so CodeMirror would not take it away with
    // the plugin.
    this.#row.remove();
  }

  #draw(layers: readonly CodeLayer[]): void {
    this.#row.hidden = layers.length === 0;
    this.#row.replaceChildren(
      ...layers.map((layer) => {
        const { labels, empty } = this.#copy;
        // `empty` counts only for a layer without lines; if it is not given, the scale stands
        // there as usual.
        const scale = (layer.lines.length === 0 && empty) || scaleOf(layer);
        const entry = element('span', {}, `${labels[layer.kind]}: ${scale}`);
        entry.style.color = colorOf(layer.kind);
        return entry;
      }),
    );
    if (layers.length === 0) return;
    const onClick = (): void => {
      this.#disable();
      // Clears the layers here and now, whatever `disable` does. The dispatch leads back to
      // `#draw`, which hides the row.
      pushCodeLayers(this.#view, []);
    };
    this.#row.append(kitButton({ label: this.#copy.disable, variant: 'ghost', onClick }));
  }
}

function scaleOf({ kind, legend }: CodeLayer): string {
  // Review has named steps, so its minimum and maximum are not shown.
  if (kind === 'review') return 'info · warning · critical';
  return `${legend.minimum}–${legend.maximum}${kind === 'coverage' || kind === 'cpu' ? '%' : ''}`;
}

function colorOf(kind: CodeLayerKind): string {
  return `var(${CODE_LAYER_COLORS[kind]})`;
}

const layersTheme = EditorView.baseTheme({
  '.cm-code-layers-legend:not([hidden])': {
    position: 'relative',
    // Above the minimap.
    zIndex: '3',
    display: 'flex',
    flex: 'none',
    flexWrap: 'wrap',
    alignItems: 'center',
    gap: '0 16px',
    padding: '2px 12px',
    borderTop: '1px solid var(--line)',
    backgroundColor: 'var(--editor-bg)',
    fontSize: 'var(--font-size-sm)',
  },
  '.cm-code-layers-legend > button': { marginLeft: 'auto' },
  'button.cm-code-layer-marker': { font: 'inherit', cursor: 'pointer' },
});

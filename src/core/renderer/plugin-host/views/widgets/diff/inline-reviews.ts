/*
 * Shows hunks to decide on, either in the plugin's own node or as a block above the first line of
 * a CodeMirror editor. New properties either hand the drawn review another current revision, or
 * release it and build a new one. A decision runs from a button through `decide` to
 * `ports.postDecision`, but is answered with `deferred` once the review is disposed or its editor
 * or text is no longer the one it was made for. Reviews share the freed compartments of an editor,
 * so disposal has to empty a compartment before it is offered again.
 */
import type {
  PluginInlineDiffDecision,
  PluginInlineDiffProps,
  PluginInlineDiffRevision,
} from '#contracts/plugin-api/views/inline-diff.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { Compartment, StateEffect, type Text } from '@codemirror/state';
import { Decoration, EditorView, ViewPlugin, WidgetType, type ViewUpdate } from '@codemirror/view';
import type { InlineDiffOutcome, SurfaceWidget } from '../../surface/contract.ts';
import { NodeDrawings } from '../drawings.ts';
import { InlineDiffReview } from './review.ts';

interface InlineDiffPorts {
  editor(nodeId: number): EditorView | undefined;
  decide(decision: PluginInlineDiffDecision): Promise<InlineDiffOutcome>;
  error(error: unknown): void;
}

/** Slots that earlier reviews left in an editor's configuration, which can only grow. */
const freeCompartments = new WeakMap<EditorView, Compartment[]>();

/** The inline reviews of one view. */
export class PluginViewInlineDiffs extends NodeDrawings<PluginInlineDiffReview> {
  readonly components: NonNullable<SurfaceWidget['components']> = {
    'inline-diff-review': (nodeId, container, props) => this.applyInlineDiffReview(nodeId, container, props),
  };

  *applyInlineDiffReview(nodeId: number, container: HTMLElement, props: PluginInlineDiffProps | null): Steps {
    const { surface } = this;
    const { ports } = surface;
    // Thrown before anything is released, so a wrong placement leaves the earlier review standing.
    if (props?.placement && !surface.editorView(props.placement.nodeId))
      throw new Error('inline_diff_editor_not_owned');
    const drawn = this.drawings.get(nodeId);
    // When nothing but `current` differs, the review is kept, and with it the status of hunks that
    // are already decided.
    if (drawn && props && withoutCurrent(drawn.props) === withoutCurrent(props)) {
      return drawn.updateCurrent(props.current);
    }
    // The old review leaves its editor first, so that its compartment is free for the next one.
    this.release(nodeId);
    yield* surface.claim(nodeId, this);
    yield* this.retireStrays(nodeId);
    if (!props) return;
    const review = new PluginInlineDiffReview(container, props, {
      editor: (editorId) => surface.editorView(editorId),
      error: (error) => console.warn(`[plugin ${ports.pluginId}] inline review decision:`, error),
      // The action slots are looked up at the moment of the decision, not when the review is
      // drawn. Without a `postDecision` port the answer is `deferred`.
      decide: async (decision) =>
        ports.postDecision?.(nodeId, decision, surface.listenerOptions(nodeId, 'click')?.actionSlots) ?? 'deferred',
    });
    this.drawings.set(nodeId, review);
  }
}

/** A review in its node, or above the text of an editor. There it decides only on the very text that it was made for. */
class PluginInlineDiffReview {
  readonly props: PluginInlineDiffProps;
  readonly #ports: InlineDiffPorts;
  readonly #review: InlineDiffReview;
  readonly #editor: EditorView | undefined;
  readonly #document: Text | undefined;
  #compartment: Compartment | undefined;
  #isDisposed = false;

  constructor(container: HTMLElement, props: PluginInlineDiffProps, ports: InlineDiffPorts) {
    this.props = props;
    this.#ports = ports;
    this.#editor = props.placement && ports.editor(props.placement.nodeId);
    // CodeMirror's `Text` is immutable and an edit yields another object, so comparing identity is
    // enough to notice a change. Text that was edited and typed back by hand still counts as
    // changed.
    this.#document = this.#editor?.state.doc;
    this.#review = new InlineDiffReview({
      ...props,
      error: (error) => ports.error(error),
      decide: async (decision) => (this.#isDeferring ? 'deferred' : ports.decide(decision)),
    });
    this.updateCurrent(props.current);
    if (this.#editor) this.#placeIn(this.#editor);
    else container.replaceChildren(this.#review.element);
  }

  get #isDeferring(): boolean {
    const { placement } = this.props;
    const editor = this.#editor;
    // Answers true for a disposed review and false for a live one without a placement, which has
    // no editor to compare.
    if (this.#isDisposed || !placement) return this.#isDisposed;
    return !editor || this.#ports.editor(placement.nodeId) !== editor || editor.state.doc !== this.#document;
  }

  updateCurrent(current: PluginInlineDiffRevision | null): void {
    // Null matches no revision, so the review turns stale.
    this.#review.updateCurrent(this.#isDeferring ? null : current);
  }

  dispose(): void {
    const editor = this.#editor;
    this.#isDisposed = true;
    this.#review.dispose();
    // An editor that has left the page gets no transaction, and its compartment is not offered for
    // reuse.
    if (!editor?.dom.isConnected || !this.#compartment) return;
    editor.dispatch({ effects: this.#compartment.reconfigure([]) });
    freeCompartments.set(editor, [...(freeCompartments.get(editor) ?? []), this.#compartment]);
  }

  #placeIn(editor: EditorView): void {
    // Position 0 with a negative side puts the block before the first character. The decoration
    // set is a constant, so edits do not move it.
    const widget = Decoration.widget({ widget: new ReviewWidget(this.#review.element), block: true, side: -1 });
    // Runs within the editor's own update, so the buttons go stale together with the edit, without
    // waiting for the plugin. It may touch the review but must not dispatch, which CodeMirror
    // forbids at that point.
    const update = ({ docChanged }: ViewUpdate): void => {
      if (docChanged) this.#review.updateCurrent(null);
    };
    const extension = [
      EditorView.decorations.of(Decoration.set(widget.range(0))),
      ViewPlugin.define(() => ({ update })),
    ];
    // The first review in an editor appends a compartment to the configuration. One that follows a
    // disposed review fills the emptied compartment instead. Two reviews at the same time need one
    // each.
    const free = freeCompartments.get(editor)?.pop();
    this.#compartment = free ?? new Compartment();
    editor.dispatch({
      effects: free ? free.reconfigure(extension) : StateEffect.appendConfig.of(this.#compartment.of(extension)),
    });
  }
}

class ReviewWidget extends WidgetType {
  readonly #review: HTMLElement;

  constructor(review: HTMLElement) {
    super();
    this.#review = review;
  }

  /** In a holder that is the editor's own, so that the review can leave it. */
  toDOM(): HTMLElement {
    const holder = this.#review.ownerDocument.createElement('div');
    // Appending moves the one review element, so its buttons and status survive if the editor asks
    // for the DOM again.
    holder.append(this.#review);
    return holder;
  }
}

/**
 * The comparison depends on the order of keys. The same values in another order merely cause a new
 * drawing.
 */
function withoutCurrent(props: PluginInlineDiffProps): string {
  return JSON.stringify({ ...props, current: null });
}

import type { PluginViewEventData, PluginViewListenerOptions } from '#contracts/plugin-api/views/operations/events.ts';
import type { PluginViewOp } from '#contracts/plugin-api/views/operations/operations.ts';
import type { PluginViewEventName } from '#contracts/plugin-api/workers/events.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import type { EditorView } from '@codemirror/view';
import { PluginViewCleanup } from '../cleanup.ts';
import { createViewElement, setViewAttribute, setViewProperty } from './attributes.ts';
import type {
  PluginViewSurfacePorts,
  SurfaceWidget,
  ViewDragDeclaration,
  ViewOpResult,
  ViewSurface,
} from './contract.ts';
import { EmbeddedEditors } from './embedded-editors.ts';
import { placeData, scrollData, serializeViewEvent } from './event-data.ts';
import { hasFloatingSurface } from './floating-surfaces.ts';
import { createHostTexts } from './host-text.ts';
import { viewStageOf } from './initial-presentation.ts';
import { ViewListeners } from './listeners.ts';
import { createLocalControls } from './local-controls.ts';
import { ViewNodeTable, type ViewNode } from './node-table.ts';
import { SecretInputs } from './secret-inputs.ts';
import { keepSecretsInPlace, viewSelectionText } from './selection-text.ts';
import { PluginViewSubtreeRetirement } from './subtree-retirement.ts';
import { createSvgDrawings } from './svg-drawings.ts';

let surfaceCount = 0;

/** The elements of one plugin view. It refuses an operation by throwing, and reports nothing itself. */
export class PluginViewSurface implements ViewSurface {
  readonly root: HTMLElement;
  readonly ports: PluginViewSurfacePorts;
  readonly scope = `plugin-view-${++surfaceCount}`;
  readonly #life = new AbortController();
  readonly #nodes: ViewNodeTable;
  readonly #widgets: SurfaceWidget[] = [];
  /** By node, the widget whose drawing is the node's content. */
  readonly #owners = new Map<number, SurfaceWidget>();
  readonly #dragPayloads = new WeakMap<Node, ViewDragDeclaration>();
  readonly #inputRevisions = new WeakMap<EventTarget, number>();
  readonly #listeners: ViewListeners;
  readonly #secrets: SecretInputs;
  readonly #editors = new EmbeddedEditors();
  readonly #retirement = new PluginViewSubtreeRetirement({
    id: (node) => this.idOf(node),
    release: (nodeId) => this.#release(nodeId),
  });
  /** This publication has taken away the element that had the caret. */
  #lostCaret = false;
  #isApplying = false;

  constructor(root: HTMLElement, ports: PluginViewSurfacePorts) {
    const { signal } = this.#life;
    this.root = root;
    this.ports = ports;
    this.#nodes = new ViewNodeTable(root);
    this.#listeners = new ViewListeners(this, this.#widgets, signal);
    this.#secrets = new SecretInputs(this);
    this.#widgets.push(this.#secrets, this.#editors);
    this.#widgets.push(createLocalControls(this), createHostTexts(this), createSvgDrawings(this));
    root.addEventListener('input', (event) => this.#onLocalInput(event), { capture: true, signal });
    root.addEventListener('dragstart', (event) => keepSecretsInPlace(event, root), { capture: true, signal });
  }

  get disposed(): boolean {
    return this.#life.signal.aborted;
  }

  /** An event that comes now was raised by the plugin's own operation. */
  get isApplying(): boolean {
    return this.#isApplying;
  }

  join<Widget extends SurfaceWidget>(widget: Widget): Widget {
    this.#widgets.push(widget);
    return widget;
  }

  applyOne(op: PluginViewOp): ViewOpResult {
    if (this.disposed) return false;
    this.#isApplying = true;
    try {
      return this.#dispatch(op);
    } finally {
      this.#isApplying = false;
    }
  }

  afterApply(): void {
    this.#lostCaret = false;
    for (const widget of this.#widgets) widget.afterApply?.();
  }

  element(nodeId: number): HTMLElement {
    return this.#nodes.element(nodeId);
  }

  node(nodeId: number): ViewNode | undefined {
    return this.#nodes.get(nodeId);
  }

  idOf(node: Node): number | undefined {
    return this.#nodes.idOf(node);
  }

  *claim(nodeId: number, widget: SurfaceWidget, kept?: ReadonlySet<Node>): Steps {
    if (this.#owners.get(nodeId) === widget) return;
    yield* this.#empty(nodeId, '', kept);
    this.#owners.set(nodeId, widget);
  }

  retire(node: Node, includeRoot: boolean, kept?: ReadonlySet<Node>): Steps {
    this.#lostCaret ||= node.contains(this.root.ownerDocument.activeElement);
    return this.#retirement.retire(node, includeRoot, kept);
  }

  listenerOptions(nodeId: number, type: PluginViewEventName): PluginViewListenerOptions | undefined {
    return this.#listeners.options(nodeId, type);
  }

  listening(nodeId: number, type: PluginViewEventName): boolean {
    return this.listenerOptions(nodeId, type) !== undefined;
  }

  emit(nodeId: number, type: PluginViewEventName, data: PluginViewEventData): boolean {
    const options = this.listenerOptions(nodeId, type);
    return !this.disposed && options !== undefined && this.ports.post(nodeId, type, data, options.actionSlots);
  }

  eventData(event: Event, element: HTMLElement): PluginViewEventData {
    this.#secrets.keepStill();
    const data = serializeViewEvent(event, element, {
      nodes: this.#nodes,
      isSecret: (target) => this.isSecret(target),
      secretDraft: (target) => this.#secrets.draftOf(target),
    });
    const { type, target } = event;
    // Suggestions name the revision that they were computed for.
    const isTyping = type === 'input' && target instanceof Element && !this.isSecret(target);
    return isTyping ? { ...data, inputRevision: this.inputRevision(target) } : data;
  }

  dragOf(node: Node): ViewDragDeclaration | undefined {
    return this.#dragPayloads.get(node);
  }

  inputRevision(element: Element): number {
    return this.#inputRevisions.get(element) ?? 0;
  }

  isSecret(element: EventTarget | null): boolean {
    return this.#secrets.has(element);
  }

  tells(event: Event): boolean {
    return this.#secrets.tells(event);
  }

  editorView(nodeId: number): EditorView | undefined {
    return this.#editors.get(nodeId)?.view;
  }

  selectionText(): string {
    return viewSelectionText(this);
  }

  measure(nodeId: number): Readonly<Record<string, number>> {
    this.#secrets.keepStill();
    const element = this.element(nodeId);
    const scroll = scrollData(element);
    const { width: scrollWidth, height: scrollHeight } = scroll;
    const unscrolled = this.isSecret(element) && { scrollLeft: 0, scrollTop: 0, scrollWidth, scrollHeight };
    return { ...scroll, ...unscrolled, ...placeData(element) };
  }

  dispose(): void {
    if (this.disposed) return;
    this.#life.abort();
    const cleanup = new PluginViewCleanup();
    for (const widget of this.#widgets) cleanup.attempt(() => widget.dispose?.());
    for (const [nodeId] of this.#nodes.entries()) cleanup.attempt(() => this.#release(nodeId));
    this.root.replaceChildren();
    cleanup.finish('plugin_view_surface_dispose_failed');
  }

  #dispatch(op: PluginViewOp): ViewOpResult {
    const { id } = op;
    const document = this.root.ownerDocument;
    switch (op.op) {
      case 'create':
        return void this.#nodes.add(id, createViewElement(document, op.tag));
      case 'create-text':
        return void this.#nodes.add(id, document.createTextNode(op.text));
      case 'create-editor':
        this.#editors.create(this, this.#nodes.add(id, document.createElement('div')), op);
        return void this.#owners.set(id, this.#editors);
      case 'insert':
        return this.#nodes.insert(id, op.parent, op.before);
      case 'remove':
        return this.#remove(id);
      case 'set-text':
        return this.#setText(id, op.text);
      case 'attr':
        return this.#setAttribute(this.element(id), op.name, op.value);
      case 'prop':
        return setViewProperty(this.element(id), op.name, op.value);
      case 'listen':
        return this.#listeners.listen(id, this.element(id), op.type, op.options ?? {});
      case 'unlisten':
        this.element(id);
        return this.#listeners.unlisten(id, op.type);
      case 'focus':
        return this.#focus(this.element(id));
      case 'editor-focus':
        return this.#focus(this.#editors.editor(id).view);
      case 'drag':
        return this.#declareDrag(op);
      default:
        return this.#dispatchToWidget(op);
    }
  }

  #setAttribute(element: HTMLElement, name: string, value: string | null): void {
    this.#secrets.admitAttribute(element, name, value);
    setViewAttribute(element, this.scope, name, value);
    this.#secrets.mask(element);
  }

  #dispatchToWidget(op: PluginViewOp): ViewOpResult {
    const element = this.element(op.id);
    for (const { ops, components } of this.#widgets) {
      if (op.op !== 'host-component') {
        const apply = ops?.[op.op];
        if (apply) return apply(op as never);
      } else {
        const apply = components?.[op.component];
        if (apply) return apply(op.id, element, op.props as never);
      }
    }
    throw new Error(`this window does not draw ${op.op === 'host-component' ? op.component : op.op}`);
  }

  *#remove(nodeId: number): Steps {
    const node = this.#nodes.node(nodeId);
    if (nodeId === 0) throw new Error('the root cannot be removed');
    yield* this.retire(node, true);
    node.remove();
  }

  #setText(nodeId: number, text: string): ViewOpResult {
    const node = this.#nodes.node(nodeId);
    if (node.hasChildNodes() || this.#owners.has(nodeId)) return this.#empty(nodeId, text);
    node.textContent = text;
  }

  *#empty(nodeId: number, text: string, kept?: ReadonlySet<Node>): Steps {
    const element = this.element(nodeId);
    const owner = this.#owners.get(nodeId);
    this.#owners.delete(nodeId);
    yield* this.retire(element, false, kept);
    owner?.release?.(nodeId, element);
    element.textContent = text;
  }

  /** A view never takes the caret from where the person is working. */
  #focus(target: { focus(): void }): void {
    const { root } = this;
    const document = root.ownerDocument;
    const hasCaret =
      root.contains(document.activeElement) || (this.#lostCaret && document.activeElement === document.body);
    if (!hasCaret && !this.ports.acting?.()) return;
    const stage = viewStageOf(root);
    if (stage) stage.deferFocus(() => target.focus());
    else if (!hasFloatingSurface(document, root)) target.focus();
  }

  #declareDrag({ op: _op, id, value, ...declared }: PluginViewOp<'drag'>): void {
    const element = this.element(id);
    if (value === null) this.#dragPayloads.delete(element);
    else this.#dragPayloads.set(element, { ...declared, value });
    for (const widget of this.#widgets) widget.dragDeclared?.(element, this.dragOf(element));
  }

  #onLocalInput({ target }: Event): void {
    if (!(target instanceof Element)) return;
    this.#inputRevisions.set(target, this.inputRevision(target) + 1);
    const nodeId = this.idOf(target);
    if (nodeId !== undefined) for (const widget of this.#widgets) widget.localInput?.(nodeId);
  }

  #release(nodeId: number): void {
    const node = this.#nodes.node(nodeId);
    this.#nodes.delete(nodeId, node);
    if (node instanceof Text) return;
    this.#owners.delete(nodeId);
    this.#dragPayloads.delete(node);
    const cleanup = new PluginViewCleanup();
    cleanup.attempt(() => this.#listeners.release(nodeId));
    for (const widget of this.#widgets) if (widget.release) cleanup.attempt(() => widget.release?.(nodeId, node));
    cleanup.finish('plugin_view_node_release_failed');
  }
}

/**
 * Draws a sample's views:
 *
 *   const views = createViews(client);
 *   views.panel('notes', (view) => view.draw(h('button', { class: 'v-btn', on: { click: save } }, 'Save')));
 *
 * It takes the client's "view-mount", "view-event" and "view-disposed".
 */
import type { Client, Invocation } from './client.ts';

// oxlint-disable-next-line typescript/no-explicit-any
type Loose = any;
export type ViewOp = { readonly op: string; readonly [member: string]: unknown };
type Handler = (data: Loose, invocation: Invocation) => unknown;

export interface NodeOptions {
  /** A handler, or one with the listener's options. */
  readonly on?: Readonly<Record<string, Handler | readonly [Handler, object]>>;
  readonly props?: Readonly<Record<string, unknown>>;
  /** Further operations on the node, without their `id`. They follow its children. */
  readonly ops?: readonly ViewOp[];
  /** The name by which `view.ids` has the node. */
  readonly as?: string;
  readonly [attribute: string]: unknown;
}

export interface ViewNode {
  readonly creation: ViewOp;
  readonly options: NodeOptions;
  readonly children: readonly (ViewNode | string)[];
}

export function h(tag: string, options: NodeOptions = {}, ...children: ViewNode['children']): ViewNode {
  return { creation: { op: 'create', tag }, options, children };
}

export function editor(members: object, options: NodeOptions = {}): ViewNode {
  const creation = { op: 'create-editor', language: 'plain', highlight: {}, value: '', ...members };
  return { creation, options, children: [] };
}

export function component(name: string, props: unknown): ViewOp {
  return { op: 'host-component', version: 1, component: name, props };
}

/** An upper and a lower part, with every move of the separator confirmed. */
export function splitPane(view: View, ...parts: ViewNode[]): ViewNode {
  const limits = { minFirstPermille: 100, minSecondPermille: 100, defaultRatioPermille: 500 };
  const split = (moved: object) => ({ op: 'split-pane', props: { orientation: 'vertical', ...limits, ...moved } });
  const ops = [split({ ratioPermille: 500, splitRevision: 0 })];
  return h(
    'div',
    { as: 'split', ops, on: { 'split-resize': (moved) => view.change('split', split(moved)) } },
    ...parts,
  );
}

/** Well within a lane's smallest grant, which counts more than the characters. */
const MESSAGE_CHARACTERS = 64 * 1024;

export class View {
  readonly mount: Loose;
  readonly viewId: string;
  readonly ids: Record<string, number> = {};
  readonly handlers = new Map<string, Handler>();
  readonly #client: Client;
  #lastId = 0;
  #batches = 0;

  constructor(client: Client, mount: Loose) {
    this.#client = client;
    this.mount = mount;
    this.viewId = mount.viewId;
  }

  /** Replaces the whole view. */
  draw(...nodes: ViewNode['children']): void {
    this.handlers.clear();
    this.fill(0, ...nodes);
  }

  /** Replaces the content of a node. */
  fill(target: number | string, ...nodes: ViewNode['children']): void {
    const id = this.#idOf(target);
    const ops: ViewOp[] = [{ op: 'set-text', id, text: '' }];
    for (const node of nodes) this.#build(node, id, ops);
    this.publish(ops);
  }

  /** Publishes operations on one node. */
  change(target: number | string, ...ops: readonly ViewOp[]): void {
    this.publish(ops.map((op) => ({ ...op, id: this.#idOf(target) })));
  }

  /** One publication, in as many messages as it needs. */
  publish(ops: readonly ViewOp[]): void {
    const { viewId, mountId } = this.mount;
    const envelope = { type: 'view-ops', viewId, mountId, batchId: `b${++this.#batches}` };
    let piece: ViewOp[] = [];
    let size = 0;
    for (const op of ops) {
      const cost = JSON.stringify(op).length;
      if (piece.length > 0 && size + cost > MESSAGE_CHARACTERS) {
        this.#client.send({ ...envelope, batchEnd: false, ops: piece });
        [piece, size] = [[], 0];
      }
      piece.push(op);
      size += cost;
    }
    this.#client.send({ ...envelope, batchEnd: true, ops: piece });
  }

  #idOf(target: number | string): number {
    return typeof target === 'number' ? target : this.ids[target]!;
  }

  #build(node: ViewNode | string, parent: number, into: ViewOp[]): void {
    const id = ++this.#lastId;
    if (typeof node === 'string')
      return void into.push({ op: 'create-text', id, text: node }, { op: 'insert', id, parent });
    const { on = {}, props = {}, ops = [], as, ...attributes } = node.options;
    if (as) this.ids[as] = id;
    into.push({ ...node.creation, id });
    for (const [name, value] of Object.entries(attributes)) into.push({ op: 'attr', id, name, value: String(value) });
    for (const [type, listener] of Object.entries(on)) {
      const [handler, options = {}] = typeof listener === 'function' ? [listener] : listener;
      this.handlers.set(`${id} ${type}`, handler);
      into.push({ op: 'listen', id, type, options });
    }
    for (const child of node.children) this.#build(child, id, into);
    for (const [name, value] of Object.entries(props)) into.push({ op: 'prop', id, name, value });
    into.push({ op: 'insert', id, parent }, ...ops.map((op) => ({ ...op, id })));
  }
}

type Draw = (view: View) => unknown;

export function createViews(client: Client) {
  const drawings = new Map<string, Draw>();
  const mounted = new Map<string, View>();

  async function mount(message: Loose): Promise<void> {
    const { viewId, mountId, kind, key, handlerId } = message;
    const result = { type: 'view-mount-result', viewId, mountId };
    const view = new View(client, message);
    mounted.set(viewId, view);
    try {
      await (drawings.get(`${kind} ${handlerId ?? key}`) ?? drawings.get(`${kind} *`))!(view);
      client.send({ ...result, ok: true });
    } catch (error) {
      client.send({ ...result, ok: false, error: String(error).slice(0, 2000) });
    }
  }

  // Not awaited: the lane goes on while a view waits for what it draws.
  client.on('view-mount', (message) => void mount(message));
  client.on('view-disposed', ({ viewId }) => mounted.delete(viewId));
  client.on('view-event', ({ viewId, nodeId, event, data }, invocation) =>
    mounted.get(viewId)?.handlers.get(`${nodeId} ${event}`)?.(data, invocation),
  );

  return {
    mounted,
    /** How the views of a kind are drawn: those with this key (of a file, this handler), or with "*" any. */
    define: (kind: string, key: string, draw: Draw): void => void drawings.set(`${kind} ${key}`, draw),
    panel(panelId: string, draw: Draw): void {
      drawings.set(`panel ${panelId}`, draw);
      client.send({ type: 'panel-register', panelId });
    },
  };
}

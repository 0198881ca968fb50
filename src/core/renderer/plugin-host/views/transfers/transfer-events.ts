/*
 * Turns drops, pastes and keyboard moves in one view into messages for the plugin. A paste or drop
 * comes in with its listener; its content is captured, judged against what that listener accepts
 * and, where refs are needed, minted before it is posted. Row moves are judged and sent at once,
 * without minting. The drag in progress lives in a module variable, so a drop in one view can
 * recognise a source in another. It is set on dragstart, and its owner clears it on dragend, on a
 * drop that reaches the document, or on disposal.
 */
import type { PluginViewTransferDelivery } from '#contracts/plugin-api/transfers/delivery.ts';
import {
  PLUGIN_VIEW_DOCUMENT_DRAG_TYPE,
  PLUGIN_VIEW_TRANSFER_HOST_REFUSALS,
} from '#contracts/plugin-api/transfers/vocabulary.ts';
import type { SurfaceWidget, ViewDragDeclaration, ViewSurface, ViewTransferEvent } from '../surface/contract.ts';
import { cutText } from '../surface/event-data.ts';
import { capturePluginViewTransfer, hasContent, type CapturedTransfer } from './capture.ts';
import {
  PLUGIN_VIEW_FILE_DRAG_TYPE,
  type MintedTransfer,
  type TransferBatch,
  type TransferSnapshotPlan,
  type TransferSourceBinding,
} from './contract.ts';
import {
  EXTERNAL_DROP,
  judgePluginViewDocument,
  judgePluginViewTransfer,
  pluginViewTransferNeedsMint,
  refusedPluginViewTransfer,
  SEALED_COPIES,
  withPluginViewTransferRefs,
  type DraggedDocumentSource,
  type TransferJudgement,
  type TransferManner,
} from './judgement.ts';
import { PluginViewReorderKeys } from './reorder-keys.ts';
import { judgePluginViewReorder, pluginViewReorderTarget, type DropListener } from './reorder.ts';

/**
 * Types whose content is read from the transfer object. An accepted type that is neither here nor
 * the document type is handled as a dragged row.
 */
const SYSTEM_DRAG_TYPES = new Set([PLUGIN_VIEW_FILE_DRAG_TYPE, 'text/plain', 'text/uri-list']);

export interface ViewTransferPorts {
  /**
   * May answer with a refusal. A rejection is also caught, and reaches the plugin as a lack of
   * capacity.
   */
  mintTransfer(batch: TransferBatch, plan: TransferSnapshotPlan): Promise<MintedTransfer>;
  /** The ceiling of the upload that a listener binds its files to. */
  readonly transferSourceBytes?: (binding: TransferSourceBinding) => number | undefined;
}

interface ActiveDrag {
  readonly owner: PluginViewTransferEvents;
  readonly pluginId: string;
  readonly node: Node;
  /** As it was when the drag started. */
  readonly declaration: ViewDragDeclaration;
}

/** One for the window. A drop believes this, and never what the transfer object says of its origin. */
let activeDrag: ActiveDrag | undefined;

/** Drops and pastes of one view. The plugin gets refs and refusals, never a path or the transfer object. */
export class PluginViewTransferEvents implements SurfaceWidget {
  readonly #surface: ViewSurface;
  readonly #ports: ViewTransferPorts;
  readonly #keys: PluginViewReorderKeys;
  /**
   * One abort takes off all three listeners that the constructor adds.
   */
  readonly #owner = new AbortController();

  constructor(surface: ViewSurface, ports: ViewTransferPorts) {
    this.#surface = surface;
    this.#ports = ports;
    const { root } = surface;
    const { signal } = this.#owner;
    // Capturing on the root means that an element inside the view can't hide the start by stopping
    // propagation.
    root.addEventListener('dragstart', ({ target }) => this.#startDrag(target), { capture: true, signal });
    root.addEventListener('dragend', () => this.#endDrag(), { capture: true, signal });
    // A source that a repaint removed never tells the root of its end.
    root.ownerDocument.addEventListener('drop', () => this.#endDrag(), { signal });
    this.#keys = new PluginViewReorderKeys(
      { root, dragOf: (node) => this.declarationOf(node), dropListenerOf: (node) => this.#dropListenerOf(node) },
      ({ nodeId, options }, data) => surface.ports.post(nodeId, 'drop', data, options.actionSlots),
    );
  }

  /**
   * Undefined once the surface is disposed, so a drag that outlives its view no longer matches its
   * declaration.
   */
  declarationOf(node: Node): ViewDragDeclaration | undefined {
    return this.#surface.disposed ? undefined : this.#surface.dragOf(node);
  }

  dragDeclared(element: HTMLElement, declaration: ViewDragDeclaration | undefined): void {
    this.#keys.declared(element, declaration);
  }

  afterApply(): void {
    this.#keys.afterApply();
  }

  /**
   * Always handles the event. With nothing captured the plugin still hears a plain paste, without
   * a transfer.
   */
  paste(event: ClipboardEvent, listener: ViewTransferEvent): boolean {
    const source = event.clipboardData;
    const { acceptDrag, acceptTransfer } = listener.options;
    // Stops the platform from inserting the content itself, but just for types the listener named.
    if (acceptDrag?.some((type) => source?.types.includes(type))) event.preventDefault();
    const text = source?.getData('text/plain') ?? '';
    // Only this copy of the text is cut. The capture below reads the clipboard again, so a text of
    // 70,000 characters gives a clipboardText of 65,536 and a transfer item with the whole text.
    const on = text === '' ? listener : { ...listener, data: { ...listener.data, clipboardText: cutText(text) } };
    const captured = capturePluginViewTransfer(source, acceptTransfer, 'paste');
    if (hasContent(captured)) this.#offer(captured, on, { kind: 'paste', gesture: 'keyboard' });
    else this.#surface.ports.post(on.nodeId, 'paste', on.data, on.options.actionSlots);
    return true;
  }

  /** False leaves the event to the surface, as a plain drop. */
  drop(event: DragEvent, on: ViewTransferEvent, acceptedType: string): boolean {
    const { acceptTransfer } = on.options;
    if (acceptedType === PLUGIN_VIEW_DOCUMENT_DRAG_TYPE) this.#dropDocument(on);
    else if (!SYSTEM_DRAG_TYPES.has(acceptedType)) {
      // Without this acceptance a row drag remains an ordinary drop, which the surface posts by
      // itself.
      if (!acceptTransfer?.types.includes('internal-reorder')) return false;
      this.#dropRow(event, on, acceptedType);
    } else {
      if (!event.dataTransfer) return false;
      const captured = capturePluginViewTransfer(event.dataTransfer, acceptTransfer, 'external-drop');
      // A plugin that takes none of the dropped files hears the refusal.
      if (acceptedType !== PLUGIN_VIEW_FILE_DRAG_TYPE && !hasContent(captured)) return false;
      this.#offer(captured, on, EXTERNAL_DROP);
    }
    return true;
  }

  dispose(): void {
    this.#owner.abort();
    this.#endDrag();
    this.#keys.dispose();
  }

  /**
   * Climbs from the element under the pointer to the nearest one with a drag declaration, the root
   * included.
   */
  #startDrag(target: EventTarget | null): void {
    const { root, ports } = this.#surface;
    // Cleared before the search, so dragging something undeclared can't be taken for the previous
    // drag.
    activeDrag = undefined;
    for (let node = target instanceof Node ? target : null; node && root.contains(node); node = node.parentNode) {
      const declaration = this.declarationOf(node);
      if (!declaration) continue;
      activeDrag = { owner: this, pluginId: ports.pluginId, node, declaration };
      return;
    }
  }

  #endDrag(): void {
    // Every view hears a drop that reaches the document, so one that doesn't own the drag must
    // leave it alone.
    if (activeDrag?.owner === this) activeDrag = undefined;
  }

  #dropListenerOf(node: Node): DropListener | undefined {
    const surface = this.#surface;
    const nodeId = surface.idOf(node);
    if (nodeId === undefined || !surface.listening(nodeId, 'drop')) return undefined;
    return {
      nodeId,
      options: surface.listenerOptions(nodeId, 'drop') ?? {},
      // A keyboard move has no drop event of its own; a blank one stands in so that the usual
      // event data can be built.
      dataFor: (element) => surface.eventData(new Event('drop'), element),
    };
  }

  #dropRow(event: DragEvent, on: ViewTransferEvent, dragType: string): void {
    const drag = activeDrag?.declaration.dragType === dragType ? activeDrag : undefined;
    const acceptance = on.options.acceptTransfer;
    // A drag from another view, or none of this type, counts as foreign. For an own row without a
    // reorder declaration the source is undefined, and no target is sought either.
    const source = drag?.owner === this ? drag.declaration.reorder : 'foreign';
    const target =
      drag && typeof source === 'object'
        ? pluginViewReorderTarget({
            listener: on.element,
            from: event.target,
            source: drag.node,
            zone: source.zone,
            acceptance,
            clientY: event.clientY,
            reorderOf: (node) => this.declarationOf(node)?.reorder,
          })
        : null;
    // False when no matching drag is known, so the dragged value is withheld then too.
    const isOwnPlugin = drag?.pluginId === this.#surface.ports.pluginId;
    const data = {
      ...on.data,
      ...(isOwnPlugin && { dragValue: cutText(event.dataTransfer?.getData(dragType) ?? '') }),
    };
    this.#send({ ...on, data }, judgePluginViewReorder({ acceptance, gesture: 'pointer', source, target }));
  }

  #dropDocument(on: ViewTransferEvent): void {
    const { delivery, text } = judgePluginViewDocument({
      acceptance: on.options.acceptTransfer,
      receiverPluginId: this.#surface.ports.pluginId,
      source: draggedDocument(),
    });
    // The text comes from the source's declaration, not from the drop event. A refused document
    // leaves the batch empty.
    const documents = text === undefined ? [] : [text];
    void this.#deliver(on, { delivery, plan: SEALED_COPIES, batch: { documents } });
  }

  #offer(captured: CapturedTransfer, on: ViewTransferEvent, manner: TransferManner): void {
    const { root } = this.#surface;
    const judgement = judgePluginViewTransfer(captured, {
      ...manner,
      acceptance: on.options.acceptTransfer,
      focused: root.contains(root.ownerDocument.activeElement),
      transferSourceBytes: this.#ports.transferSourceBytes,
    });
    void this.#deliver(on, judgement);
  }

  async #deliver(on: ViewTransferEvent, { delivery, plan, batch }: TransferJudgement): Promise<void> {
    // Nothing has been awaited yet, so a delivery without refs is posted before the event handler
    // returns.
    if (!plan || !pluginViewTransferNeedsMint(delivery)) return void this.#send(on, delivery);
    const minted = await this.#ports.mintTransfer(batch, plan).catch(() => null);
    if (!minted?.ok) {
      const refusal = minted?.refusal ?? PLUGIN_VIEW_TRANSFER_HOST_REFUSALS.capacity;
      return void this.#send(on, refusedPluginViewTransfer(delivery, refusal));
    }
    const transfer = withPluginViewTransferRefs(delivery, minted.refs, minted.sealed);
    // The view may have closed while the refs were minted. If the message isn't taken, nobody will
    // use them, so they are given back; otherwise bindCall ties them to the request.
    if (!this.#send(on, transfer, minted.bindCall)) minted.cancel();
  }

  /**
   * False when the surface is disposed or the post is not accepted. Anything but a paste,
   * reordering included, goes out as a drop.
   */
  #send(on: ViewTransferEvent, transfer: PluginViewTransferDelivery, bindCall?: (requestId: string) => void): boolean {
    const { ports, disposed } = this.#surface;
    const type = transfer.kind === 'paste' ? 'paste' : 'drop';
    return !disposed && ports.post(on.nodeId, type, { ...on.data, transfer }, on.options.actionSlots, bindCall);
  }
}

function draggedDocument(): DraggedDocumentSource {
  const document = activeDrag?.declaration.document;
  if (!activeDrag || !document) return 'undeclared';
  const { owner, node, declaration, pluginId } = activeDrag;
  // Compared by identity: a source that was declared again during the drag is stale even if the
  // new declaration has equal content.
  return node.isConnected && owner.declarationOf(node) === declaration ? { pluginId, document } : 'stale';
}

/**
 * A surface is the only code that makes, changes and removes the elements of one plugin view. What the window draws
 * there itself is a widget, which joins a surface when it is mounted (`ViewHostFacet.mounted`).
 */
import type { ActionSlotClass } from '#contracts/plugin-api/contracts/action-slots.ts';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginInlineDiffDecision } from '#contracts/plugin-api/views/inline-diff.ts';
import type { PluginViewEventData, PluginViewListenerOptions } from '#contracts/plugin-api/views/operations/events.ts';
import type {
  PluginViewComponentName,
  PluginViewComponentProps,
} from '#contracts/plugin-api/views/operations/host-components.ts';
import type { PluginViewOp, PluginViewOpName } from '#contracts/plugin-api/views/operations/operations.ts';
import type { PluginViewEventName } from '#contracts/plugin-api/workers/events.ts';
import type { PluginMessage } from '#contracts/plugin-api/workers/messages/table.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import type { EditorView } from '@codemirror/view';
import type { PluginSecretDraftStore } from '../../workers/secret-drafts/store.ts';

/**
 * Nothing: done. False: the view can't be drawn any more, and nothing is reported. Steps run to their end, under the
 * frame's budget, before the next operation. To refuse, throw an error with a short English reason.
 */
export type ViewOpResult = void | false | Steps<boolean | void>;

export type InlineDiffOutcome = NonNullable<PluginMessage<'view-event-result'>['inlineDiffOutcome']>;
export type ViewDragDeclaration = Omit<PluginViewOp<'drag'>, 'op' | 'id' | 'value'> & { readonly value: string };

/** In offsets of the text before any of the edits. */
export interface ViewTextEdit {
  readonly from: number;
  readonly to: number;
  readonly insert: string;
}

export interface OwnDocumentState {
  readonly text: string;
  readonly revision: number;
}

/** One of a view's own documents, for an embedded editor. */
export interface OwnDocumentBinding extends OwnDocumentState {
  readonly language: string;
  /** Answers the new revision; throws when the edits are refused. */
  apply(edits: readonly ViewTextEdit[], expectedRevision: number): number;
  current(): OwnDocumentState | null;
  subscribe(listener: (state: OwnDocumentState) => void): { dispose(): void };
}

export type EditorCompletions = Pick<PluginMessage<'editor-complete-result'>, 'from' | 'options'>;

/** An optional port that is absent refuses the operation that needs it. Facets give them by `surfacePorts`. */
export interface PluginViewSurfacePorts {
  readonly pluginId: string;
  readonly viewId: string;
  /**
   * Sends an event, and answers whether it went or waits its turn. `bindCall` gets the id of the dispatch, before the
   * message is posted.
   */
  post(
    nodeId: number,
    type: PluginViewEventName,
    data: PluginViewEventData,
    actionSlots?: readonly ActionSlotClass[],
    bindCall?: (requestId: string) => void,
  ): boolean;
  postDecision?(
    nodeId: number,
    decision: PluginInlineDiffDecision,
    actionSlots?: readonly ActionSlotClass[],
  ): Promise<InlineDiffOutcome>;
  onViolation(message: string): void;
  /** The person has just asked something of the plugin, so it may take the caret. */
  acting?(): boolean;
  readonly secretDrafts?: Pick<PluginSecretDraftStore, 'attach' | 'detach' | 'ref'>;
  readSensitiveLeaf?(ref: PluginRef, leaf: number): string | null;

  ownDocument?(ref: PluginRef): OwnDocumentBinding | null;

  completeEditor?(nodeId: number, text: string, pos: number, explicit: boolean): Promise<EditorCompletions | null>;
}

/** A "paste", or a "drop" of an accepted type, on its way to the plugin. */
export interface ViewTransferEvent {
  readonly nodeId: number;
  readonly element: HTMLElement;
  readonly data: PluginViewEventData;
  readonly options: PluginViewListenerOptions;
}

/** One kind of thing that the window draws or does in the nodes of a view. Each surface has its own. */
export interface SurfaceWidget {
  readonly ops?: { readonly [Name in PluginViewOpName]?: (op: PluginViewOp<Name>) => ViewOpResult };
  readonly components?: {
    readonly [Name in PluginViewComponentName]?: (
      nodeId: number,
      element: HTMLElement,
      props: PluginViewComponentProps<Name>,
    ) => ViewOpResult;
  };
  /** The node has gone, or its content is another's now. Called for every node, so most ids are unknown to it. */
  release?(nodeId: number, element: HTMLElement): void;
  /** A whole publication has been applied. */
  afterApply?(): void;
  listenerAdded?(nodeId: number, type: PluginViewEventName): void;
  /** The person changed this field; its input revision is counted already. */
  localInput?(nodeId: number): void;
  dragDeclared?(element: HTMLElement, declaration: ViewDragDeclaration | undefined): void;
  /** True when it sees to the posting. Neither is asked about a secret field. */
  paste?(event: ClipboardEvent, on: ViewTransferEvent): boolean;
  drop?(event: DragEvent, on: ViewTransferEvent, acceptedType: string): boolean;
  /** Before the surface releases its nodes. */
  dispose?(): void;
}

/** A surface, as its widgets and the view host's facets see it. */
export interface ViewSurface {
  /** Node 0. It scrolls, and its classes are the plugin's. */
  readonly root: HTMLElement;
  /** Every id attribute of the view is stored behind this and a hyphen. */
  readonly scope: string;
  readonly ports: PluginViewSurfacePorts;
  readonly disposed: boolean;
  join<Widget extends SurfaceWidget>(widget: Widget): Widget;

  /** Refuses an id that names no element. */
  element(nodeId: number): HTMLElement;
  node(nodeId: number): HTMLElement | Text | undefined;
  /** Undefined for what the window drew. */
  idOf(node: Node): number | undefined;
  /**
   * Makes the node's content the widget's, and does nothing when it is so already. Else the widget that had it is told
   * to `release`, the plugin's nodes below are retired except `kept`, and the element is emptied.
   */
  claim(nodeId: number, widget: SurfaceWidget, kept?: ReadonlySet<Node>): Steps;
  /** Releases the plugin's nodes below this one, except `kept` and what is below those. It removes no element. */
  retire(node: Node, includeRoot: boolean, kept?: ReadonlySet<Node>): Steps;

  listenerOptions(nodeId: number, type: PluginViewEventName): PluginViewListenerOptions | undefined;
  listening(nodeId: number, type: PluginViewEventName): boolean;
  /** Posts with the listener's action slots. False, and nothing goes, unless the node listens to the type. */
  emit(nodeId: number, type: PluginViewEventName, data: PluginViewEventData): boolean;
  /** What a listener on `element` would be told of the event. */
  eventData(event: Event, element: HTMLElement): PluginViewEventData;
  dragOf(node: Node): ViewDragDeclaration | undefined;
  /** How many times the person has changed the field. */
  inputRevision(element: Element): number;
  /** Whether the element is a field that is or was bound to a secret draft. */
  isSecret(element: EventTarget | null): boolean;
  /** Whether the plugin may hear of the event. */
  tells(event: Event): boolean;
  /** The embedded editor of a node. */
  editorView(nodeId: number): EditorView | undefined;
  /** The selected text of the view, without any protected leaf. */
  selectionText(): string;
  /** The inner size of an element, its place in the window, and its scroll figures. */
  measure(nodeId: number): Readonly<Record<string, number>>;
}

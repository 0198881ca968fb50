/** The operations by which a plugin draws a view. Each names its node by `id`, a number that the plugin chooses. */
import { isContributionId } from '../../contracts/identity.ts';
import { ownRow } from '../../contracts/own.ts';
import { isPluginOpaqueRef, isPluginRefHandle } from '../../contracts/refs.ts';
import { isSecretDraftHandle, isSecretDraftNormalization } from '../../secrets/drafts.ts';
import { isPluginSensitiveTextClass } from '../../secrets/refs.ts';
import { isPluginViewDragPairing } from '../../transfers/acceptance.ts';
import { isMediaType, isTransferLocalId } from '../../transfers/vocabulary.ts';
import { isBoolean, isNumber, isRecord, membersOf } from '../../workers/argument-primitives/primitives.ts';
import {
  distinct,
  either,
  having,
  listOf,
  nullable,
  oneOf,
  optional,
  recordOf,
  shape,
  text,
  textLike,
  wholeNumber,
  type AnyTest,
  type Flat,
  type Members,
  type Shaped,
  type Test,
  type Tested,
} from '../../workers/argument-primitives/shapes.ts';
import { isPluginViewEditorGrammar } from '../editor-grammar.ts';
import { isPluginViewCanvasCommand } from './canvas.ts';
import { hasListenerOptionsForm, isListenerOptions, isPluginViewEventName } from './events.ts';
import { hostComponentRefusal, isPluginViewHostComponent, type PluginViewHostComponent } from './host-components.ts';
import { PLUGIN_VIEW_LIMITS as LIMITS } from './limits.ts';
import * as markup from './markup.ts';
import {
  HOST_TEXT_SHAPE,
  isPluginViewSplitPane,
  isPluginViewTree,
  isPluginViewVisualProps,
} from './widget-properties.ts';

/** "plain" is coloured by the editor's `grammar`, if it has one. */
export const PLUGIN_VIEW_EDITOR_LANGUAGES = Object.freeze([
  'plain',
  'json',
  'yaml',
  'xml',
  'html',
  'css',
  'javascript',
  'typescript',
  'markdown',
  'sql',
  'shell',
] as const);

export const PLUGIN_VIEW_HIGHLIGHT_TAGS = Object.freeze([
  'keyword',
  'comment',
  'string',
  'number',
  'operator',
  'bracket',
  'variableName',
  'typeName',
  'propertyName',
  'literal',
  'atom',
  'invalid',
] as const);

export const PLUGIN_RESOURCE_TEXT_KINDS = Object.freeze(['plain', 'diff', 'markdown'] as const);

const { isViewNodeId } = markup;
const notRoot = wholeNumber(1);
const flag = optional(isBoolean);
const shortText = text(0, LIMITS.attributeLength);
const longText = text(0, LIMITS.textLength);
const editorText = text(0, LIMITS.editorLength);

function operation<const M extends Members>(members: M) {
  const check: AnyTest = shape({ op: () => true, id: isViewNodeId, ...members });
  return check as Test<Shaped<M> & { readonly id: number }>;
}

function isPropertyName(name: unknown): name is string {
  return ownRow<string>(markup.PLUGIN_VIEW_PROPERTIES, name) !== undefined;
}

export const isCreateEditorOp = having(
  operation({
    id: notRoot,
    language: oneOf(...PLUGIN_VIEW_EDITOR_LANGUAGES),
    /** The plugin's classes for kinds of token, beside the theme's colours. */
    highlight: recordOf(oneOf(...PLUGIN_VIEW_HIGHLIGHT_TAGS), markup.isClassList, PLUGIN_VIEW_HIGHLIGHT_TAGS.length),
    value: editorText,
    /** One of the view's own documents, which then gives the text. */
    document: optional(isPluginOpaqueRef),
    placeholder: optional(text(0, 128)),
    readOnly: flag,
    /** Chords such as "Mod-Enter" or "Ctrl+S", which reach the plugin as "keydown" and not the editor. */
    keys: optional(listOf(textLike(/^[A-Za-z0-9 +-]+$/, 64), 0, LIMITS.listenerKeys)),
    completion: flag,
    grammar: optional(isPluginViewEditorGrammar),
    /** The plugin hears "input" at every change, and "select" when only the caret moves. */
    changes: flag,
    caret: flag,
  }),
  ({ document, value }) => document === undefined || value === '',
);

function isHostComponentOp(value: unknown): value is { readonly id: number } & PluginViewHostComponent {
  const { op: _op, id, ...component } = membersOf(value);
  return isViewNodeId(id) && isPluginViewHostComponent(component);
}

type DragDocument = { readonly key: string; readonly text: string; readonly exportable?: boolean };

const OPERATIONS = {
  create: operation({ id: notRoot, tag: markup.isPluginViewTag }),
  'create-text': operation({ id: notRoot, text: longText }),
  'create-editor': isCreateEditorOp,
  /** Also moves a node. Without `before` it becomes the last child. */
  insert: operation({ id: notRoot, parent: isViewNodeId, before: optional(notRoot) }),
  /** The node and all below it; their ids are free again. */
  remove: operation({ id: notRoot }),
  /** Replaces the node's content; the ids below it are free again. */
  'set-text': operation({ text: longText }),
  attr: operation({
    name: either(
      markup.isPluginViewAttributeName,
      markup.isPluginViewScopedIdAttribute,
      markup.isPluginViewScopedIdListAttribute,
      markup.isPluginViewSvgAttribute,
    ),
    value: nullable(shortText),
  }),
  prop: operation({ name: isPropertyName, value: either(isNumber, isBoolean, shortText) }),
  listen: having(
    operation({ type: isPluginViewEventName, options: optional(hasListenerOptionsForm) }),
    ({ type, options = {} }) => isListenerOptions(options, type),
  ),
  unlisten: operation({ type: isPluginViewEventName }),
  focus: operation({}),
  'editor-focus': operation({}),
  'editor-set-text': operation({ text: editorText }),
  svg: operation({ svg: text(1, LIMITS.svgLength) }),
  canvas: operation({ commands: listOf(isPluginViewCanvasCommand, 0, LIMITS.canvasCommands) }),
  'host-component': isHostComponentOp,
  'split-pane': operation({ props: isPluginViewSplitPane }),
  tree: operation({ props: isPluginViewTree }),
  /** Null closes the visual. */
  visual: operation({ props: nullable(isPluginViewVisualProps) }),
  /** `requirements` are ids of the manifest's Markdown requirements. */
  markdown: operation({
    text: longText,
    requirements: optional(distinct(listOf(isContributionId, 0, LIMITS.markdownRequirements))),
  }),
  'resource-text': operation({ ref: isPluginOpaqueRef, kind: oneOf(...PLUGIN_RESOURCE_TEXT_KINDS) }),
  /** Shows a protected text that the plugin can't read. */
  'host-text': operation({
    ref: shape({
      handle: isPluginRefHandle,
      revision: isPluginRefHandle,
      present: isBoolean,
      class: isPluginSensitiveTextClass,
    }),
    leaf: wholeNumber(),
    ...HOST_TEXT_SHAPE,
  }),
  /** Binds a field to a secret draft; a null handle unbinds it. */
  secret: operation({ handle: nullable(isSecretDraftHandle), normalize: optional(isSecretDraftNormalization) }),
  /** What the node drags; nothing, with a null value. */
  drag: having(
    operation({
      dragType: isMediaType,
      value: nullable(shortText),
      reorder: optional(shape({ zone: isTransferLocalId, key: isTransferLocalId })),
      document: optional(isRecord as Test<object> as Test<DragDocument>),
    }),
    isPluginViewDragPairing,
  ),
};
const OPERATIONS_BY_NAME: Readonly<Record<string, AnyTest>> = OPERATIONS;

export type PluginViewOpName = keyof typeof OPERATIONS;
/** The operation of one kind, or of any. */
export type PluginViewOp<Name extends PluginViewOpName = PluginViewOpName> = Name extends unknown
  ? Flat<{ readonly op: Name } & Tested<(typeof OPERATIONS)[Name]>>
  : never;

export function isPluginViewOp(op: unknown): op is PluginViewOp {
  return isRecord(op) && ownRow(OPERATIONS_BY_NAME, op['op'])?.(op) === true;
}

/** Null for a valid batch. The reason may hold any text of the plugin, of any length. */
export function firstRefusedPluginViewOp(ops: unknown): string | null {
  if (!Array.isArray(ops)) return 'not a list of operations';
  if (ops.length > LIMITS.opsPerBatch) return `more than ${LIMITS.opsPerBatch} operations`;
  const index = ops.findIndex((op) => !isPluginViewOp(op));
  if (index < 0) return null;
  const refused = membersOf(ops[index]);
  const kind = typeof refused['op'] === 'string' ? refused['op'] : 'unknown';
  if (kind === 'host-component') return hostComponentRefusal(refused);
  const field = ['tag', 'name', 'type'].find((name) => typeof refused[name] === 'string');
  return field === undefined ? kind : `${kind} ${field}=${String(refused[field])}`;
}

export function isPluginViewOpBatch(ops: unknown): ops is readonly PluginViewOp[] {
  return firstRefusedPluginViewOp(ops) === null;
}

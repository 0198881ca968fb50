/** The inert language of nodes in which a plugin answers the Markdown preview. It never hands over markup. */
import { ownRow } from '../../contracts/own.ts';
import { isBoolean, isRecord, isString } from '../../workers/argument-primitives/primitives.ts';
import { oneOf, shape, text, textLike, wholeNumber, type Tested } from '../../workers/argument-primitives/shapes.ts';
import { PLUGIN_MARKDOWN_AST_LIMITS, PLUGIN_MARKDOWN_STAGING_LIMITS } from './limits.ts';

const MAX_CLASSES_LENGTH = 256;
const MAX_CLASS_TOKENS = 8;
const CLASS_TOKEN = /^[A-Za-z_][A-Za-z0-9_-]*$/;

/** The form of a name by which the highlighter is asked. One that it does not know is drawn as plain text. */
export const isPluginMarkdownCodeLanguage = textLike(/^[A-Za-z0-9][A-Za-z0-9_+#.-]*$/, 64);

const isLongText = text(0, PLUGIN_MARKDOWN_AST_LIMITS.textLength);
const isHandle = text(1, PLUGIN_MARKDOWN_STAGING_LIMITS.handleLength);

const LABEL = [text(0, 4096), 'be a text of at most 4096 characters'] as const;
const ADDRESS = [textLike(/^\P{Cc}*$/u, 4096), 'be an address of at most 4096 characters'] as const;
const KEY = [textLike(/^\P{Cc}+$/u, 512), 'be a key of 1 to 512 characters'] as const;
const FLAG = [isBoolean, 'be true or false'] as const;
const LINE = [wholeNumber(), 'be a line number'] as const;

/** Each field but `classes`: its test, and how "<type>.<field> must …" goes on when that fails. */
export const PLUGIN_MARKDOWN_FIELD_RULES = Object.freeze({
  value: [isLongText, `be a text of at most ${PLUGIN_MARKDOWN_AST_LIMITS.textLength} characters`],
  language: [isPluginMarkdownCodeLanguage, 'name a highlighter'],
  // The preview draws a level that it does not have as the first.
  level: [wholeNumber(), 'be a whole number'],
  align: [oneOf('left', 'center', 'right'), 'be left, center or right'],
  fold: [oneOf('open', 'closed'), 'be open or closed'],
  width: [wholeNumber(1, 16_384), 'be a width of 1 to 16384 pixels'],
  resource: [shape({ handle: isHandle, revision: isHandle }), 'be a staged resource'],
  glyph: [text(0, 32), 'be a text of at most 32 characters'],
  ordered: FLAG,
  header: FLAG,
  display: FLAG,
  checked: FLAG,
  kind: KEY,
  taskKey: KEY,
  previewKey: KEY,
  anchorId: KEY,
  title: LABEL,
  head: LABEL,
  alt: LABEL,
  target: ADDRESS,
  href: ADDRESS,
  source: ADDRESS,
  fromLine: LINE,
  toLine: LINE,
} as const);
type FieldRules = typeof PLUGIN_MARKDOWN_FIELD_RULES;
export type PluginMarkdownField = keyof FieldRules | 'classes';

/** A shape's first field is required when it is one of these. */
export const REQUIRED_FIRST: ReadonlySet<string> = new Set(['value', 'kind', 'target', 'href']);

export interface PluginMarkdownNodeShape {
  readonly fields: readonly PluginMarkdownField[];
  readonly children: boolean;
}

function leaf(...fields: PluginMarkdownField[]): PluginMarkdownNodeShape {
  return Object.freeze({ fields: Object.freeze([...fields, 'classes', 'anchorId'] as const), children: false });
}

function container(...fields: PluginMarkdownField[]): PluginMarkdownNodeShape {
  return Object.freeze({ ...leaf(...fields), children: true });
}

export const PLUGIN_MARKDOWN_NODE_SHAPES = Object.freeze({
  text: leaf('value'),
  break: leaf(),
  thematicBreak: leaf(),
  code: leaf('value', 'language'),
  codeBlock: leaf('value', 'language'),
  math: leaf('value', 'display'),
  transclusion: leaf('target', 'fromLine', 'toLine', 'head', 'title'),
  image: leaf('source', 'resource', 'alt', 'title', 'width'),
  heading: container('level'),
  list: container('ordered'),
  tableRow: container('header'),
  tableCell: container('align'),
  callout: container('kind', 'fold', 'glyph', 'title'),
  calloutTitle: container(),
  taskItem: container('checked', 'taskKey'),
  link: container('href', 'title', 'previewKey'),
  fragment: container(),
  paragraph: container(),
  blockquote: container(),
  emphasis: container(),
  strong: container(),
  strikethrough: container(),
  listItem: container(),
  table: container(),
});
export type PluginMarkdownNodeType = keyof typeof PLUGIN_MARKDOWN_NODE_SHAPES;

/** The elements of the kinds that are drawn as plain containers of their children. */
export const PLUGIN_MARKDOWN_CONTAINER_TAGS = Object.freeze({
  fragment: 'span',
  paragraph: 'p',
  blockquote: 'blockquote',
  emphasis: 'em',
  strong: 'strong',
  strikethrough: 'del',
  listItem: 'li',
  table: 'table',
  tableRow: 'tr',
} satisfies Partial<Record<PluginMarkdownNodeType, string>>);

/** The parts of a drawing that can be given classes. A kind that is not listed has "root" alone. */
export const PLUGIN_MARKDOWN_CLASS_PARTS: Readonly<Record<string, readonly string[]>> = Object.freeze({
  callout: ['root', 'kind', 'foldable', 'head', 'glyph', 'title', 'fold'],
  math: ['root', 'block', 'error'],
  taskItem: ['item', 'done', 'box'],
  transclusion: ['root', 'head', 'open', 'body'],
});

export interface PluginMarkdownNode extends NodeFields {
  readonly type: PluginMarkdownNodeType;
  /** Part → class tokens, parted by single blanks. */
  readonly classes?: Readonly<Record<string, string>>;
  readonly children?: readonly PluginMarkdownNode[];
}
type NodeFields = { readonly [Field in keyof FieldRules]?: Tested<FieldRules[Field][0]> };

export function classesIssue(type: string, value: unknown): string | null {
  if (!isRecord(value)) return `${type}.classes must name class tokens per part`;
  const parts = ownRow(PLUGIN_MARKDOWN_CLASS_PARTS, type) ?? ['root'];
  for (const [part, tokens] of Object.entries(value)) {
    if (!parts.includes(part)) return `${type}.classes has no part ${part}`;
    if (!areClassTokens(tokens)) return `${type}.classes.${part} must be class tokens`;
  }
  return null;
}

function areClassTokens(value: unknown): boolean {
  if (!isString(value, MAX_CLASSES_LENGTH)) return false;
  const tokens = value.split(' ');
  return tokens.length <= MAX_CLASS_TOKENS && tokens.every((token) => CLASS_TOKEN.test(token));
}

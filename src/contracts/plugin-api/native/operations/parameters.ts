/** The parameters of a command line: how each type is declared, which values it admits, and how they are spelled. */
import { ownRow } from '../../contracts/own.ts';
import { faultyField } from '../../packages/contributions/rows.ts';
import {
  isBoolean,
  isNonEmptyString,
  isRecord,
  isString,
  isWholeNumber,
  utf8TextWithin,
} from '../../workers/argument-primitives/primitives.ts';
import {
  distinct,
  either,
  listOf,
  oneOf,
  optional,
  textLike,
  wholeNumber,
  type Flat,
  type Members,
  type Shaped,
} from '../../workers/argument-primitives/shapes.ts';
import { isNativeLiteral, PLUGIN_LAUNCH_LIMITS as LIMITS } from './vocabulary.ts';

const MAX_LIST_ITEMS = LIMITS.argvTokens - LIMITS.argvSegments;

const integer = wholeNumber(Number.MIN_SAFE_INTEGER);
const listBounds = (most: number) => ({
  minItems: optional(wholeNumber(0, most)),
  maxItems: optional(wholeNumber(1, most)),
});
/** The empty text leaves the argument out. */
const flagText = either(isNativeLiteral, oneOf(''));

/** The types, each with the members that its declaration has besides. */
const TYPE_MEMBERS = {
  enum: { values: distinct(listOf(isNativeLiteral, 1, LIMITS.enumValues)) },
  integer: { min: integer, max: integer },
  boolean: { onTrue: flagText, onFalse: flagText },
  text: { maxLength: optional(wholeNumber(1, LIMITS.textLength)) },
  /** `exclude` lists texts that the value must not hold, such as the separators of what it is joined into. */
  value: {
    maxLength: optional(wholeNumber(1, LIMITS.pathLength)),
    exclude: optional(listOf(isNativeLiteral, 1, LIMITS.enumValues)),
  },
  prompt: { maxBytes: wholeNumber(1, LIMITS.promptBytes), maxLines: wholeNumber(1, LIMITS.promptBytes) },
  identifier: {},
  revision: {},
  'relative-path': {},
  operand: {},
  endpoint: {},
  'model-id': {},
  credential: {},
  url: {},
  'option-values': { option: isNativeLiteral, domain: oneOf('text', 'operand'), ...listBounds(LIMITS.optionValues) },
  'operand-list': listBounds(MAX_LIST_ITEMS),
  'relative-path-list': listBounds(MAX_LIST_ITEMS),
};
type Types = typeof TYPE_MEMBERS;

export type PluginLaunchParameter = {
  [Type in keyof Types]: Flat<
    { readonly name: string; readonly type: Type; readonly optional?: boolean } & Shaped<Types[Type]>
  >;
}[keyof Types];
type ListParameter = Extract<PluginLaunchParameter, { type: 'option-values' | 'operand-list' | 'relative-path-list' }>;

const COMMON_MEMBERS = { name: textLike(/^[a-z][A-Za-z0-9_-]*$/, 64), type: () => true, optional: optional(isBoolean) };

export function isListParameter(param: PluginLaunchParameter): param is ListParameter {
  return param.type === 'option-values' || param.type === 'operand-list' || param.type === 'relative-path-list';
}

function itemBounds({ type, minItems, maxItems }: ListParameter): [min: number, max: number] {
  return type === 'option-values'
    ? [minItems ?? 0, maxItems ?? LIMITS.optionValues]
    : [minItems ?? 1, maxItems ?? MAX_LIST_ITEMS];
}

/** Null, or the member of a declaration that is at fault. */
export function pluginLaunchParameterIssue(value: unknown): string | null {
  const members = isRecord(value) ? ownRow<Members>(TYPE_MEMBERS, value['type']) : undefined;
  if (!isRecord(value) || !members) return 'type';
  const field = faultyField(value, { ...COMMON_MEMBERS, ...members });
  if (field !== null) return field;
  const param = value as PluginLaunchParameter;
  if (param.type === 'integer') return param.min <= param.max ? null : 'max';
  if (!isListParameter(param)) return null;
  const [min, max] = itemBounds(param);
  return min <= max ? null : 'maxItems';
}

const CONTROL = /\p{Cc}/u;
const FORBIDDEN_IN_REVISION = /^-|\.\.|[\p{Cc}\s\\:?*[]/u;
const FORBIDDEN_IN_PROMPT = /^-|[^\P{Cc}\n\t]/u;
const ENDPOINT = /^(?:https?:\/\/)?[A-Za-z0-9][A-Za-z0-9.-]*(?::\d{1,5})?(?:\/[\w.~%+/:-]*)?$/;
const IPV6_ENDPOINT = /^(?:https?:\/\/)?\[[0-9A-Fa-f:.]{2,45}\](?::\d{1,5})?(?:\/[\w.~%+/:-]*)?$/;

const isIdentifier = textLike(/^(?!.*\.\.)\w[\w.:@/+-]*$/, LIMITS.identifierLength);
const isModelId = textLike(/^[A-Za-z0-9][\w.:@/+[\]-]*$/, 256);
const isCredential = textLike(/^[\x21-\x7e]+$/, LIMITS.tokenLength);
const isUrl = textLike(/^[A-Za-z][A-Za-z0-9+.-]*:\/\/[^\s\p{Cc}]+$/u, LIMITS.urlLength);
/** It follows its option, so it may begin with "-". */
const isOptionText = textLike(/^\P{Cc}+$/u, LIMITS.tokenLength);
/** No program can take it for an option. */
const isOperand = textLike(/^(?!-)\P{Cc}+$/u, LIMITS.pathLength);

export function isRelativePath(value: unknown): value is string {
  if (!isNonEmptyString(value, LIMITS.pathLength) || CONTROL.test(value) || /\\|^[A-Za-z]:/.test(value)) return false;
  return value.split('/').every((segment) => !['', '.', '..'].includes(segment));
}

export function isPrompt(
  value: unknown,
  param: { readonly maxBytes: number; readonly maxLines: number },
): value is string {
  if (!isNonEmptyString(value, LIMITS.promptBytes) || !value.isWellFormed() || FORBIDDEN_IN_PROMPT.test(value))
    return false;
  return utf8TextWithin(value, param.maxBytes) && value.split('\n').length <= param.maxLines;
}

/** A host with a port and a path at most: no user, query or character that a shell would read. */
export function isEndpoint(value: unknown): value is string {
  return isString(value, LIMITS.urlLength) && (ENDPOINT.test(value) || IPV6_ENDPOINT.test(value));
}

function admitsText(param: PluginLaunchParameter, value: string): boolean {
  switch (param.type) {
    case 'enum':
      return param.values.includes(value);
    case 'revision':
      return isNonEmptyString(value, LIMITS.revisionLength) && !FORBIDDEN_IN_REVISION.test(value);
    case 'relative-path':
      return isRelativePath(value);
    case 'text':
      return value.length <= (param.maxLength ?? LIMITS.textLength) && !value.includes('\0');
    case 'value':
      return (
        isOperand(value) &&
        value.length <= (param.maxLength ?? LIMITS.pathLength) &&
        !param.exclude?.some((excluded) => value.includes(excluded))
      );
    case 'operand':
      return isOperand(value);
    case 'prompt':
      return isPrompt(value, param);
    case 'endpoint':
      return isEndpoint(value);
    case 'model-id':
      return isModelId(value);
    case 'credential':
      return isCredential(value);
    case 'url':
      return isUrl(value);
    default:
      return isIdentifier(value);
  }
}

/** How the value of a parameter that is no list is spelled; null when it is not admitted. */
export function paramValueToken(param: PluginLaunchParameter, value: unknown): string | null {
  if (param.type === 'integer') return isWholeNumber(value, param.min, param.max) ? String(value) : null;
  if (param.type === 'boolean') return isBoolean(value) ? (value ? param.onTrue : param.onFalse) : null;
  return typeof value === 'string' && !isListParameter(param) && admitsText(param, value) ? value : null;
}
export const pluginLaunchParamValue = paramValueToken;

/** The arguments that a list becomes; null when it is not admitted. */
export function paramValueList(param: PluginLaunchParameter, value: unknown): string[] | null {
  if (!isListParameter(param)) return null;
  if (param.type !== 'option-values') {
    return listOf(param.type === 'operand-list' ? isOperand : isRelativePath, ...itemBounds(param))(value)
      ? [...value]
      : null;
  }
  const isList = listOf(param.domain === 'text' ? isOptionText : isOperand, ...itemBounds(param));
  return isList(value) ? value.flatMap((member) => [param.option, member]) : null;
}

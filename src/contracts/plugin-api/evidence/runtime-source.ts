/**
 * The record in which the workbench hands an assistant what it saw of a run, and the origin that ties the assistant's
 * answer to exactly that. `captureIdeRuntimeSource` in `core/shared/plugin-api` builds one.
 */
import { utf8Length } from '../../shared/json/utf8.ts';
import { isBoolean, isRecord } from '../workers/argument-primitives/primitives.ts';
import {
  having,
  listOf,
  nullable,
  oneOf,
  shape,
  textLike,
  wholeNumber,
  type Test,
} from '../workers/argument-primitives/shapes.ts';
import {
  IDE_RUNTIME_LIMITS,
  MAX_REDACTION_KIND_LENGTH,
  MAX_REDACTION_KINDS,
  MAX_RUNTIME_IDENTIFIER_LENGTH,
  MAX_RUNTIME_ORIGIN_BYTES,
} from './limits.ts';

export const IDE_RUNTIME_KINDS = Object.freeze([
  'task.output',
  'debug.stop',
  'profile.summary',
  'diagnostics.file',
  'test.result',
  'coverage.file',
] as const);
export type IdeRuntimeKind = (typeof IDE_RUNTIME_KINDS)[number];

export interface IdeRuntimeOrigin {
  readonly projectId: string;
  /** The run, session, configuration or action. */
  readonly identity: string;
  readonly revision: string;
  readonly frameId: string | null;
  readonly documents: readonly { readonly uri: string; readonly revision: string }[];
}

export type IdeRuntimeData =
  | null
  | boolean
  | number
  | string
  | readonly IdeRuntimeData[]
  | { readonly [key: string]: IdeRuntimeData };

export interface IdeRuntimeSource {
  readonly schemaVersion: 1;
  readonly kind: IdeRuntimeKind;
  readonly origin: IdeRuntimeOrigin;
  readonly data: IdeRuntimeData;
  /** The UTF-8 size of the JSON text of `data`. */
  readonly bytes: number;
  readonly truncated: boolean;
  readonly redactions: { readonly count: number; readonly kinds: readonly string[] };
}

const identifier = (max = MAX_RUNTIME_IDENTIFIER_LENGTH) => textLike(/^\P{Cc}+$/u, max);
const jsonBytes = (value: unknown) => utf8Length(JSON.stringify(value));

export const isIdeRuntimeKind = oneOf(...IDE_RUNTIME_KINDS);

export const isIdeRuntimeOrigin: Test<IdeRuntimeOrigin> = having(
  shape({
    projectId: identifier(),
    identity: identifier(),
    revision: identifier(),
    frameId: nullable(identifier()),
    documents: listOf(shape({ uri: identifier(), revision: identifier() }), 0, IDE_RUNTIME_LIMITS.documents),
  }),
  (origin) => jsonBytes(origin) <= MAX_RUNTIME_ORIGIN_BYTES,
);

/** Whether the evidence that an assistant was given is still the current one. The order of documents matters. */
export function sameIdeRuntimeOrigin(left: IdeRuntimeOrigin, right: IdeRuntimeOrigin): boolean {
  return (
    left.projectId === right.projectId &&
    left.identity === right.identity &&
    left.revision === right.revision &&
    left.frameId === right.frameId &&
    left.documents.length === right.documents.length &&
    left.documents.every(
      ({ uri, revision }, index) => uri === right.documents[index]?.uri && revision === right.documents[index].revision,
    )
  );
}

/** The keys of a list or record that has no more of them than a data tree may, a list's holes among them. */
function boundedKeys(container: object): readonly PropertyKey[] | null {
  if (Array.isArray(container)) {
    const fits = container.length <= IDE_RUNTIME_LIMITS.arrayItems + 1;
    return fits && Object.keys(container).length === container.length ? [...container.keys()] : null;
  }
  if (!isRecord(container)) return null;
  const keys = Reflect.ownKeys(container);
  return keys.length <= IDE_RUNTIME_LIMITS.objectItems + 1 ? keys : null;
}

/** It admits a margin above the limits, in which a capture may mark what it has cut or redacted. */
function isDataTree(root: unknown): root is IdeRuntimeData {
  const longest = 2 * IDE_RUNTIME_LIMITS.stringCharacters;
  const seen = new Set<object>();
  let values = 0;
  const admits = (value: unknown, depth: number): boolean => {
    values += 1;
    if (values > 2 * IDE_RUNTIME_LIMITS.items || depth > IDE_RUNTIME_LIMITS.depth + 1) return false;
    if (typeof value === 'string') return value.length <= longest;
    if (typeof value !== 'object') return typeof value === 'boolean' || Number.isFinite(value);
    if (value === null) return true;
    if (seen.has(value)) return false;
    seen.add(value);
    return (
      boundedKeys(value)?.every((key) => {
        if (typeof key === 'symbol' || String(key).length > longest) return false;
        // An accessor has no `value`, and an absent value is no data.
        return admits(Object.getOwnPropertyDescriptor(value, key)?.value, depth + 1);
      }) ?? false
    );
  };
  return admits(root, 0);
}

export const isIdeRuntimeSource: Test<IdeRuntimeSource> = having(
  shape({
    schemaVersion: oneOf(1),
    kind: isIdeRuntimeKind,
    origin: isIdeRuntimeOrigin,
    data: isDataTree,
    bytes: wholeNumber(0, IDE_RUNTIME_LIMITS.sourceBytes),
    truncated: isBoolean,
    redactions: shape({
      count: wholeNumber(),
      kinds: listOf(identifier(MAX_REDACTION_KIND_LENGTH), 0, MAX_REDACTION_KINDS),
    }),
  }),
  (source) => source.bytes === jsonBytes(source.data) && jsonBytes(source) <= IDE_RUNTIME_LIMITS.sourceBytes,
);

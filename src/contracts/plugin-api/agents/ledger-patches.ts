/** How a plugin's worker changes its ledger without sending it whole. What the result must be, the publish decides. */
import { inspectAiTaskGraph } from '../../shared/ai-tasks/graph.ts';
import { AGENT_LEDGER_WIRE_MAX_CHARS, TASK_LEDGER_LIMITS } from '../../shared/ai-tasks/ledger/limits.ts';
import { canonicalJson2 } from '../../shared/json/canonical.ts';
import { utf8Length } from '../../shared/json/utf8.ts';
import { isRecord, isWholeNumber } from '../../shared/records/members.ts';
import { WIRE_FORBIDDEN_KEYS } from '../workers/limits.ts';

export { AGENT_LEDGER_WIRE_MAX_CHARS };

export const AGENT_LEDGER_PATCH_LIMITS = Object.freeze({ operations: 1024, pathDepth: 32, nameChars: 256 });
const LIMITS = AGENT_LEDGER_PATCH_LIMITS;

type Path = readonly (string | number)[];

type Operation =
  | { readonly path: Path; readonly value: unknown }
  | { readonly path: Path; readonly at: number; readonly remove: number; readonly insert: string | readonly unknown[] };

/** One piece of a ledger's text. Half a character at its end would be lost on the way. */
export function isAgentLedgerWriteChunk(value: unknown): value is string {
  // The length is tested before the bytes are counted because it is cheap, and UTF-8 never takes
  // fewer bytes than a string has units. The byte count is still needed: 'ж' is one unit but two
  // bytes.
  return (
    typeof value === 'string' &&
    value !== '' &&
    value.length <= AGENT_LEDGER_WIRE_MAX_CHARS &&
    value.isWellFormed() &&
    utf8Length(value) <= AGENT_LEDGER_WIRE_MAX_CHARS
  );
}

function isStep(value: unknown): value is string | number {
  if (typeof value === 'string') return value.length <= LIMITS.nameChars && !WIRE_FORBIDDEN_KEYS.has(value);
  return isWholeNumber(value);
}

function isJsonValue(value: unknown): boolean {
  return inspectAiTaskGraph(value, AGENT_LEDGER_WIRE_MAX_CHARS, TASK_LEDGER_LIMITS.graph).ok;
}

function isOperation(value: unknown): value is Operation {
  if (!isRecord(value)) return false;
  const { path, at, remove, insert } = value;
  if (!Array.isArray(path) || path.length > LIMITS.pathDepth || !path.every(isStep)) return false;
  // The sorted names must match one of the two forms exactly, so an extra member or a mix of both
  // is refused. `applyAgentLedgerPatch` relies on this when it tells the forms apart by `value`
  // alone.
  const members = Object.keys(value).sort().join();
  if (members === 'path,value') return isJsonValue(value['value']);
  return (
    members === 'at,insert,path,remove' &&
    isWholeNumber(at) &&
    isWholeNumber(remove) &&
    (typeof insert === 'string' || Array.isArray(insert)) &&
    isJsonValue(insert)
  );
}

/**
 * Null stands for every kind of refusal, from wrong text to a single bad operation, so a patch is
 * taken whole or not at all.
 */
function parsePatch(encoded: unknown): readonly Operation[] | null {
  if (!isAgentLedgerWriteChunk(encoded)) return null;
  try {
    const operations: unknown = JSON.parse(encoded);
    return Array.isArray(operations) && operations.length <= LIMITS.operations && operations.every(isOperation)
      ? operations
      : null;
  } catch {
    return null;
  }
}

export function isAgentLedgerPatch(encoded: unknown): encoded is string {
  return parsePatch(encoded) !== null;
}

const INVALID = 'agent_ledger_patch_invalid';

/** A list or a record, once a step into it has been found there. */
type Container = Record<string | number, unknown>;

/**
 * A number steps only into a list and a string only to a record's own member, so 'length' or
 * 'toString' leads nowhere. Since the step must exist already, a path can't add anything: a list
 * grows by a splice, and a record gets a new member when its whole value is replaced.
 */
function containerWith(value: unknown, step: string | number): Container {
  const has =
    typeof step === 'number'
      ? Array.isArray(value) && step < value.length
      : isRecord(value) && Object.hasOwn(value, step);
  if (!has) throw new Error(INVALID);
  return value as Container;
}

/**
 * An empty path gives the document itself.
 */
function targetOf(document: unknown, path: Path): unknown {
  return path.reduce((value, step) => containerWith(value, step)[step], document);
}

function spliced(target: unknown, { at, remove, insert }: Extract<Operation, { at: number }>): unknown {
  const isFitting = typeof insert === 'string' ? typeof target === 'string' : Array.isArray(target);
  if (!isFitting) throw new Error(INVALID);
  const given = target as string | readonly unknown[];
  // `at` may equal the length, which appends. The first test keeps the difference in the second
  // from going below zero. For [1,2] with `at` 1 and `remove` 2, only one item is left, so it
  // throws.
  if (at > given.length || remove > given.length - at) throw new Error(INVALID);
  // Both branches build a new value and leave the target as it was; the caller puts the result in
  // its place. Positions in a text count UTF-16 units.
  if (typeof given === 'string') return given.slice(0, at) + (insert as string) + given.slice(at + remove);
  return [...given.slice(0, at), ...(insert as readonly unknown[]), ...given.slice(at + remove)];
}

/** The ledger after the patch, as its canonical text. Each operation finds what those before it have left. */
export function applyAgentLedgerPatch(base: string, encoded: string): string {
  const operations = base.length > AGENT_LEDGER_WIRE_MAX_CHARS ? null : parsePatch(encoded);
  if (!operations) throw new Error(INVALID);
  // The operations change this freshly parsed copy. If one of them throws, nothing is returned and
  // the caller's `base` is as before.
  let document: unknown = JSON.parse(base);
  for (const operation of operations) {
    const { path } = operation;
    // A splice is turned into a plain value first, so both forms are stored by the same step
    // below.
    const value = 'value' in operation ? operation.value : spliced(targetOf(document, path), operation);
    const last = path.at(-1);
    // Compared with undefined because 0 and the empty string are steps too. A text can't be
    // changed in place, so the value is set in the container that the path without its last step
    // leads to.
    if (last === undefined) document = value;
    else containerWith(targetOf(document, path.slice(0, -1)), last)[last] = value;
  }
  const result = `${canonicalJson2(document)}\n`;
  // The limit includes the closing line break and applies to the result, so a short patch can
  // still fail on a ledger that is almost full.
  if (result.length > AGENT_LEDGER_WIRE_MAX_CHARS || utf8Length(result) > AGENT_LEDGER_WIRE_MAX_CHARS) {
    throw new Error('ledger_limit_exceeded');
  }
  return result;
}

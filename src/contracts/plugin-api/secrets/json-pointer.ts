/** JSON pointers (RFC 6901) through records only: a list's elements and the whole document are never addressed. */
import { isKeptNumber } from '../../shared/json/kept-numbers.ts';
import { isRecord } from '../workers/argument-primitives/primitives.ts';

const MAX_POINTER_SEGMENTS = 16;

/** A record of parsed JSON, which a kept number only looks like. */
export function isJsonRecord(value: unknown): value is Record<string, unknown> {
  return isRecord(value) && !isKeptNumber(value);
}

/** The names on the way, unescaped; none for the whole document. */
export function pointerSegments(pointer: string): string[] {
  return pointer
    .split('/')
    .slice(1)
    .map((segment) => segment.replaceAll('~1', '/').replaceAll('~0', '~'));
}

function segmentsOf(pointer: unknown): string[] {
  return typeof pointer === 'string' && pointer.startsWith('/') ? pointerSegments(pointer) : [];
}

function walk(root: unknown, segments: readonly string[]): unknown {
  return segments.reduce(
    (value, name) => (isJsonRecord(value) && Object.hasOwn(value, name) ? value[name] : undefined),
    root,
  );
}

export function readJsonPointer(root: unknown, pointer: unknown): unknown {
  const segments = segmentsOf(pointer);
  return segments.length === 0 || segments.length > MAX_POINTER_SEGMENTS ? undefined : walk(root, segments);
}

/** Removes the member in place. A path that no longer exists is left as it is. */
export function dropJsonPointer(root: unknown, pointer: unknown): void {
  const segments = segmentsOf(pointer);
  const name = segments.pop();
  const parent = walk(root, segments);
  if (name !== undefined && isJsonRecord(parent)) Reflect.deleteProperty(parent, name);
}

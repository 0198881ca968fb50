import { tokenizeStrictJson, type StrictJsonLimits, type StrictJsonToken } from './strict-tokens.ts';
import { StrictJsonError } from './strict-error.ts';
import { utf8Length } from './utf8.ts';

/** The text of an input that must be JSON in plain UTF-8 of at most so many bytes. */
export function textOf(input: unknown, maxBytes: number): string {
  if (typeof input === 'string') {
    if (input.length > maxBytes || utf8Length(input) > maxBytes) throw new StrictJsonError('json_bytes_exceeded', 0);
    if (input.startsWith('\uFEFF')) throw new StrictJsonError('json_bom', 0);
    return input;
  }
  if (!(input instanceof Uint8Array)) throw new StrictJsonError('json_encoding', 0, 'not text or bytes');
  if (input.byteLength > maxBytes) throw new StrictJsonError('json_bytes_exceeded', 0);
  if (input[0] === 0xef && input[1] === 0xbb && input[2] === 0xbf) throw new StrictJsonError('json_bom', 0);
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(input);
  } catch {
    throw new StrictJsonError('json_encoding', 0, 'not UTF-8');
  }
}

type Container = unknown[] | Record<string, unknown>;

/** Builds the value of a token list. Records have no inherited members, so no key can reach any. */
export function project(tokens: readonly StrictJsonToken[]): unknown {
  const open: Container[] = [];
  let pendingKey: string | undefined;
  let root: unknown;

  const place = (value: unknown): void => {
    const container = open.at(-1);
    if (container === undefined) root = value;
    else if (Array.isArray(container)) container.push(value);
    else if (pendingKey === undefined) throw new StrictJsonError('json_syntax', 0, 'missing object key');
    else container[pendingKey] = value;
  };
  const enter = (container: Container): void => {
    place(container);
    open.push(container);
  };

  for (const [kind, payload] of tokens) {
    if (kind === 'k') pendingKey = payload as string;
    else if (kind === 'v') place(payload);
    else if (kind === '{') enter(Object.create(null) as Record<string, unknown>);
    else if (kind === '[') enter([]);
    else open.pop();
  }
  return root;
}

/**
 * Reads JSON from a source that is not trusted: within limits, without a key given twice, and into
 * records without inherited members. Every refusal is a `StrictJsonError`.
 */
export function parseStrictJson(input: unknown, limits: StrictJsonLimits): unknown {
  return project(tokenizeStrictJson(textOf(input, limits.maxBytes), limits));
}

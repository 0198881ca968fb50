/** Runs a projector over a tool's output. A node that meets a value of another type yields its empty form. */
import type { NativeProjectionContent, NativeProjectionRefusal } from '#contracts/plugin-api/native/results.ts';
import { isNumber, membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { isSensitiveFieldName, scrubText } from '#contracts/shared/boundary/scrub.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import type { PluginNativeProjector, ProjectorNode } from '#core/shared/plugin-api/native/projectors/descriptor.ts';
import { PLUGIN_NATIVE_PROJECTOR_LIMITS as LIMITS } from '#core/shared/plugin-api/native/projectors/limits.ts';
import { copyValue } from './copy.ts';
import { pluginNativeProjectorIssue } from './document-check.ts';
import { ProjectionRefusal, ProjectionRun, readPath, textOf, tooLarge } from './run.ts';

/**
 * The nodes that put a text into a protected set and leave only its index in the value.
 */
type LeafNode = Extract<ProjectorNode, { t: 'protected' | 'assignment' }>;

/**
 * Null means "not base64 of UTF-8 text", which differs from an empty text that decoded well.
 * Padding may be present or absent: it is stripped before decoding.
 */
function decodedBase64(value: unknown): string | null {
  if (typeof value !== 'string' || !/^[A-Za-z0-9+/]*={0,2}$/.test(value) || value.length % 4 === 1) return null;
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(
      Uint8Array.fromBase64(value.replaceAll('=', '')),
    );
  } catch {
    return null;
  }
}

/**
 * Puts the text into the node's set and answers what may be shown of it. A failed decoding still
 * protects an empty text, so that each leaf has an index.
 */
function leafOf(node: LeafNode, value: unknown, run: ProjectionRun, name = ''): object {
  const decoded = 'decode' in node && node.decode ? decodedBase64(value) : textOf(value, node.max);
  // Cuts after decoding, so `max` bounds the decoded text and not its base64 form. A null becomes
  // the empty text here.
  const text = textOf(decoded, node.max);
  return {
    leaf: run.protect(node.set, text),
    ...(node.flag && { credentialShaped: isSensitiveFieldName(name) || scrubText(text, {}) !== text }),
    ...(decoded === null && { decodeFailed: true }),
  };
}

/**
 * Only undefined is left out. A null stays, as the visible sign of an empty value.
 */
function recordOf(entries: readonly (readonly [string, unknown])[]): object {
  return Object.fromEntries(entries.filter(([, value]) => value !== undefined));
}

/** Undefined is "nothing": a record leaves the member out, and a list closes up. */
function apply(node: ProjectorNode, value: unknown, run: ProjectionRun): unknown {
  // A value that is no array counts as an empty list, so the list nodes below need no check of
  // their own.
  const items: readonly unknown[] = Array.isArray(value) ? value : [];
  switch (node.t) {
    case 'first':
      return items.length > 0 ? apply(node.node, items[0], run) : null;
    case 'optional':
      return value === undefined || value === null ? undefined : apply(node.node, value, run);
    case 'object':
      return recordOf(node.fields.map(([name, path, field]) => [name, apply(field, readPath(value, path), run)]));
    case 'text':
      return textOf(value, node.max);
    case 'number':
      return isNumber(value) ? value : null;
    case 'is':
      return value === node.value;
    case 'list':
      // The cut comes before the filter, so an item that yields nothing still uses up room. With a
      // `max` of 3 and five items, one of the first three being nothing, two remain and 2 are
      // counted as cut.
      return run
        .cut(items, node)
        .map((item) => apply(node.item, item, run))
        .filter((item) => item !== undefined);
    case 'entries':
      return run.cut(Object.entries(membersOf(value)), node).map(([key, member]) =>
        recordOf([
          [node.keyName, apply(node.key, key, run)],
          [node.valueName, apply(node.value, member, run)],
        ]),
      );
    case 'join':
      // An item without text still keeps its place between the separators.
      return items.map((item) => textOf(apply(node.item, item, run))).join(node.separator);
    case 'concat':
      return node.parts.map(([path, part]) => textOf(apply(part, readPath(value, path), run))).join(node.separator);
    case 'protected':
      return leafOf(node, value, run);
    case 'assignment': {
      // Without a separator nothing is known to be a name, so all of it is protected.
      const text = textOf(value, Infinity);
      // Searches the uncut text, so a long value can't hide the separator. Only the first one
      // splits: "A=b=c" gives the name "A" and the value "b=c".
      const at = text.indexOf(node.separator);
      const name = at < 0 ? '' : textOf(text.slice(0, at), node.nameMax);
      return { name, value: leafOf(node, at < 0 ? text : text.slice(at + node.separator.length), run, name) };
    }
    case 'entity': {
      // These texts leave through the run's entities. The value itself holds only the entity's
      // index.
      const hidden = Object.fromEntries(node.hidden.map(([name, path]) => [name, textOf(readPath(value, path))]));
      return {
        entity: run.addEntity({ kind: node.kind, displayName: textOf(readPath(value, node.displayName)), hidden }),
      };
    }
    case 'copy':
      return copyValue(node, value, run);
  }
}

/** The one value of a text, or none. */
function valuesOf(text: string): unknown[] {
  // The array tells a parsed null, which is a value, from a text that doesn't parse. It also lets
  // `flatMap` drop bad lines.
  try {
    return [JSON.parse(text)];
  } catch {
    return [];
  }
}

function parse({ format }: PluginNativeProjector, stdout: string): unknown {
  if (format === 'json') {
    const values = valuesOf(stdout);
    if (values.length === 0) throw new ProjectionRefusal('projection_malformed');
    return values[0];
  }
  // One piece above the limit is enough to prove an excess, without splitting the rest. Blank
  // lines count, since they are dropped only afterwards.
  const lines = stdout.split('\n', LIMITS.lines + 1);
  if (lines.length > LIMITS.lines) throw tooLarge();
  return lines
    .map((line) => line.trim())
    .filter(Boolean)
    .flatMap(valuesOf);
}

export function projectNativeOutput(
  projector: PluginNativeProjector,
  stdout: unknown,
): NativeProjectionContent | NativeProjectionRefusal {
  // Must come first: the run looks up sets and truncation names without checking that they are
  // declared.
  if (pluginNativeProjectorIssue(projector)) return { ok: false, code: 'projection_spec_invalid' };
  if (typeof stdout !== 'string') return { ok: false, code: 'projection_input_invalid' };
  try {
    if (utf8Length(stdout) > LIMITS.inputBytes) throw tooLarge();
    // A fresh run for each call, so that no protected text or count passes from one output to the
    // next.
    const run = new ProjectionRun(projector);
    const result = run.result(apply(projector.root, parse(projector, stdout), run));
    // Measures the whole result, so the allowance adds the room of full sets to that of the
    // output.
    if (utf8Length(JSON.stringify(result)) > LIMITS.outputBytes + LIMITS.sets * LIMITS.setBytes) throw tooLarge();
    return result;
  } catch (error) {
    // Only a refusal's message is a code. Another error's message might quote the output, so it is
    // replaced by a fixed code.
    return { ok: false, code: error instanceof ProjectionRefusal ? error.message : 'projection_failed' };
  }
}

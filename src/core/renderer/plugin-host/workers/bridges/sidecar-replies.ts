/** The texts of a sidecar's reply that its manifest calls sensitive. Its plugin gets refs that one view can show. */
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import { isJsonRecord, pointerSegments } from '#contracts/plugin-api/secrets/json-pointer.ts';
import type { SidecarResponse } from '#contracts/plugin-api/sidecars/answers.ts';
import type { PluginSidecarClassificationRow } from '#contracts/plugin-api/sidecars/classification.ts';
import { admittedPluginSidecarById } from '#contracts/plugin-api/sidecars/declarations.ts';
import { parseJsonKeepingNumbers } from '#contracts/shared/json/kept-numbers.ts';
import type { PluginRefRegistry } from '../../api/ref-registry.ts';
import { type OutputReservation, publishProtectedTexts } from './protected-texts.ts';

const ARRAY_INDEX = /^(?:0|[1-9]\d*)$/;

function invalid(detail: string): Error {
  return new Error(`sensitive_text_reply_invalid: ${detail}`);
}

export function sidecarSensitiveRows(
  manifest: unknown,
  sidecarId: string | undefined,
  operation: string | undefined,
): readonly PluginSidecarClassificationRow[] {
  const rows = sidecarId === undefined ? undefined : admittedPluginSidecarById(manifest, sidecarId)?.classification;
  return (rows ?? []).filter(
    (row) => row.class === 'sensitive-text' && row.position === 'value' && row.operation === operation,
  );
}

/** A copy of the tree with the leaf added at the pointer. In a list it is inserted, and replaces nothing. */
export function writeAt(root: unknown, pointer: string, leaf: unknown): unknown {
  function write(node: unknown, [segment = '', ...rest]: readonly string[]): unknown {
    if (Array.isArray(node)) {
      const index = Number(segment);
      if (!ARRAY_INDEX.test(segment) || index > node.length) throw invalid(segment);
      return rest.length === 0 ? node.toSpliced(index, 0, leaf) : node.toSpliced(index, 1, write(node[index], rest));
    }
    if (!isJsonRecord(node)) throw invalid('a sensitive pointer names no container');
    return { ...node, [segment]: rest.length === 0 ? leaf : write(ownRow(node, segment), rest) };
  }
  return write(root, pointerSegments(pointer));
}

function childOf(node: unknown, segment: string): unknown {
  if (Array.isArray(node)) return ARRAY_INDEX.test(segment) ? node[Number(segment)] : undefined;
  return isJsonRecord(node) ? ownRow(node, segment) : undefined;
}

function envelopeOf(body: string): Record<string, unknown> {
  try {
    const envelope = parseJsonKeepingNumbers(body);
    if (isJsonRecord(envelope) && (Object.hasOwn(envelope, 'value') || envelope['ok'] === false)) return envelope;
  } catch {
    // The parser's own message may quote the text.
  }
  throw invalid('the reply is no envelope');
}

/** A reply in which the texts can't be found is refused, not passed on. A text that is absent or null stays so. */
export function adoptSensitiveSidecarAnswer(
  rows: readonly PluginSidecarClassificationRow[],
  registry: PluginRefRegistry,
  output: OutputReservation,
  answer: SidecarResponse,
): SidecarResponse {
  const envelope = envelopeOf(answer.body);
  const found = rows.flatMap((row) => {
    const text = pointerSegments(row.pointer).reduce(childOf, envelope['value']);
    if (text === undefined || text === null) return [];
    if (typeof text !== 'string') throw invalid('a sensitive pointer names no text');
    return [{ row, text }];
  });
  const texts = found.map(({ row, text }) => ({ class: row.sensitiveClass, values: [text] }));
  const records = publishProtectedTexts(registry, output, 'sidecar-classified', texts);
  for (const [index, { row }] of found.entries()) {
    const segments = pointerSegments(row.pointer);
    const parent = segments.slice(0, -1).reduce(childOf, envelope['value']);
    if (Array.isArray(parent)) parent.splice(Number(segments.at(-1)), 1);
    envelope['value'] = writeAt(envelope['value'], row.pointer, records[index]!.dto);
  }
  return { ...answer, body: JSON.stringify(envelope) };
}

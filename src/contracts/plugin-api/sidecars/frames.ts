/** What of a sidecar's frames may leave the host. A frame that has to be judged and can't be is dropped. */
import { REDACTED } from '../../shared/boundary/scrub.ts';
import { parseJsonKeepingNumbers } from '../../shared/json/kept-numbers.ts';
import { utf8Length } from '../../shared/json/utf8.ts';
import { isCorrelationId } from '../native/child-frames.ts';
import { isJsonRecord, pointerSegments } from '../secrets/json-pointer.ts';
import { isRecord } from '../workers/argument-primitives/primitives.ts';
import type { PluginSidecarClassificationRow } from './classification.ts';
import { parseJsonObject } from './json-object.ts';
import { PLUGIN_SIDECAR_LIMITS } from './limits.ts';
import { type FrameOptions, pluginSidecarNativeText, rewriteNativeError, rewriteStrings } from './native-text.ts';
import { projectedValue } from './projections.ts';

type Rows = readonly PluginSidecarClassificationRow[];

/** In the place of a value: remove it. */
export const DROP = Symbol('drop');

/** Null, or why the line is no frame. */
export function pluginSidecarFrameIssue(
  line: unknown,
  { frameBytes }: { readonly frameBytes: number } = PLUGIN_SIDECAR_LIMITS,
): string | null {
  if (typeof line !== 'string') return 'a frame is text';
  if (line.length > frameBytes || utf8Length(line) > frameBytes) return `a frame is at most ${frameBytes} bytes`;
  try {
    return isRecord(JSON.parse(line)) ? null : 'a frame is a JSON object';
  } catch {
    return 'a frame is one line of JSON';
  }
}

/** A copy with `apply`'s answer at the place; the value itself where there is no such place. */
export function atPointer(root: unknown, segments: readonly string[], apply: (node: unknown) => unknown): unknown {
  const [name, ...rest] = segments;
  if (name === undefined) return apply(root);
  if (Array.isArray(root)) {
    if (name === 'length' || !Object.hasOwn(root, name)) return root;
    const index = Number(name);
    const member = atPointer(root[index], rest, apply);
    return member === DROP ? root.toSpliced(index, 1) : root.with(index, member);
  }
  if (!isJsonRecord(root) || !Object.hasOwn(root, name)) return root;
  const copy = { ...root, [name]: atPointer(root[name], rest, apply) };
  if (copy[name] === DROP) Reflect.deleteProperty(copy, name);
  return copy;
}

function rowsAt(rows: Rows, operation: unknown, position: string): Rows {
  return rows.filter((row) => row.operation === operation && row.position === position);
}

/** Each row works on what the one before it left. Sensitive text that the window turns into refs stays. */
function applied(value: unknown, rows: Rows, options: FrameOptions): unknown {
  const native = (text: string) => pluginSidecarNativeText(text, options);
  return rows.reduce((current, { position, pointer, class: kind }) => {
    const rewrite = position === 'error' ? rewriteNativeError : rewriteStrings;
    const changes: Partial<Record<typeof kind, (node: unknown) => unknown>> = {
      drop: () => DROP,
      'native-text': (node) => rewrite(node, native),
      ...(options.hidesSensitiveText && {
        'sensitive-text': (node) => (node === null || node === '' ? node : REDACTED),
      }),
    };
    const change = changes[kind];
    return current === DROP || !change ? current : atPointer(current, pointerSegments(pointer), change);
  }, value);
}

/** Null for a frame that is dropped, and for one too deep to walk. */
function rewritten(line: string, change: (frame: Record<string, unknown>) => Record<string, unknown>): string | null {
  try {
    const frame = change(parseJsonKeepingNumbers(line) as Record<string, unknown>);
    return Object.values(frame).includes(DROP) ? null : JSON.stringify(frame);
  } catch (error) {
    if (error instanceof RangeError) return null;
    throw error;
  }
}

/** The payload, perhaps rewritten; null when the event is dropped. */
export function classifyPluginSidecarEvent(
  event: string,
  payload: unknown,
  classification: Rows = [],
  options: FrameOptions = {},
): unknown {
  try {
    const result = applied(payload, rowsAt(classification, event, 'event'), options);
    return result === DROP ? null : result;
  } catch (error) {
    if (error instanceof RangeError) return null;
    throw error;
  }
}

/** The text to forward, or null to drop the frame. Anything but a text is answered as it is. */
export function classifyPluginSidecarFrame<Line>(
  line: Line,
  classification: Rows = [],
  options: FrameOptions = {},
): Line | string | null {
  if (typeof line !== 'string') return line;
  const rows: Rows = Array.isArray(classification) ? classification : [];
  const isMarked = line.includes('"error"') || line.includes('"sensitive"');
  if (rows.length === 0 && !isMarked) return line;
  const projects = rows.some((row) => row.class === 'projected-data');
  let frame: unknown;
  try {
    frame = JSON.parse(line);
  } catch {
    return isMarked || projects ? null : line;
  }
  if (!isRecord(frame)) return rows.length > 0 ? null : line;
  if ('ok' in frame && 'operation' in frame) return classifyPluginSidecarResponse(line, rows, options);
  if ('error' in frame || 'sensitive' in frame || projects) return null;
  const isEvent = 'stream' in frame && 'sequence' in frame && 'payload' in frame;
  const eventRows = isEvent ? rowsAt(rows, frame['stream'], 'event') : [];
  return eventRows.length === 0
    ? line
    : rewritten(line, (event) => ({ ...event, payload: applied(event['payload'], eventRows, options) }));
}

/** An error is native text, whether or not a row says so. */
export function classifyPluginSidecarResponse(line: string, rows: Rows, options: FrameOptions = {}): string | null {
  const frame = parseJsonObject(line);
  const operation = frame?.['operation'];
  if (!frame || typeof operation !== 'string' || 'sensitive' in frame) return null;
  const valueRows = rowsAt(rows, operation, 'value');
  const errorRows = rowsAt(rows, operation, 'error');
  const projector = valueRows.find((row) => row.class === 'projected-data')?.projector;
  if (projector) return projectedResponse(frame, projector);
  // Of a sidecar that projects, nothing gets out that its declaration has not spoken of.
  if (valueRows.length + errorRows.length === 0 && rows.some((row) => row.class === 'projected-data')) return null;
  if (valueRows.length === 0 && !('error' in frame)) return line;
  const scrubsWhole = errorRows.some((row) => row.class === 'native-text' && row.pointer === '');
  const wholeError: Rows = scrubsWhole ? [] : [{ operation, position: 'error', pointer: '', class: 'native-text' }];
  return rewritten(line, (response) => ({
    ...response,
    ...('value' in response && { value: applied(response['value'], valueRows, options) }),
    ...('error' in response && { error: applied(response['error'], [...errorRows, ...wholeError], options) }),
  }));
}

/** Built anew: a member beside the value could carry all that the projection leaves out. */
function projectedResponse(frame: Record<string, unknown>, projector: string): string | null {
  const { ok, operation, correlationId } = frame;
  const value = ok === true && !('error' in frame) ? projectedValue(projector, frame['value']) : null;
  if (value === null) return null;
  return JSON.stringify({
    ok,
    operation,
    correlationId: isCorrelationId(correlationId) ? correlationId : undefined,
    value,
  });
}

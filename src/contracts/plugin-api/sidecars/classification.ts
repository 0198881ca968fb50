/** A sidecar's declaration of what in its frames must be dropped, scrubbed, projected or hidden from its plugin. */
import { firstIssue, isListOfSize } from '../native/checks.ts';
import { isRepeat } from '../packages/contributions/rows.ts';
import { PLUGIN_SENSITIVE_TEXT_CLASSES, type PluginSensitiveTextClass } from '../secrets/refs.ts';
import { hasOnlyKeys, isRecord } from '../workers/argument-primitives/primitives.ts';
import { oneOf, textLike, type Tested } from '../workers/argument-primitives/shapes.ts';
import { isSidecarOperationId } from './call-operations.ts';
import { PLUGIN_SIDECAR_CLASSIFICATION_LIMITS as LIMITS } from './limits.ts';

export const PLUGIN_SIDECAR_SENSITIVE_CLASSES = PLUGIN_SENSITIVE_TEXT_CLASSES;

const isPosition = oneOf('value', 'error', 'event');
const isClass = oneOf('drop', 'native-text', 'projected-data', 'sensitive-text');
const isProjector = oneOf('copilot-usage@1', 'closed@1', 'codex-usage@2');
const isSensitiveClass = oneOf(...PLUGIN_SIDECAR_SENSITIVE_CLASSES);
/**
 * A JSON Pointer: empty, or segments that each open with a slash, with a tilde only as ~0 or ~1
 * and no control character. "/a~1b" passes; "a" and "/a~2" don't.
 */
const isPointer = textLike(/^(?:\/(?:[^~/\p{Cc}]|~[01])*)*$/u, LIMITS.pointerLength);

export interface PluginSidecarClassificationRow {
  /** For the position "event", the name of a stream. */
  readonly operation: string;
  readonly position: Tested<typeof isPosition>;
  /** Empty for the whole position. */
  readonly pointer: string;
  readonly class: Tested<typeof isClass>;
  readonly projector?: Tested<typeof isProjector>;
  readonly sensitiveClass?: PluginSensitiveTextClass;
}

const ROW_FIELDS = ['operation', 'position', 'pointer', 'class', 'projector', 'sensitiveClass'];

/** Null, or the key of the first issue. A sidecar needn't have the list. */
export function pluginSidecarClassificationIssue(value: unknown): string | null {
  // An absent list passes, but an empty one is refused: a list that is given must hold a row.
  if (value === undefined) return null;
  if (!isListOfSize(value, 1, LIMITS.positions)) return 'classification';
  const places = new Set<string>();
  const sensitive: string[] = [];
  const issue = firstIssue(value, (row) => {
    const malformed = rowIssue(row);
    if (malformed !== null) return malformed;
    const { operation, position, pointer, class: kind } = row as PluginSidecarClassificationRow;
    if (kind === 'sensitive-text') {
      sensitive.push(operation);
      // The row's own operation is already in `sensitive`, so a limit of n admits n rows and
      // refuses the next. This comes before the test for repeats, so a repeated row over the limit
      // is reported as "sensitive".
      if (sensitive.filter((name) => name === operation).length > LIMITS.sensitivePerOperation) return 'sensitive';
    }
    // Neither an operation id nor a position can hold a space, so the joined key stays unambiguous
    // even when the pointer has one.
    return isRepeat(places, `${operation} ${position} ${pointer}`) ? 'duplicate' : null;
  });
  if (issue !== null) return `classification.${issue}`;
  const rows = value as readonly PluginSidecarClassificationRow[];
  // An error could carry everything that the projection leaves out.
  const dropsError = (operation: string) =>
    rows.some(
      (row) => row.operation === operation && row.position === 'error' && row.pointer === '' && row.class === 'drop',
    );
  // Judged on the whole list, since the dropping row may stand before or after the projected one.
  // Dropping only "/message" of the error isn't enough.
  return rows.every((row) => row.class !== 'projected-data' || dropsError(row.operation))
    ? null
    : 'classification.error';
}

function rowIssue(row: unknown): string | null {
  if (!isRecord(row) || !hasOnlyKeys(row, ROW_FIELDS)) return 'row';
  const { operation, position, pointer, class: kind, projector, sensitiveClass } = row;
  if (!isSidecarOperationId(operation)) return 'operation';
  if (!isPosition(position)) return 'position';
  if (!isPointer(pointer)) return 'pointer';
  if (!isClass(kind)) return 'class';
  // `classifyPluginSidecarResponse` takes the projector from the value rows without looking at the
  // pointer, so a projected row must cover the whole value. A "drop" row with the projector
  // "closed@1" is refused.
  const projectorFits =
    kind === 'projected-data'
      ? position === 'value' && pointer === '' && isProjector(projector)
      : projector === undefined;
  if (!projectorFits) return 'projector';
  if (kind !== 'sensitive-text') return sensitiveClass === undefined ? null : 'sensitiveClass';
  // From here on the row is sensitive text, which must name a place below the value's root.
  if (position !== 'value' || pointer === '') return 'sensitive';
  return isSensitiveClass(sensitiveClass) ? null : 'sensitiveClass';
}

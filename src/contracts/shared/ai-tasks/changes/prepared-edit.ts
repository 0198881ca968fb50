/** An agent's change as texts, which the window shows as an ordinary edit. Host and window check it alike. */
import { utf8Length } from '../../json/utf8.ts';
import { hasExactKeys, isRecord } from '../../records/members.ts';
import { either, having, listOf, nullable, oneOf, shape, type Test, type Tested } from '../../records/shapes.ts';
import { isSha256, isSha256Digest } from '../values.ts';
import { isAgentChangePath } from './change-set.ts';
import { IDE_PREPARED_EDIT_BYTES, IDE_PREPARED_EDIT_FILES } from './limits.ts';

export const IDE_PREPARED_EDIT_FORMAT = 'ide.prepared-edit@1';

const isText: Test<string> = (value): value is string => typeof value === 'string';
/**
 * Accepts either spelling of a digest that the two tests know; the union is used for the files and
 * for the change set alike.
 */
const isDigest = either(isSha256, isSha256Digest);

const hasFileForm = shape({
  path: isAgentChangePath,
  kind: oneOf('create', 'replace', 'delete', 'rename'),
  from: nullable(isAgentChangePath),
  before: nullable(isText),
  after: nullable(isText),
  beforeDigest: nullable(isDigest),
  afterDigest: nullable(isDigest),
});

/**
 * Compares pairs of booleans, so each condition holds in both directions. "create" has only an
 * after text, "delete" only a before text, "replace" and "rename" have both, and a digest is there
 * exactly when its text is. An empty file is '' and not null, so it still needs its digest.
 */
const isPreparedFile = having(hasFileForm, ({ path, kind, from, before, after, beforeDigest, afterDigest }) => {
  return (
    (kind === 'rename' ? from !== null && from !== path : from === null) &&
    (before !== null) === (kind !== 'create') &&
    (after !== null) === (kind !== 'delete') &&
    (before === null) === (beforeDigest === null) &&
    (after === null) === (afterDigest === null)
  );
});
export type IdePreparedFile = Tested<typeof isPreparedFile>;

const hasForm = shape({
  schema: oneOf(IDE_PREPARED_EDIT_FORMAT),
  /** Of the change set. */
  artifactDigest: isDigest,
  files: listOf(isPreparedFile, 0, IDE_PREPARED_EDIT_FILES),
});
export type IdePreparedEdit = Tested<typeof hasForm>;

/**
 * The size limit applies to the whole edit as JSON in UTF-8, and is tested last, so that only a
 * value of the right form is written out. Anything thrown while the value is read counts as a
 * refusal.
 */
export function isIdePreparedEdit(value: unknown): value is IdePreparedEdit {
  try {
    return (
      isRecord(value) &&
      hasExactKeys(value, ['schema', 'artifactDigest', 'files']) &&
      hasForm(value) &&
      utf8Length(JSON.stringify(value)) <= IDE_PREPARED_EDIT_BYTES
    );
  } catch {
    return false;
  }
}

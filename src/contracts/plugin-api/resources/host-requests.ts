/** Requests to a database, a notebook kernel and a visual. Each is judged member by member, whatever its operation. */
import { isPluginOpaqueRef } from '../contracts/refs.ts';
import { isPluginVisualId } from '../views/visuals/declarations.ts';
import { PLUGIN_VISUAL_LIMITS } from '../views/visuals/limits.ts';
import { isRootRelativeLocation } from '../workers/argument-primitives/files.ts';
import { isBoolean, isNumber } from '../workers/argument-primitives/primitives.ts';
import {
  either,
  having,
  listOf,
  oneOf,
  optional,
  recordOf,
  shape,
  text,
  textLike,
  wholeNumber,
  type Tested,
} from '../workers/argument-primitives/shapes.ts';
import { isSecretRef } from '../secrets/refs.ts';

export const SQLITE_LIMITS = Object.freeze({
  sqlChars: 256 * 1024,
  /** Of one answer. */
  rows: 5000,
  /** Of one transaction. */
  statements: 1000,
  parameters: 2000,
  parameterChars: 1024 * 1024,
  /** Of one answer's rows, as JSON. */
  bytes: 4 * 1024 * 1024,
  /** Of one text or blob inside the engine. */
  valueBytes: 16 * 1024 * 1024,
  exportRows: 1_000_000,
  exportBytes: 64 * 1024 * 1024,
  /** Of one request, and of its wait for another connection's lock. */
  timeoutMs: 30_000,
  busyMs: 1000,
  /** Open for one installation. Each is a process. */
  databases: 8,
});

export const MAX_NOTEBOOK_SOURCE_LENGTH = 256 * 1024;
const MAX_NOTEBOOK_OFFSET = 10_000_000;

/** The resources that a render fills the visual's slots with. */
export const isRenderOptions = shape({
  resources: optional(recordOf(isPluginVisualId, isPluginOpaqueRef, PLUGIN_VISUAL_LIMITS.resourceSlots)),
});

const sessionId = textLike(/^[\w-]+$/, 128);
const statementText = text(0, SQLITE_LIMITS.sqlChars);
const bindableValues = optional(
  listOf(either(oneOf(null), isBoolean, isNumber, text(0, SQLITE_LIMITS.parameterChars)), 0, SQLITE_LIMITS.parameters),
);

/** The database's process checks each request with this again, without the `destination` that the host adds. */
export const isSqliteRequest = shape({
  connId: sessionId,
  operation: oneOf(
    'open',
    'create',
    'close',
    'query',
    'describe',
    'objects',
    'stats',
    'source',
    'transaction',
    'transactionControl',
    'explain',
    'backup',
    'export',
    'cancel',
  ),
  readOnly: isBoolean,
  forceReadOnly: optional(isBoolean),
  object: optional(text(0, 512)),
  sql: optional(statementText),
  params: bindableValues,
  maxRows: optional(wholeNumber(1, SQLITE_LIMITS.rows)),
  transactionId: optional(sessionId),
  action: optional(oneOf('begin', 'commit', 'rollback')),
  statements: optional(
    listOf(
      shape({ text: statementText, values: bindableValues, expectRows: optional(wholeNumber()) }),
      0,
      SQLITE_LIMITS.statements,
    ),
  ),
  backupPath: optional(isRootRelativeLocation),
  format: optional(oneOf('csv', 'json')),
});
export type SqliteRequest = Tested<typeof isSqliteRequest>;

/** What a database's process is told first, what it is asked, and what it answers. */
export interface SqliteInit {
  readonly file: string;
  readonly readOnly: boolean;
  /** The file may be created. */
  readonly create: boolean;
}
/** Where the engine writes first, in the mode of the same name. */
export function sqliteLogOf(file: string): string {
  return `${file}-wal`;
}
export type SqliteWorkerRequest = SqliteRequest & { readonly destination?: string | undefined };
export type SqliteAnswer =
  | { readonly id: number; readonly ok: true; readonly value: unknown }
  | { readonly id: number; readonly ok: false; readonly code: string };

/** A token belongs in `secret`, so the address has no place for one. */
const isServerUrl = having(text(1, 2048), (address) => {
  if (!URL.canParse(address) || /[?#]/.test(address)) return false;
  const { protocol, username, password } = new URL(address);
  return (protocol === 'http:' || protocol === 'https:') && username === '' && password === '';
});

export const isNotebookRequest = shape({
  id: sessionId,
  operation: oneOf(
    'discover',
    'start',
    'execute',
    'poll',
    'interrupt',
    'restart',
    'reconnect',
    'close',
    'variables',
    'table',
  ),
  kernel: optional(textLike(/^[\w.-]+$/, 128)),
  source: optional(text(0, MAX_NOTEBOOK_SOURCE_LENGTH)),
  server: optional(shape({ url: isServerUrl, secret: optional(isSecretRef) })),
  variable: optional(text(0, 128)),
  offset: optional(wholeNumber(0, MAX_NOTEBOOK_OFFSET)),
});
export type NotebookRequest = Tested<typeof isNotebookRequest>;

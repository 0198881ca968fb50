/** The process of one database. A malformed message means a broken host, and ends it. */
import { isAbsolute } from 'node:path';
import { isSqliteRequest } from '#contracts/plugin-api/resources/host-requests.ts';
import { isBoolean, isRecord, isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { startSqliteProgram } from './program.ts';

/**
 * Unset until a valid init arrives. That alone decides how a message is read, so init must come
 * first, and a second one is taken for a request.
 */
let program: ReturnType<typeof startSqliteProgram> | undefined;

function isPath(value: unknown): value is string {
  return typeof value === 'string' && isAbsolute(value) && !value.includes('\0');
}

function receive(message: unknown): void {
  if (!isRecord(message)) process.exit(1);
  const { type, file, readOnly, create, id, request } = message;
  if (!program) {
    if (type !== 'init' || !isPath(file) || !isBoolean(readOnly) || !isBoolean(create)) process.exit(1);
    program = startSqliteProgram({ file, readOnly, create }, (answer) => process.send?.(answer));
    return;
  }
  if (!isWholeNumber(id, 1) || !isRecord(request)) process.exit(1);
  // The shared check sees the request without its destination, which is tested here as an absolute
  // path and then put back. A missing one passes, and the operations that need it refuse later.
  const { destination, ...asked } = request;
  if (!isSqliteRequest(asked) || (destination !== undefined && !isPath(destination))) process.exit(1);
  program(id, { ...asked, destination });
}

process.on('message', receive);

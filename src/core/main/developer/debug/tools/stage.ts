/** A stage is a folder derived from an installed tool. It is built beside its place and never changed there. */
import { randomUUID } from 'node:crypto';
import { lstat, mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import { developerToolError } from '../../../language-services/packages/developer-tools.ts';

export interface StagePublication {
  readonly staging: string;
  readonly destination: string;
  readonly isValid: (folder: string) => boolean | Promise<boolean>;
  readonly createId?: () => string;
}

const MARKER_FILE = '.stage.json';
const MARKER_SCHEMA_VERSION = 1;

const remove = (folder: string): Promise<void> => rm(folder, { recursive: true, force: true });
const failed = (message: string, ...causes: unknown[]): Error =>
  developerToolError(
    'VORN_DEVTOOL_INSTALL_FAILED',
    message,
    causes.length > 0 ? new AggregateError(causes) : undefined,
  );

export function exists(entry: string): Promise<boolean> {
  return lstat(entry).then(
    () => true,
    () => false,
  );
}

/** Leaves the new stage, an equal one of another publisher, or what was there before. */
export async function publishDeveloperToolStage(publication: StagePublication): Promise<void> {
  const { staging, destination, isValid, createId = randomUUID } = publication;
  await mkdir(path.dirname(destination), { recursive: true });
  let backup: string | null = null;
  if (await exists(destination)) {
    if (await isValid(destination)) return await remove(staging);
    backup = `${destination}.rollback-${createId()}`;
    await rename(destination, backup);
  }
  const restore = (): Promise<void> => (backup === null ? Promise.resolve() : rename(backup, destination));

  try {
    await rename(staging, destination);
  } catch (error) {
    if (!(await Promise.try(isValid, destination).catch(() => false))) {
      if (await exists(destination)) throw error;
      await restore().catch((second: unknown) => {
        throw failed('Developer-tool stage publication and rollback both failed', error, second);
      });
      throw error;
    }
    await remove(staging);
    if (backup !== null) await remove(backup);
    return;
  }

  try {
    if (!(await isValid(destination))) throw failed('Published developer-tool stage failed validation');
  } catch (error) {
    await remove(destination)
      .then(restore)
      .catch((second: unknown) => {
        throw failed('Could not restore the previous developer-tool stage after validation failed', error, second);
      });
    throw error;
  }
  if (backup !== null) await remove(backup);
}

/** Builds a stage in a folder of its own and publishes it. A failure leaves nothing behind. */
export async function buildStage(
  { destination, isValid }: Pick<StagePublication, 'destination' | 'isValid'>,
  failure: string,
  build: (staging: string) => Promise<void>,
): Promise<void> {
  // Two windows of one process may begin in the same millisecond.
  const staging = `${destination}.staging-${process.pid}-${Date.now()}-${randomUUID().slice(0, 8)}`;
  try {
    await mkdir(staging, { recursive: true });
    await build(staging);
    await publishDeveloperToolStage({ staging, destination, isValid });
  } catch (error) {
    await remove(staging).catch(() => undefined);
    if (errorCode(error)?.startsWith('VORN_DEVTOOL_')) throw error;
    throw developerToolError('VORN_DEVTOOL_INSTALL_FAILED', failure, error);
  }
}

/** Notes what a stage was made from. */
export function writeMarker(folder: string, facts: object): Promise<void> {
  const marker = { schemaVersion: MARKER_SCHEMA_VERSION, ...facts };
  return writeFile(path.join(folder, MARKER_FILE), `${JSON.stringify(marker, null, 2)}\n`);
}

/** The marker of a stage that was made from exactly these, or null. */
export async function markerWith(folder: string, expected: object): Promise<Record<string, unknown> | null> {
  const marker = await readFile(path.join(folder, MARKER_FILE), 'utf8')
    .then((text): unknown => JSON.parse(text))
    .catch(() => null);
  const facts = Object.entries({ schemaVersion: MARKER_SCHEMA_VERSION, ...expected });
  return isPlainRecord(marker) && facts.every(([key, value]) => marker[key] === value) ? marker : null;
}

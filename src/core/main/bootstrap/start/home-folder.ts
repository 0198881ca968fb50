import { accessSync, constants, existsSync, mkdirSync } from 'node:fs';
import { userInfo } from 'node:os';
import path from 'node:path';
import { t } from '#contracts/shared/i18n/translation.ts';
import { relativeWithin } from '#core/shared/files/path-relation.ts';

/** What makes a start impossible and needs no stack: its message says what to do. */
export class StartRefusal extends Error {}

/** Without a home, the host and every program it starts would put their data wherever they happen to be. */
export function fallBackToAccountHome(environment: NodeJS.ProcessEnv): void {
  if (process.platform === 'win32' || path.isAbsolute(environment['HOME'] ?? '')) return;
  environment['HOME'] = accountHome();
}

/**
 * For the very start. The folder in which a terminal starts the application is mostly a project, and version managers
 * let such a folder decide what "python" is. Whatever is run without a folder of its own starts in the home.
 */
export function leaveFolderOfStart(home: string): void {
  try {
    process.chdir(home);
  } catch {
    // A home that is not there refuses the start later, with a sentence.
  }
}

function accountHome(): string {
  try {
    const { homedir } = userInfo();
    if (path.isAbsolute(homedir)) return homedir;
  } catch {
    // A container may run under a number that no account has.
  }
  throw new StartRefusal(t('app.noHome'));
}

/** Makes the folder for the application's data. A home is never made: it may be a disk that is not there yet. */
export function prepareUserData(home: string, userData: string): void {
  if (relativeWithin(home, userData) !== null && !existsSync(home)) {
    throw new StartRefusal(t('app.homeMissing', { path: home }));
  }
  try {
    mkdirSync(userData, { recursive: true, mode: 0o700 });
    accessSync(userData, constants.W_OK | constants.X_OK);
  } catch (error) {
    throw new StartRefusal(cannotWrite(userData, error as NodeJS.ErrnoException));
  }
}

const WRITE_REFUSALS = new Set(['EACCES', 'EPERM', 'EROFS', 'ENOSPC', 'EDQUOT']);

/** The one sentence for a failed start that the person can mend; undefined for a fault of the application. */
export function startRefusalOf(error: unknown): string | undefined {
  if (error instanceof StartRefusal) return error.message;
  const failure = error as NodeJS.ErrnoException | undefined;
  return failure?.path && WRITE_REFUSALS.has(failure.code ?? '') ? cannotWrite(failure.path, failure) : undefined;
}

function cannotWrite(target: string, { code = '' }: NodeJS.ErrnoException): string {
  return t('app.cannotWrite', { path: target, code });
}

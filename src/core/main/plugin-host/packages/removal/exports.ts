/** An export leaves the profile by one hard link: it is there whole or not at all, and never replaces a file. */
import { randomUUID } from 'node:crypto';
import { linkSync, mkdirSync, readdirSync, realpathSync, rmdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { t } from '#contracts/shared/i18n/translation.ts';
import { readRegularFileBoundedSync } from '../../../filesystem/reads/bounded-read.ts';
import { fsyncDirectory } from '../admission/cache/storage/private-tree.ts';
import { digestOf, look, succeeds, writeExactly } from './images.ts';
import { MAX_BUFFER_IMAGE_BYTES, MAX_SECRET_IMAGE_BYTES } from './limits.ts';
import { restrictPrivatePathAcl, verifyPrivatePathAcl } from './private-path-acl.ts';

const STAGED_IMAGE = 'image.json';

/** Outside the profile, below real directories, and absent or a regular file. Buffer exports obey it too. */
export function validSecretExportTarget(target: string, userDataDir: string): boolean {
  return succeeds(() => {
    if (!path.isAbsolute(target)) return false;
    const relative = path.relative(path.resolve(userDataDir), path.resolve(target));
    if (relative !== '..' && !relative.startsWith(`..${path.sep}`) && !path.isAbsolute(relative)) return false;
    for (let below = path.resolve(target); path.dirname(below) !== below; below = path.dirname(below)) {
      if (!look(path.dirname(below))?.isDirectory()) return false;
    }
    return look(target)?.isFile() ?? true;
  });
}

/**
 * The chosen file under its folder's real name. Throws a sentence for the person unless the export will work: once a
 * removal has begun, an export that can't be published would hold up every later change.
 */
export function provenExportTarget(chosen: string, userDataDir: string, otherExport?: string): string {
  const unusable = (cause?: unknown): Error => new Error(t('pluginErrors.exportUnusable', { file: chosen }), { cause });
  let target: string;
  try {
    target = path.join(realpathSync.native(path.dirname(chosen)), path.basename(chosen));
  } catch (error) {
    throw unusable(error);
  }
  if (target === otherExport || look(target)) throw new Error(t('pluginErrors.exportExists', { file: chosen }));
  if (!validSecretExportTarget(target, realpathSync.native(userDataDir))) throw unusable();
  const probe = temporaryBeside(target);
  try {
    writeFileSync(probe, '', { flag: 'wx', mode: 0o600 });
    linkSync(probe, target);
    rmSync(target);
  } catch (error) {
    throw unusable(error);
  } finally {
    if (look(probe)) rmSync(probe);
  }
  return target;
}

export function exactSecretExport(target: string, imageDigest: string, userDataDir: string): boolean {
  return succeeds(
    () =>
      validSecretExportTarget(target, userDataDir) &&
      hasDigest(target, imageDigest, MAX_SECRET_IMAGE_BYTES) &&
      verifyPrivatePathAcl(target),
  );
}

/** A failure leaves the staging directory, whose name follows from the arguments, for the next attempt. */
export function publishSecretExport(
  imagePath: string,
  target: string,
  imageDigest: string,
  userDataDir: string,
): boolean {
  return succeeds(() => {
    if (!validSecretExportTarget(target, userDataDir)) return false;
    const image = readRegularFileBoundedSync(imagePath, MAX_SECRET_IMAGE_BYTES);
    if (digestOf(image) !== imageDigest) return false;
    const name = `.vorn-secret-export-${digestOf([imagePath, target, imageDigest].join('\0')).slice(0, 32)}`;
    const staging = path.join(path.dirname(target), name);
    const staged = path.join(staging, STAGED_IMAGE);
    if (!look(staging)) mkdirSync(staging, { mode: 0o700 });
    if (!look(staging)?.isDirectory() || !restrictPrivatePathAcl(staging)) return false;
    if (!stageImage(staging, image)) return false;
    // After a crash behind the link the file has two names, and no access list is read of such a one.
    if (!isSameFile(staged, target) && !restrictPrivatePathAcl(staged)) return false;
    if (!hasDigest(staged, imageDigest, MAX_SECRET_IMAGE_BYTES)) return false;
    if (!look(target)) linkSync(staged, target);
    const isPublished = isSameFile(staged, target)
      ? validSecretExportTarget(target, userDataDir)
      : exactSecretExport(target, imageDigest, userDataDir);
    if (!isPublished) return false;
    rmSync(staged);
    rmdirSync(staging);
    fsyncDirectory(path.dirname(target));
    return true;
  });
}

export function exactBufferExport(target: string, imageDigest: string): boolean {
  return hasDigest(target, imageDigest, MAX_BUFFER_IMAGE_BYTES);
}

export function publishBufferExport(imagePath: string, target: string, imageDigest: string): boolean {
  if (look(target)) return exactBufferExport(target, imageDigest);
  const temporary = temporaryBeside(target);
  try {
    writeExactly(temporary, readRegularFileBoundedSync(imagePath, MAX_BUFFER_IMAGE_BYTES));
    linkSync(temporary, target);
  } finally {
    rmSync(temporary, { force: true });
  }
  fsyncDirectory(path.dirname(target));
  return exactBufferExport(target, imageDigest);
}

/** False when the directory holds anything that is not ours. */
function stageImage(staging: string, image: Buffer): boolean {
  const names = readdirSync(staging);
  const interrupted = names.filter((name) => /^\.vorn-write-.*\.tmp$/.test(name));
  if (names.some((name) => name !== STAGED_IMAGE && !interrupted.includes(name))) return false;
  for (const name of interrupted) rmSync(path.join(staging, name));
  if (!names.includes(STAGED_IMAGE)) writeExactly(path.join(staging, STAGED_IMAGE), image);
  return true;
}

function temporaryBeside(target: string): string {
  return path.join(path.dirname(target), `.vorn-buffer-export-${process.pid}-${randomUUID()}.tmp`);
}

function hasDigest(file: string, digest: string, maxBytes: number): boolean {
  return look(file)?.isFile() === true && digestOf(readRegularFileBoundedSync(file, maxBytes)) === digest;
}

function isSameFile(first: string, second: string): boolean {
  const [one, other] = [look(first), look(second)];
  return !!one && !!other && other.isFile() && one.dev === other.dev && one.ino === other.ino;
}

/** The folders beside the installed packages in which a package is assembled or to which one steps aside. */
import { lstatSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs';
import path from 'node:path';
import { isPluginId } from '#contracts/plugin-api/contracts/identity.ts';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { nowCalls, runNow } from '../../../../filesystem/durable/file-calls.ts';
import { PRIVATE_DIRECTORY_MODE } from '../../../../filesystem/durable/limits.ts';
import { renameWithRetryNow } from '../../../../filesystem/durable/publication.ts';
import { nonce, PLUGIN_STAGING_RE } from '../../admission/cache/storage/layout.ts';
import type { WorkingDirectory } from '../../updates/rules/collection.ts';
import type { PluginInstallDisk, PluginInstallRecord } from '../contract.ts';
import { MAX_SET_MEMBERS } from '../limits.ts';
import { installRefusal } from '../refusals.ts';

type Ending = '.tmp' | '.old';

export function freshWorkingPath(pluginsDir: string, pluginId: string, ending: Ending): string {
  return path.join(pluginsDir, `.${pluginId}-${nonce(8)}${ending}`);
}

export function isWorkingPathOf(
  pluginsDir: string,
  pluginId: string,
  candidate: unknown,
  ending: Ending | '',
  pattern = PLUGIN_STAGING_RE,
): boolean {
  if (typeof candidate !== 'string') return false;
  const { dir, base } = path.parse(path.resolve(candidate));
  const isNamed = base.startsWith(`.${pluginId}-`) && base.endsWith(ending) && pattern.test(base);
  return isNamed && dir === path.resolve(pluginsDir);
}

export function validPluginRollbackSet(
  pluginsDir: string,
  members: readonly unknown[],
  pattern = PLUGIN_STAGING_RE,
): boolean {
  const seen = new Set<string>();
  const isMember = (member: unknown): boolean => {
    if (!isPlainRecord(member)) return false;
    const { pluginId, target, staging, retired } = member;
    if (!isPluginId(pluginId) || seen.has(pluginId) || typeof target !== 'string') return false;
    seen.add(pluginId);
    return (
      path.resolve(target) === path.resolve(pluginsDir, pluginId) &&
      isWorkingPathOf(pluginsDir, pluginId, staging, '.tmp', pattern) &&
      isWorkingPathOf(pluginsDir, pluginId, retired, '.old', pattern)
    );
  };
  return members.length <= MAX_SET_MEMBERS && members.every(isMember);
}

/** Hands `collect` every working folder with the claim that an open operation has on it. */
export function collectPluginWorkingDirectories<Answer>(
  pluginsDir: string,
  pending: readonly PluginInstallRecord[],
  pattern: RegExp,
  collect: (leftovers: readonly WorkingDirectory[]) => readonly Answer[],
): readonly Answer[] {
  let names: string[];
  try {
    names = readdirSync(pluginsDir);
  } catch {
    return [];
  }
  const claims = pending.flatMap((record) => [record, ...(record.members ?? [])]);
  const describe = (name: string): WorkingDirectory => {
    const folder = path.join(pluginsDir, name);
    const claim = (['staging', 'retired'] as const).find((role) => claims.some((each) => each[role] === folder));
    return { path: folder, revision: statSync(folder, { throwIfNoEntry: false })?.mtimeMs ?? 0, claim: claim ?? null };
  };
  return collect(names.filter((name) => pattern.test(name)).map(describe));
}

/** Through a link, a path of the journal would name somebody else's folder. */
export function assertPluginRecoveryPathParents(start: string): void {
  for (let current = path.resolve(start); ; current = path.dirname(current)) {
    let isSound = false;
    try {
      isSound = lstatSync(current, { throwIfNoEntry: false })?.isDirectory() ?? true;
    } catch {
      // A file stands where a folder above it should.
    }
    if (!isSound) throw installRefusal('plugin_install_recovery_path_refused');
    if (path.dirname(current) === current) return;
  }
}

/** A link that leads nowhere is there too. */
export function isPresent(entry: string): boolean {
  return lstatSync(entry, { throwIfNoEntry: false }) !== undefined;
}

/** When it answers, a crash no longer undoes the move. */
export function moveFolder(from: string, to: string): void {
  runNow(renameWithRetryNow(nowCalls, from, to, {}));
  for (const folder of new Set([path.dirname(to), path.dirname(from)])) void nowCalls.flushDirectory(folder);
}

export function removeFolder(folder: string): void {
  rmSync(folder, { recursive: true, force: true });
}

/** Moves aside what an uninstall keeps, and deletes the rest. Repeating it finishes what was interrupted. */
export function removeUninstalledFiles({ target, kept = [], owned }: PluginInstallRecord): void {
  for (const { from, to } of kept.filter((move) => isPresent(move.from))) {
    mkdirSync(path.dirname(to), { recursive: true, mode: PRIVATE_DIRECTORY_MODE });
    moveFolder(from, to);
  }
  for (const entry of [target, ...owned].filter(isPresent)) {
    removeFolder(entry);
    void nowCalls.flushDirectory(path.dirname(entry));
  }
}

/** A step that fails is reported, and the journal sees from the disk that it did. */
export function pluginInstallDisk(pluginsDir: string, report: (line: string) => void): PluginInstallDisk {
  const attempt = (folder: string, step: () => void): boolean => {
    try {
      step();
      return true;
    } catch (error) {
      report(`${path.basename(folder)} is still there: ${String(error)}`);
      return false;
    }
  };
  return {
    exists: isPresent,
    remove: (folder) => void attempt(folder, () => removeFolder(folder)),
    restore: (retired, target) => attempt(retired, () => moveFolder(retired, target)),
    validRollbackSet: (members) => validPluginRollbackSet(pluginsDir, members),
  };
}

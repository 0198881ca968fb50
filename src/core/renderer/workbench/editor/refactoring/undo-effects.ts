/*
 * Takes back the effects of an applied edit, as far as the files still are as it left them. The
 * effects are first replayed in thought to learn what should stand at each path now, and that is
 * compared with the disk and the editors. Differences spread to whole effects, the person is asked
 * when just a part can be undone, and the rest is reversed from the newest to the oldest. Effects
 * that could not be reversed are answered as remaining, so that the caller can keep them. Paths
 * are compared in comparable form throughout.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { mapWithConcurrency } from '#core/shared/lifecycle/map-with-concurrency.ts';
import { retargetPath } from '#core/shared/files/moved-path.ts';
import { normalizeEol } from '#core/shared/text/line-endings.ts';
import { READS_AT_ONCE } from '../find/limits.ts';
import { currentFileBaseline, isSavedAs } from './baselines.ts';
import type { Ask, DiskFile, FileBaseline, TouchedFile, WorkspaceEffect, WorkspaceReviewWriter } from './contract.ts';
import { canRestore, restoreSnapshot } from './file-edits.ts';
import { STEPS_PER_NOTICE } from './limits.ts';
import { removeMadeFolders } from './made-folders.ts';
import { reverseResourceEffect } from './resource-effects.ts';
import { foldersAbove, isWithin, TouchedPaths } from './touched-paths.ts';
import { reverseWholeEntry } from './whole-entries.ts';

export interface UndoneEffects {
  readonly outcome: 'undone' | 'conflict' | 'cancelled';
  /** What is still in force. */
  readonly remaining: readonly WorkspaceEffect[];
}

/** Takes back what an edit did, as far as nobody changed the files since. The person decides about a part. */
export async function undoWorkspaceEffects(
  writer: WorkspaceReviewWriter,
  effects: readonly WorkspaceEffect[],
  ask: Ask,
): Promise<UndoneEffects> {
  const expected = expectedEnd(writer, effects);
  const conflicts = new TouchedPaths();
  // Revisions of intact files that no editor holds. They are handed on to the reversal, which
  // gives them to restoreSnapshot.
  const seen = new Map<string, string>();
  await mapWithConcurrency([...expected], READS_AT_ONCE, async ([key, { path, entry, isAsLeft }]) => {
    if (entry !== undefined) {
      // A failed look gives undefined, which is neither 'folder' nor null and so counts as a
      // conflict.
      const found = await writer.entryAt(path).catch(() => undefined);
      if (found !== entry) conflicts.add(key);
      return;
    }
    // A file that can't be read counts as absent, so it conflicts wherever a text is expected.
    const present = await currentFileBaseline(writer, path).catch(() => null);
    if (!isAsLeft(present, path)) conflicts.add(key);
    else if (present && writer.editorsForPath(path).length === 0) seen.set(key, present.disk.revision);
  });
  // Taken before the conflicts spread: the person is shown the paths that really differ, and each
  // key is still one of the expected ones.
  const changed = [...conflicts].map((key) => expected.get(key)!.path);
  spreadConflicts(writer, effects, conflicts);
  const intact = effects.filter((effect) => !pathsOf(writer, effect).some((key) => conflicts.touch(key)));
  if (changed.length > 0) {
    // With nothing left to undo there is no question to ask.
    if (intact.length === 0) return { outcome: 'conflict', remaining: effects };
    const answer = await ask({
      title: t('refactorPreview.partialTitle', { count: changed.length, total: expected.size }),
      details: changed.join('\n'),
      options: [{ id: 'undo-rest', label: t('refactorPreview.undoRest', { count: intact.length }) }],
      dismissId: 'cancel',
      dismissLabel: t('refactorPreview.keepAsIs'),
    });
    if (answer !== 'undo-rest') return { outcome: 'cancelled', remaining: effects };
  }
  const reversed = await writer.whileFilesChange(() => reverseWorkspaceEffects(writer, intact, seen));
  // Filtering the original list keeps the remaining effects in the order in which they were
  // applied, which a later undo relies on.
  const remaining = effects.filter((effect) => !reversed.has(effect));
  return { outcome: remaining.length > 0 ? 'conflict' : 'undone', remaining };
}

/** Takes back effects, the newest first. Where one fails, older ones on the same files stay too. */
export async function reverseWorkspaceEffects(
  writer: WorkspaceReviewWriter,
  effects: readonly WorkspaceEffect[],
  /** The revisions of files that were just seen as the effects left them, by comparable path. */
  seen: ReadonlyMap<string, string> = new Map(),
): Promise<ReadonlySet<WorkspaceEffect>> {
  const reversed = new Set<WorkspaceEffect>();
  const blocked = new TouchedPaths();
  const untouched = new Map(seen);
  // Newest first, because a later effect builds on earlier ones: a file that was edited and then
  // renamed must get its old name back before its text is restored at that path.
  for (const [index, effect] of effects.toReversed().entries()) {
    if (index > 0 && index % STEPS_PER_NOTICE === 0) {
      // At index 50 of 200 effects this tells 25 percent.
      writer.notify(t('refactorPreview.undoing', { percent: Math.floor((100 * index) / effects.length) }));
    }
    const paths = pathsOf(writer, effect);
    if (paths.some((key) => blocked.touch(key))) continue;
    try {
      // A text effect has exactly one path, so the first key is its file.
      if (effect.kind === 'text') await restoreSnapshot(writer, effect.file, untouched.get(paths[0]!));
      else if (effect.kind === 'resource') await reverseResourceEffect(writer, effect);
      else await reverseWholeEntry(writer, effect);
      // Comes after the reversal, since until then the folders still hold what the effect put
      // there.
      if ('madeFolders' in effect) await removeMadeFolders(writer, effect.madeFolders);
      reversed.add(effect);
      // The file has just changed, so the revision seen earlier no longer fits it and must not
      // serve an older effect.
      for (const key of paths) untouched.delete(key);
    } catch (error) {
      console.error('[refactoring] a change could not be taken back:', error);
      // The error ends here: effects on other files are still taken back.
      for (const key of paths) blocked.add(key);
    }
  }
  if (blocked.size > 0) {
    writer.notify(t('refactorPreview.notTakenBack', { count: blocked.size, files: [...blocked].join(', ') }), true);
  }
  return reversed;
}

/** Every file that effects touched, for the list of what can be taken back. */
export function touchedFiles(
  writer: WorkspaceReviewWriter,
  effects: readonly WorkspaceEffect[],
): readonly TouchedFile[] {
  const files = new Map<string, TouchedFile>();
  for (const effect of effects) {
    // A rename is listed under its new path. Several effects on one file give one entry.
    const filePath = placesOf(effect).at(-1)!;
    files.set(writer.comparablePath(filePath), { filePath });
  }
  return [...files.values()];
}

interface Expectation {
  readonly path: string;
  /** Where only this counts: what stands there, or null for nothing. */
  readonly entry?: 'folder' | null;
  /**
   * Gets the path as an argument because a later folder move may have carried the expectation
   * elsewhere.
   */
  readonly isAsLeft: (present: FileBaseline | null, path: string) => boolean;
  /** The text there, for a rename that moves it on. */
  readonly text: string | null;
}

/** What must stand at each touched path for everything to be as the effects left it. */
function expectedEnd(
  writer: WorkspaceReviewWriter,
  effects: readonly WorkspaceEffect[],
): ReadonlyMap<string, Expectation> {
  const expected = new Map<string, Expectation>();
  const expect = (path: string, text: string | null, isAsLeft: Expectation['isAsLeft']): void => {
    expected.set(writer.comparablePath(path), { path, text, isAsLeft });
  };
  const expectEntry = (path: string, entry: 'folder' | null): void => {
    // The check is a mere filler: where an entry is given, the comparison ends before it would be
    // called.
    expected.set(writer.comparablePath(path), { path, entry, text: null, isAsLeft: () => true });
  };
  /** What was put into a folder that had moved or gone made it anew. */
  const expectFoldersOf = (path: string): void => {
    // After /p/b was removed, creating /p/b/2 brings the folder back, so nothing may demand any
    // longer that /p/b is absent.
    for (const key of foldersAbove(writer.comparablePath(path))) {
      if (expected.get(key)?.entry === null) expected.delete(key);
    }
  };
  for (const effect of effects) {
    if (effect.kind === 'text') {
      const { file } = effect;
      expect(file.filePath, file.after, (present, filePath) => canRestore(writer, { ...file, filePath }, present));
    } else if (effect.kind === 'resource') {
      const { request, after } = effect;
      const { path, newPath } = request;
      // Must be read before the old path is overwritten below. If a.txt was edited to 'y' and then
      // renamed to b.txt, 'y' is expected at b.txt, not the content of the snapshot.
      const moved = newPath === undefined ? undefined : expected.get(writer.comparablePath(path))?.text;
      if (newPath !== undefined) expect(path, null, (present) => present === null);
      const text = moved ?? after?.content ?? null;
      expect(newPath ?? path, text, (present) => isFile(present, after, text));
      expectFoldersOf(newPath ?? path);
    } else {
      const from = writer.comparablePath(effect.path);
      const inside = [...expected].filter(([key]) => isWithin(key, from));
      // Expectations inside a folder that moved or went no longer hold at their old paths. A move
      // puts them back under the new ones, with their checks unchanged.
      for (const [key] of inside) expected.delete(key);
      if (effect.kind === 'move') {
        for (const [, expectation] of inside) {
          const path = retargetPath(expectation.path, effect.path, effect.newPath);
          expected.set(writer.comparablePath(path), { ...expectation, path });
        }
        expectEntry(effect.newPath, 'folder');
        expectFoldersOf(effect.newPath);
      }
      expectEntry(effect.path, null);
    }
  }
  return expected;
}

function isFile(present: FileBaseline | null, left: DiskFile | null, text: string | null): boolean {
  // When a side is missing, the file is as it was left only if nothing was left and nothing is
  // there.
  if (!present || !left || text === null) return present === null && left === null;
  const isSame = present.disk.revision === left.revision || isSavedAs(present, left);
  // Compared with plain line feeds, so 'a\r\nb' in the effect matches 'a\nb' here.
  return isSame && present.content === normalizeEol(text, 'lf');
}

/** An effect is taken back whole or not at all: what touches a changed file draws its other files in. */
function spreadConflicts(
  writer: WorkspaceReviewWriter,
  effects: readonly WorkspaceEffect[],
  conflicts: TouchedPaths,
): void {
  // Repeats until a pass adds nothing, since a later effect can draw in an earlier one. With a
  // renamed to b, b renamed to c and a conflict at c, the first pass adds b, the second a, and the
  // third ends it. The start at -1 makes sure of one pass.
  for (let size = -1; size !== conflicts.size;) {
    size = conflicts.size;
    for (const effect of effects) {
      const paths = pathsOf(writer, effect);
      if (paths.some((key) => conflicts.touch(key))) for (const key of paths) conflicts.add(key);
    }
  }
}

function pathsOf(writer: WorkspaceReviewWriter, effect: WorkspaceEffect): readonly string[] {
  return placesOf(effect).map((path) => writer.comparablePath(path));
}

/** The last one is where the effect left something, or removed it. */
function placesOf(effect: WorkspaceEffect): readonly string[] {
  if (effect.kind === 'text') return [effect.file.filePath];
  // A removal has no newPath, so the null in front stands; a move's own value replaces it.
  const { path, newPath = null } = effect.kind === 'resource' ? effect.request : { newPath: null, ...effect };
  return newPath === null ? [path] : [path, newPath];
}

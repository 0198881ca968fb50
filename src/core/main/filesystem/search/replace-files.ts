/*
 * Replaces matches in the files below a root, one file after another, and tells each outcome
 * through `report`, so the returned null carries nothing. The walk yields directories, `onlyPaths`
 * narrows them, the reader turns them into texts, and `rewrite` writes those that changed. A
 * failure in one file is reported and the loop goes on, while a pattern that doesn't compile or a
 * stopped task ends it.
 */
import { isUtf8 } from 'node:buffer';
import type { ReplaceAnswer } from '#contracts/shared/channels/search.ts';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { replaceTextBounded } from '#core/shared/files/text-replacement.ts';
import { literalMatcher } from '#core/shared/files/text-search.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { isInsideFsPath, normalizeFsPath } from '../../platform/paths/comparable-path.ts';
import { realPathOrParent } from '../../platform/paths/real-path.ts';
import { atomicWriteTextFile } from '../durable/atomic-write.ts';
import { assertUnprotected } from '../effects/write-protection.ts';
import { changedFileError } from '../file-errors.ts';
import { readAuthorizedFileBounded } from '../reads/authorized-read.ts';
import type { Authorize } from '../reads/read-control.ts';
import { MAX_FILE_BYTES } from './limits.ts';
import type { TaskOf } from './messages.ts';
import { TaskControl } from './task-control.ts';
import { type TextFile, TextFileReader } from './text-files.ts';
import {
  compileWalkOptions,
  type DirectoryFiles,
  type WalkBudget,
  walkCandidatePaths,
  type WalkOptions,
} from './walk.ts';

/**
 * Replaces text in the files below a root and reports what became of each that matches. A file that
 * changed since it was read, or that isn't UTF-8 throughout, is left as it is and told as a failure,
 * and so is a text that couldn't be looked at.
 */
export async function replaceInFiles(task: TaskOf<'replace'>, report: (file: ReplaceAnswer) => void): Promise<null> {
  const { root, query, opts, policy } = task;
  if (query === '') return null;
  setLanguage(task.language);
  const fail = (path: string, error: unknown): void =>
    report({ changedFiles: 0, replacements: 0, failures: [{ path, error: failureText(error) }] });
  let matcher: RegExp;
  let options: WalkOptions;
  try {
    matcher = literalMatcher(query, opts);
    options = compileWalkOptions(root, opts, policy);
  } catch (error) {
    fail(root, error);
    return null;
  }

  const control = new TaskControl(task.control);
  const authorize = insideOf(root);
  const reader = new TextFileReader(fail);
  // When particular paths were asked for, places that the walk leaves out are not reported, as
  // they may have nothing to do with those paths.
  const budget: WalkBudget = { stopped: false, leftOut: opts.onlyPaths?.length ? undefined : fail };
  for (const directory of onlyPaths(walkCandidatePaths(root, options, budget), opts.onlyPaths)) {
    for (const file of reader.read(directory)) {
      if (control.isStopped) return null;
      try {
        const replaced = replaceTextBounded(file.text, matcher, task.replacement, opts.regex ?? false);
        // Compares texts instead of counting matches: replacing "a" by "a" neither writes the file
        // nor reports it as changed.
        if (replaced.text === file.text) continue;
        // A refused write ends the whole task. Once one is granted, `endWrite` has to follow even
        // if `rewrite` rejects, hence the `finally`; the error then reaches the catch below and is
        // told for this file.
        if (!control.beginWrite()) return null;
        await rewrite(file, replaced.text, authorize).finally(() => control.endWrite());
        report({ changedFiles: 1, replacements: replaced.replacements, failures: [] });
      } catch (error) {
        fail(file.path, error);
      }
    }
  }
  // Closes with what concerns the whole walk. The counts are zero because each changed file has
  // already been reported, and a receiver that adds them up would count it twice.
  report({
    changedFiles: 0,
    replacements: 0,
    failures: [],
    ...(reader.tooLarge > 0 ? { skippedLargeFiles: reader.tooLarge } : {}),
    ...(budget.stopped ? { truncated: true } : {}),
  });
  return null;
}

async function rewrite({ path, text, bytes }: TextFile, replaced: string, authorize: Authorize): Promise<void> {
  if (!isUtf8(bytes)) throw new Error('The file is not UTF-8 text');
  assertUnprotected(path, path);
  const original = Buffer.from(bytes);
  // Keeps leading bytes that are not part of the text, such as a byte order mark: 13 bytes whose
  // text encodes to 10 leave the first 3. The subtraction relies on the UTF-8 check above, since
  // invalid bytes decode to replacement characters of another length.
  const mark = original.subarray(0, original.length - Buffer.byteLength(text));
  await atomicWriteTextFile(path, Buffer.concat([mark, Buffer.from(replaced)]), {
    authorize,
    async verifyPublish() {
      // The replacement was computed from the bytes read earlier, so a file that differs by now
      // must not be overwritten with it.
      const current = await readAuthorizedFileBounded(path, authorize, MAX_FILE_BYTES);
      if (!current.bytes.equals(original)) throw changedFileError(path);
    },
  });
}

/**
 * Resolves the root once but every path anew at each call, so that a link that has come to lead
 * outside the root is refused.
 */
function insideOf(root: string): Authorize {
  const realRoot = realPathOrParent(root);
  return (path) => {
    const realPath = realPathOrParent(path);
    if (!isInsideFsPath(realPath, realRoot)) throw changedFileError(path);
    return realPath;
  };
}

function* onlyPaths(
  directories: Iterable<DirectoryFiles>,
  paths: readonly string[] = [],
): Generator<DirectoryFiles, void, void> {
  // An empty set means no restriction, so leaving out the paths and passing an empty list both let
  // every directory through.
  const allowed = new Set(paths.map(normalizeFsPath));
  for (const files of directories) {
    if (allowed.size === 0) yield files;
    else {
      const names = files.names.filter((name) => allowed.has(normalizeFsPath(`${files.shownAs}/${name}`)));
      if (names.length > 0) yield { ...files, names };
    }
  }
}

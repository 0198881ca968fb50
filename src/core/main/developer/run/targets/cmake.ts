/*
 * Finds the executable that a C or C++ source file is built into. A compilation database answers
 * first; without an answer there, the outermost CMake project is located, its configured build
 * directories are collected, and replyMatches reads the File API reply of each. A reply leads from
 * index to codemodel to target files, and the matches of the directories are merged by target
 * name. One ReadBudget is passed through the whole lookup, so the directories draw on the same
 * sum. A lookup succeeds only when one target name remains and one of its artifacts exists.
 */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { buildDirectories } from './cmake-presets.ts';
import { resolveCompileCommandTarget } from './compile-commands.ts';
import { boundedPath, type CppRunTarget, noTarget } from './cpp-target.ts';
import {
  MAX_CMAKE_CODEMODEL_BYTES,
  MAX_CMAKE_CONFIGURATIONS,
  MAX_CMAKE_INDEX_BYTES,
  MAX_CMAKE_INDEX_OBJECTS,
  MAX_CMAKE_TARGET_ARTIFACTS,
  MAX_CMAKE_TARGET_BYTES,
  MAX_CMAKE_TARGET_READ_BYTES,
  MAX_CMAKE_TARGET_SOURCES,
  MAX_CMAKE_TARGETS,
} from './limits.ts';
import { type LanguageRunProjectFs, parseProjectJson } from './project-fs.ts';

/** The bytes of target files that one lookup may still read. */
export interface ReadBudget {
  /**
   * Lowered in place by replyMatches, so the caller must pass the same object for every directory
   * of a lookup.
   */
  remaining: number;
}

interface Codemodel {
  readonly source: string;
  readonly build: string;
  readonly targetFiles: readonly string[];
}

/**
 * Serves both as a failure code and as the mark by which replyMatches tells a reply it can't read
 * from null, which means no reply at all.
 */
const UNUSABLE = 'run_start_failed';

/**
 * The program that the project builds from a C or C++ file, by its compilation database or else by CMake's replies.
 * Runs and writes nothing. Throws only when the replies are larger than one lookup may read.
 */
export function resolveCMakeRunTarget(project: LanguageRunProjectFs, file: string): CppRunTarget {
  const compiled = resolveCompileCommandTarget(project, file);
  if (compiled) return compiled;
  const holding = (name: string) => (directory: string) => project.file(project.path.join(directory, name)) !== null;
  // Ancestors run from the nearest upwards, so the last match is the outermost project. For
  // /p/lib/a.c with a CMakeLists.txt in both /p/lib and /p this gives /p, since a subdirectory is
  // usually configured as part of the whole.
  const sourceDir = project.ancestors(file).findLast(holding('CMakeLists.txt'));
  if (sourceDir === undefined) return noTarget('cpp-build-system-missing');
  const isConfigured = holding('CMakeCache.txt');
  const configured = buildDirectories(project, sourceDir).filter(isConfigured);
  if (configured.length === 0) return noTarget('cpp-build-missing');

  const budget = { remaining: MAX_CMAKE_TARGET_READ_BYTES };
  const targets = new Map<string, string[]>();
  let hasReply = false;
  for (const buildDir of configured) {
    const matches = replyMatches(project, buildDir, file, budget);
    // One unreadable reply ends the lookup, even after a match elsewhere, because it might name a
    // second target.
    if (matches === UNUSABLE) return noTarget(UNUSABLE);
    hasReply ||= matches !== null;
    // The same target in several build directories stays one entry with more artifacts. If "app"
    // is found in build and in out/debug, the size is 1 and the run is not ambiguous; "app" and
    // "app_test" make it 2.
    for (const [name, artifacts] of matches ?? []) append(targets, name, artifacts);
  }
  if (!hasReply) return noTarget('cpp-file-api-missing');
  if (targets.size > 1) return noTarget('cpp-target-ambiguous');
  const [target] = targets;
  if (!target) return noTarget('cpp-target-missing');
  const [targetName, artifacts] = target;
  // Artifacts keep the order of the build directories, so the first one that exists is taken and
  // unbuilt ones are passed over.
  const [executable] = artifacts.flatMap((artifact) => project.file(artifact) ?? []);
  return executable === undefined ? noTarget('cpp-binary-missing') : { ok: true, targetName, executable };
}

/** The artifacts of the programs of one build directory that list the file, by name; null without a reply. */
export function replyMatches(
  project: LanguageRunProjectFs,
  buildDir: string,
  file: string,
  budget: ReadBudget,
): Map<string, string[]> | typeof UNUSABLE | null {
  const { path } = project;
  const replies = path.join(buildDir, '.cmake', 'api', 'v1', 'reply');
  const names = project.entryNames(replies, 'file');
  // A missing reply directory gives an empty list and so ends in null below; only one that can't
  // be listed is unusable.
  if (names === null) return UNUSABLE;
  const index = latestCMakeReplyIndex(names);
  if (index === null) return null;
  const modelFile = codemodelFileOf(project.json(path.join(replies, index), MAX_CMAKE_INDEX_BYTES));
  const model = modelFile && codemodelOf(project.json(path.join(replies, modelFile), MAX_CMAKE_CODEMODEL_BYTES));
  if (!model) return UNUSABLE;

  const matches = new Map<string, string[]>();
  // Sources are relative to the codemodel's source directory and artifacts to its build directory,
  // so each list needs its own base.
  const resolved = (base: string) => (each: string) => (isCMakeAbsolutePath(each) ? each : path.join(base, each));
  // Following the links of every source would cost far more than reading the replies.
  const fileName = path.basename(file).toLowerCase();
  const isFile = (source: string) => path.basename(source).toLowerCase() === fileName && project.same(source, file);
  for (const targetFile of model.targetFiles) {
    if (budget.remaining <= 0) throw new Error('CMake target read budget exceeded');
    const text = project.text(path.join(replies, targetFile), Math.min(MAX_CMAKE_TARGET_BYTES, budget.remaining));
    budget.remaining -= Buffer.byteLength(text ?? '');
    const target = parseProjectJson(text);
    if (!isPlainRecord(target)) return UNUSABLE;
    // Must come before the checks below: other kinds of target may have no artifacts, and would
    // otherwise make the whole reply unusable.
    if (target['type'] !== 'EXECUTABLE') continue;
    const { name } = target;
    // Missing sources count as an empty list, which matches nothing, whereas an executable without
    // artifacts is an error.
    const sources = pathsOf(target['sources'] ?? [], MAX_CMAKE_TARGET_SOURCES);
    const artifacts = pathsOf(target['artifacts'], MAX_CMAKE_TARGET_ARTIFACTS);
    if (typeof name !== 'string' || !sources || !artifacts?.length) return UNUSABLE;
    if (sources.map(resolved(model.source)).some(isFile)) append(matches, name, artifacts.map(resolved(model.build)));
  }
  return matches;
}

/** Of several indexes the one whose name sorts last is current. */
export function latestCMakeReplyIndex(names: readonly string[]): string | null {
  // Plain text order decides: of index-a.json and index-b.json the second is taken, whatever order
  // the directory was listed in.
  const indexes = names.filter((name) => name.startsWith('index-') && name.endsWith('.json'));
  return indexes.toSorted().at(-1) ?? null;
}

function isReplyFileName(value: unknown): value is string {
  // A bare file name is required because it is joined to the reply directory; a separator or a
  // drive colon could lead out of it.
  return boundedPath(value) && value.endsWith('.json') && !/[\\/:]/.test(value);
}

function isCMakeAbsolutePath(path: string): boolean {
  return /^(?:\/|[a-z]:[\\/])/i.test(path);
}

function codemodelFileOf(index: unknown): string | undefined {
  if (!isPlainRecord(index) || !Array.isArray(index['objects'])) return undefined;
  return index['objects']
    .slice(0, MAX_CMAKE_INDEX_OBJECTS)
    .filter(isPlainRecord)
    .filter(({ kind, version }) => kind === 'codemodel' && isPlainRecord(version) && version['major'] === 2)
    .map(({ jsonFile }) => jsonFile)
    .find(isReplyFileName);
}

function codemodelOf(value: unknown): Codemodel | null {
  if (!isPlainRecord(value) || value['kind'] !== 'codemodel' || !isPlainRecord(value['paths'])) return null;
  const { source, build } = value['paths'];
  const { configurations } = value;
  if (!boundedPath(source) || !boundedPath(build)) return null;
  // Too many configurations or targets refuse the model instead of cutting it short, since a
  // shortened list could hide a second program that uses the file.
  if (!Array.isArray(configurations) || configurations.length > MAX_CMAKE_CONFIGURATIONS) return null;
  const references = configurations
    .filter(isNamed)
    .flatMap(({ targets }): unknown[] => (Array.isArray(targets) ? targets : []));
  if (references.length > MAX_CMAKE_TARGETS) return null;
  // A target appears once per configuration, each time with its own file. Debug and Release of one
  // program therefore meet again under one name in replyMatches.
  const named = references.filter(isNamed).map(({ jsonFile }) => jsonFile);
  return { source, build, targetFiles: named.filter(isReplyFileName) };
}

function isNamed(value: unknown): value is Record<string, unknown> {
  return isPlainRecord(value) && typeof value['name'] === 'string';
}

function pathsOf(entries: unknown, limit: number): string[] | null {
  // Only a wrong shape or an overlong list gives null. Entries without a usable path are dropped,
  // so the result can be empty even when the list was not.
  if (!Array.isArray(entries) || entries.length > limit) return null;
  return entries
    .filter(isPlainRecord)
    .map(({ path }) => path)
    .filter(boundedPath);
}

function append(targets: Map<string, string[]>, name: string, artifacts: readonly string[]): void {
  targets.set(name, [...(targets.get(name) ?? []), ...artifacts]);
}

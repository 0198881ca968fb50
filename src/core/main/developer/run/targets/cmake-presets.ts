/*
 * Works out where a CMake project may have been configured, by reading its preset files as data.
 * buildDirectories takes the build paths from cmakePresetBinaryDirs, fills in their macros through
 * expandCMakePresetPath and keeps the directories that exist. A preset that is malformed or can't
 * be expanded drops out, so the plain build directory can still be found.
 */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { MAX_CMAKE_PRESETS, MAX_PRESET_INHERITANCE, MAX_PROJECT_MANIFEST_BYTES } from './limits.ts';
import type { LanguageRunProjectFs } from './project-fs.ts';

export interface PresetBinaryDir {
  readonly presetName: string;
  /** With its macros. */
  readonly binaryDir: string;
}

export type PresetMacros = Readonly<Record<'sourceDir' | 'sourceDirName' | 'sourceParentDir' | 'presetName', string>>;

const MACRO = /\$\{(sourceDir|sourceDirName|sourceParentDir|presetName)\}/g;

/** Where each configure preset of a presets file builds. */
export function cmakePresetBinaryDirs(parsed: unknown): PresetBinaryDir[] {
  if (!isPlainRecord(parsed) || !Array.isArray(parsed['configurePresets'])) return [];
  const presets = new Map<unknown, Record<string, unknown>>();
  for (const preset of parsed['configurePresets'].slice(0, MAX_CMAKE_PRESETS)) {
    if (isPlainRecord(preset) && typeof preset['name'] === 'string') presets.set(preset['name'], preset);
  }
  // Presets that all inherit from each other would be asked millions of times.
  const barrenFrom = new Map<unknown, number>();
  // Depth 0 is the preset itself, so with a limit of 4 a path is found on the fourth ancestor and
  // missed on the fifth. A name that gave nothing at depth 2 gives nothing deeper either, but a
  // visit at depth 1 has one more level to search and runs again.
  const binaryDirOf = (name: unknown, depth: number): string | undefined => {
    const preset = presets.get(name);
    if (!preset || depth > MAX_PRESET_INHERITANCE || depth >= (barrenFrom.get(name) ?? Infinity)) return undefined;
    const { binaryDir, inherits } = preset;
    if (typeof binaryDir === 'string' && binaryDir !== '') return binaryDir;
    for (const parent of [inherits].flat()) {
      const inherited = binaryDirOf(parent, depth + 1);
      if (inherited !== undefined) return inherited;
    }
    barrenFrom.set(name, depth);
    return undefined;
  };
  return [...presets.keys()].flatMap((name) => {
    const binaryDir = binaryDirOf(name, 0);
    return binaryDir === undefined ? [] : [{ presetName: String(name), binaryDir }];
  });
}

/** Null for a path that needs more than these macros. */
export function expandCMakePresetPath(value: string, macros: PresetMacros): string | null {
  // Tested before the macros are filled in, so a "$" in the project's own path does no harm.
  // ${sourceDir}/out/${presetName} becomes /work/app/out/debug, while $env{HOME}/out gives null.
  if (value.replace(MACRO, '').includes('$')) return null;
  return value.replace(MACRO, (_macro, name: keyof PresetMacros) => macros[name]);
}

/** The directories in which a CMake project may have been configured, as far as they exist. */
export function buildDirectories(project: LanguageRunProjectFs, sourceDir: string): string[] {
  const { path } = project;
  const places = { sourceDir, sourceDirName: path.basename(sourceDir), sourceParentDir: path.dirname(sourceDir) };
  const ofPresets = ['CMakePresets.json', 'CMakeUserPresets.json']
    .flatMap((name) => cmakePresetBinaryDirs(project.json(path.join(sourceDir, name), MAX_PROJECT_MANIFEST_BYTES)))
    .flatMap(({ presetName, binaryDir }) => expandCMakePresetPath(binaryDir, { ...places, presetName }) ?? []);
  // The order matters: resolveCMakeRunTarget prefers the earlier directory when a target was built
  // in several.
  const existing = ['build', ...ofPresets].flatMap((each) => project.directory(path.resolve(sourceDir, each)) ?? []);
  return [...new Set(existing)];
}

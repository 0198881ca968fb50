/** The paths that a manifest names: inside its package, and below the person's home directory. */
import { isRecord, isString } from '../workers/argument-primitives/primitives.ts';
import { either, oneOf, optional, shape } from '../workers/argument-primitives/shapes.ts';
import { MAX_ARTIFACT_PATH } from './limits.ts';
import { manifestProperty, manifestValues } from './manifest-reading.ts';
import type { PluginWritePathDeclaration } from './manifest.ts';

const MAX_READ_PATH = 120;
const SEPARATOR = /[/\\]/;
const DRIVE_OR_NUL = /^[A-Za-z]:|\0/;

export type PluginWritePathEntry = Required<PluginWritePathDeclaration>;

/** Leads down from wherever it is joined, with either separator. */
export function isPluginRelativePath(value: unknown): value is string {
  if (!isString(value, MAX_ARTIFACT_PATH) || DRIVE_OR_NUL.test(value)) return false;
  return value.split(SEPARATOR).every((segment) => segment !== '' && segment !== '.' && segment !== '..');
}

/** A path inside a package with "/" between its names, or null. It forgives "./" and doubled separators, never "..". */
export function safeRelPath(value: unknown): string | null {
  if (typeof value !== 'string' || SEPARATOR.test(value.charAt(0))) return null;
  const path = value
    .split(SEPARATOR)
    .filter((segment) => segment !== '' && segment !== '.')
    .join('/');
  return isPluginRelativePath(path) ? path : null;
}

/** Relative to the home directory. Only the check trims: the path is used as it is written. */
export function isPluginReadPath(value: unknown): value is string {
  return typeof value === 'string' && value.trim().length <= MAX_READ_PATH && isPluginRelativePath(value.trim());
}

const isWritePath = either(
  isPluginReadPath,
  shape({ path: isPluginReadPath, kind: oneOf('file', 'directory'), scope: optional(oneOf('project', 'machine')) }),
);

export function pluginWritePathEntry(value: unknown): PluginWritePathEntry | null {
  if (!isWritePath(value)) return null;
  if (!isRecord(value)) return { path: value, kind: 'directory', scope: 'project' };
  return { path: value.path, kind: value.kind, scope: value.scope ?? 'project' };
}

export function pluginWritePaths(manifest: unknown): PluginWritePathEntry[] {
  return manifestValues(manifestProperty(manifest, 'writePaths')).flatMap((path) => pluginWritePathEntry(path) ?? []);
}

/** The dotted suffixes of a file's name in lower case, longest first. The point that hides a file begins none. */
export function pluginFileTypeCandidates(name: unknown): string[] {
  if (typeof name !== 'string') return [];
  const base = name.slice(Math.max(name.lastIndexOf('/'), name.lastIndexOf('\\')) + 1);
  const visible = base.toLowerCase().replace(/^\.+/, '');
  return Array.from(visible.matchAll(/\./g), ({ index }) => visible.slice(index + 1));
}

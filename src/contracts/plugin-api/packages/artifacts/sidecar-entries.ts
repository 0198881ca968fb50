/** Which file of a sidecar is launched on this machine, and how long a sidecar that keeps ending has to wait. */
import { hasOnlyKeys, isNumber, isRecord } from '../../workers/argument-primitives/primitives.ts';
import { oneOf, optional } from '../../workers/argument-primitives/shapes.ts';
import { isRepeat } from '../contributions/rows.ts';
import { manifestProperty, manifestValues } from '../manifest-reading.ts';
import { isPluginRelativePath } from '../paths.ts';

export const PLUGIN_SIDECAR_PLATFORMS = Object.freeze(['linux', 'darwin', 'win32'] as const);
export const PLUGIN_SIDECAR_ARCHES = Object.freeze(['x64', 'arm64'] as const);

export const PLUGIN_SIDECAR_PLATFORM_LIMITS = Object.freeze({
  /** Every platform with each architecture, and once without. */
  variants: PLUGIN_SIDECAR_PLATFORMS.length * (PLUGIN_SIDECAR_ARCHES.length + 1),
  backoffBaseMs: 500,
  backoffMaxMs: 30_000,
});

/** It stands on a command line, so it can't be taken for an option. */
const ENTRY_RE = /^[A-Za-z0-9_][A-Za-z0-9_./-]*$/;

export interface PluginSidecarPlatformEntry {
  readonly platform: (typeof PLUGIN_SIDECAR_PLATFORMS)[number];
  readonly arch?: (typeof PLUGIN_SIDECAR_ARCHES)[number];
  readonly entry: string;
}

const isPlatform = oneOf(...PLUGIN_SIDECAR_PLATFORMS);
const isArch = optional(oneOf(...PLUGIN_SIDECAR_ARCHES));

export function isPluginSidecarEntry(value: unknown): value is string {
  return isPluginRelativePath(value) && ENTRY_RE.test(value);
}

/** Null, or the field at fault. A sidecar needn't have the list. */
export function pluginSidecarPlatformEntriesIssue(value: unknown): string | null {
  if (value === undefined) return null;
  if (!Array.isArray(value) || value.length === 0 || value.length > PLUGIN_SIDECAR_PLATFORM_LIMITS.variants) {
    return 'platformEntries';
  }
  const variants = new Set<string>();
  for (const row of value) {
    if (!isRecord(row) || !hasOnlyKeys(row, ['platform', 'arch', 'entry'])) return 'platformEntries.row';
    const { platform, arch, entry } = row;
    if (!isPlatform(platform)) return 'platformEntries.platform';
    if (!isArch(arch)) return 'platformEntries.arch';
    if (!isPluginSidecarEntry(entry)) return 'platformEntries.entry';
    if (isRepeat(variants, `${platform}/${arch ?? '*'}`)) return 'platformEntries.duplicate';
  }
  return null;
}

/** Every file that some machine would launch, as written. */
export function pluginSidecarEntries(sidecar: unknown): unknown[] {
  const rows = [sidecar, ...manifestValues(manifestProperty(sidecar, 'platformEntries'))];
  return rows.map((row) => manifestProperty(row, 'entry'));
}

export function pluginSidecarEntryFor(
  declaration: { readonly entry: string; readonly platformEntries?: readonly PluginSidecarPlatformEntry[] },
  platform: string,
  arch: string,
): string {
  const rows = declaration.platformEntries?.filter((row) => row.platform === platform) ?? [];
  return (rows.find((row) => row.arch === arch) ?? rows.find((row) => row.arch === undefined) ?? declaration).entry;
}

/** The wait doubles with each earlier exit and counts from the last. `exits` are times, oldest first. */
export function pluginSidecarRestartDelayMs(
  exits: unknown,
  nowMs: number,
  limits: { readonly backoffBaseMs: number; readonly backoffMaxMs: number } = PLUGIN_SIDECAR_PLATFORM_LIMITS,
): number {
  const past = manifestValues(exits).filter((time): time is number => isNumber(time) && time <= nowMs);
  const last = past.at(-1);
  if (last === undefined) return 0;
  const delay = Math.min(limits.backoffMaxMs, limits.backoffBaseMs * 2 ** (past.length - 1));
  return Math.max(0, delay - (nowMs - last));
}

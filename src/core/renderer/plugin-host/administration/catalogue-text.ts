/** What a plugin is called, grouped under and found by. */
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import { PLUGIN_CONTAINER_CODES as CODES } from '#contracts/plugin-api/workers/container.ts';
import { resolveLocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import { currentLanguage, t } from '#contracts/shared/i18n/translation.ts';
import { PLUGIN_LIVENESS_CODES } from '#core/shared/plugin-api/lanes/liveness.ts';

/**
 * Can't collide with a key from `groupFor`, which is either `__other__` or starts with `group:`.
 */
export const ALL_PLUGIN_GROUPS = '__all__';

export interface PluginGroup {
  readonly key: string;
  readonly label: string;
}

/**
 * Falls back to the id when there is no manifest or its name resolves to an empty text.
 */
export function pluginName({ id, manifest }: Pick<PluginPackageEntry, 'id' | 'manifest'>): string {
  return (manifest && resolveLocalizedText(manifest.name)) || id;
}

/**
 * Lower case comes first, so that a capital Ё is folded to е as well: "  Ёлка   Test " becomes
 * "елка test". Text and query match only if both have gone through here.
 */
export function normalizeSearch(text: string): string {
  return text.toLocaleLowerCase(currentLanguage()).replaceAll('ё', 'е').replace(/\s+/g, ' ').trim();
}

/** Groups are told apart by their English text, so that two translations of one stay together. */
export function groupFor({ manifest }: PluginPackageEntry): PluginGroup {
  const group = manifest?.group ?? '';
  const identity = normalizeSearch(resolveLocalizedText(group, 'en'));
  const label = resolveLocalizedText(group).trim();
  // A missing or blank group, or one without a label in the current language, goes to the common
  // last resort.
  return identity && label ? { key: `group:${identity}`, label } : { key: '__other__', label: t('plugins.groupOther') };
}

export function pluginManifestSearchText({ id, manifest }: PluginPackageEntry, groupLabel: string): string {
  const texts = [manifest?.name, manifest?.description].map((text) => resolveLocalizedText(text ?? ''));
  return normalizeSearch([id, ...texts, manifest?.author ?? '', groupLabel].join(' '));
}

/**
 * The first match wins, so the two longer rows that begin with `CODES.unavailable` must stand
 * before the plain one, which would otherwise take their failures.
 */
const CONTAINER_FAILURES = [
  [CODES.gone, 'plugins.endedGone'],
  [CODES.frameRefused, 'plugins.endedFrameRefused'],
  [CODES.capacityExceeded, 'plugins.endedCapacityExceeded'],
  [`${CODES.unavailable}: ${PLUGIN_LIVENESS_CODES.idleRecovery}`, 'plugins.endedUnresponsive'],
  [`${CODES.unavailable}: ${PLUGIN_LIVENESS_CODES.deadline}`, 'plugins.endedUnresponsive'],
  [CODES.unavailable, 'plugins.endedUnavailable'],
  [CODES.sourceRefused, 'plugins.endedSourceRefused'],
  [CODES.isolationUnproven, 'plugins.endedIsolationUnproven'],
] as const;

/** A container's failure as a sentence in the person's language and the host's own words. Any other stays as it is. */
export function describePluginFailure(failure: string): { readonly summary: string; readonly detail?: string } {
  // The code must be followed by a colon and a space, and the 2 skips those: with a code "X", "X:
  // boom" gives the detail "boom". A bare code isn't recognized and is shown as it is.
  const known = CONTAINER_FAILURES.find(([code]) => failure.startsWith(`${code}: `));
  return known ? { summary: t(known[1]), detail: failure.slice(known[0].length + 2) } : { summary: failure };
}

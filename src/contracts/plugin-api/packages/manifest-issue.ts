import type { pluginErrors } from '../../shared/i18n/messages/index.ts';
import { t } from '../../shared/i18n/translation.ts';
import { asText } from '../contracts/own.ts';
import type { PluginManifestRecord } from './manifest-reading.ts';

/** Only a key that has its text in both languages is one. */
export type PluginManifestIssueKey = keyof typeof pluginErrors;

/** The first thing wrong with a manifest. */
export interface PluginManifestIssue {
  readonly key: PluginManifestIssueKey;
  readonly vars: Readonly<Record<string, string | number>>;
}

/** Variables may be whatever the manifest held: numbers stay numbers, everything else becomes text. */
export function manifestIssue(
  key: PluginManifestIssueKey,
  vars: Readonly<Record<string, unknown>> = {},
): PluginManifestIssue {
  const shown = Object.entries(vars).map(([name, value]) => [name, typeof value === 'number' ? value : asText(value)]);
  return { key, vars: Object.fromEntries(shown) };
}

/** Refuses the first member of a closed block that is not one of its fields. */
export function unknownFieldIssue(
  block: PluginManifestRecord,
  fields: readonly string[],
  path: string,
): PluginManifestIssue | null {
  const member = Object.keys(block).find((name) => !fields.includes(name));
  if (member === undefined) return null;
  return manifestIssue('manifestUnknownField', { field: `${path}.${member}` });
}

/** The sentence that tells a person of an issue, in the current language. */
export function manifestIssueText({ key, vars }: PluginManifestIssue): string {
  return t(`pluginErrors.${key}`, vars);
}

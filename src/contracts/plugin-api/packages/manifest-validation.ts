import { utf8Length } from '../../shared/json/utf8.ts';
import { PLUGIN_MANIFEST_MAX_BYTES } from '../contracts/identity.ts';
import { manifestIssue, unknownFieldIssue, type PluginManifestIssue } from './manifest-issue.ts';
import { isPluginManifestRecord, type PluginManifestRecord } from './manifest-reading.ts';
import type { PluginManifestOptions } from './rules/rule.ts';
import { PLUGIN_MANIFEST_RULES } from './rules/table.ts';

/** Deep enough for any schema in a manifest, and shallow enough for every rule and digest to recurse. */
const MAX_MANIFEST_DEPTH = 64;

const CHECKED_CONTRIBUTIONS = PLUGIN_MANIFEST_RULES.flatMap((rule) => rule.contributes ?? []);

/**
 * Answers the first thing wrong with a parsed "plugin.json", or null: then it is a `PluginManifest`.
 *
 * Further fields beside the known ones ("license", "$schema") are other tools' own and give the plugin nothing.
 */
export function validatePluginManifest(
  manifest: unknown,
  options: PluginManifestOptions = {},
): PluginManifestIssue | null {
  if (!isPluginManifestRecord(manifest)) return manifestIssue('manifestObject');
  const outline = sizeIssue(manifest) ?? contributesIssue(manifest);
  if (outline) return outline;
  const context = { ...options, chromeIds: new Set<string>() };
  for (const rule of PLUGIN_MANIFEST_RULES) {
    const issue = rule.issue(manifest, context);
    if (issue) return issue;
  }
  return null;
}

function contributesIssue({ contributes }: PluginManifestRecord): PluginManifestIssue | null {
  if (contributes === undefined) return null;
  if (!isPluginManifestRecord(contributes)) return manifestIssue('manifestContributes');
  return unknownFieldIssue(contributes, CHECKED_CONTRIBUTIONS, 'contributes');
}

function sizeIssue(manifest: PluginManifestRecord): PluginManifestIssue | null {
  const tooLarge = manifestIssue('manifestTooLarge', { max: PLUGIN_MANIFEST_MAX_BYTES });
  // Every value and character takes a byte at least, so this bounds the work before any text is written.
  let room = PLUGIN_MANIFEST_MAX_BYTES;
  let level: unknown[] = [manifest];
  for (let depth = 0; level.length > 0; depth += 1) {
    if (depth > MAX_MANIFEST_DEPTH) return manifestIssue('manifestTooDeep', { max: MAX_MANIFEST_DEPTH });
    const next: unknown[] = [];
    for (const value of level) {
      const members = Array.isArray(value) ? value : isPluginManifestRecord(value) ? Object.values(value) : null;
      if (members === null && !isScalar(value)) return manifestIssue('manifestObject');
      room -= typeof value === 'string' ? value.length : (members?.length ?? 0);
      if (room < 0) return tooLarge;
      for (const member of members ?? []) next.push(member);
    }
    level = next;
  }
  return utf8Length(JSON.stringify(manifest)) > PLUGIN_MANIFEST_MAX_BYTES ? tooLarge : null;
}

function isScalar(value: unknown): boolean {
  return value == null || typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean';
}

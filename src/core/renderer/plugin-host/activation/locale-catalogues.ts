/** Reads the catalogues of a plugin that apply to the window's language. A bad one is skipped with a warning. */
import {
  pluginLocaleBundleIssue,
  pluginLocaleCatalogueIssue,
  resolvePluginLocaleTags,
} from '#contracts/plugin-api/packages/locales/catalogues.ts';
import { PLUGIN_LOCALE_LIMITS } from '#contracts/plugin-api/packages/locales/limits.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { PluginLocaleCatalogueRecord, PluginLocalePayload } from '#contracts/plugin-api/workers/initialization.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import type { PluginLogLine } from '../workers/runtime/reports.ts';

type LocaleManifest = Pick<PluginManifest, 'contributes' | 'defaultLocale'>;

/**
 * Null from `read` means that there is no such file, a rejection that it could not be read. Either
 * skips that catalogue alone, with a warning of its own.
 */
export interface PluginLocalePorts {
  read(relativePath: string): Promise<string | null>;
  report?(text: string): void;
}

export async function readWorkerLocale(
  entry: { readonly id: string; readonly principal?: string | null | undefined; readonly manifest: LocaleManifest },
  language: string,
  read: (principal: string, relativePath: string) => Promise<string | null>,
  report?: (line: PluginLogLine) => void,
): Promise<PluginLocalePayload | undefined> {
  const { id, principal, manifest } = entry;
  // Reads need a principal; without one the answer is the same as for a plugin without catalogues.
  if (!principal) return undefined;
  return readPluginLocale(manifest, language, {
    read: (relativePath) => read(principal, relativePath),
    report: (text) => report?.({ level: 'warn', pluginId: id, text }),
  });
}

/** The best catalogue, with the others behind it. Warnings come in that order too, whichever read ends first. */
export async function readPluginLocale(
  { contributes, defaultLocale = 'en' }: LocaleManifest,
  language: string,
  ports: PluginLocalePorts,
): Promise<PluginLocalePayload | undefined> {
  const locales = contributes?.locales;
  if (!locales) return undefined;
  const reads = await Promise.all(
    resolvePluginLocaleTags(Object.keys(locales), language, defaultLocale).map(async (tag) => {
      const warnings: string[] = [];
      // Each catalogue collects its own warnings. Reported directly, those of a fast read would
      // come before those of a better tag.
      const own = { read: (path: string) => ports.read(path), report: (text: string) => warnings.push(text) };
      return { warnings, catalogue: await readCatalogue(tag, locales[tag], own) };
    }),
  );
  for (const text of reads.flatMap(({ warnings }) => warnings)) ports.report?.(text);
  // Skipped catalogues drop out and the order of the tags stays: of three with the first one bad,
  // the second is the best and the third its fallback.
  const [best, ...fallbacks] = reads.flatMap(({ catalogue }) => catalogue ?? []);
  return best && fallbacks.length > 0 ? { ...best, fallbacks } : best;
}

export async function readCatalogue(
  tag: string,
  relativePath: unknown,
  ports: PluginLocalePorts,
): Promise<PluginLocaleCatalogueRecord | undefined> {
  if (typeof relativePath !== 'string') return undefined;
  // Returns undefined, so that one `return` both warns and gives up the catalogue.
  const skip = (fault: string): undefined => {
    ports.report?.(`locale catalogue ${relativePath} ${fault}`);
  };
  let text: string | null;
  try {
    text = await ports.read(relativePath);
  } catch {
    return skip('could not be read');
  }
  if (text === null) return skip('is missing');
  // Counted in UTF-8 bytes, since one character can take several, and before parsing, so that an
  // oversized text is not parsed at all.
  if (utf8Length(text) > PLUGIN_LOCALE_LIMITS.maxBytes) return skip(`is over ${PLUGIN_LOCALE_LIMITS.maxBytes} bytes`);
  let entries: unknown;
  try {
    entries = JSON.parse(text);
  } catch {
    return skip('is not JSON');
  }
  // The bundle check runs only on what passed the first one. The cast below relies on both.
  const issue = pluginLocaleCatalogueIssue(entries) ?? bundleIssueText(entries);
  return issue ? skip(`is not a catalogue (${issue})`) : { tag, entries: entries as Record<string, string> };
}

/**
 * The key is added only where the issue names one; no issue stays null.
 */
function bundleIssueText(entries: unknown): string | null {
  const issue = pluginLocaleBundleIssue(entries);
  return issue && (issue.key === undefined ? issue.reason : `${issue.reason} at '${issue.key}'`);
}

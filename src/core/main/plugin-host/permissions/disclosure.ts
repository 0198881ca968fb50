/** How a plugin is named and described in the host's questions. The plugin words none of it but its own name. */
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { PluginPrivilegedDeclarations } from '#contracts/plugin-api/packages/permission-facts.ts';
import { collectPermittedPrivateHttpTargets } from '#contracts/plugin-api/http/origins.ts';
import { manifestRows } from '#contracts/plugin-api/packages/manifest-reading.ts';
import { resolveLocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { MessageBoxOptions, ShellWindow } from '#contracts/shared/shell/index.ts';

export type ShowMessageBox = (options: MessageBoxOptions, window?: ShellWindow) => Promise<number>;

/** Enough for any name, too little to push the question out of sight. */
const MAX_SHOWN_TEXT = 120;

/** On one line and short, so that it can't pass for a sentence of the host. */
export function shownText(text: string): string {
  // A run of control characters, line breaks or marks that change the writing direction becomes
  // one space. Such a mark could otherwise reorder the host's own words around the name.
  const line = text.replace(/[\p{Cc}\p{Zl}\p{Zp}\u202a-\u202e\u2066-\u2069]+/gu, ' ').trim();
  // The cut counts UTF-16 units and may split a pair; `toWellFormed` replaces the half that is
  // left. 120 units stay whole, 121 become 120 and an ellipsis.
  return line.length > MAX_SHOWN_TEXT ? `${line.slice(0, MAX_SHOWN_TEXT).toWellFormed()}…` : line;
}

/**
 * The id stays beside the name, so two plugins with the same name can be told apart. A name that
 * is blank once cleaned leaves the id alone.
 */
export function pluginLabel(pluginId: string, name: PluginManifest['name'] | null | undefined): string {
  const shown = name ? shownText(resolveLocalizedText(name)) : '';
  return shown === '' ? pluginId : `${shown} (${pluginId})`;
}

const PRIVILEGED = ['privateHttp', 'nativeOperations', 'nativeProfiles'] as const;

export function pluginPrivilegedDeclarations(manifest: PluginManifest): PluginPrivilegedDeclarations | null {
  const present = PRIVILEGED.filter((field) => {
    const value: unknown = manifest[field];
    // An empty list asks for nothing and counts as not declared. With none left the answer is
    // null, not an empty object.
    return Array.isArray(value) ? value.length > 0 : value !== undefined;
  });
  return present.length === 0 ? null : Object.fromEntries(present.map((field) => [field, manifest[field]]));
}

export function pluginPermissionDisclosure(manifest: PluginManifest): string {
  const privileged = pluginPrivilegedDeclarations(manifest);
  // A port is one number or a range: from 8000 to 8010 is shown as `8000–8010`.
  const targets = collectPermittedPrivateHttpTargets(manifest, true).map(
    ({ protocol, hostname, port }) =>
      `${protocol}//${hostname}:${typeof port === 'number' ? port : `${port.from}–${port.to}`}`,
  );
  const namesOf = (rows: unknown): string[] =>
    manifestRows(rows).flatMap(({ id, command }) => {
      // The command is preferred to the id, since it tells what would run. Both come from the
      // manifest, hence the type checks and `shownText`.
      const name = typeof command === 'string' ? command : id;
      return typeof name === 'string' ? [shownText(name)] : [];
    });
  const lines = [
    ['plugins.disclosurePrivateHttp', targets],
    ['plugins.disclosureNativeOperations', namesOf(privileged?.nativeOperations)],
    ['plugins.disclosureNativeProfiles', namesOf(privileged?.nativeProfiles)],
  ] as const;
  // A kind without names gets no line, and names that look alike once shortened are listed once.
  const stated = lines.flatMap(([key, names]) =>
    names.length > 0 ? [t(key, { list: [...new Set(names)].join(', ') })] : [],
  );
  // This line is added even when nothing privileged is declared.
  return [...stated, t('plugins.disclosureRevocable')].join('\n');
}

/** A question whose last button is the harmless answer. */
export function question(
  texts: Pick<MessageBoxOptions, 'title' | 'message' | 'detail' | 'buttons'>,
  harmless = texts.buttons.length - 1,
): MessageBoxOptions {
  // Both ids name the same button, so confirming the default and dismissing the box give the
  // harmless answer: index 2 of three buttons, unless the caller names another.
  return { type: 'question', ...texts, defaultId: harmless, cancelId: harmless };
}

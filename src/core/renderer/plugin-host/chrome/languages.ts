/*
 * Holds the languages that plugins declare and finds the one for a file name. `sync` replaces the
 * whole list before it calls the listeners, so they already see the new state in `list` and
 * `match`.
 */
import type { PluginLanguageClaim } from '#contracts/plugin-api/packages/contributions/languages.ts';
import { resolveLocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import { resolveFileHandler } from '#core/shared/files/resolve-file-handler.ts';
import type { DeclaredLanguage } from '../../workbench/editor/contract.ts';

/** The languages that a window's plugins declare. */
export class PluginLanguageRegistry {
  readonly #listeners = new Set<() => void>();
  #languages: readonly PluginLanguageClaim[] = [];

  sync(languages: readonly PluginLanguageClaim[]): void {
    this.#languages = languages;
    // Runs over a copy: a listener added during the round waits for the next `sync`.
    for (const listener of Array.from(this.#listeners)) listener();
  }

  list(): readonly PluginLanguageClaim[] {
    return this.#languages;
  }

  onChanged(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  match(fileName: string | undefined): DeclaredLanguage | null {
    if (!fileName || this.#languages.length === 0) return null;
    // The resolver gets the extensions as `patterns`; its winner still carries the language's own
    // members.
    const claims = this.#languages.map((language) => ({ ...language, patterns: language.extensions }));
    const winner = resolveFileHandler(fileName, claims)?.claim;
    if (!winner) return null;
    const { id, name, grammar } = winner;
    return { id, name: resolveLocalizedText(name) || id, ...(grammar && { grammar }) };
  }
}

/*
 * Keeps themes as folders on disk and reads them afresh for each question, with no list held in
 * memory. `#found` is the one reader: listing, uninstalling and the search for older copies during
 * an install go through it. An install checks the archive's content, publishes it under a new
 * folder name and then removes the folders that held the same id. Expected refusals come back as a
 * translated `error` in the answer. The watch runs apart from this and reports changes on disk,
 * including those made here.
 */
import { createHash } from 'node:crypto';
import { type FSWatcher, mkdirSync, watch } from 'node:fs';
import { readdir, readFile, rename, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import type { RawTheme, ThemeChange } from '#contracts/shared/channels/themes.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { themeInputIssue } from '#core/shared/themes/parse-theme.ts';
import type { ArchiveTexts } from '../platform/zip/contract.ts';
import { publishAtomically, rootedAtMarker } from '../filesystem/durable/publish-files.ts';
import { readArchiveFiles } from '../platform/zip/read-archive.ts';
import { MAX_THEME_BYTES, MAX_USER_THEMES, THEME_ARCHIVE_LIMITS, WATCH_DEBOUNCE_MS } from './limits.ts';

const FILE = 'theme.json';

const refused = (name: string): string => t('themes.unsafe', { name });
const archiveTexts: ArchiveTexts = {
  tooLarge: () => t('themes.tooLarge'),
  tooManyEntries: () => t('themes.tooLarge'),
  changed: () => refused(FILE),
  unsafePath: refused,
  pathCollision: refused,
  encryptedEntry: refused,
  linkEntry: refused,
  headerMismatch: refused,
  overlappingEntry: refused,
};

/**
 * Broken JSON and a value with an issue both give null, so a caller can't tell them apart. An
 * empty text, which `#found` passes for an unreadable file, ends here as null too.
 */
function parse(text: string): RawTheme | null {
  try {
    const value: unknown = JSON.parse(text);
    return themeInputIssue(value) === null ? (value as RawTheme) : null;
  } catch {
    return null;
  }
}

/** The person's own themes: a folder for each, with the colours in "theme.json". */
export class UserThemes {
  readonly directory: string;

  constructor(directory: string) {
    this.directory = directory;
  }

  /** Files that are no themes are left out; the person may be in the middle of writing one. */
  async list(): Promise<RawTheme[]> {
    return (await this.#found()).map(({ theme }) => theme);
  }

  async install(archive: string): Promise<ThemeChange> {
    try {
      const files = await readArchiveFiles(archive, THEME_ARCHIVE_LIMITS, archiveTexts);
      const rooted = rootedAtMarker(files, FILE, refused);
      // Without a marker file the bytes are empty, and the text 'null' is parsed in their place.
      // That leads to the refusal below and not to a syntax error.
      const raw: unknown = JSON.parse(new TextDecoder().decode(rooted?.get(FILE) ?? new Uint8Array()) || 'null');
      const issue = themeInputIssue(raw);
      if (!rooted || issue !== null) return { error: t(issue === 'reserved' ? 'themes.reserved' : 'themes.notATheme') };
      const { id } = raw as { id: string };
      // Looked up before publishing, so that the new folder, which has the same id, is not among
      // those to remove.
      const before = await this.#foldersOf(id);
      // The id comes from outside: it names the folder only through a digest.
      const name = `${createHash('sha256').update(id.trim()).digest('hex').slice(0, 24)}-${Date.now().toString(36)}`;
      // The time in the name keeps a new copy apart from an older one of the same id. The older
      // one goes after this has succeeded, so a failed publication leaves the installed theme in
      // place.
      await publishAtomically(rooted, path.join(this.directory, name), archiveTexts, `.${name}.installing`);
      await this.#remove(before);
      return {};
    } catch (error) {
      return { error: failureText(error) };
    }
  }

  async uninstall(id: string): Promise<ThemeChange> {
    const folders = await this.#foldersOf(id);
    if (folders.length === 0) return { error: t('themes.unknown') };
    await this.#remove(folders);
    return {};
  }

  async #foldersOf(id: string): Promise<readonly string[]> {
    const found = await this.#found();
    // Ids are compared without surrounding blanks, as in the digest: " sea " and "sea" are one
    // theme. Several folders may hold the same id, and they are returned together.
    return found.filter(({ theme }) => String(theme['id']).trim() === id.trim()).map(({ folder }) => folder);
  }

  async #remove(folders: readonly string[]): Promise<void> {
    for (const folder of folders) {
      // Out of sight in one step, whatever the removal meets.
      const removed = path.join(this.directory, `.${path.basename(folder)}.removed`);
      await rename(folder, removed);
      await rm(removed, { recursive: true, force: true });
    }
  }

  /** Tells of changes, whoever makes them. Answers the end of the watch. */
  watch(changed: () => void): () => void {
    let timer: NodeJS.Timeout | undefined;
    let watcher: FSWatcher | undefined;
    try {
      // Watching a folder that doesn't exist would throw, so it is made first. If this fails, the
      // caller still gets a working end function and merely hears of no changes.
      mkdirSync(this.directory, { recursive: true });
      watcher = watch(this.directory, { recursive: true, persistent: false }, () => {
        // Restarts the wait with each event: changes at 0, 100 and 200 ms lead to one call, at
        // about 500 ms.
        clearTimeout(timer);
        timer = setTimeout(changed, WATCH_DEBOUNCE_MS);
      });
      watcher.on('error', () => watcher?.close());
    } catch (error) {
      console.error('[themes] watch disabled:', error instanceof Error ? error.message : error);
    }
    return () => {
      // A call still waiting is dropped, so `changed` doesn't run after the watch has ended.
      clearTimeout(timer);
      watcher?.close();
    };
  }

  async #found(): Promise<{ readonly folder: string; readonly theme: RawTheme }[]> {
    const entries = await readdir(this.directory, { withFileTypes: true }).catch(() => []);
    // Names with a leading dot are those that `install` and `#remove` use for folders in transit.
    // The cap counts folders before their content is read, so one without a usable theme takes a
    // place too.
    const folders = entries
      .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
      .slice(0, MAX_USER_THEMES);
    const themes = folders.map(async ({ name }) => {
      const folder = path.join(this.directory, name);
      const file = path.join(folder, FILE);
      const status = await stat(file).catch(() => null);
      // The size is checked before reading, so that a huge file isn't loaded. The empty array
      // vanishes in `flat` below.
      if (!status?.isFile() || status.size > MAX_THEME_BYTES) return [];
      const theme = parse(await readFile(file, 'utf8').catch(() => ''));
      return theme ? [{ folder, theme }] : [];
    });
    return (await Promise.all(themes)).flat();
  }
}

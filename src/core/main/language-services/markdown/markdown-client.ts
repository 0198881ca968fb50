/*
 * Answers the requests that a Markdown server sends to its host: parsing, reading, listing,
 * finding and watching files. `answer` turns the request's URI into a path and hands it to a
 * private method. Reads, stats and listings go through `resolveInside` before they touch the disk,
 * and watches get ports built on it. Changes to watched paths travel the other way, through
 * `ports.request`. After `dispose` no new watch starts.
 */
import { glob, readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { pathOfServerUri, vscodeFileUri } from '../document-uri.ts';
import {
  MAX_MARKDOWN_DIRECTORY_ENTRIES,
  MAX_MARKDOWN_FILE_BYTES,
  MAX_MARKDOWN_FILES,
  MAX_MARKDOWN_WATCHERS,
} from '../limits.ts';
import { memberOf } from '../member-of.ts';
import { markdownWatchPorts, readBounded, statInside, unavailable, type ResolveInside } from './files.ts';
import { MarkdownParserThread } from './parser-thread.ts';
import { PathWatch } from './path-watch.ts';

export interface MarkdownClientPorts {
  readonly rootPath: string;
  readonly extensions: readonly string[];
  readonly heldText: (filePath: string) => string | undefined;
  readonly resolveInside: ResolveInside;
  readonly parserScript: URL | undefined;
  readonly request: (method: string, params: unknown) => Promise<unknown>;
}

/**
 * The option that silences each kind of change. Only the value `true` does so; a missing option
 * lets the change through.
 */
const IGNORE_OPTIONS = { create: 'ignoreCreate', change: 'ignoreChange', delete: 'ignoreDelete' };

/** The Markdown server has neither a parser nor a file system of its own. This lends it both. */
export class MarkdownClient {
  readonly #ports: MarkdownClientPorts;
  readonly #parser: MarkdownParserThread | undefined;
  /**
   * By the id that the server chose, compared as a Map key: 1 and '1' are two watches.
   */
  readonly #watches = new Map<unknown, PathWatch>();
  #isDisposed = false;

  constructor(ports: MarkdownClientPorts) {
    this.#ports = ports;
    // Without a script only parsing fails; the other methods need no parser.
    this.#parser = ports.parserScript && new MarkdownParserThread(ports.parserScript);
  }

  /** Nothing for a method that is not one of the server's own. */
  answer(method: string, params: unknown): Promise<unknown> | undefined {
    // Null where the URI gives no path. Reading and listing then reject, `stat` answers null, and
    // a watch is not started.
    const path = pathOfServerUri(memberOf(params, 'uri'));
    switch (method) {
      case 'markdown/parse':
        return this.#parse(path, memberOf(params, 'text'));
      case 'markdown/fs/readFile':
        // JSON would turn a Buffer into an object with `type` and `data`. The server gets bare
        // numbers: 'é' becomes [195, 169].
        return this.#read(path).then((bytes) => Array.from(bytes));
      case 'markdown/fs/stat':
        return this.#stat(path);
      case 'markdown/fs/readDirectory':
        return this.#list(path);
      case 'markdown/findMarkdownFilesInWorkspace':
        return this.#findFiles();
      case 'markdown/fs/watcher/create':
        return this.#watch(path, params);
      case 'markdown/fs/watcher/delete':
        return Promise.resolve(this.#unwatch(memberOf(params, 'id')));
      default:
        return undefined;
    }
  }

  async dispose(): Promise<void> {
    // Set before the first wait, so that a file search under way stops at its next match and a
    // later watch request opens nothing.
    this.#isDisposed = true;
    for (const id of this.#watches.keys()) this.#unwatch(id);
    await this.#parser?.dispose();
  }

  /**
   * Callers must open the path returned here, not the one they passed in: it is the one that was
   * checked. A missing path and a refused one fail alike.
   */
  #realPath(path: string | null): string {
    const realPath = path === null ? null : this.#ports.resolveInside(path);
    if (realPath === null) throw unavailable();
    return realPath;
  }

  async #read(path: string | null): Promise<Buffer> {
    return await readBounded(this.#realPath(path), MAX_MARKDOWN_FILE_BYTES);
  }

  /** The server sends the text along only for documents of its own making. */
  async #parse(path: string | null, given: unknown): Promise<unknown> {
    if (this.#parser === undefined) throw new Error('There is no Markdown parser');
    const held = path === null ? undefined : this.#ports.heldText(path);
    // Text in the request wins, then the open document's, then the file's. An open document that
    // is empty still counts, since `??` passes over only null and undefined.
    const text = typeof given === 'string' ? given : (held ?? new TextDecoder().decode(await this.#read(path)));
    return await this.#parser.parse(text);
  }

  async #stat(path: string | null): Promise<{ isDirectory: boolean } | null> {
    const status = path === null ? null : await statInside(this.#ports.resolveInside, path);
    return status && { isDirectory: status.isDirectory() };
  }

  async #list(path: string | null): Promise<unknown> {
    const entries = await readdir(this.#realPath(path), { withFileTypes: true });
    // The limit shortens the answer, after the whole directory was read.
    const first = entries.slice(0, MAX_MARKDOWN_DIRECTORY_ENTRIES);
    return first.map((entry) => [entry.name, { isDirectory: entry.isDirectory() }]);
  }

  async #findFiles(): Promise<string[]> {
    const cwd = this.#realPath(this.#ports.rootPath);
    const patterns = this.#ports.extensions.map((extension) => `**/*.${extension}`);
    const uris: string[] = [];
    for await (const file of glob(patterns, { cwd, exclude: (path) => basename(path) === 'node_modules' })) {
      // `push` returns the new length, so the file that reaches the limit is still part of the
      // answer.
      if (this.#isDisposed || uris.push(vscodeFileUri(join(cwd, file))) >= MAX_MARKDOWN_FILES) break;
    }
    return uris;
  }

  /** Never refuses: the server does not listen for this answer, and would die of an error in it. */
  async #watch(path: string | null, params: unknown): Promise<void> {
    const [id, uri] = [memberOf(params, 'id'), memberOf(params, 'uri')];
    // Comes before the limit is checked: a new watch under a known id takes the old one's place
    // even when all places are taken.
    this.#unwatch(id);
    if (path === null || this.#isDisposed || this.#watches.size >= MAX_MARKDOWN_WATCHERS) return;
    const watch = new PathWatch(path, markdownWatchPorts(this.#ports.resolveInside), (kind) => {
      if (memberOf(params, 'options', IGNORE_OPTIONS[kind]) === true) return;
      // It fails only when the server has gone.
      this.#ports.request('markdown/fs/watcher/onChange', { id, uri, kind }).catch(() => undefined);
    });
    // Stored before the first look is awaited, so that a delete or `dispose` in the meantime finds
    // the watch and closes it.
    this.#watches.set(id, watch);
    await watch.look();
  }

  #unwatch(id: unknown): void {
    this.#watches.get(id)?.close();
    this.#watches.delete(id);
  }
}

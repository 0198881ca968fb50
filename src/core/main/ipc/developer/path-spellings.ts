import { join, relative } from 'node:path';
import { pathToFileURL } from 'node:url';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { pathOfFileUri } from '#core/shared/files/file-uri.ts';
import { comparableFsPath, isInsideFsPath, isSameFsPath } from '../../platform/paths/comparable-path.ts';

interface Spelling {
  readonly spelled: string;
  readonly real: string;
}

/** The members of the protocol that name a file. The keys of `changes` do too. */
const URI_MEMBERS = new Set(['uri', 'targetUri', 'target', 'oldUri', 'newUri']);

/**
 * Servers know files by their real paths, and a window by the way it came to them, which may lead
 * through a link. This keeps one window's spellings of its open files and folders.
 */
export class PathSpellings {
  /** Both by the comparable form of the spelled path. The file that sent its text last stands last. */
  readonly #files = new Map<string, Spelling>();
  #folders: readonly Spelling[] = [];

  noteFolders(spelled: readonly string[], real: readonly string[]): void {
    this.#folders = spelled.map((folder, index) => ({ spelled: folder, real: real[index]! }));
  }

  /** The window has sent the whole text of a file under this name. */
  noteText(spelled: string, real: string): void {
    this.#files.delete(comparableFsPath(spelled));
    this.#files.set(comparableFsPath(spelled), { spelled, real });
  }

  /**
   * False when another tab of the same file, under another name, has sent its text since: an edit
   * from this one would then be applied to a text that it was not made for.
   */
  sentLastText(spelled: string, real: string): boolean {
    const last = this.#openAs(real).at(-1);
    return last === undefined || isSameFsPath(last.spelled, spelled);
  }

  /** Answers the real path to close, or null while the file is still open under another name. */
  forget(spelled: string): string | null {
    const real = this.realPathOf(spelled);
    this.#files.delete(comparableFsPath(spelled));
    return this.#openAs(real).length === 0 ? real : null;
  }

  /** From what was noted, without asking the disk: the file may be gone by now. */
  realPathOf(spelled: string): string {
    return this.#files.get(comparableFsPath(spelled))?.real ?? this.#moved(spelled, 'spelled', 'real');
  }

  /** Every name under which the file is open, else the one that the window's folders give it. */
  spellingsOf(real: string): string[] {
    const open = this.#openAs(real).map(({ spelled }) => spelled);
    return open.length > 0 ? open : [this.#moved(real, 'real', 'spelled')];
  }

  /** A server's answer with the window's spellings in its URIs. */
  toWindow<T>(value: T): T {
    return this.#respell(value, (real) => this.spellingsOf(real).at(-1)!);
  }

  /** The way back, for what the window returns of an earlier answer. */
  toServer<T>(value: T): T {
    return this.#respell(value, (spelled) => this.realPathOf(spelled));
  }

  #openAs(real: string): Spelling[] {
    return [...this.#files.values()].filter((file) => isSameFsPath(file.real, real));
  }

  #moved(path: string, from: keyof Spelling, to: keyof Spelling): string {
    const holding = this.#folders.filter((folder) => isInsideFsPath(path, folder[from]));
    const deepest = holding.toSorted((first, second) => second[from].length - first[from].length)[0];
    return deepest ? join(deepest[to], relative(deepest[from], path)) : path;
  }

  #respell<T>(value: T, respellPath: (path: string) => string): T {
    if ([...this.#folders, ...this.#files.values()].every(({ spelled, real }) => spelled === real)) return value;
    const known = new Map<string, string>();
    return mapUris(value, (uri) => {
      if (!known.has(uri)) known.set(uri, respellUri(uri, respellPath));
      return known.get(uri)!;
    }) as T;
  }
}

function respellUri(uri: string, respellPath: (path: string) => string): string {
  const path = pathOfFileUri(uri, process.platform);
  const respelled = path === null ? null : respellPath(path);
  return respelled === null || respelled === path ? uri : pathToFileURL(respelled).href + new URL(uri).hash;
}

/** What only its server reads stays as it is: `data`, and the arguments of any command but the editor's own. */
function mapUris(value: unknown, map: (uri: string) => string): unknown {
  if (Array.isArray(value)) return value.map((entry) => mapUris(entry, map));
  if (!isPlainRecord(value)) return value;
  const mapMember = (name: string, member: unknown): unknown => {
    if (typeof member === 'string') return URI_MEMBERS.has(name) ? map(member) : member;
    if (name === 'data') return member;
    if (name === 'changes' && isPlainRecord(member))
      return Object.fromEntries(Object.entries(member).map(([uri, edits]) => [map(uri), edits]));
    if (name !== 'arguments') return mapUris(member, map);
    if (!Array.isArray(member) || !String(value['command']).startsWith('editor.')) return member;
    return member.map((argument) => (typeof argument === 'string' ? map(argument) : mapUris(argument, map)));
  };
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, mapMember(name, member)]));
}

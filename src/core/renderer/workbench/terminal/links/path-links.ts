import type { IBufferRange, ILink, ILinkProvider, Terminal } from '@xterm/xterm';
import { LOCAL_SCHEME, type TerminalLinkCandidate } from '#contracts/shared/terminal/locations.ts';
import { TERMINAL_POLICY } from '#core/shared/terminal/policy.ts';
import type { TerminalLinks } from '../pane/links.ts';
import { logicalBufferLine } from './logical-line.ts';
import { findPathMatches, type PathMatch, widePathMatches } from './path-matches.ts';

export const MAX_TERMINAL_LINK_CACHE_ENTRIES = TERMINAL_POLICY.links.cacheEntries;
/** A row of blanks and brackets would ask for hundreds of files. */
const MAX_WIDE_QUESTIONS = 64;

export interface PathLinkPorts {
  /** Nothing for a match outside every command's output. */
  readonly resolve: (match: PathMatch, range: IBufferRange) => TerminalLinkCandidate | undefined;
  readonly exists: (candidate: TerminalLinkCandidate) => Promise<boolean>;
  readonly open: (candidate: TerminalLinkCandidate) => void;
  /** How a link that does this is hovered and activated. */
  readonly gestures: (open: () => void) => TerminalLinks;
}

/** Tells the emulator which words of a row are files. */
export class TerminalPathLinks implements ILinkProvider {
  readonly #term: Pick<Terminal, 'buffer' | 'cols'>;
  readonly #ports: PathLinkPorts;
  /** Open questions and found files. A missing file may come, and is asked for again. */
  readonly #cache = new Map<string, Promise<boolean>>();

  constructor(term: Pick<Terminal, 'buffer' | 'cols'>, ports: PathLinkPorts) {
    this.#term = term;
    this.#ports = ports;
  }

  provideLinks(y: number, answer: (links: ILink[] | undefined) => void): void {
    const line = logicalBufferLine(this.#term.buffer.active, y, this.#term.cols);
    if (!line) return answer(undefined);
    const onRow = (matches: PathMatch[]) =>
      matches.flatMap((match) => {
        const start = line.starts[match.start];
        const end = line.ends[match.start + match.text.length - 1];
        return start && end && start.y <= y && y <= end.y ? [{ match, range: { start, end } }] : [];
      });
    // Where links overlap, the emulator takes the first.
    const wide = onRow(widePathMatches(line.text)).slice(0, MAX_WIDE_QUESTIONS);
    const checks = [
      ...wide.map(({ match, range }) => this.#check(match, range, true)),
      ...onRow(findPathMatches(line.text)).map(({ match, range }) => this.#check(match, range)),
    ];
    if (checks.length === 0) return answer(undefined);
    Promise.all(checks).then(
      (links) => answer(links.some(Boolean) ? links.filter((link) => link !== undefined) : undefined),
      () => answer(undefined),
    );
  }

  async #check(match: PathMatch, range: IBufferRange, isGuess = false): Promise<ILink | undefined> {
    const { resolve, exists, open, gestures } = this.#ports;
    const candidate = resolve(match, range);
    // On another machine each question runs a program.
    if (!candidate || (isGuess && candidate.location.scheme !== LOCAL_SCHEME)) return undefined;
    const key = `${candidate.location.handle}:${candidate.location.generation}:${candidate.path}`;
    let question = this.#cache.get(key);
    if (!question) {
      if (this.#cache.size > MAX_TERMINAL_LINK_CACHE_ENTRIES) this.#cache.clear();
      question = exists(candidate).catch(() => false);
      this.#cache.set(key, question);
    }
    if (await question) return { text: match.text, range, ...gestures(() => open(candidate)) };
    if (this.#cache.get(key) === question) this.#cache.delete(key);
    return undefined;
  }
}

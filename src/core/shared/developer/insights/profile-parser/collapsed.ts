/** Folded stacks, and the text of `perf script`. Lines are cut by position: one may be megabytes of blanks. */
import { PROFILE_VIEW_LIMITS as LIMITS } from '../limits.ts';
import type { ProfileFrame, SampledProfile } from '../profile-document.ts';
import { profileLimit } from './fields.ts';
import { SampleList } from './sample-list.ts';

/** Cuts "text (inside)" at the first parenthesis that follows a blank. */
function beforeParenthesis(text: string): { readonly head: string; readonly inside: string } | undefined {
  const at = text.endsWith(')') ? text.search(/\s\(/) : -1;
  return at > 0 ? { head: text.slice(0, at).trimEnd(), inside: text.slice(at + 2, -1) } : undefined;
}

function namedFrame(name: string): ProfileFrame {
  const parts = beforeParenthesis(name);
  const colon = parts?.inside.lastIndexOf(':') ?? -1;
  const line = parts?.inside.slice(colon + 1) ?? '';
  if (!parts || colon < 1 || !/^\d+$/.test(line)) return { name, file: '', line: 0, column: 0 };
  return { name: parts.head, file: parts.inside.slice(0, colon), line: Number(line), column: 0 };
}

/** Where in a function the program stood, as tools of the system write it. It would make many frames of one. */
const OFFSET = /(?<=.)\+0x[\da-f]+(?:\/0x[\da-f]+)?$/i;

export function parseCollapsedStacks(text: string): SampledProfile {
  const frames: ProfileFrame[] = [];
  const indexes = new Map<string, number>();
  const frameOf = (text: string): number => {
    const name = text.replace(OFFSET, '');
    const known = indexes.get(name);
    if (known !== undefined) return known;
    profileLimit(frames.length < LIMITS.nodes, 'collapsed frame limit');
    indexes.set(name, frames.length);
    return frames.push(namedFrame(name)) - 1;
  };
  const samples = new SampleList('collapsed');
  for (const line of text.split('\n')) {
    const row = line.trimEnd();
    if (row === '' || row.startsWith('#')) continue;
    const gap = Math.max(row.lastIndexOf(' '), row.lastIndexOf('\t'));
    const [stack, count] = [row.slice(0, Math.max(gap, 0)).trimEnd(), row.slice(gap + 1)];
    profileLimit(stack !== '' && /^\d+(?:\.\d+)?$/.test(count), 'invalid collapsed-stack row');
    samples.add(stack.split(';').map(frameOf), Number(count));
  }
  const profile = samples.profile('samples', frames);
  profileLimit(profile.samples.length > 0, 'empty collapsed profile');
  return profile;
}

function perfSymbol(line: string): string | undefined {
  const address = /^\s+[\da-f]+\s+/i.exec(line);
  if (!address) return undefined;
  const frame = line.slice(address[0].length).trimEnd();
  // A C++ name may have parentheses of its own, as in "function<void (int)>"; a module is a path or in brackets.
  const moduleAt = frame.endsWith(')') ? frame.search(/\s\((?:[/[]|inlined\)$)/) : -1;
  return moduleAt > 0 ? frame.slice(0, moduleAt).trimEnd() : beforeParenthesis(frame)?.head;
}

const MAX_KNOWN_LINES = 50_000;

/** Counts the stacks of `perf script`, which lists the leaf first. Its text, often hundreds of megabytes, comes in pieces. */
export class PerfStacks {
  readonly #counts = new Map<string, number>();
  /** The same few lines come again and again. */
  readonly #symbols = new Map<string, string>();
  #stack: string[] = [];
  #chars = 0;
  #rest = '';

  add(text: string): void {
    const lines = (this.#rest + text).split('\n');
    this.#rest = lines.pop() ?? '';
    for (const line of lines) this.#read(line);
  }

  /** One line for each stack, in the order of their first appearance. */
  folded(): string {
    this.#read(this.#rest);
    this.#rest = '';
    this.#endRecord();
    return Array.from(this.#counts, ([stack, count]) => `${stack} ${count}`).join('\n');
  }

  #symbolOf(line: string): string | undefined {
    const known = this.#symbols.get(line);
    if (known !== undefined) return known;
    const symbol = perfSymbol(line)?.replaceAll(';', ':');
    if (this.#symbols.size >= MAX_KNOWN_LINES) this.#symbols.clear();
    if (symbol !== undefined) this.#symbols.set(line, symbol);
    return symbol;
  }

  #read(line: string): void {
    if (line.startsWith('#')) return;
    const symbol = this.#symbolOf(line);
    if (symbol === undefined) {
      profileLimit(line.trim() === '' || (/^\S/.test(line) && /\d:\s/.test(line)), 'invalid perf-script record');
      this.#endRecord();
    } else {
      this.#chars += symbol.length + 1;
      profileLimit(this.#chars <= LIMITS.bytes, 'perf stacks');
      this.#stack.push(symbol);
    }
  }

  #endRecord(): void {
    if (this.#stack.length === 0) return;
    const stack = this.#stack.reverse().join(';');
    this.#stack = [];
    const count = this.#counts.get(stack) ?? 0;
    if (count > 0) this.#chars -= stack.length + 1;
    this.#counts.set(stack, count + 1);
    profileLimit(this.#counts.size <= LIMITS.samples, 'perf sample limit');
  }
}

export function perfCollapsed(text: string): string {
  const stacks = new PerfStacks();
  stacks.add(text);
  return stacks.folded();
}

/** Stands for text that the shell put there by itself. */
const RECALLED = '\0';
/** Up and Ctrl+P on an empty line bring the newest entry; all of these bring some entry. */
const NEWEST_KEYS = new Set(['\u0010', '\u001B[A', '\u001BOA']);
const HISTORY_KEYS = NEWEST_KEYS.union(new Set(['\u000E', '\u0012', '\u001B[B', '\u001BOB']));
/** A key, or one of the ends of a paste. */
const KEY = /\u001B\[200~|\u001B\[201~|\u001B(?:\[[\d;]*[@-~]|O[A-Z]|[^])?|[^]/gu;

/**
 * The line that a person has entered, as far as the keys alone leave no doubt. bash has no other way to tell of a line
 * that its history left out: one that repeats the newest entry, for instance. Nothing is kept but the last line.
 */
export class TypedLine {
  /** The characters of the open line; none when some key did more than write. */
  #open: string[] | undefined;
  #entered: readonly string[] | undefined;
  /** Keys that came before the prompt, and that some other program may have read. */
  #hasEarlierKeys = false;

  promptReady(): void {
    this.#entered = undefined;
    this.#open = this.#hasEarlierKeys ? undefined : [];
    this.#hasEarlierKeys = false;
  }

  /** Takes what goes to the terminal. */
  type(input: string): void {
    for (const [key] of input.matchAll(KEY)) {
      const isEnd = key === '\r' || key === '\n' || key === '\u0003';
      if (this.#open && isEnd) {
        this.#entered = key === '\u0003' ? undefined : this.#open;
        this.#open = undefined;
      } else if (this.#open) {
        this.#open = withKey(this.#open, key);
      }
      this.#hasEarlierKeys = !isEnd;
    }
  }

  /**
   * The entered line, given the newest of the history. `leavesOutOthers`: the history may have left this one out for
   * another reason than being the same, or beginning with a blank.
   */
  entered(newest: string | undefined, leavesOutOthers: boolean): string {
    const line = this.#entered;
    if (!line) return '';
    if (!line.includes(RECALLED)) return line.join('');
    const isNewest = line.length === 1 || (!leavesOutOthers && line[0] !== ' ');
    return isNewest ? (newest ?? '') : '';
  }
}

function withKey(line: string[], key: string): string[] | undefined {
  if (key === '\u001B[200~' || key === '\u001B[201~') return line;
  if (key === '\u0015') return [];
  if (NEWEST_KEYS.has(key) && line.length === 0) return [RECALLED];
  if (key === '\u007F' || key === '\b') return line.at(-1) === RECALLED ? undefined : line.slice(0, -1);
  // A completion, or a word that stands for a part of an earlier line.
  if (key === '!' || HISTORY_KEYS.has(key) || (key === '\t' && line.length > 0)) return [...line, RECALLED, RECALLED];
  return /^\P{C}$/u.test(key) ? [...line, key] : undefined;
}

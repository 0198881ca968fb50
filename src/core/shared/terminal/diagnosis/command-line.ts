/** The little that the rules must know of a command line. No shell's grammar is read here. */

/** What may stand before a program's name: blanks and plain assignments. */
const FIRST_WORD = /^(\s*(?:[a-z_]\w*=[^\s'"\\]*\s+)*)([^\s;|&<>()]+)/i;

/** The program that a line starts, as it is written there. */
export function commandName(line: string): string | undefined {
  return FIRST_WORD.exec(line)?.[2];
}

/** The programs of some command lines, each once; only names that need no quoting. */
export function knownNames(lines: readonly string[]): string[] {
  const names = lines.map((line) => commandName(line) ?? '');
  return [...new Set(names.filter((name) => /^[\p{L}\p{N}_./][\p{L}\p{N}_./+-]*$/u.test(name)))];
}

/** The line with another program, and all else as typed. */
export function withCommand(line: string, name: string): string {
  return line.replace(FIRST_WORD, (_whole, before: string) => before + name);
}

/** The line with another word at one place, counted from 0. */
export function withWord(line: string, place: number, word: string): string {
  let index = 0;
  return line.replace(/\S+/g, (typed) => (index++ === place ? word : typed));
}

export function wordsOf(line: string): string[] {
  return line.trim().split(/\s+/);
}

export function isGit(word = ''): boolean {
  return /(?:^|[\\/])git(?:\.exe)?$/i.test(word);
}

export function isGitPush(line: string): boolean {
  const [program, subcommand] = wordsOf(line);
  return isGit(program) && subcommand === 'push';
}

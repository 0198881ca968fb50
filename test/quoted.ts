/** As one word of a shell's command line. */
export const quoted = (word: string | number): string => `'${String(word).replaceAll("'", String.raw`'\''`)}'`;

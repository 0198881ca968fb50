/**
 * Makes its text from a fixed list of words by arithmetic alone, so each call returns the same
 * document. Whole sections are added until their length reaches a million characters, so the last
 * one may go beyond it.
 */
const WORDS = 'the tide turns at noon and water rises over old harbour walls while boats wait for their pilots'.split(
  ' ',
);

/** A document of 1 MB as people write them: sections with text, lists, code and tables. */
export function longDocument(): string {
  const parts = ['# The tides\n\n'];
  let length = 0;
  for (let section = 1; length < 1_000_000; section++) {
    const part = sectionOf(section);
    parts.push(part);
    length += part.length;
  }
  return parts.join('');
}

/**
 * Lists, code and tables come at every third, fifth and seventh section; section 105 is the first
 * to have all three.
 */
function sectionOf(section: number): string {
  const paragraphs = [0, 1, 2].map((at) => `${sentence(section * 7 + at * 3, 60)}\n\n`).join('');
  const list = section % 3 === 0 ? '- one\n- a [link](https://example.com/)\n- [x] `three`\n\n' : '';
  const code =
    section % 5 === 0 ? `\`\`\`ts\nconst height${section} = await tide("brest", ${section});\n\`\`\`\n\n` : '';
  const table =
    section % 7 === 0 ? '| Station | Level |\n| --- | ---: |\n| Brest | 4.13 |\n| Cuxhaven | 1.52 |\n\n' : '';
  return `## Section ${section}\n\n${paragraphs}${list}${code}${table}`;
}

function sentence(seed: number, words: number): string {
  return Array.from({ length: words }, (_, at) => {
    // With seed 7 the indexes are 7, 8, 11 and 16, which gives "rises over walls their".
    const word = WORDS[(seed + at * at) % WORDS.length]!;
    return at % 13 === 5 ? `**${word}**` : word;
  }).join(' ');
}

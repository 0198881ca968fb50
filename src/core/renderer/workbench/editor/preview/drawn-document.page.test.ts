/*
 * Draws rendered Markdown into a detached element in pieces and checks it against the same markup
 * cleaned in one go. The first test covers one large block of each kind, the second a long run of
 * edits to a single document, some of them abandoned halfway. The helpers reduce both sides to a
 * comparable form first, since the drawn side has extra holder elements that the whole one lacks.
 */
import { expect, it } from 'vitest';
import { element } from '../../../ui/kit/element.ts';
import { DrawnDocument } from './drawn-document.ts';
import { renderMarkdownProgram } from './render/render-program.ts';
import { packDocument } from './rendered-document.ts';
import { sanitizeToFragment } from './safety/sanitize-markup.ts';

const render = async (source: string): Promise<string> =>
  (await renderMarkdownProgram({ source, plain: false, claimed: [] })).join('');

/** The drawn elements without the parts and runs that hold them. */
function structureOf(root: ParentNode): string {
  // Works on clones, so unwrapping the holders leaves the drawn page intact for the next version.
  const copy = element('div', {}, ...[...root.childNodes].map((node) => node.cloneNode(true)));
  for (const holder of copy.querySelectorAll('.markdown-part, .markdown-run')) holder.replaceWith(...holder.childNodes);
  copy.normalize();
  // A line break beside a tag is dropped and one between two texts stays, without the spaces
  // around it. Differences in indentation therefore go unnoticed.
  return copy.innerHTML.replaceAll(/\s*\n\s*/g, '\n').replaceAll(/\n(?=<)|(?<=>)\n/g, '');
}

const textOf = (root: ParentNode & Node): string => root.textContent!.replaceAll(/\s+/g, '');

/** Rows, and list items with their numbers. An item that goes on in another run counts once. */
const itemsOf = (root: ParentNode): readonly (number | null)[] =>
  [...root.querySelectorAll('li:not(.continued), tr')].map((item) => {
    // A continued item is not listed but still counts in the index: in a list that starts at 7
    // with one, the next item is 8.
    const list = item.parentElement;
    return list instanceof HTMLOListElement ? list.start + [...list.children].indexOf(item) : null;
  });

const repeat = (count: number, item: (index: number) => string): string =>
  Array.from({ length: count }, (_, index) => item(index)).join('');

// The last source has no space or line break to cut at, so a torn character reference or surrogate
// pair would show in the text comparison.
it.each([
  ['a table', `| a | b |\n| --- | ---: |\n${repeat(900, (row) => `| **${row}** | text |\n`)}`],
  ['a nested list', repeat(700, (item) => `${'  '.repeat(item % 4)}- item ${item} with \`code\`\n`)],
  ['a numbered list', `5. first\n${repeat(900, (item) => `${'   '.repeat(item % 3)}1. item ${item}\n`)}`],
  ['code', `\`\`\`ts\n${repeat(900, (line) => `const a${line} = "&<>"; /* b\n c */\n`)}\`\`\``],
  ['plain code', `\`\`\`\n${repeat(2000, (line) => `line ${line} & more\n`)}\`\`\``],
  ['a paragraph', repeat(3000, (word) => `*some* words & ${word} `)],
  ['a word', '&amp;😀'.repeat(9000)],
])('draws %s that is cleaned in pieces as if it were whole', async (_, source) => {
  const markup = await render(source);
  const root = element('div');
  await new DrawnDocument(root, () => undefined).show(packDocument(markup), () => true);
  const whole = element('div', {}, sanitizeToFragment(markup));
  if (/^<[pu]/.test(markup) && !markup.startsWith('<ul')) expect(structureOf(root)).toBe(structureOf(whole));
  expect(textOf(root)).toBe(textOf(whole));
  expect(itemsOf(root)).toEqual(itemsOf(whole));
});

it('shows every version of a document, however it changes, and keeps what stays', async () => {
  let seed = 7;
  // A fixed seed makes each run repeat the same edits. The first value is 7 * 48271 = 337897,
  // which gives the first paragraph 97 words.
  const random = (below: number): number => (seed = (seed * 48_271) % 2_147_483_647) % below;
  const paragraph = (): string => `${'word '.repeat(random(300))}${random(1e6)}\n\n`;
  const paragraphs = Array.from({ length: 60 }, paragraph);
  const root = element('div');
  const drawn = new DrawnDocument(root, () => undefined);
  for (let step = 0; step < 60; step++) {
    const at = random(paragraphs.length + 1);
    paragraphs.splice(at, random(step % 9 === 0 ? 60 : 3), ...Array.from({ length: random(3) }, paragraph));
    const markup = await render(paragraphs.join(''));
    // Now and then a version is overtaken while it is being laid in.
    let checks = step % 4 === 0 ? random(8) : Number.POSITIVE_INFINITY;
    // With 3 checks left, three answers are true and the fourth stops the drawing. Infinity stays
    // Infinity when decremented, so those versions are drawn to the end.
    await drawn.show(packDocument(markup), () => checks-- > 0);
    // An overtaken version may leave a mix, so it is not compared; the following step has to mend
    // it.
    if (step % 4 === 0) continue;
    expect(structureOf(root)).toBe(structureOf(sanitizeToFragment(markup)));
  }

  const blocks = [...root.querySelectorAll('p')];
  const changed = Math.floor(paragraphs.length / 2);
  paragraphs[changed] = 'changed\n\n';
  await drawn.show(packDocument(await render(paragraphs.join(''))), () => true);
  const kept = [...root.querySelectorAll('p')].map((block, index) => block === blocks[index]);
  // Compares elements by identity: first and last difference at the same index mean that one
  // paragraph was redrawn.
  expect(kept.indexOf(false)).toBe(changed);
  expect(kept.lastIndexOf(false)).toBe(changed);
});

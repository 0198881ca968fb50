/*
 * Holds the linkage scan to what acorn reads in the same source. Tables of short sources fix
 * single verdicts, random sources look for an import that the scan misses, and real packages check
 * the scan on long code. `hasImportToken` is the reference in the last two, and it needs a source
 * that parses, since acorn throws otherwise. The closing table turns to the container check, which
 * admits imports from a builtin library when header and digest fit.
 */
import { readFileSync } from 'node:fs';
import { parse, tokTypes, type Token } from 'acorn';
import { build } from 'esbuild';
import { expect, test } from 'vitest';
import { BUILTIN_STD_HEADER, pluginContainerSourceViolation, pluginWorkerSourceViolation } from './sources.ts';

/** Throws for what is no module. */
function tokensOf(source: string): Token[] {
  // Acorn appends each token as it parses, so the list is complete only once `parse` has returned.
  const onToken: Token[] = [];
  parse(source, { ecmaVersion: 'latest', sourceType: 'module', onToken });
  return onToken;
}

function hasImportToken(source: string): boolean {
  return tokensOf(source).some(
    (token) =>
      (token.type === tokTypes.name || token.type.keyword) && source.slice(token.start, token.end) === 'import',
  );
}

// Each source tempts a reader to take a slash, quote or backtick the wrong way. In
// `a++/2;import("x")//` the first slash divides; taken for a pattern, it would run to the next
// slash and swallow the import.
test.each([
  `if(a)/'/.test(b);import("x")//'`,
  `a++/2;import("x")//`,
  '// note\u2028import("x")',
  '#!`\nimport("x")//`',
  `x=function(){}/2;import("x")//`,
  `function f(){}/'/.test(b);import("x")//'`,
  `var a\n/'/.test(b);import("x")//'`,
  `a.if(b)/2;import("x")//`,
  `.5.if(b)/2;import("x")//`,
  `a\\u{0000069}if(b)/2;import("x")//`,
  `for await(a of b)/'/.test(b);import("x")//'`,
  `for(a of/'/.exec(b));import("x")//'`,
  `++/'/.lastIndex;import("x")//'`,
  '`${{a:`${1}`}}${import.meta}`',
  'a\u00a0in\u00a0import("x")',
  'a.\\u0069mp\\u{6f}rt',
])('the import is found in %j', (source) => {
  // Proves first that the case is a valid module, so the import in it is real code.
  expect(() => tokensOf(source)).not.toThrow();
  expect(pluginWorkerSourceViolation(source)).toBe('import');
});

// The last two do not parse. A pattern cannot cross a line end, so the import on the next line
// counts, while an unclosed template keeps its text to the end.
test.each([
  ['export * from "x"', 're-export'],
  ['export /**/ { a as "}" }\nfrom "x"', 're-export'],
  ['const from = 1; export { from }; from', null],
  ['"import"; /import[/]/; `import ${"import"} \\${import}`; /* import */ important // import', null],
  ['if (a) {}\n/import/.test(b)', null],
  ['a = /\nimport("x")', 'import'],
  ['`import', null],
])('%j: %s', (source, kind) => expect(pluginWorkerSourceViolation(source)).toBe(kind));

test('no module that a parser accepts hides an import among random pieces', () => {
  // The pieces are split at `|`, so none can contain one. `a` and `/` stand twice and are drawn
  // twice as often.
  const pieces =
    "a|a|1|1.|/|/|/'/|/`/|'|`|${|(|)|()|{|}|{}|[]|;|\n|++|=|=>|.|,|:|?|...|if(a)|else |of |let a|function f()|class A|typeof |await |/*|*/|//|\\".split(
      '|',
    );
  // A fixed seed repeats the same sources on every run. The first draw is 48271 % 7 = 6, so round
  // one starts with six pieces. Products stay below 2^53 and therefore exact.
  let seed = 1;
  const random = (below: number) => (seed = (seed * 48_271) % 2_147_483_647) % below;
  const some = (most: number) => Array.from({ length: random(most + 1) }, () => pieces[random(pieces.length)]).join('');
  let compared = 0;
  for (let round = 0; round < 150_000; round += 1) {
    const source = `${some(6)};import("x")//${some(2)}`;
    // Only a null verdict can hide something; refusing too much is allowed here.
    if (pluginWorkerSourceViolation(source) !== null) continue;
    let isHidden: boolean;
    try {
      isHidden = hasImportToken(source);
    } catch {
      // What acorn rejects is no module, so there is nothing to compare.
      continue;
    }
    compared += 1;
    expect(isHidden, source).toBe(false);
  }
  // Without this floor the test would pass even if nearly every round had been skipped.
  expect(compared).toBeGreaterThan(1000);
});

// The verdict is `import` whether the scan reaches the last line or uses up its allowance, so both
// ends pass.
test.each(['`${'.repeat(100_000), '/['.repeat(200_000), `x={}${'/(/{}'.repeat(100_000)}`, 'a\n/'.repeat(200_000)])(
  'a hostile source is scanned to a verdict (%#)',
  (source) => expect(pluginWorkerSourceViolation(`${source}\nimport("x")`)).toBe('import'),
);

test.each([
  ['markdown-it', false],
  ['markdown-it', true],
  ['katex', true],
  ['yaml', true],
  ['@codemirror/view', true],
  ['@xterm/xterm', true],
])('%s, minified %s, passes as a bundle, and an import between its statements is seen', async (name, minify) => {
  const stdin = { contents: `export * from '${name}'`, resolveDir: import.meta.dirname };
  const { outputFiles } = await build({ stdin, bundle: true, format: 'esm', minify, write: false });
  const source = outputFiles[0]!.text;
  expect([hasImportToken(source), pluginWorkerSourceViolation(source)]).toEqual([false, null]);
  const tokens = tokensOf(source);
  // Takes at most 12 tokens, evenly spread: of 100, every ninth from index 0 to 99.
  const sample = (type: unknown) =>
    tokens.filter((token) => token.type === type).filter((_, index, all) => index % Math.ceil(all.length / 12) === 0);
  // The spaces keep the inserted word from joining its neighbours into a longer name.
  const inserted = (at: number) => pluginWorkerSourceViolation(`${source.slice(0, at)} import ${source.slice(at)}`);
  for (const { end } of sample(tokTypes.semi)) expect(inserted(end)).toBe('import');
  // One past the start is just behind the opening quote or slash, so the word lands inside the
  // literal.
  for (const { start } of [...sample(tokTypes.string), ...sample(tokTypes.regexp)])
    expect(inserted(start + 1)).toBeNull();
});

test.each([
  '@codemirror/view/dist/index.js',
  '@codemirror/language-data/dist/index.js',
  'acorn/dist/acorn.mjs',
  'katex/dist/katex.mjs',
])('the scan agrees with the tokens of %s', (file) => {
  const source = readFileSync(new URL(`../../../../../node_modules/${file}`, import.meta.url), 'utf8');
  expect(pluginWorkerSourceViolation(source) === 'import').toBe(hasImportToken(source));
});

/**
 * 64 hex digits, the length that the specifier pattern demands.
 */
const digest = 'a'.repeat(64);
const library = { digest, assets: [{ file: 'text.mjs', digest, length: 1 }] };
const linked = `${BUILTIN_STD_HEADER}import { trim } from "/std/${digest}/text.mjs";\n`;

// With the digest of `b` no asset is permitted, so even a well-formed import fails as
// `std-import`. Without a digest the header means nothing and the plain scan reports `import`. In
// the last row the library import is consumed first, and the scan of the rest finds the dynamic
// one.
test.each([
  [linked, digest, null],
  ['export const a = 1', digest, null],
  [linked, undefined, 'import'],
  [linked, 'b'.repeat(64), 'std-import'],
  [BUILTIN_STD_HEADER, digest, 'std-import'],
  [linked.replace('text', 'other'), digest, 'std-import'],
  [`${linked}trim(import("x"))`, digest, 'import'],
])("only a product's session links against the builtin library (%#)", (source, builtinStd, kind) => {
  expect(pluginContainerSourceViolation(source, builtinStd, library)).toBe(kind);
});

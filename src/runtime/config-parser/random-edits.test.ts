/*
 * Edits random texts of each format and checks the results with readers that share no code with
 * the planner. A run starts from a text its reader accepts and an empty map of owned entries. Each
 * step plans one edit, reads the text before and after it, and compares the outcome with the same
 * change made to the plain tree. Text and map carry over, so later steps meet the entries and
 * marks that earlier ones wrote. At the end the main outcomes must all have occurred, or the test
 * would pass without having tried them.
 */
import { parse as parseJsonc, type ParseError } from 'jsonc-parser';
import { parse as parseTomlText } from 'smol-toml';
import { expect, test } from 'vitest';
import { parse as parseYamlText } from 'yaml';
import { runRandomSteps, type Random } from '#core/shared/testing/random-steps.ts';
import type { ScannedFormat } from './document.ts';
import { planPluginConfigCstEdit } from './edits.ts';

type Tree = { [key: string]: unknown };

/**
 * A bare true or 7 is a boolean or a number in YAML, not a string, so these two also try how keys
 * are matched.
 */
const KEYS = ['a', 'b', 'c', 'mcp', 'x-1', 'true', '7'];
const OWNERS = ['ssh', 'my.tools'];

/** The text as the tools that own these files read it. Throws for one that they refuse. */
const READERS: Record<ScannedFormat, (text: string) => unknown> = {
  json(text) {
    // The JSONC parser collects its errors instead of throwing, so they are turned into a throw
    // here.
    const errors: ParseError[] = [];
    const value: unknown = parseJsonc(text.replace(/^\uFEFF/, ''), errors);
    if (text.trim() !== '' && errors.length > 0) throw new Error(`Invalid JSON: ${text}`);
    return value ?? {};
  },
  toml: (text) => parseTomlText(text.replace(/^\uFEFF/, '')),
  // An empty YAML document reads as null, and withChange needs a map to start from.
  yaml: (text) => parseYamlText(text) ?? {},
  'dotenv-compose': (text) =>
    Object.fromEntries(
      [...text.matchAll(/^\uFEFF?([A-Z]+)=(.*?)\r?$/gm)].map(([, name, value]) => [
        name,
        value!.replaceAll(/^'|'$/g, ''),
      ]),
    ),
};

/**
 * Objects nest at most four deep, at depths 0 to 3, with comments and line breaks in the gaps
 * between tokens.
 */
function someJson(random: Random, depth = 0): string {
  const gap = (): string => random.pick(['', ' ', '\n', '\n  ', ' /* c */ ', ' // c\n']);
  const value = (): string => {
    if (depth < 3 && random.chance(0.4)) return someJson(random, depth + 1);
    // Some of these mislead a scanner that doesn't track strings: a comment sign and a bracket
    // stand inside quotes. The object within the array repeats a key, out of reach of any path.
    return random.pick(['1', '-2.5e3', '"t // t"', 'null', '[]', '[{"a": 1, "a": 2}, "]"]', 'true']);
  };
  // Filtering takes a key at most once, so no object made here repeats one of its own keys.
  const keys = KEYS.filter(() => random.chance(0.3));
  return `${gap()}{${keys.map((key) => `${gap()}"${key}"${gap()}:${gap()}${value()}${gap()}`).join(',')}${gap()}}`;
}

function someYaml(random: Random, indent = ''): string {
  const lines = KEYS.filter(() => random.chance(0.35)).map((key) => {
    const note = random.pick(['', '', ' # c', `\n${indent}# c`, '\n']);
    // The indent grows by two, so maps nest at 0, 2 and 4 spaces and the innermost stands at 6.
    if (indent.length < 6 && random.chance(0.4)) {
      const inner = someYaml(random, `${indent}  `);
      if (inner !== '') return `${indent}${key}:${note}\n${inner}`;
    }
    // An alias without an earlier anchor makes the reader throw, and firstText then draws another
    // text.
    const value = random.pick([
      '1',
      'plain text',
      "'it''s'",
      '',
      '{}',
      '[1, 2]',
      '{a: 1}',
      `\n${indent}- 1\n${indent}- q: 2`,
      `${random.pick(['|', '>', '|-', '|+'])}\n${indent}   several\n${indent}   lines${random.pick(['', ' ', '\n'])}`,
      `'several\n${indent}   lines'`,
      '&x 1',
      '&x {a: 1}',
      '*x',
    ]);
    return `${indent}${key}: ${value}${note}`;
  });
  return lines.join('\n');
}

function someToml(random: Random): string {
  // A bare b and a quoted "b" are the same key in TOML, and dotted keys can clash with tables. The
  // reader refuses such texts and they are drawn again.
  const key = (): string => random.pick([...KEYS, 'a.b', 'mcp.c', 'c.a.b', '"b"']);
  const lines = Array.from({ length: random.below(9) }, () =>
    random.chance(0.35)
      ? `[${key()}]`
      : random.pick([
          `${key()} = ${random.pick(['1', '"t#"', "'l'", '[1, [2]]', '{ x = 1 }'])} # c`,
          `${key()}=1`,
          '# c',
          '',
        ]),
  );
  return lines.join('\n');
}

function someEnvironment(random: Random): string {
  return KEYS.filter(() => random.chance(0.3))
    .map((key) =>
      random.pick([`${key.toUpperCase().replaceAll(/[^A-Z]/g, 'Q')}=${random.pick(['', '1', "'a b'"])}`, '# c', '']),
    )
    .join('\n');
}

const TEXTS: Record<ScannedFormat, (random: Random) => string> = {
  json: someJson,
  toml: someToml,
  yaml: (random) => someYaml(random),
  'dotenv-compose': someEnvironment,
};

function firstText(format: ScannedFormat, random: Random): string {
  // Draws until the reader accepts a text, so a later failure to read comes from an edit and not
  // from the start.
  for (;;) {
    const text = TEXTS[format](random) + random.pick(['', '\n']);
    // Line endings change throughout the text or not at all, and the byte order mark is added
    // independently of them.
    const spelled = random.pick(['', '\uFEFF']) + (random.chance(0.3) ? text.replaceAll('\n', '\r\n') : text);
    try {
      READERS[format](spelled);
      return spelled;
    } catch {}
  }
}

/** Without maps that hold nothing: the last member of one may have been all there was of it. */
function pruned(value: unknown): unknown {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return value;
  // Members are pruned before they are judged, so {a: {b: {}}} loses b, then a, and ends as {}.
  const members = Object.entries(value).map(([key, member]) => [key, pruned(member)] as const);
  const full = members.filter(([, member]) => JSON.stringify(member) !== '{}');
  return Object.fromEntries(full);
}

/**
 * Copies each map along the path, so the tree read before the edit stays as it was. Missing maps
 * are made on the way: putting 'v' at a.b in {} gives {a: {b: 'v'}}. An undefined value deletes
 * the key.
 */
function withChange(value: unknown, [key, ...rest]: readonly string[], put: unknown): Tree {
  const tree = { ...(value as Tree) };
  if (rest.length > 0) tree[key!] = withChange(tree[key!] ?? {}, rest, put);
  else if (put === undefined) delete tree[key!];
  else tree[key!] = put;
  return tree;
}

function somePath(format: ScannedFormat, random: Random): string[] {
  if (format === 'dotenv-compose') return [random.pick(['A', 'B', 'MCP', 'NEW'])];
  // 'new' is in no first text, which leaves room for inserts.
  return Array.from({ length: 1 + random.below(3) }, () => random.pick([...KEYS, 'new']));
}

/**
 * Counts comments by their spelling alone. It holds across edits because no value that an edit
 * writes contains a sign followed by the lone letter c.
 */
const commentsOf = (text: string): number => text.match(/(?:#|\/\/|\/\*) c\b/g)?.length ?? 0;
const isMark = (line: string): boolean => line.includes('vorn-owner:');

test.for(Object.keys(TEXTS) as ScannedFormat[])(
  '%s: any edit changes its one entry, for every reader',
  async (format) => {
    const outcomes = new Map<string, number>();
    await runRandomSteps({
      seeds: Array.from({ length: 400 }, (_, seed) => seed),
      stepsPerRun: 12,
      start: (random) => ({ text: firstText(format, random), owned: new Map<string, string>() }),
      steps: {
        edit(world, random) {
          const known = [...world.owned];
          // Entries made earlier are preferred, since only those can be replaced or removed. The
          // map is keyed by the path as JSON, as arrays would be compared by identity.
          const [id, holder] =
            known.length > 0 && random.chance(0.6)
              ? random.pick(known)
              : [JSON.stringify(somePath(format, random)), ''];
          const path = JSON.parse(id) as string[];
          // Now and then the owner is drawn afresh and may be the wrong one, which is how
          // 'not-owned' comes about.
          const owner = holder !== '' && random.chance(0.8) ? holder : random.pick(OWNERS);
          const operation = random.pick(['upsert-owned-if-absent', 'replace-owned', 'remove-owned']);
          const value = random.pick(['v', 'two words # no note', 'say "x"']);
          const before = READERS[format](world.text);
          const plan = planPluginConfigCstEdit(world.text, format, { operation, owner, path, value });
          const told = `${operation} ${path.join('.')} in ${JSON.stringify(world.text)}`;
          const outcome = plan.ok ? plan.diff.change : plan.code;
          // Counted before the refusal returns, so that refusal codes are among the outcomes too.
          outcomes.set(outcome, (outcomes.get(outcome) ?? 0) + 1);
          if (!plan.ok) return told;
          const change = plan.diff.change;
          if (change === 'none') expect(plan.text).toBe(world.text);
          else {
            const after = READERS[format](plan.text);
            const removes = change === 'remove';
            // Both sides are pruned, so the test accepts a removal that leaves an empty map behind
            // as well as one that takes it away.
            expect(pruned(after), told).toEqual(pruned(withChange(before, path, removes ? undefined : value)));
            // Nobody but its owner changes an entry, and no other entry becomes anyone's.
            if (change !== 'insert') expect(world.owned.get(id), told).toBe(owner);
            if (removes) world.owned.delete(id);
            else world.owned.set(id, owner);
            expect(plan.text.startsWith('\uFEFF')).toBe(world.text.startsWith('\uFEFF'));
            // The generators write no marks, so there must be exactly one marked line for each
            // owned entry.
            expect(plan.text.split('\n').filter(isMark)).toHaveLength(world.owned.size);
            expect(commentsOf(plan.text), told).toBe(commentsOf(world.text));
          }
          world.text = plan.text;
          return told;
        },
      },
      check: () => {},
    });
    // Other refusals may turn up as well, but these five must.
    expect([...outcomes.keys()]).toEqual(expect.arrayContaining(['insert', 'replace', 'remove', 'none', 'not-owned']));
  },
);

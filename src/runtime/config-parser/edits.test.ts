/*
 * Runs the two entry points of the config editor, inspection and planning of an edit, over short
 * texts in JSON, TOML, YAML and dotenv. The first table covers what can be read at all, the next
 * ones cover insertion, removal and the spelling of values. Expected results are whole texts, so a
 * change to any character outside the edit fails a case.
 */
import { expect, test } from 'vitest';
import { inspectPluginConfigCst, planPluginConfigCstEdit, type ConfigCstEdit } from './edits.ts';

/**
 * The comment that marks the entry below it as owned by "ssh", the default owner of the edits
 * here.
 */
const MARK = 'vorn-owner:ssh';

/**
 * Gives the new text or the refusal code, so one column of a table can expect either.
 */
function edited(format: string, text: string, path: string, edit: Partial<ConfigCstEdit> = {}): string {
  // An explicit `value: undefined` in `edit` replaces the default "v", which the cases for
  // unencodable values rely on. The path is split at dots, so a key that holds a dot cannot be
  // asked for.
  const whole = { operation: 'replace-owned', owner: 'ssh', value: 'v', ...edit, path: path.split('.') };
  const plan = planPluginConfigCstEdit(text, format, whole);
  return plan.ok ? plan.text : plan.code;
}

test.each([
  ['json', '{"a": 1,}', 'unsupported-construct'],
  ['json', '{"a": 1 "b": 2}', 'syntax'],
  ['json', '{"a": 01}', 'syntax'],
  ['json', '{"a": "open}', 'syntax'],
  ['json', '{} /* open', 'syntax'],
  ['json', '[1]', 'unsupported-construct'],
  ['json', '{"x": {"Port": 1, "port": 2}}', 'case-ambiguous-key'],
  ['json', '{"\\u0061": 1, "a": 2}', 'duplicate-key'],
  ['json', '{"a": [{"b": 1, "b": 2}]}', null],
  ['json', '{"a"\uFEFF: 1}', null],
  ['json', '{"a": '.repeat(65), 'too-large'],
  ['json', '{}\0', 'unsupported-construct'],
  ['json', '{} // one\r"a"', 'unsupported-construct'],
  ['json', ' '.repeat(1024 * 1024 + 1), 'too-large'],
  ['toml', '[a] # c', 'syntax'],
  ['toml', '[[a]]', 'unsupported-construct'],
  ['toml', 'a = [1,\n2]', 'unsupported-construct'],
  ['toml', 'a = [1, "]"] # c', null],
  ['toml', 'a = """x"""', 'unsupported-construct'],
  ['toml', 'a =', 'syntax'],
  ['toml', 'a = 1 2', 'syntax'],
  ['toml', '[a]\nb.c = 1\n[a]', 'duplicate-key'],
  ['yaml', 'a: &x 1\nb: *x', null],
  ['yaml', 'a: |\n  text\n', null],
  ['yaml', 'a: one\n  two\n', null],
  ['yaml', 'a: 1\n---\nb: 1', 'unsupported-construct'],
  ['yaml', 'a: 1\na: 2', 'duplicate-key'],
  ['yaml', 'a: [1', 'syntax'],
  ['yaml', '- 1', 'unsupported-construct'],
  ['dotenv-compose', 'A=', null],
  ['dotenv-compose', 'A=1 ', 'unsupported-construct'],
  ['dotenv-compose', 'A=$B', 'unsupported-construct'],
  ['dotenv-compose', 'A="$B"', 'unsupported-construct'],
  ['dotenv-compose', "A='it''s'", 'unsupported-construct'],
  ['dotenv-compose', 'A=b \\', 'unsupported-construct'],
  ['dotenv-compose', 'export A=1', 'unsupported-construct'],
  ['dotenv-compose', 'PATH=1\npath=2', 'case-ambiguous-key'],
  ['markdown', '', 'format-unsupported'],
  ['ini', '', 'format-unsupported'],
])('%s %j is read: %s', (format, text, code) => {
  const inspection = inspectPluginConfigCst(text, format);
  expect(inspection.ok ? null : inspection.code).toBe(code);
});

// The default operation inserts an entry that is absent. With a comment behind the last member,
// the comma must go directly behind the value, or it would become part of the comment. YAML text
// without a last break is refused, since a line added behind it would turn "one" into "one" with a
// break. With "|+" the trailing breaks belong to the value.
test.each([
  ['an empty file', 'json', '', 'a.b', `{\n  "a": {\n    // ${MARK}\n    "b": "v"\n  }\n}\n`],
  [
    'a comment behind the last member',
    'json',
    '{\n\t"a": 1 // c\n}',
    'b',
    `{\n\t"a": 1, // c\n\t// ${MARK}\n\t"b": "v"\n}`,
  ],
  ['one line', 'json', '{"x":{"a":1},"y":2}', 'x.b', `{"x":{"a":1,\n// ${MARK}\n"b": "v"\n},"y":2}`],
  ['Windows line ends', 'json', '{\r\n  "a": 1\r\n}', 'b', `{\r\n  "a": 1,\r\n  // ${MARK}\r\n  "b": "v"\r\n}`],
  ['a table with keys', 'toml', '[t]\na = 1\n\n[u]', 't.b', `[t]\na = 1\n# ${MARK}\nb = "v"\n\n[u]`],
  ['no such table', 'toml', 'a = 1', 't.b', `a = 1\n\n[t]\n# ${MARK}\nb = "v"\n`],
  ['a byte-order mark', 'toml', '\uFEFF[t]', 'a', `\uFEFF# ${MARK}\na = "v"\n[t]`],
  ['dotted keys for a table', 'toml', 'mcp.a = 1', 'mcp.b', 'path-unaddressable'],
  ['a table of that name without a header', 'toml', '[mcp.b.env]', 'mcp.b', 'path-unaddressable'],
  ['an inline table', 'toml', 'mcp = {}', 'mcp.b', 'unsupported-construct'],
  ['an empty mapping', 'yaml', 'a: {} # c\nz: 1', 'a.b', `a: # c\n  # ${MARK}\n  b: 'v'\nz: 1`],
  ['a flow mapping', 'yaml', 'a: {b: 1}', 'a.c', 'unsupported-construct'],
  ['a text of lines', 'yaml', 'a: |\n  one \n\nb: 1', 'c', `a: |\n  one \n\nb: 1\n# ${MARK}\nc: 'v'`],
  [
    'lines at its end',
    'yaml',
    'a:\n  t: >\n    one\n\nb: 1',
    'a.c',
    `a:\n  t: >\n    one\n  # ${MARK}\n  c: 'v'\n\nb: 1`,
  ],
  ['lines whose last breaks count', 'yaml', 'a: |+\n  one\n\n', 'b', 'unsupported-construct'],
  ['lines without a last break', 'yaml', 'a: |\n  one', 'b', 'path-unaddressable'],
  ['an anchor elsewhere', 'yaml', 'a: &x {k: 1}\nb: *x\n', 'c', `a: &x {k: 1}\nb: *x\n# ${MARK}\nc: 'v'\n`],
  ['an alias of the map', 'yaml', 'a: &x\n  k: 1\nb: *x\n', 'a.c', 'unsupported-construct'],
  ['an alias for the map', 'yaml', 'a: &x\n  k: 1\nb: *x\n', 'b.c', 'unsupported-construct'],
  ['a map that takes in another', 'yaml', 'a: &x\n  k: 1\nb:\n  <<: *x\n  l: 1\n', 'b.k', 'path-unaddressable'],
  ['a text where a map is needed', 'yaml', 'a: text', 'a.b', 'path-unaddressable'],
  ['a key in other letters', 'yaml', 'A: 1', 'a', 'case-ambiguous-key'],
  ['variables', 'dotenv-compose', 'A=1', 'B', `A=1\n# ${MARK}\nB='v'`],
  ['a path of two', 'dotenv-compose', '', 'A.B', 'path-invalid'],
])('an entry comes into a text with %s', (_, format, text, path, expected) => {
  expect(edited(format, text, path)).toBe(expected);
});

/**
 * The open beginning of a map whose last member is removed. The comma behind 1 has to go too, or
 * the JSON would end in one.
 */
const LIST = '{\n  "a": 1,\n';

// A mark covers only the member directly behind it, so "c" on the same line is still a stranger's
// and stays. Removing what is absent is no refusal and gives the text back unchanged.
test.each([
  ['the last member, with its comma', `${LIST}  // ${MARK}\n  "b": 2\n}`, 'b', '{\n  "a": 1\n}'],
  ['the only member', `{\n  // ${MARK}\n  "b": {"c": 1}\n}`, 'b', '{\n}'],
  ['a member before a stranger on its line', `{\n  // ${MARK}\n  "b": 2, "c": 3\n}`, 'b', '{\n  "c": 3\n}'],
  ['a stranger behind an owned member', `{\n  // ${MARK}\n  "b": 2, "c": 3\n}`, 'c', 'not-owned'],
  ["another owner's", `{\n  // vorn-owner:other\n  "b": 2\n}`, 'b', 'not-owned'],
  ['nobody’s', '{"b": 2}', 'b', 'not-owned'],
  ['a list', `{\n  // ${MARK}\n  "b": []\n}`, 'b', 'unsupported-construct'],
  ['what is not there', '{"b": 2}', 'c', '{"b": 2}'],
])('removing %s', (_, text, path, expected) => {
  expect(edited('json', text, path, { operation: 'remove-owned' })).toBe(expected);
});

// An emptied YAML mapping becomes "{}", because a bare "a:" would be read as null. In the third
// case the mark is content of a block text and no comment, so it gives no ownership.
test.each([
  ['yaml', `a: # c\n  # ${MARK}\n  b: 1\nz: 1`, 'a.b', 'a: {} # c\nz: 1'],
  ['yaml', `a:\n  # ${MARK}\n  b: 1`, 'a', 'path-unaddressable'],
  ['yaml', `a: |\n  # ${MARK}\nb: 1`, 'b', 'not-owned'],
  ['dotenv-compose', `A=1\n# ${MARK}\nB=2`, 'B', 'A=1\n'],
  ['toml', `# ${MARK}\na = 1 # c\r\nb = 2`, 'a', 'b = 2'],
])('removing from %s %j', (format, text, path, expected) => {
  expect(edited(format, text, path, { operation: 'remove-owned' })).toBe(expected);
});

// JSON can escape a lone surrogate, while TOML allows no such escape, so the same value is refused
// there. The long string has one character more than 16,384.
test.each([
  ['json', '"', '"\\""'],
  ['json', '\ud800', '"\\ud800"'],
  ['json', -0, '0'],
  ['json', 1e21, '1e+21'],
  ['json', 'a\nb', 'value-unencodable'],
  ['json', Number.NaN, 'value-unencodable'],
  ['json', undefined, 'value-unencodable'],
  ['json', 'x'.repeat(16_385), 'value-unencodable'],
  ['toml', '\ud800', 'value-unencodable'],
  ['toml', 1e20, 'value-unencodable'],
  ['yaml', "it's", "'it''s'"],
  ['yaml', true, 'true'],
  ['dotenv-compose', "it's", 'value-unencodable'],
  ['dotenv-compose', 'C:\\', 'value-unencodable'],
])('%s writes %j as %s', (format, value, expected) => {
  // The sign between key and value in each format. The mark has a colon without a blank, so it is
  // not split.
  const signs = { json: ': ', toml: ' = ', yaml: ': ', 'dotenv-compose': '=' }[format]!;
  // Takes what follows the last sign, up to the line's end. A refusal code holds no such sign and
  // comes through whole, which lets the table expect either.
  expect(edited(format, '', 'K', { value }).split(signs).at(-1)!.split('\n')[0]).toBe(expected);
});

test('an owned value is replaced where it stands, and a present one is left by an insertion', () => {
  const text = `{\n  // ${MARK}\n  "a": 'x'\n}`.replaceAll("'", '"');
  expect(edited('json', text, 'a')).toBe(text.replace('"x"', '"v"'));
  // Writing the value that already stands there changes nothing.
  expect(edited('json', text, 'a', { value: 'x' })).toBe(text);
  expect(edited('json', text, 'a', { operation: 'upsert-owned-if-absent' })).toBe(text);
  // The value is checked even though the entry is present and nothing would be written.
  expect(edited('json', text, 'a', { operation: 'upsert-owned-if-absent', value: undefined })).toBe(
    'value-unencodable',
  );
  expect(edited('json', text, 'a', { operation: 'merge' })).toBe('operation-unsupported');
  expect(edited('json', text, 'a', { owner: 'A B' })).toBe('owner-invalid');
  // A YAML key without a value gets the blank that must follow its colon.
  expect(edited('yaml', `# ${MARK}\na:`, 'a')).toBe(`# ${MARK}\na: 'v'`);
});

test('a large file on one line is read like any other', () => {
  // About 349,000 characters without a line break: below the size bound of 1 MiB, but enough that
  // a search through the whole text for each entry would be slow.
  const members = Array.from({ length: 30_000 }, (_, index) => `"k${index}":{}`);
  const inspection = inspectPluginConfigCst(`{${members.join(',')}}`, 'json');
  // A refusal makes this false instead of a number, so it fails the comparison. No time is
  // measured here; slowness shows only through the runner's own timeout.
  expect(inspection.ok && inspection.entries.length).toBe(30_000);
});

/*
 * Tests Emmet in real editors: finding abbreviations, expanding them with Tab or as suggestions,
 * wrapping, and the commands on tags. Most cases are tables of texts in which bars mark the
 * selection. `open` turns such a text into an editor with its language loaded and parsed, and
 * `shown` turns the editor back into a marked text to compare. The expander is loaded once before
 * all tests, because without it no abbreviation is found.
 */
import { completionStatus, currentCompletions, startCompletion } from '@codemirror/autocomplete';
import { forceParsing, language } from '@codemirror/language';
import type { EditorView } from '@codemirror/view';
import { beforeAll, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { DEFAULT_SETTINGS } from '#core/shared/settings/defaults.ts';
import type { EditorHandle } from '../contract.ts';
import { openTestEditor } from '../testing.ts';
import { emmetAbbreviationAt } from './abbreviation.ts';
import { emmetCommandRoutes } from './emmet-commands.ts';
import { expandEmmet, loadEmmet } from './expander.ts';
import { emmetDocument } from './profile.ts';
import { balanceInward, balanceOutward, removeTag } from './tag-pairs.ts';
import { wrapWithAbbreviation } from './wrap.ts';

beforeAll(() => loadEmmet().then(() => undefined));

/**
 * Tab is bound to expansion only with this setting on, and the expected texts count on indents of
 * two spaces.
 */
const settings = { ...DEFAULT_SETTINGS, tabSize: 2, emmetTriggerExpansionOnTab: true };
const html = { type: 'markup', syntax: 'html' } as const;

/** One "|" is the cursor, two are the ends of the selection. */
async function open(fileName: string, marked: string): Promise<EditorHandle> {
  // Needs at least one bar in the text, since `indexOf` would otherwise give -1, which is no
  // position.
  const editor = openTestEditor({ fileName, doc: marked.replaceAll('|', ''), settings });
  const anchor = marked.indexOf('|');
  // The second bar stands one too far right, as the first is taken out before it: `|ab|` has bars
  // at 0 and 3 and selects 0 to 2. With one bar, as in `ul|x`, `Math.max` brings 1 back up to 2,
  // which leaves a bare cursor.
  editor.view.dispatch({ selection: { anchor, head: Math.max(anchor, marked.lastIndexOf('|') - 1) } });
  // The language arrives after the editor has opened, and parsing can't be forced before it is
  // there.
  await expect.poll(() => editor.view.state.facet(language), { timeout: 20_000 }).not.toBeNull();
  // On a busy machine the first parse runs out of its time.
  forceParsing(editor.view, editor.view.state.doc.length, 20_000);
  editor.focus();
  return editor;
}

/**
 * The reverse of `open`, except that a selection made backwards looks the same as one made
 * forwards.
 */
function shown({ state }: EditorView): string {
  const { from, to, empty } = state.selection.main;
  return `${state.sliceDoc(0, from)}|${state.sliceDoc(from, to)}${empty ? '' : '|'}${state.sliceDoc(to)}`;
}

// The last column joins the abbreviation and its syntax; null means that nothing may be found. The
// null rows cover attribute values, comments, scripts, the end of a sentence, values of
// declarations and places outside a rule.
test.each([
  ['a.html', '<p>ul>li*3|</p>', 'ul>li*3 html'],
  ['a.html', 'a[href|]', 'a[href] html'],
  ['a.html', '<style>a { m10| }</style>', 'm10 css'],
  ['a.html', '<p class="ul|"></p>', null],
  ['a.html', '<!-- ul| -->', null],
  ['a.html', '<script>ul|</script>', null],
  ['a.html', '<p>the end.|</p>', null],
  ['a.vue', '<template><p>ul>li|</p></template>', 'ul>li html'],
  ['a.php', '<p>ul>li|</p><?php echo 1; ?>', 'ul>li html'],
  ['a.tsx', 'const a = <p>img|</p>;', 'img jsx'],
  ['a.jsx', 'const a = img|;', null],
  ['a.css', 'a {\n  color: red;\n  m10|\n  top: 0;\n}', 'm10 css'],
  ['a.css', 'a { color: m10| }', null],
  ['a.css', 'a { /* ; m10| */ }', null],
  ['a.css', 'a {}\nm10|', null],
  ['a.scss', 'a { b {} m10| }', 'm10 scss'],
  ['a.sass', 'a\n  m10|', 'm10 sass'],
  ['a.sass', 'a\nm10|', null],
  ['a.md', 'ul>li|', null],
])('in %s, %j has the abbreviation %j', async (fileName, text, expected) => {
  const { state } = (await open(fileName, text)).view;
  const found = emmetAbbreviationAt(state, state.selection.main.head);
  expect(found && `${found.abbreviation} ${found.scope.syntax}`).toBe(expected);
});

// The first Tab expands, and the keys after it fill the fields: `a{Tab}b` writes into the first
// item, moves on and writes into the second. In `ul|x` a letter follows the cursor, so Tab falls
// through to indenting and adds two spaces.
test.each([
  ['a.html', '  ul>li*2|', 'a{Tab}b', '  <ul>\n    <li>a</li>\n    <li>b|</li>\n  </ul>'],
  ['a.html', 'unknown|', '', '<unknown>|</unknown>'],
  ['a.html', 'ul|x', '', '  ul|x'],
  ['a.jsx', '<p>br.x|</p>', '', '<p><br className="x" />|</p>'],
  ['a.css', 'a { m10| }', '', 'a { margin: 10px;| }'],
])('in %s, Tab at %j and then %j', async (fileName, text, keys, expected) => {
  const { view } = await open(fileName, text);
  await userEvent.keyboard(`{Tab}${keys}`);
  expect(shown(view)).toBe(expected);
});

// `section` and `harbour` both expand to a bare pair of tags, but only the first is a known one;
// the other is dropped as noise.
test.each([
  ['ul>li|', true],
  ['section|', true],
  ['harbour|', false],
])('%j is suggested: %s', async (text, expected) => {
  const { view } = await open('a.html', text);
  startCompletion(view);
  // The sources answer later, and a list read while pending would prove nothing about `harbour`.
  await expect.poll(() => completionStatus(view.state)).not.toBe('pending');
  expect(currentCompletions(view.state).some(({ type }) => type === 'emmet')).toBe(expected);
});

test('no abbreviation makes more than a page can take, and none drops what it wraps', () => {
  // No text is wrapped, so the limit is `MAX_REPEATS` alone.
  expect(expandEmmet('li*100000', html)?.preview.match(/<li>/g)).toHaveLength(1000);
  // One word too many, a range whose upper end counts, a number that only numbering brings in, and
  // a sum: five times 9,999 is 49,995 and still fits, but the sixth filler goes over 50,000.
  for (const huge of ['lorem10000', 'lorem1-99999', 'lorem$@999999*2', 'p*1000>lorem9999']) {
    expect(expandEmmet(huge, html)).toBeNull();
  }
  expect(expandEmmet('lorem3', html)?.preview.split(' ')).toHaveLength(3);
  // More lines than `MAX_REPEATS`. Each line raises the limit by one, to 2,500 here, so the last
  // line still gets its item.
  const lines = Array.from({ length: 1500 }, (_, index) => `line ${index};`);
  expect(expandEmmet('li*', html, lines)?.preview).toContain('line 1499;');
  // Five `b` for each of 1,500 lines is far beyond 2,500. Lines would be lost, and null is the
  // answer instead of a shortened text.
  expect(expandEmmet('li*>b*5', html, lines)).toBeNull();
});

test('Emmet follows the name of the file and the languages that are excluded', () => {
  const editor = openTestEditor({ fileName: 'a.txt' });
  // A function, because the state is replaced with each change and has to be read afresh.
  const syntax = (): string | undefined => editor.view.state.facet(emmetDocument)?.syntax;
  expect(syntax()).toBeUndefined();
  editor.setFileName('a.tsx');
  expect(syntax()).toBe('jsx');
  // Exclusion goes by the ids of the language, not by the syntax, which is `jsx` for this file.
  editor.applySettings({ ...settings, emmetExcludeLanguages: ['typescriptreact'] }, { type: 'dark' });
  expect(syntax()).toBeUndefined();
});

// A bare cursor wraps the element around it. Text such as `${x}` must come through unchanged and
// not turn into a field of the snippet. Blank lines get no item, and indents common to the wrapped
// lines are evened out: 6 and 4 spaces become 4 and 2.
test.each([
  ['<p>a <b>b|c</b></p>', 'i', '<p>a <i><b>bc</b></i>|</p>'],
  ['| ${x} #{y} \\{z} |', 'b+i', ' <b></b><i>${x} #{y} \\{z}</i> '],
  ['|${x} #{y} {} {}|', 'b{$#}*+a', '<b>${x} #{y} {} {}</b><a href="|"></a>'],
  ['  |one\n  two\n\n  three|', 'ul>li*', '  <ul>\n    <li>one</li>\n    <li>two</li>\n    <li>three</li>\n  </ul>|'],
  ['|<a>\n      <b></b>\n    </a>|', 'div', '<div>\n  <a>\n    <b></b>\n  </a>\n</div>|'],
])('%j wrapped in %j', async (text, abbreviation, expected) => {
  const { view } = await open('a.html', text);
  expect(await wrapWithAbbreviation(view, async () => abbreviation)).toBe('wrapped');
  // An expected text without a bar is compared as text alone, whatever is selected.
  expect(expected.includes('|') ? shown(view) : view.state.doc.toString()).toBe(expected);
});

test('a wrap leaves a text alone that changed during the question, and remembers its abbreviation', async () => {
  const { view } = await open('a.html', 'te|xt');
  // Plays a person whose document changes while the question is still open.
  const edited = async (): Promise<string> => {
    view.dispatch({ changes: { from: 0, insert: '!' } });
    return 'nav';
  };
  expect(await wrapWithAbbreviation(view, edited)).toBe('stale');
  const cancel = vi.fn(async () => ' ');
  expect(await wrapWithAbbreviation(view, cancel)).toBe('cancelled');
  // The abbreviation is offered again although its wrap was stale. A blank answer counts as
  // cancelling.
  expect(cancel).toHaveBeenCalledWith('nav');
  expect(await wrapWithAbbreviation(view, async () => 'a"b')).toBe('invalid');
  expect(view.state.doc.toString()).toBe('!text');
});

test.each(['a.html', 'a.jsx'])('balancing walks out through the tags of %s and in again', async (fileName) => {
  const { view } = await open(fileName, '<p>a <b>b|c</b></p>');
  // Repeats a step until it reports no change, and notes the selection after each one.
  const walk = (step: typeof balanceInward): string[] => (step(view) ? [shown(view), ...walk(step)] : []);
  const spans = ['<p>a <b>|bc|</b></p>', '<p>a |<b>bc</b>|</p>', '<p>|a <b>bc</b>|</p>', '|<p>a <b>bc</b></p>|'];
  expect(walk(balanceOutward)).toEqual(spans);
  // Goes on from the outermost element, where the walk outward ended. That span is the starting
  // point and not a step, so it is cut from the reversed list.
  expect(walk(balanceInward)).toEqual(spans.toReversed().slice(1));
});

// Tags alone on their lines take these lines along, and the content moves out by one indent of two
// spaces. The blank line in the fourth text stays, which is why a line break is left at its end.
test.each([
  ['<p>a <b>b|c</b></p>', '<p>a bc</p>'],
  ['<p>a<im|g src="a"/>b</p>', '<p>ab</p>'],
  ['<d|iv>\n  one\n    two\n</div>', 'one\n  two'],
  ['<d|iv>\n  one\n\n</div>', 'one\n'],
  ['a\n  <d|iv>\n  </div>\nb', 'a\nb'],
])('%j without its tag', async (text, expected) => {
  const editor = await open('a.html', text);
  removeTag(editor.view);
  expect(editor.getDoc()).toBe(expected);
});

test('in a style sheet every tag command says that it is not for it', async () => {
  const { view } = await open('a.css', 'a|{}');
  const [notify, prompt] = [vi.fn(), vi.fn()];
  // `withActiveEditor` passes the view straight on, so the check for markup is all that stands
  // between a route and its command.
  const routes = emmetCommandRoutes({ withActiveEditor: (run) => run(view), notify, runBackground: vi.fn() }, prompt);
  for (const route of Object.values(routes)) route();
  // One notice for each of the four commands, wrapping included.
  expect(notify).toHaveBeenCalledTimes(4);
});

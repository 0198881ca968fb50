/*
 * Pins the exact refusals that the Markdown checks give for trees, patches, hover previews,
 * requirements, bindings and staged images. The tables pair a value, or a change to a sound one,
 * with the expected issue, null where the check accepts it, so rewording a message breaks them.
 * The last test puts hostile members into sound values and asks only that the checks return.
 */
import { expect, test } from 'vitest';
import { hostileValues, withHostileMembers } from '../../workers/testing/hostile-values.ts';
import { nested, SAMPLE_DIGEST } from '../testing.ts';
import { pluginMarkdownPatchResources, pluginMarkdownPreviewAnnotationIssue } from './aggregation.ts';
import { pluginMarkdownWorkspaceBindingsIssue, STORED_BINDING_KIND } from './bindings.ts';
import { pluginMarkdownRequirementsIssue } from './requirements.ts';
import { pluginMarkdownStagedResourceIssue } from './staged-resource.ts';
import { pluginMarkdownAstIssue, pluginMarkdownPatchIssue, pluginMarkdownPreviewTreeIssue } from './tree.ts';

const TEXT = { type: 'text', value: 'a' };
const TITLE = { type: 'calloutTitle', children: [TEXT] };
const IMAGE = { type: 'image', resource: { handle: 'h', revision: 'r' } };
const MISPLACED = 'calloutTitle is only the first child of a callout';
const paragraph = (...children: unknown[]) => ({ type: 'paragraph', children });
const callout = (...children: unknown[]) => ({ type: 'callout', kind: 'note', classes: { head: 'a b' }, children });

// The first rows sit on the bounds. The root is level 1, so 31 paragraphs around a text make 32
// levels and pass, while 32 make 33; a paragraph of 9999 texts holds exactly 10000 nodes. The type
// constructor must not be found as an inherited member, nor a list holding break pass as the
// string break. Two blanks in a row leave an empty class token, and nine tokens exceed the eight
// allowed.
test.each([
  [nested(31, paragraph, TEXT), null],
  [nested(32, paragraph, TEXT), 'nodes may nest 32 deep'],
  [paragraph(...Array(9999).fill(TEXT)), null],
  [paragraph(...Array(10_000).fill(TEXT)), 'a tree may hold 10000 nodes'],
  [{ type: 'constructor' }, 'constructor is not a markdown node'],
  [{ type: ['break'] }, 'break is not a markdown node'],
  [{ ...TEXT, html: '<b>' }, 'text has no field html'],
  [{ ...TEXT, children: [] }, 'text has no field children'],
  [{ type: 'link' }, 'link must carry href'],
  [{ type: 'tableCell', align: 'top' }, 'tableCell.align must be left, center or right'],
  [callout(TITLE, IMAGE), null],
  [callout(TEXT, TITLE), MISPLACED],
  [paragraph(TITLE), MISPLACED],
  [TITLE, MISPLACED],
  [{ ...IMAGE, source: 'a.png' }, 'image must carry a staged resource or a source, not both'],
  [{ type: 'image' }, 'image must carry a staged resource or a source, not both'],
  [{ type: 'transclusion', target: 'a', fromLine: 10, toLine: 4 }, 'transclusion.toLine must not come before fromLine'],
  [{ ...TEXT, classes: { head: 'a' } }, 'text.classes has no part head'],
  [{ ...TEXT, classes: { root: 'a  b' } }, 'text.classes.root must be class tokens'],
  [{ ...TEXT, classes: { root: 'a b c d e f g h i' } }, 'text.classes.root must be class tokens'],
])('a tree holds only nodes of the language (%#)', (tree, issue) => {
  expect(pluginMarkdownAstIssue(tree)).toBe(issue);
});

test('a patch stays inside its source', () => {
  // The source is 5 long. The empty range 5 to 5 is allowed, so a patch can insert at the very
  // end.
  const issue = (from: number, to: number) => pluginMarkdownPatchIssue({ from, to, node: TEXT }, 5);
  expect([issue(5, 5), issue(5, 4), issue(-1, 4), issue(0, 6)]).toEqual([
    null,
    'a patch must name a source range',
    'a patch must name a source range',
    'a patch must stay inside the source it was given',
  ]);
});

// Weight is counted in bytes: 33000 Cyrillic letters of two bytes each make 66000, over the bound,
// though a single node may hold that many characters. Sixteen paragraphs and their text are 17
// levels, too deep here but not in an ordinary tree.
test.each([
  [paragraph(...Array(4).fill(IMAGE)), null],
  [paragraph(...Array(5).fill(IMAGE)), 'a preview may hold 4 images'],
  [nested(16, paragraph, TEXT), 'nodes may nest 16 deep'],
  [{ ...TEXT, value: 'я'.repeat(33_000) }, 'a preview may weigh 65536 bytes'],
  [paragraph({ type: 'link', href: 'a', previewKey: 'k' }), 'a preview carries no preview keys'],
])('a hover preview is small and opens no other (%#)', (tree, issue) => {
  expect(pluginMarkdownPreviewTreeIssue(tree)).toBe(issue);
});

const RULE = { provider: { publisher: 'acme', id: 'math' }, ruleId: 'tex', contractDigest: SAMPLE_DIGEST };
const REQUIREMENT = { ...RULE, id: 'first', selection: 'single', when: { sourceClass: ['inline'] } };
const BINDING = { ...RULE, requirementId: 'tex', kind: STORED_BINDING_KIND };

test.each([
  [{}, null],
  [{ id: 'first' }, 'first is declared twice'],
  [{ contractDigest: SAMPLE_DIGEST }, `acme/math#tex@${SAMPLE_DIGEST} is required twice`],
  [{ provider: { id: 'math' } }, 'a markdown requirement provider publisher must be a package name'],
  [{ selection: 'many' }, 'second must select single or user'],
  [{ when: { constructor: ['a'] } }, 'constructor is not a markdown requirement condition'],
  [{ when: { origin: ['web'] } }, 'origin must be one of owner-view, workspace, transcluded'],
  [{ when: { fenceLanguage: ['c++', 'c++'] } }, 'fenceLanguage names c++ twice'],
  [{ when: { fenceLanguage: ['a b'] } }, 'fenceLanguage must name a highlighter'],
])('a second requirement names another rule, soundly (%#)', (change, issue) => {
  // A changed last letter gives the second requirement another contract, so the two agree until a
  // row makes them clash. The row is spread last, which lets it put back the first one's id or
  // digest.
  const second = { ...REQUIREMENT, id: 'second', contractDigest: SAMPLE_DIGEST.replace(/a$/, 'b'), ...change };
  expect(pluginMarkdownRequirementsIssue([REQUIREMENT, second])).toBe(issue);
});

// An owner separates two choices of one rule; another publisher does not, as it is no part of the
// key.
test.each([
  [{ owner: 'viewer' }, null],
  [{ provider: { publisher: 'other', id: 'math' } }, 'math#tex is bound twice'],
  [{ kind: 'product-pregrant' }, 'a stored markdown binding is user-choice'],
])('a rule is bound once for each owner (%#)', (change, issue) => {
  expect(pluginMarkdownWorkspaceBindingsIssue([BINDING, { ...BINDING, ...change }])).toBe(issue);
});

test('a staged resource is a known image in base64, within its size', () => {
  // The bound applies to decoded bytes: four and five! both encode to 8 characters, yet decode to
  // 4 and 5 bytes.
  const issue = (mime: string, base64: string) => pluginMarkdownStagedResourceIssue(mime, base64, { bytes: 4 });
  expect(issue('image/gif', btoa('four'))).toBeNull();
  expect(issue('image/gif', btoa('five!'))).toBe('a staged resource is at most 4 bytes');
  expect(issue('image/gif', 'not base64!!')).toBe('a staged resource is base64');
  expect(issue('image/bmp', btoa('four'))).toMatch(/^a staged resource is one of image\/png, /);
});

test('no check throws or hangs', () => {
  const hostile = hostileValues();
  // Starting from sound values lets a hostile member be reached behind good neighbours, where an
  // earlier refusal would otherwise hide it. The annotation check takes its patches second, hence
  // the wrapper.
  const cases: [(value: unknown) => unknown, unknown][] = [
    [pluginMarkdownPatchIssue, { from: 0, to: 1, node: callout(TITLE, IMAGE) }],
    [pluginMarkdownPreviewTreeIssue, callout(TITLE, IMAGE)],
    [pluginMarkdownRequirementsIssue, [REQUIREMENT]],
    [pluginMarkdownWorkspaceBindingsIssue, [BINDING]],
    [(patches) => pluginMarkdownPreviewAnnotationIssue({}, patches), [{ from: 0, to: 1, node: callout(TITLE, IMAGE) }]],
    [pluginMarkdownPatchResources, [{ from: 0, to: 1, node: callout(TITLE, IMAGE) }]],
  ];
  for (const [check, sound] of cases) {
    for (const value of withHostileMembers(sound, hostile, 6)) expect(() => check(value)).not.toThrow();
  }
});

/*
 * Takes one registered rule of the plugin notes through its digest, its admission to documents,
 * and the saved choices and pregrants that enable it. The remaining groups test the steps around a
 * rule's answers on small values of their own: merging patches, preview keys, staged images,
 * batches and nested includes. The rule and its saved binding are built once, by the functions
 * under test, so a fault there shows in many admission cases. Several tests pass in tiny limits,
 * so that a few bytes or entries are enough to cross a bound.
 */
import { createHash } from 'node:crypto';
import { describe, expect, test } from 'vitest';
import {
  aggregatePluginMarkdownPatches,
  pluginMarkdownPatchResources,
  pluginMarkdownPreviewAnnotationIssue,
} from './aggregation.ts';
import { planPluginMarkdownBatches, settlePluginMarkdownBatchGroup } from './batches.ts';
import { isPluginMarkdownWorkspaceBindings } from './bindings.ts';
import type { PluginMarkdownNode } from './nodes.ts';
import { planPluginMarkdownAdmissionsFromFacts, type PluginMarkdownDocumentFacts } from './pipeline-admission.ts';
import {
  pluginMarkdownOwnerBindings,
  pluginMarkdownProductPregrants,
  pluginMarkdownWorkspaceBinding,
  pluginMarkdownWorkspaceBindings,
  pluginMarkdownWorkspaceRequirements,
} from './pipeline-bindings.ts';
import { pluginMarkdownRegisteredRule, pluginMarkdownRuleContractDigest } from './registered-rule.ts';
import { adoptPluginMarkdownStaging, planPluginMarkdownStaging } from './staging.ts';
import { enterPluginMarkdownTransclusion, pluginMarkdownTransclusionBudget } from './transclusion.ts';

/**
 * The fences are declared out of order on purpose: the canonical text below holds them sorted, dot
 * before mermaid.
 */
const declared = { id: 'toc', pluginId: 'notes', fences: ['mermaid', 'dot'] };
const rule = pluginMarkdownRegisteredRule(declared, { id: 'notes', publisher: 'Ann Lee' }, [
  'root',
  'document',
  'editor-read',
]);
/**
 * Has the form of a digest, so what fails is the comparison with the rule's contract.
 */
const OTHER_DIGEST = `sha256:${'0'.repeat(64)}`;
/**
 * Made without an answer to a view, so the requirement id falls back to toc and no owner is set.
 */
const saved = pluginMarkdownWorkspaceBinding(rule);

test('the digest is that of the canonical text, and grows only with the contract', () => {
  const canonical = '["vorn.markdown-rule/1","toc","transform",0,["dot","mermaid"],[]]';
  expect(rule.contractDigest).toBe(`sha256:${createHash('sha256').update(canonical).digest('hex')}`);
  // The change is laid over the same declaration. Empty spans count as none at all, while a real
  // span or a provider preview makes another contract, to which older choices no longer apply.
  const same = (change: object) => pluginMarkdownRuleContractDigest({ ...declared, ...change }) === rule.contractDigest;
  expect([{ spans: [] }, { priority: 2.5 }, { hoverPreview: 'none' }].map(same)).toEqual([true, true, true]);
  expect([{ spans: ['inline-math'] }, { hoverPreview: 'provider' }].map(same)).toEqual([false, false]);
});

describe('admission', () => {
  const live = { document: true, root: true };
  // A view of the plugin mail, to which the rule of notes is foreign, so that it needs a
  // requirement to run.
  const view = { origin: 'owner-view', ownerPluginId: 'mail', sourceClass: 'inline', live };
  const file = { origin: 'workspace', sourceClass: 'resource', live, offer: true };
  const { provider, contractDigest } = rule;
  // The conditions come after the change, so only the second argument can alter them. An origin of
  // undefined there takes the default origin away.
  const row = (change: object = {}, when: object = {}) => ({
    id: 'need',
    provider,
    ruleId: 'toc',
    contractDigest,
    optional: false,
    selection: 'single',
    ...change,
    when: { origin: ['owner-view'], ...when },
  });
  // Answers the requirement need for the views of mail alone, whereas the saved binding above
  // belongs to the workspace.
  const chosen = pluginMarkdownWorkspaceBinding(rule, { requirementId: 'need', owner: 'mail' });
  const byUser = [row({ selection: 'user' })];
  // Turns the saved binding into an optional requirement with the id toc. Being optional, it leads
  // to a marker and not a remedy when it can't be met.
  const bound = pluginMarkdownWorkspaceRequirements([saved]);

  // Each row gives the document, the requirements, and the expected disposition and detail. A
  // plugin's own rule runs in its own view with no requirement and no live facts. With several
  // requirements one match is enough; if all fail, the first one's reason is told, as in the row
  // with inline source. A wrong contract is reported ahead of missing grants. A rule that nothing
  // names is offered only in a workspace document; the same facts with the origin transcluded give
  // skip.
  test.each<[PluginMarkdownDocumentFacts, readonly unknown[], string, string | null]>([
    [{ ...view, ownerPluginId: 'notes', live: {} }, [], 'run', null],
    [view, [], 'skip', 'no requirement names notes/notes#toc'],
    [{ origin: 'mail' }, [], 'skip', 'null is not a document origin'],
    [view, [row({}, { fenceLanguage: ['go', 'dot'] })], 'run', null],
    [view, [row({}, { origin: undefined })], 'remedy', 'need does not name a owner-view document'],
    [{ ...view, live: {} }, [row({ contractDigest: OTHER_DIGEST })], 'remedy', 'need names another contract of toc'],
    [view, [row({}, { sourceClass: ['resource'] }), row()], 'run', null],
    [view, [row({}, { sourceClass: ['resource'] }), ...byUser], 'remedy', 'need does not name inline source'],
    [view, [row({ optional: true }, { fenceLanguage: ['go'] })], 'marker', 'need names no block of this document'],
    [{ ...view, live: { document: true } }, [row()], 'remedy', 'a owner-view document needs root'],
    [{ ...view, bindings: pluginMarkdownOwnerBindings([saved, chosen], 'mail') }, byUser, 'run', null],
    [
      { ...view, bindings: pluginMarkdownOwnerBindings([chosen], 'chat') },
      byUser,
      'remedy',
      'need has no saved binding',
    ],
    [{ ...view, bindings: [{ ...chosen, provider: { id: 'notes' } }] }, byUser, 'remedy', 'need has no saved binding'],
    [
      { ...view, bindings: [{ ...chosen, contractDigest: OTHER_DIGEST }] },
      byUser,
      'remedy',
      'need was bound to another contract',
    ],
    [file, [], 'offer', 'no requirement names notes/notes#toc'],
    [{ ...file, origin: 'transcluded' }, [], 'skip', 'no requirement names notes/notes#toc'],
    [{ ...file, bindings: [saved] }, bound, 'run', null],
    [file, bound, 'marker', 'toc has no saved binding'],
    [{ ...file, bindings: [{ ...saved, kind: 'x' }] }, bound, 'marker', 'toc has no user-enabled workspace binding'],
  ])('case %#', (document, requirements, disposition, detail) => {
    // The document's one fence language is dot, so a condition of go or dot is met and one of go
    // alone is not.
    const plan = planPluginMarkdownAdmissionsFromFacts({ document, rules: [rule], requirements }, ['dot']);
    expect(plan).toMatchObject([{ disposition, decision: { detail } }]);
  });

  test('too many languages are a fault of the window', () => {
    // The bound is four languages for each of 8 batches, so 32 pass and 33 throw. Other bad facts
    // lead to refusals instead.
    expect(planPluginMarkdownAdmissionsFromFacts({}, Array(32).fill('c'))).toEqual([]);
    expect(() => planPluginMarkdownAdmissionsFromFacts({}, Array(33).fill('c'))).toThrow('Invalid host Markdown');
  });

  test('a choice can be stored, and replaces the pregrant of a signed catalogue', () => {
    expect(isPluginMarkdownWorkspaceBindings([saved, chosen])).toBe(true);
    // Only the first two entries can become pregrants. The third is dropped because it has an
    // owner member at all, even an undefined one; the fourth has an unknown field and the last is
    // no record.
    const entries = [saved, { ...saved, ruleId: 'other' }, { ...saved, owner: undefined }, { ...saved, more: 1 }, 5];
    // The string true does not count as signed, so the whole catalogue yields nothing.
    expect(pluginMarkdownProductPregrants({ signed: 'true', entries })).toEqual([]);
    // The choice owned by mail is left out of the workspace's bindings. The saved one takes the
    // place of the pregrant for notes#toc, and the product's other rule follows it.
    const held = pluginMarkdownWorkspaceBindings(
      [chosen, saved],
      pluginMarkdownProductPregrants({ signed: true, entries }),
    );
    expect(held.map(({ ruleId, kind }) => `${ruleId} ${kind}`)).toEqual(['toc user-choice', 'other product-pregrant']);
  });
});

describe('answers', () => {
  const patch = (from: number, to: number, node: PluginMarkdownNode = { type: 'break' }) => ({ from, to, node });

  // Rules are ranked by priority and then by plugin id, not by their place in the list: z goes
  // first with 10, then x of plugin a, then a of plugin b. So z keeps 21 to 25 against 20 to 22,
  // and x keeps 5 to 10 against 8 to 12. The ranges 0 to 5 and 5 to 10 only touch and both stay.
  test('the earlier rule keeps a range; a patch too large leaves room for later ones', () => {
    const large = patch(30, 31, { type: 'text', value: 'x'.repeat(200) });
    const { applied, refused } = aggregatePluginMarkdownPatches(
      [
        { rule: { id: 'a', pluginId: 'b' }, patches: [patch(0, 5), patch(8, 12), large, patch(30, 31)] },
        { rule: { id: 'x', pluginId: 'a' }, patches: [patch(5, 10), patch(20, 22)] },
        { rule: { id: 'z', pluginId: 'z', priority: 10 }, patches: [patch(21, 25)] },
      ],
      { aggregateBytes: 100, nodes: 10 },
    );
    // Applied patches are sorted by position, while refused ones keep the order in which the rules
    // were tried. The text of 200 characters breaks the 100 byte bound and so has no rule that
    // beat it; the small patch at 30 still fits.
    expect(applied.map((entry) => `${entry.rule.id}${entry.patch.from}`)).toEqual(['a0', 'x5', 'z21', 'a30']);
    expect(refused.map((entry) => [entry.patch.from, entry.beatenBy?.id])).toEqual([
      [20, 'z'],
      [8, 'x'],
      [30, undefined],
    ]);
  });

  test('preview keys are declared, counted and unique for an anchor', () => {
    const link = (from: number) => patch(from, 9, { type: 'link', href: 'a', previewKey: 'k' });
    // Keeps the part of the issue before its first colon, which is the code. With a bound of 2,
    // the third link is refused for the count even though it is a duplicate as well.
    const code = (hoverPreview: string, patches: unknown) =>
      pluginMarkdownPreviewAnnotationIssue({ hoverPreview }, patches, { annotations: 2 })?.split(':')[0];
    expect(code('provider', [link(0), link(1)])).toBeUndefined();
    expect(code('none', [link(0)])).toBe('markdown_preview_not_declared');
    expect(code('provider', [link(0), link(0)])).toBe('markdown_preview_annotation_duplicate');
    expect(code('provider', [link(0), link(1), link(0)])).toBe('markdown_preview_annotation_limit');
  });

  test('images are listed once for each revision, down to depth 64', () => {
    // Wraps an image in as many fragments as the depth says. All images share one handle, so the
    // revision alone tells them apart: the second image of revision 1 is not listed again, and
    // revision 3 lies one level too deep to be found.
    const nested = (revision: string, depth: number): PluginMarkdownNode =>
      depth === 0
        ? { type: 'image', resource: { handle: 'h', revision } }
        : { type: 'fragment', children: [nested(revision, depth - 1)] };
    const patches = [nested('1', 0), nested('2', 64), nested('1', 1), nested('3', 65)].map((node) => patch(0, 0, node));
    expect(pluginMarkdownPatchResources(patches).map(({ revision }) => revision)).toEqual(['1', '2']);
  });
});

describe('staging', () => {
  const limits = { resources: 3, bytes: 10, handleLength: 8 };
  const image = (handle: string, bytes = 1, revision = '1') => ({ handle, revision, bytes });

  // Sizes are added up: 4 and 6 fill the 10 bytes exactly, 5 and 6 go over. A handle may occur
  // once in a stage, even with another revision.
  test.each([
    [[image('a', 4), image('b', 6)], null],
    [[image('a', 5), image('b', 6)], 'a stage may hold 10 bytes'],
    [[image('a'), image('a', 1, '2')], 'a is staged twice'],
    [[image('a', -1)], 'a staged resource must say how large it is'],
    [['a', 'b', 'c', 'd'].map((handle) => image(handle)), 'a stage may hold 3 resources'],
  ])('plan %#', (generated, detail) => {
    expect(planPluginMarkdownStaging({ generated, limits }).detail).toBe(detail);
  });

  test('an adoption holds all or nothing, and is released once', () => {
    const plan = planPluginMarkdownStaging({ generated: [image('a'), image('b'), image('c')] });
    const closed: string[] = [];
    // The scope refuses the one handle it is told to. When c is refused, the reserved a and b are
    // closed again, the latest first.
    const adopt = (refused: string) =>
      adoptPluginMarkdownStaging(plan, {
        scope: {
          reserve: ({ handle }) => handle !== refused,
          publish() {},
          close: ({ handle }) => closed.push(handle),
        },
      });
    expect(adopt('c').detail).toBe('c could not be reserved');
    expect(closed).toEqual(['b', 'a']);
    const adoption = adopt('');
    // Testing the reason first narrows the result to an adoption that can be released. The first
    // release counts the three images, and a second finds nothing left.
    expect(adoption.reason === null && [adoption.release(), adoption.release()]).toEqual([3, 0]);
  });
});

test('regions fill batches in order, by their bytes, and a group publishes all or nothing', () => {
  const plan = (...ends: [number, number][]) =>
    planPluginMarkdownBatches(
      'яabcdefgh',
      ends.map(([from, to]) => ({ from, to })),
      { batchBytes: 4, batches: 2 },
    );
  // The first letter takes two bytes, so the regions weigh 2 each: two of them fill a batch of 4
  // and the third opens the next.
  const two = plan([0, 1], [1, 3], [3, 5]);
  expect(two).toMatchObject({ bytes: 6, batches: [{ bytes: 4 }, { index: 1, bytes: 2 }] });
  expect(plan([0, 2], [1, 3]).detail).toBe('a region 1..3 is not inside the source in order');
  expect(plan([0, 4]).detail).toBe('a region of 5 bytes does not fit one batch of 4');
  // Regions are not split or joined across batches: each weighs 3, two would make 6, and so three
  // batches are needed where 2 are allowed.
  expect(plan([0, 2], [2, 5], [5, 8]).detail).toBe('this subset needs more than 2 batches');
  // Results are keyed by batch index. The second batch answers first, yet nothing is published
  // until batch 0 is there, and then its patches lead.
  const results = new Map([[1, { patches: ['late'] }]]);
  expect(settlePluginMarkdownBatchGroup(two, results).detail).toBe('batch 0: the batch did not answer');
  results.set(0, { patches: ['early'] });
  expect(settlePluginMarkdownBatchGroup(two, results)).toMatchObject({ published: ['early', 'late'] });
});

// Only the last path's outcome is compared. A path with a parent step is refused even though it
// would end inside the root, and /work/a shows that sharing the letters of /w is not lying in that
// folder.
test.each([
  [['/w/a', '/w/b'], null],
  [['/w/a', '/w/b', '/w/a'], '/w/a is already being expanded: /w/a -> /w/b -> /w/a'],
  [['/w/../w/a'], 'an include path was never resolved'],
  [['/work/a'], 'that document is outside this root'],
  [['/w\\a'], 'that document is outside this root'],
  [Array.from({ length: 9 }, (_, index) => `/w/${index}`), 'includes may nest 8 deep'],
])('including %j', (paths, detail) => {
  let budget = pluginMarkdownTransclusionBudget('/w');
  const details = paths.map((key) => {
    const entry = enterPluginMarkdownTransclusion(budget, { key, resolvedPath: key, bytes: 1 });
    // An admitted entry hands on the budget for what it includes in turn, which makes the paths a
    // chain; without this step neither the cycle nor the depth would be noticed.
    if (entry.admitted) budget = entry.budget;
    return entry.detail;
  });
  expect(details.at(-1)).toBe(detail);
});

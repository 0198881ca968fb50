/*
 * Drives a real `MarkdownPreviewPane` in the browser, over a stubbed workspace port, and checks
 * what plugin rules, local images, embeds, tasks and link previews draw. `workspace` builds pane
 * and port around shared arrays; `switchOn` registers a transform and returns the binding that
 * enables it once a test pushes it into `bindings`. `show` updates the pane and waits for it; what
 * settles later, such as image decoding or a redraw after a click, is polled. Cleanup is tied to
 * the end of each test, since the port and the registries are shared by the whole page.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import type { PluginMarkdownNode } from '#contracts/plugin-api/views/markdown/nodes.ts';
import { pluginMarkdownRegisteredRule } from '#contracts/plugin-api/views/markdown/registered-rule.ts';
import { PLUGIN_MARKDOWN_FOREIGN_GRANTS } from '#contracts/plugin-api/views/markdown/requirement-admission.ts';
import { pluginMarkdownWorkspaceBinding } from '#contracts/plugin-api/views/markdown/pipeline-bindings.ts';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import '../../../../ui/kit/styles.ts';
import type { MarkdownBinding } from '../contract.ts';
import { MarkdownPreviewPane } from '../preview-pane.ts';
import { registerMarkdownFence, setMarkdownWorkspacePort } from '../registries.ts';
import { renderMarkdownDocument } from '../render/render-markdown.ts';
import { bindOwnerViewMarkdownRequirements, drawOwnerViewMarkdown } from './owner-views.ts';
import {
  type MarkdownResourceSource,
  registerMarkdownPreview,
  registerMarkdownTaskToggle,
  registerMarkdownTransform,
} from './registry.ts';

const SVG = '<svg xmlns="http://www.w3.org/2000/svg" width="4" height="4"/>';
const patience = { timeout: 30_000 };
const text = (value: string): PluginMarkdownNode => ({ type: 'text', value });
/**
 * Emptied before each test, so that a test can tell which worker scripts it caused to start.
 */
let workers: string[] = [];

beforeEach(() => {
  // Taken before the stub goes in; otherwise `start` would end up calling itself.
  const Real = Worker;
  workers = [];
  setLanguage('en');
  function start(script: string): Worker {
    workers.push(script);
    // The test's server knows a worker's script by this very expression.
    const Worker = Real;
    // A script path with "structure" in it gets the structure worker and any other path the render
    // worker, both loaded from the sources instead of the path asked for.
    return script.includes('structure')
      ? new Worker(new URL('./markdown-structure-worker.worker.ts', import.meta.url), { type: 'module' })
      : new Worker(new URL('../render/markdown-render.worker.ts', import.meta.url), { type: 'module' });
  }
  vi.stubGlobal('Worker', start);
  // Vitest runs a function returned from `beforeEach` after the test, which puts the real `Worker`
  // back.
  return () => void vi.unstubAllGlobals();
});

/** A preview of "/w/a.md". */
function workspace(source: string, files: Readonly<Record<string, string>> = {}) {
  // The port hands out this very array, so what a test pushes here counts from the next `show` on.
  const bindings: MarkdownBinding[] = [];
  const reads: string[] = [];
  const activate = vi.fn<() => void>();
  const pane = new MarkdownPreviewPane({
    filePath: '/w/a.md',
    scrollSync: false,
    render: renderMarkdownDocument,
    sourceView: () => undefined,
  });
  // Records the path before it looks for the file, so a read that finds nothing counts too.
  const read = async (path: string) => (reads.push(path), files[path] ?? null);
  setMarkdownWorkspacePort({
    pregrants: () => [],
    bindings: () => bindings,
    contains: (path) => path.startsWith('/w/'),
    rootOf: () => '/w',
    async enable(binding) {
      // Emptied and refilled in place, because the tests and the port share the array. The update
      // then redraws the first source, not one given to `show` later.
      bindings.splice(0, Infinity, binding);
      pane.update(source);
    },
    // What is known of a rule whose plugin is not running: only text with "@@" is a reason to
    // start it.
    coldRule: () => ({ triggers: ['@@'] }),
    activate,
    read,
    // Goes through `read`, so that images are counted in `reads` as well. A missing file gives no
    // bytes here instead of null.
    readBytes: async (path) => new TextEncoder().encode((await read(path)) ?? ''),
    open() {},
  });
  document.body.append(pane.element);
  // The pane goes before the port, which it may still ask until it is disposed.
  onTestFinished(() => {
    pane.dispose();
    setMarkdownWorkspacePort(null);
  });
  // The update must come first, as the promise is to stand for the drawing of `shown`.
  const show = (shown = source) => (pane.update(shown), pane.whenReady());
  const all = (selector: string) => [...pane.element.querySelectorAll<HTMLElement>(selector)];
  // Runs of white space become one space, so the expected words don't depend on how blocks are
  // broken into lines.
  const words = () => all('article')[0]!.textContent.replaceAll(/\s+/g, ' ').trim();
  return { pane, bindings, reads, activate, show, all, words };
}

/** Replaces each block that holds "@@". */
function switchOn(id: string, node: PluginMarkdownNode, declared = {}, source?: MarkdownResourceSource) {
  // The fields in `declared` come last and win, so a test names only what differs, such as a
  // priority or other triggers.
  const declaration = {
    id,
    pluginId: 'notes',
    phase: 'transform',
    priority: 0,
    fences: [],
    triggers: ['@@'],
    hoverPreview: 'none',
    ...declared,
  } as const;
  const rule = pluginMarkdownRegisteredRule(declaration, { id: 'notes' }, PLUGIN_MARKDOWN_FOREIGN_GRANTS);
  // Each region handed to the rule is answered with the same node and keeps its own range.
  const undo = registerMarkdownTransform(
    rule,
    (_path, _source, regions) => regions.map((region) => ({ ...region, node })),
    source,
  );
  // Some tests call `undo` themselves, so it has to bear a second call here.
  onTestFinished(undo);
  return { rule, undo, binding: pluginMarkdownWorkspaceBinding(rule) };
}

test('a rule is offered, runs once enabled, and leaves links, diagrams and the rest as they were', async () => {
  const { show, all, words } = workspace('[a][ref] <b>\n\n@@\n\n```dot\nx\n```\n\n[ref]: https://example.org/');
  await show();
  // With no rule registered there are no selectors to look for, and the structure worker is not
  // started.
  expect(workers.join()).not.toContain('structure');
  onTestFinished(registerMarkdownFence('graphs', ['dot'], () => SVG));
  // Text that looks like a tag and a link that would run a script: the first has to come out as
  // plain words, the second without its address.
  const children = [
    { type: 'calloutTitle', children: [text('<i>Note')] },
    { type: 'link', href: 'javascript:attack()', children: [{ type: 'math', value: 'x^2' }] },
  ] as const;
  const { undo } = switchOn('callout', { type: 'callout', kind: 'note', fold: 'open', children });
  await show();
  // A registered rule without a binding changes nothing yet: the source still stands there, along
  // with one offer.
  expect([words(), all('.md-transform-offer').length]).toEqual([expect.stringContaining('@@'), 1]);
  all('.md-transform-offer button')[0]!.click();
  // The two are the formula inside the opened callout and the drawing of the `dot` fence, which
  // must survive the redraw.
  await expect.poll(() => all('details[open] math, .md-plugin-fence-drawn').length, patience).toBe(2);
  expect(words()).toMatch(/^a <b> ?<i>Note›x2/);
  // The document's own link keeps its address; the plugin's link is still an `a` but has no
  // `href`, hence null.
  expect([all('a').map((link) => link.getAttribute('href')), all('.md-transform-notice')]).toEqual([
    ['https://example.org/', null],
    [],
  ]);
  undo();
  await show();
  expect(words()).toContain('@@');
});

test('a rule that changed is not run until it is bound anew; one whose plugin sleeps starts it', async () => {
  const { show, all, words, bindings, activate } = workspace('@@');
  const first = switchOn('changing', text('drawn'));
  bindings.push(first.binding);
  // The binding stays in `bindings` while the rule is gone, which is how a plugin that sleeps
  // looks to the pane.
  first.undo();
  // Without "@@" in the text the cold rule's trigger is not met, so the plugin is left asleep.
  await show('nothing for it');
  expect(activate).not.toHaveBeenCalled();
  await show();
  expect(activate.mock.calls).toEqual([['notes', 'changing']]);
  // Same id, but another list of triggers: the binding made from the first declaration no longer
  // fits, and the text stays as written.
  switchOn('changing', text('drawn'), { triggers: ['@@', '%%'] });
  await show();
  expect([words(), all('.md-transform-marker')[0]!.textContent]).toEqual([
    '@@',
    expect.stringContaining('has changed'),
  ]);
  all('.md-transform-marker button')[0]!.click();
  await expect.poll(words, patience).toBe('drawn');
});

test('the first rule in order takes a range, unless its answer is unsound; staged images end with the drawing', async () => {
  const { show, all, bindings } = workspace('@@');
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const image = (handle: string) => ({ type: 'image', resource: { handle, revision: '1' } }) as const;
  const source: MarkdownResourceSource = {
    read: ({ handle }) => (handle === 'known' ? new Blob([SVG], { type: 'image/svg+xml' }) : undefined),
  };
  // Tried from the top, as priorities run from 9 down to 5. The first has an unknown type, the
  // second a resource its source can't read, the third a `previewKey` though its rule declares no
  // hover preview. `rule3` is the first sound one, so `rule4` never gets the range.
  const answers = [
    { type: 'script' } as never,
    image('unknown'),
    { type: 'link', href: '#', previewKey: 'undeclared' },
    image('known'),
    text('last'),
  ] as const;
  bindings.push(
    ...answers.map((node, index) => switchOn(`rule${index}`, node, { priority: 9 - index }, source).binding),
  );
  await show();
  expect(all('.md-plugin-node').map(({ dataset }) => dataset['rule'])).toEqual(['rule3']);
  // Kept before the next drawing, to ask for the same address once its image is gone.
  const { src } = all('img')[0] as HTMLImageElement;
  expect((await fetch(src)).ok).toBe(true);
  await show('plain');
  // The drawing of "plain" released the resources of the one before, so the object URL was
  // revoked.
  await expect(fetch(src)).rejects.toThrow('fetch');
});

test('a local image is shown only from the workspace, by its type, and when it decodes', async () => {
  const files = { '/w/good.svg': SVG, '/w/bad.gif': 'no', '/w/bad.png': 'no', '/out.svg': SVG };
  const { show, all, bindings, reads } = workspace('@@', files);
  // One source for each outcome, in the order of the states expected below. `none.png` arrives as
  // zero bytes, and the two bad files have a fitting name but no image in them.
  const sources = ['good.svg', '../out.svg', 'a.exe', 'none.png', 'bad.png', 'bad.gif'];
  bindings.push(
    switchOn('images', { type: 'paragraph', children: sources.map((source) => ({ type: 'image', source })) }).binding,
  );
  await show();
  const states = () => all('img').map(({ dataset }) => dataset['mdImageRefusal'] ?? dataset['mdImageState']);
  await expect.poll(states, patience).toEqual(['drawn', 'outside', 'type', 'unreadable', 'pixels', 'undecodable']);
  // Only `good.svg`, `none.png`, `bad.png` and `bad.gif` are read; the path outside and the wrong
  // type are refused before that.
  expect(reads).toHaveLength(4);
});

test('a document shows the pictures beside it, alone and with an embedded one', async () => {
  const { show, all } = workspace('![a](my%20files/a.svg)', {
    '/w/my files/a.svg': SVG,
    '/w/b.md': '![b](my%20files/a.svg)',
  });
  // The SVG is 4 wide, while an image that has not been decoded reports 0.
  const widths = () => all('img').map((image) => (image as HTMLImageElement).naturalWidth);
  await show();
  await expect.poll(widths, patience).toEqual([4]);
  await show('![a](my%20files/a.svg) ![[b]]');
  await expect.poll(widths, patience).toEqual([4, 4]);
});

test('typing beside a picture does not read it again, but typing its name does', async () => {
  const { show, all, reads } = workspace('![a](a.svg "title") one', { '/w/a.svg': SVG });
  // Width and number of attributes: 4 with the title and 3 without, which shows that a reused
  // image also loses what is no longer written.
  const shown = () =>
    all('img').map((image) => [(image as HTMLImageElement).naturalWidth, image.getAttributeNames().length]);
  await show();
  await expect.poll(shown, patience).toEqual([[4, 4]]);
  const [picture] = all('img');
  await show('![b](a.svg) two');
  expect(shown()).toEqual([[4, 3]]);
  // `picture` was taken while its `alt` was still "a", so it can equal an image found by `alt=b`
  // only if the element was kept and changed in place.
  expect(all('img[alt=b]')).toEqual([picture]);
  expect(reads).toEqual(['/w/a.svg']);

  // On the way through `a.sv` the picture is let go, so the return to `a.svg` reads it a second
  // time.
  await show('![b](a.sv) two');
  await show('![b](a.svg) two');
  await expect.poll(shown, patience).toEqual([[4, 3]]);
  expect(reads).toHaveLength(2);
});

test('a task changes only through its plugin, and a link shows its plugin’s preview while that is there', async () => {
  const { show, all, bindings } = workspace('one\n\n@@');
  const link = { type: 'link', href: '#x', previewKey: 'key', children: [text('link')] } as const;
  bindings.push(
    switchOn('tasks', { type: 'taskItem', taskKey: 'task', children: [link] }, { hoverPreview: 'provider' }).binding,
  );
  await show();
  const box = all('input')[0] as HTMLInputElement;
  box.click();
  // With no toggle registered the click is taken back, and the box keeps showing what the document
  // says.
  expect(box.checked).toBe(false);
  const toggle = vi.fn<() => void>();
  onTestFinished(registerMarkdownTaskToggle('notes', 'tasks', toggle));
  box.click();
  expect([box.checked, toggle.mock.calls]).toEqual([true, [['task', true, expect.any(Number)]]]);

  const undo = registerMarkdownPreview('notes', 'tasks', (key, { from, to }) => text(`${key} ${from}-${to}`));
  const popup = () => document.querySelector('[role=tooltip]')?.textContent;
  all('a')[0]!.focus();
  await userEvent.keyboard('{Control>}I{/Control}');
  // "@@" starts at 5, after "one" and two line breaks, and is 2 long, so the preview is asked for
  // with the range 5 to 7.
  await expect.poll(popup, patience).toBe('key 5-7');
  // Taking the preview away must also close the open popup and remove the reference to it from the
  // link.
  undo();
  expect([popup(), all('[aria-describedby]')]).toEqual([undefined, []]);
});

test('embeds nest, stop at a cycle and in code, and a slot shows its lines', async () => {
  const files = {
    '/w/b.md': 'B ![[a]] ![[sub/c]]',
    '/w/a.md': 'A',
    '/w/sub/c.md': 'C ![[d]]',
    '/w/sub/d.md': 'D',
    '/w/lines.md': '0\n1\n2',
  };
  const { show, words, bindings } = workspace('![[b]] ![[none]] `![[b]]` ![[sub/d|Dee]]\n\n@@', files);
  bindings.push(
    switchOn('slots', { type: 'transclusion', target: 'lines', fromLine: 1, toLine: 2, head: 'Head' }).binding,
  );
  await show();
  expect(words()).toBe('B ![[a]] C D ![[none]] ![[b]] D Head1');
});

test('a document that embeds without end is cut off by its budget', async () => {
  const { show, all } = workspace('![[b]] '.repeat(100), { '/w/b.md': 'B' });
  await show();
  // The document itself is entered into the same budget before its embeds are. The remaining
  // embeds stay as text.
  expect(all('.md-transclusion')).toHaveLength(31);
}, 120_000);

test('in another plugin’s view a rule runs only under a requirement bound to the element, once a person chose it', async () => {
  const { bindings } = workspace('');
  const { rule, undo } = switchOn('shared', text('drawn'));
  const { provider, contractDigest } = rule;
  // Names the rule by its provider and its contract digest, so a changed declaration would not
  // meet it.
  const requirements = [
    {
      id: 'need',
      provider,
      ruleId: 'shared',
      contractDigest,
      optional: false,
      selection: 'user',
      when: { origin: ['owner-view'] },
    },
  ];
  const owner = {
    ownerPluginId: 'board',
    requirements,
    afterDraw() {},
    choose: async (binding: MarkdownBinding) => void bindings.push(binding),
  };
  const root = document.body.appendChild(document.createElement('div'));
  onTestFinished(() => root.remove());
  // The element has no requirements bound to it yet, so no rule may run there although one is
  // registered.
  expect(await drawOwnerViewMarkdown(root, '@@', owner)).toBe(false);
  bindOwnerViewMarkdownRequirements(root, ['need']);
  await drawOwnerViewMarkdown(root, '@@', owner);
  root.querySelector<HTMLElement>('.md-transform-unavailable button')!.click();
  // `choose` only adds the binding; the view has to redraw by itself after that.
  await expect.poll(() => root.textContent, patience).toBe('drawn');
  // The element follows the registry without another call: once the rule is gone, its source is
  // back.
  undo();
  await expect.poll(() => root.querySelector('p')?.textContent, patience).toBe('@@');
});

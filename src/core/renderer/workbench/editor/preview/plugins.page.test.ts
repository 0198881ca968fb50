/*
 * Checks what plugins contribute to the Markdown preview: fences and whole documents they draw,
 * parser rules, workspace bindings and text shown in their own views, together with remote images.
 * `place` puts markup into the page and `install` puts recording mocks behind the preview ports;
 * the tests then hydrate or render and read the DOM. Much of the drawing ends later, so results
 * are often awaited with `vi.waitFor`. Ports and registries are shared state, which is why
 * registrations are undone inline or through `onTestFinished`.
 */
import { beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import type { PluginEntry } from '../../../plugin-host/activation/contract.ts';
import { createDeclaredMarkdown } from '../../../plugin-host/views/markdown/declared-markdown.ts';
import type { FenceOwner, MarkdownBinding } from './contract.ts';
import { hydratePreview, renderPluginDocument } from './plugin-documents.ts';
import { hydrateClaimedPluginFences } from './plugin-fences.ts';
import { installPreviewPorts, type PreviewOwners } from './preview-ports.ts';
import {
  fences,
  markdownWorkspacePort,
  registerMarkdownDocument,
  registerMarkdownFence,
  registerMarkdownPlugin,
} from './registries.ts';
import { renderMarkdown } from './render/render-markdown.ts';
import { MarkdownRootRenders } from './render/root-renders.ts';
import { sanitizeSvg } from './safety/sanitize-svg.ts';

// The assertions compare English texts such as `image diagram`, so the language has to be set
// before the first test.
beforeAll(() => setLanguage('en'));

/**
 * Must be called while a test runs, because `onTestFinished` ties the removal of the element to
 * that test.
 */
function place(markup: string): HTMLElement {
  const root = document.createElement('div');
  root.innerHTML = markup;
  document.body.append(root);
  onTestFinished(() => root.remove());
  return root;
}

/**
 * The escaped source reads back as `a < b`. An untouched fence is recognised by that text, and a
 * plugin must receive it unescaped.
 */
const FENCE = '<div class="md-plugin-fence" data-fence-language="chart">a &lt; b</div>';
const svg = (content: string): string => `<svg xmlns="http://www.w3.org/2000/svg">${content}</svg>`;

/**
 * `changes` replaces single ports. `remove` also runs when the test ends, so a test that calls it
 * early makes it run twice.
 */
function install(changes: Partial<PreviewOwners> = {}) {
  const host = { activateForMarkdownFence: vi.fn<() => void>(), activateForMarkdownDocument: vi.fn<() => void>() };
  // The config port assigns each patch into this same object, so a test can read the saved
  // bindings from it directly.
  const settings = { markdownTransformBindings: [] as readonly MarkdownBinding[] };
  const rerenderPreviews = vi.fn<() => void>();
  // Answers with the path itself, so the result shows which path reached the reader.
  const readText = vi.fn<(path: string) => Promise<string>>(async (path) => path);
  const remove = installPreviewPorts({
    platform: 'linux',
    pluginHost: () => host,
    config: { current: settings, update: async (patch) => void Object.assign(settings, patch) },
    folders: () => ['/project'],
    editorTabs: () => ({ rerenderPreviews }),
    readText,
    readBytes: async () => null,
    requestImage: async () => ({ ok: false }),
    ...changes,
  });
  onTestFinished(remove);
  return { host, settings, rerenderPreviews, readText, remove };
}

it('hands fences to the plugin that claimed them last, and asks once for a missing one', async () => {
  const { host, remove } = install();
  hydratePreview(place(`<pre><code class="language-Chart">x</code></pre>${FENCE}`));
  // One block says `Chart` and the other `chart`. Both count as the same language, in lower case,
  // and two fences without an owner lead to one request.
  expect(host.activateForMarkdownFence.mock.calls).toEqual([['chart']]);

  // Claims `chart` in another case, and an empty name as well. The registry is empty after both
  // undo calls, so neither may leave an entry behind.
  const undoFirst = registerMarkdownFence('first', ['Chart', ''], () => svg('<g id="first"/>'));
  // The source arrives as `a < b` and is escaped again, or the SVG would not be well-formed. The
  // script and the handler are there to be removed.
  const undoSecond = registerMarkdownFence('second', ['chart'], async (language, source) =>
    svg(`<text onclick="attack()">${language}: ${source.replace('<', '&lt;')}</text><script>attack()</script>`),
  );
  // The second plugin has taken over `chart` by now. Undoing the older claim must not take the
  // language from its present owner.
  undoFirst();
  const root = place(`<pre><code class="language-chart">c</code></pre>${FENCE}`);
  hydratePreview(root);
  await vi.waitFor(() => expect(root.querySelectorAll('.md-plugin-fence-drawn')).toHaveLength(2));
  // `querySelectorAll` doesn't enter shadow trees, so the search for leftovers below goes through
  // the root and each drawing separately. `pre` is in that search because a drawn code block has
  // to be replaced, not joined.
  const drawings = [...root.querySelectorAll('.plugin-view-svg')].map(({ shadowRoot }) => shadowRoot!);
  expect(drawings.map(({ textContent }) => textContent)).toEqual(['chart: c', 'chart: a < b']);
  expect([root, ...drawings].flatMap((tree) => [...tree.querySelectorAll('script, [onclick], pre')])).toEqual([]);

  undoSecond();
  expect(fences.size).toBe(0);
  remove();
  // With the ports removed nobody can be asked, so the count stays at the one request from the
  // beginning.
  hydratePreview(place(FENCE));
  expect(host.activateForMarkdownFence).toHaveBeenCalledOnce();
});

it('asks again for the owner of a fence once the window has other plugins', () => {
  const { host } = install();
  // Hydrates a new fence as a real redraw would, which is what can lead to the second request.
  const rerenderPreviews = vi.fn<() => void>(() => hydratePreview(place(FENCE)));
  const syncDeclared = createDeclaredMarkdown(rerenderPreviews);
  const entry = (markdown?: object) => ({ id: 'charts', manifest: { contributes: { markdown } } }) as PluginEntry;
  hydratePreview(place(FENCE));
  syncDeclared([entry()]);
  expect(rerenderPreviews).not.toHaveBeenCalled();
  // Both rounds build a new but equal entry. Only the first may redraw, so the comparison has to
  // go by content and not by object identity.
  for (let plan = 0; plan < 2; plan++) syncDeclared([entry({ fences: ['chart'] })]);
  expect(rerenderPreviews).toHaveBeenCalledOnce();
  expect(host.activateForMarkdownFence.mock.calls).toEqual([['chart'], ['chart']]);
});

it('shows what a fence failed of, releases pictures, and keeps views to their own plugin', async () => {
  const release = vi.fn<() => void>();
  const owners = new Map<string, FenceOwner>([
    ['bad', { pluginId: 'a', render: () => Promise.reject(new Error('no data')) }],
    ['none', { pluginId: 'a', render: () => '<p/>' }],
    ['image', { pluginId: 'a', render: () => ({ imageUrl: 'data:image/gif;base64,R0lGODlhAQABAAAAACw=', release }) }],
    ['other', { pluginId: 'b', render: () => svg('') }],
  ]);
  // `replace` changes the first `chart` only, which is the language attribute. `free` has no owner
  // in the map.
  const root = place(['bad', 'none', 'image', 'other', 'free'].map((name) => FENCE.replace('chart', name)).join(''));
  const request = vi.fn<() => void>();
  // With `a` as the last argument, only fences of that plugin are drawn. `other` belongs to `b`
  // and keeps its text, and `free` keeps its text without a request for an owner.
  hydrateClaimedPluginFences(root, owners, request, sanitizeSvg, 'a');
  // This is the only wait: the checks after it don't retry, so the two failures have to be shown
  // by the time the picture is released.
  await vi.waitFor(() => expect(release).toHaveBeenCalled());
  // A picture has no text, so its entry ends with the space after the class names.
  expect([...root.children].map(({ className, textContent }) => `${className} ${textContent}`)).toEqual([
    'md-plugin-fence md-plugin-fence-failed bad: no data',
    'md-plugin-fence md-plugin-fence-failed none: Invalid SVG document',
    'md-plugin-fence md-plugin-fence-drawn ',
    'md-plugin-fence a < b',
    'md-plugin-fence a < b',
  ]);
  expect(root.querySelector('img')!.alt).toBe('image diagram');
  expect(request).not.toHaveBeenCalled();
});

it('lets the first plugin that answers draw a document, cleaned, and tells it what was clicked', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue();
  const action = vi.fn<() => void>();
  // Asked in this order: a failure and a `null` both pass the document on to the next plugin. All
  // three share `action`, so one recorded call means that only one was told.
  const removers = [
    registerMarkdownDocument('broken', () => Promise.reject(new Error('broken')), action),
    registerMarkdownDocument('silent', () => null, action),
    registerMarkdownDocument(
      'drawing',
      () => `<b data-plugin-action="open" data-row="7"><i>a</i></b><script>attack()</script>${FENCE}`,
      action,
    ),
  ];
  onTestFinished(() => removers.forEach((remove) => remove()));
  const root = place('before');
  // The last argument tells whether the drawing is still wanted. When it isn't, even a plugin that
  // answers must leave the old content alone.
  expect(await renderPluginDocument(root, '/a.md', '', () => false)).toBe(false);
  expect(root.textContent).toBe('before');
  expect(await renderPluginDocument(root, '/a.md', '', () => true)).toBe(true);
  expect(log).toHaveBeenCalledWith('[markdown] broken failed to render /a.md', expect.any(Error));
  // The click lands on the `i` inside the element with the action, so the action is looked up
  // among the ancestors. Its data attributes are passed on without the `data-` prefix.
  root.querySelector('i')!.click();
  expect(action.mock.calls).toEqual([['open', { 'plugin-action': 'open', row: '7' }]]);
  expect(root.querySelector('script')).toBeNull();
});

it('parses in the window with the rules that plugins add, and starts again when they change', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue();
  const pool = { render: vi.fn(async () => ['from the pool']) };
  const { signal } = new AbortController();
  const shout = registerMarkdownPlugin('loud', (parser) => {
    parser.renderer.rules['text'] = (tokens, index) => tokens[index]!.content.toUpperCase();
    // Returns a plain remote `img`, yet a button is expected below: the output of a rule goes
    // through the same handling of remote images.
    parser.renderer.rules['image'] = () => '<img src="https://x.test/a.png">';
  });
  // A plugin that throws while it installs is logged, and must not keep the rules of `loud` from
  // working.
  const broken = registerMarkdownPlugin('broken', () => {
    throw new Error('broken');
  });
  expect(await renderMarkdown('a ![b](https://x.test/a.png)', signal, pool)).toContain('<p>A <button type="button"');
  expect(log).toHaveBeenCalledWith('[markdown] extension of broken failed to install', expect.any(Error));
  // Both plugins are removed before this render is awaited. Its result comes from the pool and
  // isn't `A`, so a running render starts again when the rules change.
  const pending = renderMarkdown('a', signal, pool);
  shout();
  broken();
  expect(await pending).toBe('from the pool');
});

it('loads a remote image only when a person asks, and only an image', async () => {
  // Taken in order, one for each request: a failure, a type that isn't an image, no type at all,
  // and a GIF whose type is written in mixed case.
  const answers = [
    { ok: false, error: '404 Not Found' },
    { ok: true, base64: 'PGI+', contentType: 'text/html; charset=utf-8' },
    { ok: true, base64: 'PGI+' },
    { ok: true, base64: 'R0lGODlhAQABAAAAACw=', contentType: 'Image/GIF' },
  ];
  const requestImage = vi.fn(async () => answers.shift()!);
  install({ requestImage });
  const root = place('<button class="remote-image" data-remote-src="https://x.test/a.gif">a gif</button>');
  hydratePreview(root);
  const button = root.querySelector('button')!;
  expect(requestImage).not.toHaveBeenCalled();
  for (const title of ['404 Not Found', /: text\/html$/, /: —$/]) {
    button.click();
    // The second click comes while the first request is still running and must not send another.
    // Seven clicks in all make four requests.
    button.click();
    await vi.waitFor(() => expect(button.title).toMatch(title));
  }
  button.click();
  await vi.waitFor(() => expect(root.querySelector('img')?.alt).toBe('a gif'));
  expect(requestImage).toHaveBeenCalledTimes(4);
});

it('keeps the bindings of a workspace and stays within its folders', async () => {
  const { settings, rerenderPreviews, readText, remove } = install();
  const port = markdownWorkspacePort()!;
  const binding = (ruleId: string, note = ''): MarkdownBinding => ({ provider: { id: 'p' }, ruleId, note });
  for (let rule = 0; rule < 32; rule++) await port.enable(binding(`rule-${rule}`));
  // The 32 places are taken, so a new rule is refused. The next call names a rule that is already
  // bound, which replaces it and moves it to the end.
  await expect(port.enable(binding('one more'))).rejects.toThrow(/^markdown_bindings_full: /);
  await port.enable(binding('rule-0', 'again'));
  expect(settings.markdownTransformBindings).toHaveLength(32);
  expect(settings.markdownTransformBindings.at(-1)).toEqual(binding('rule-0', 'again'));
  // 32 new bindings and one replacement; the refused one redraws nothing.
  expect(rerenderPreviews).toHaveBeenCalledTimes(33);

  expect(await port.read('/project/a.md')).toBe('/project/a.md');
  // The first shares only the beginning of its name with the folder, the second climbs out of it,
  // and the third isn't absolute. None may reach `readText`.
  for (const outside of ['/project-b/a.md', '/project/../a.md', 'a.md']) expect(await port.read(outside)).toBeNull();
  expect(readText).toHaveBeenCalledOnce();
  remove();
  expect(markdownWorkspacePort()).toBeNull();
});

it("draws the latest text into a plugin's view and lets rules change it", async () => {
  const renders = [Promise.withResolvers<string>(), Promise.withResolvers<string>()];
  const texts: string[] = [];
  const transform = vi.fn(async () => true);
  const views = new MarkdownRootRenders({
    // `push` returns the new length, so the first text gets render 0 and the second render 1. A
    // third finds none and fails with `no worker`.
    render: (text) => renders[texts.push(text) - 1]?.promise ?? Promise.reject(new Error('no worker')),
    hasTransforms: () => true,
    transform,
  });
  const afterDraw = vi.fn<() => void>();
  const owner = { ownerPluginId: 'p', requirements: [], afterDraw };
  const root = place('');
  const first = views.render(root, 'first', owner, true);
  const second = views.render(root, 'second', owner, true);
  // The newer text finishes first. The older one then reports `false`, and neither replaces the
  // content nor runs the transforms.
  renders[1]!.resolve('<p onclick="attack()">second</p>');
  expect(await second).toBe(true);
  renders[0]!.resolve('<p>first</p>');
  expect(await first).toBe(false);
  expect(root.innerHTML).toBe('<p>second</p>');
  expect(transform).toHaveBeenCalledOnce();

  root.innerHTML = '<div class="md-plugin-node" data-plugin="p" data-rule="r"></div>';
  // Only a view that holds a node of the named plugin and rule is drawn again, so `other` starts
  // no render while `r` renders the last text anew.
  views.redraw('p', 'other');
  expect(texts).toHaveLength(2);
  views.redraw('p', 'r');
  await vi.waitFor(() => expect(root.textContent).toBe('no worker'));
  expect(texts).toEqual(['first', 'second', 'second']);
});

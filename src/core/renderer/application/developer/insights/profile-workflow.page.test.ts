/*
 * Opens profiles through the workflow with a real editor and a real parser worker, while files,
 * tabs and host are held in memory. `openWindow` serves bytes from a plain record, so a test
 * changes a file by assigning to it. Most checks read the page: flame graph, tables, banners and
 * the hot lines in the gutter. Parsing happens in the worker, so results are polled for. The tests
 * at either end call a single function directly: one maps frame files to source paths, the other
 * ends a worker.
 */
import { EditorView } from '@codemirror/view';
import { expect, onTestFinished, test, vi } from 'vitest';
import { setLanguage, t } from '#contracts/shared/i18n/translation.ts';
import { performanceProfileFact } from '#core/shared/developer/insights/profile-presentation.ts';
import { profileGutterExtension } from '../../../workbench/editor/insights/gutter-slots.ts';
import { parseProfileInWorker } from '../../../workbench/profiling/parse-client.ts';
import { sourcePath } from './hot-lines.ts';
import { AppProfileWorkflow } from './profile-workflow.ts';

/**
 * The limit for one poll, which has to cover the start of a worker; `long` below is for a whole
 * test with several of them.
 */
const patience = { timeout: 20_000 };
const long = { timeout: 60_000 };
const WORKER = new URL('../../../workbench/profiling/profile-parser-worker.worker.ts', import.meta.url);
/**
 * The weights add up to 100, so they read as percentages: `main` has 80 + 15 = 95 in total and 15
 * of its own, `work` has 80, and `other` has 5 in a file outside the project.
 */
const FOLDED = 'main (a.ts:1);work (a.ts:3) 80\nmain (a.ts:1) 15\nother (/elsewhere/b.ts:2) 5';

function openWindow(files: Record<string, string>) {
  // The tests look for English labels such as 'Top-down'.
  setLanguage('en');
  const view = new EditorView({ doc: 'a\nb\nc', extensions: profileGutterExtension(), parent: document.body });
  const source = { id: 'source', file: '/p/a.ts', view, dirty: false, revision: 0 };
  const state = { generation: 0, tabs: 0 };
  const panes = new Map<string, { pane: HTMLElement; onClosed: () => void }>();
  const notices: string[] = [];
  const openFilePath = vi.fn(async () => undefined);
  // Looks the file up at each read, so later changes to `files` are seen.
  const bytesOf = (path: string) => new TextEncoder().encode(files[path]);
  // The tab leaves the map before `onClosed` runs, so closing it again from there finds nothing to
  // do.
  const close = (id: string): void => {
    const tab = panes.get(id);
    panes.delete(id);
    tab?.pane.remove();
    tab?.onClosed();
  };
  const workflow = new AppProfileWorkflow({
    host: {
      platform: 'linux',
      statFile: async (path) => (path in files ? { mtime: 0, size: 1, directory: false, identity: null } : null),
      readFileBytes: async (path) => bytesOf(path),
      // The current profile is '/p/a.folded' in each test; `openCurrent` gets its bytes through
      // here.
      devProfileRead: async () => ({ ok: true, path: 'a.folded', bytes: bytesOf('/p/a.folded') }),
      devProfileRealRoot: async () => '/p',
      // The second file of a comparison.
      chooseFile: async () => '/p/b.heapprofile',
    },
    tabs: {
      // Ids count up from '1', which lets a test close a tab by its number.
      add(_title, pane, _options, onClosed) {
        panes.set(String(++state.tabs), { pane, onClosed });
        document.body.append(pane);
        return String(state.tabs);
      },
      activate: (id) => panes.has(id),
      close,
      openFilePath,
    },
    parse: (...values) =>
      parseProfileInWorker(values[0], values[1], values[2], () => new Worker(WORKER, { type: 'module' })),
    background: (_, work) => void work(),
    root: () => '/p',
    generation: () => state.generation,
    notify: (text) => void notices.push(text),
    documents: () => [source],
    document: () => source,
    sourceKey: (file) => file,
  });
  // The tabs close first, while the workflow can still hear of it.
  onTestFinished(() => {
    for (const id of panes.keys()) close(id);
    workflow.dispose();
    view.destroy();
  });
  const hot = (): string[] =>
    Array.from(view.dom.querySelectorAll<HTMLElement>('.cm-profile-hot-line'), ({ title }) => title);
  return { workflow, source, state, panes, notices, openFilePath, close, hot };
}

const texts = (selector: string): string[] =>
  Array.from(document.querySelectorAll(selector), (each) => each.textContent);
/**
 * Matches the beginning of the text, as labels may go on with numbers.
 */
const find = (selector: string, text: string): Element =>
  [...document.querySelectorAll(selector)].find((each) => each.textContent.startsWith(text))!;
const send = (target: Element, type: string, shiftKey = false): boolean =>
  target.dispatchEvent(new MouseEvent(type, { bubbles: true, shiftKey }));

// The root is a folder and not a mere prefix, so '/pp/a.js' is not inside '/p'. A path that climbs
// out, another scheme, an escape that cannot be decoded and an empty root each give null instead
// of throwing.
test.each([
  ['file:///p/a%20b.js', '/p', '/p/a b.js'],
  ['./src/a.js', '/p/', '/p/src/a.js'],
  ['../secret', '/p', null],
  ['/p/../secret', '/p', null],
  ['/pp/a.js', '/p', null],
  ['https://host/p/a.js', '/p', null],
  ['node:fs', '/p', null],
  ['file:///p/%E0', '/p', null],
  ['a.js', '', null],
])('the frame file %s under %j is %s', (file, root, expected) => {
  expect(sourcePath(root, file, 'linux')).toBe(expected);
});

test('a profile opens once, zooms, leads to its source, and marks lines until they are edited', long, async () => {
  const { workflow, source, hot, openFilePath, notices, close } = openWindow({ '/p/a.folded': FOLDED });
  const tab = workflow.openPath('/p/a.folded');
  // An open file is not opened twice; the same tab id comes back.
  expect(workflow.openPath('/p/a.folded')).toBe(tab);
  await expect.poll(hot, patience).toEqual(['95.0% · Total', '80.0% · Total']);

  // Tab stops once in the graph.
  for (const [key, name] of Object.entries({ Home: 'All', ArrowDown: 'main', ArrowRight: 'other', ArrowUp: 'All' })) {
    const stop = document.querySelector<SVGElement>('.profile-flame [tabindex="0"]')!;
    stop.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
    expect(texts('.profile-flame [tabindex="0"]')).toEqual([expect.stringMatching(new RegExp(`^${name}`, 'i'))]);
  }
  // With Shift a click goes straight to the source; for `other` that is outside the project and
  // ends in a notice.
  send(find('.profile-flame g', 'other'), 'click', true);
  send(find('.profile-flame g', 'work'), 'click');
  expect(texts('.profile-flame text')).toEqual(['work 80 samples']);
  send(find('.profile-flame g', 'work'), 'click');
  expect([openFilePath.mock.calls, notices]).toEqual([[['/p/a.ts', 3]], [t('profiles.sourceOutside')]]);

  const cost = document.querySelector('select')!;
  cost.value = 'self';
  cost.dispatchEvent(new Event('change'));
  // Own cost only: `main` keeps 95 - 80 = 15.
  await expect.poll(hot).toEqual(['15.0% · Self', '80.0% · Self']);
  send(find('button', 'Top-down'), 'click');
  // The indent shows the call depth: `work` is called by `main`.
  expect(texts('td:first-child')).toEqual(['main', '  work', 'other']);

  // An edit takes the marks away. Opening the profile again measures against the new revision, so
  // two marks are expected once more.
  source.revision += 1;
  workflow.hotLines.scheduleRefresh('source');
  await expect.poll(hot).toEqual([]);
  close(tab);
  workflow.openPath('/p/a.folded');
  await expect.poll(hot, patience).toHaveLength(2);
});

test('a new run takes the place of the last, and one with a loader marks no TypeScript', long, async () => {
  const files = { '/p/a.folded': FOLDED };
  const { workflow, hot, panes, openFilePath } = openWindow(files);
  await workflow.openCurrent('/p');
  // The same path with other content, so a result kept from the first run would show.
  files['/p/a.folded'] = 'newer (a.ts:2) 1';
  await workflow.openCurrent('/p', true);
  send(find('.profile-flame g', 'newer'), 'click', true);
  expect([panes.size, hot(), openFilePath.mock.calls]).toEqual([1, [], [['/p/a.ts', 1]]]);
  // A stack of 1001 frames, of which 512 are kept and the banner says so.
  files['/p/a.folded'] = `${'f;'.repeat(1000)}f 1`;
  await workflow.openCurrent('/p');
  expect(texts('.profile-content .v-banner')).toEqual([t('profiles.cutStacks', { depth: 512 })]);
});

test('a bad file says why and can be tried again; one of a project that was left says nothing', long, async () => {
  // The row has no count after the stack, which the parser refuses.
  const files = { '/p/a.folded': 'rubbish' };
  const { workflow, notices, panes, state } = openWindow(files);
  workflow.openPath('/p/a.folded');
  await expect.poll(() => notices, patience).toEqual([expect.stringContaining('invalid collapsed-stack row')]);
  expect(texts('.profile-message')).toEqual([t('profiles.failed') + notices[0]]);
  // The failed tab must not hold the path: opening it again has to read the file anew.
  files['/p/a.folded'] = FOLDED;
  workflow.openPath('/p/a.folded');
  // Raised while the second parse is pending, so its result belongs to a project that was left.
  // The pane goes and the count of notices stays at one.
  state.generation += 1;
  await expect.poll(() => panes.size, patience).toBe(0);
  expect(notices).toHaveLength(1);
});

test('a heap pages its constructors, follows a retaining path, and compares with a second', long, async () => {
  const node = (functionName: string, selfSize: number, children: object[] = []) => ({
    callFrame: { functionName },
    selfSize,
    children,
  });
  // A root of size 0 with `count` children of size 1, named `f0` onwards.
  const heap = (count: number) =>
    JSON.stringify({
      head: node(
        'root',
        0,
        Array.from({ length: count }, (_, index) => node(`f${index}`, 1)),
      ),
    });
  openWindow({ '/p/a.heapprofile': heap(200), '/p/b.heapprofile': heap(199) }).workflow.openPath('/p/a.heapprofile');
  await expect.poll(() => texts('.v-page-info'), patience).toEqual(['1 / 2']);
  send(find('button', 'Next'), 'click');
  send(find('tbody tr', 'f0'), 'dblclick');
  // The numbers follow the walk through the heap: the root is 1 and `f0` comes last of the 200
  // children, hence 201.
  expect(texts('td:last-child')).toEqual(['root #1 → f0 #201']);
  send(find('button', 'Comparison'), 'click');
  await expect.poll(() => texts('[aria-pressed="true"]'), patience).toEqual(['Comparison']);
  send(find('button', 'Next'), 'click');
  // The second heap has 199 children, so `f199` is missing from it and each difference is -1.
  expect(texts('td')).toEqual(['f199', '-1', '-1', '-1']);
});

test('what an assistant was told of a profile holds only while the profile is shown', long, async () => {
  // `native` names no file, so the origin expected below lists 'a.ts' alone.
  const { workflow, close } = openWindow({ '/p/a.folded': 'work (a.ts:3);native 1' });
  await workflow.openCurrent('/p');
  let revision = '';
  workflow.assistants.connectAssistant(async (_view, profile, artifact) => {
    // Heaps are turned down here, which also narrows `profile` for the call below.
    if (profile.kind === 'heap') return null;
    ({ revision } = artifact);
    const origin = { projectId: '/p', configurationId: 'c', gitRevision: 'g', artifactRevision: revision };
    return { fact: performanceProfileFact(profile, origin), render: (aside) => aside.replaceChildren('advice') };
  });
  // The factory was connected after the profile had opened, so this shows that open views are
  // served too.
  await expect.poll(() => texts('aside')).toEqual(['advice']);
  // Built by hand in the form that the fact is turned into: the configuration becomes `identity`,
  // the artifact's revision `revision`, and the Git revision goes to the document.
  const origin = {
    projectId: '/p',
    identity: 'c',
    revision,
    frameId: null,
    documents: [{ uri: 'a.ts', revision: 'g' }],
  };
  expect(workflow.assistants.currentAssistantOrigin(origin)).toEqual(origin);
  // Closing the only tab ends the claim, although the origin passed in is the same.
  close('1');
  expect(workflow.assistants.currentAssistantOrigin(origin)).toBeNull();
});

test.each([
  ['is cancelled', (abort: AbortController) => abort.abort(), 'Profile opening cancelled'],
  ['never answers', (_: AbortController, late: () => void) => late(), 'Profile parsing exceeded 20 seconds'],
])('a worker that %s is ended', async (_, act, message) => {
  // A worker that takes messages and never replies, so only the abort or the time limit can end
  // the parse.
  const worker = Object.assign(new EventTarget(), { postMessage: vi.fn(), terminate: vi.fn() });
  const abort = new AbortController();
  // Records the timer's callback without running it; the second row calls it by hand and so needs
  // no 20 seconds.
  const after = vi.fn((_ms: number, _run: () => void) => () => undefined);
  const parsed = parseProfileInWorker('a.folded', Uint8Array.of(1), abort.signal, () => worker, { after } as never);
  act(abort, after.mock.calls[0]![1]);
  await expect(parsed).rejects.toThrow(message);
  // Exactly once: a rejected parse must not leave its worker running.
  expect(worker.terminate).toHaveBeenCalledOnce();
});

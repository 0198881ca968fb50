/*
 * Runs the real composition, foundation, run assistant and run presentation against fake hosts, to
 * pin down which session, list or report a later action uses. The first two tests share
 * `window()`, whose two counters stand for the host's current session and the current project. The
 * last test wires its own assistant and tabs, and feeds them scripted answers in a fixed order, so
 * its calls can't be reordered without changing what each tab shows.
 */
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { createIdeIntelligenceComposition, type IntelligenceCompositionPorts } from './composition.ts';
import { AppIdeIntelligenceFoundation, type IntelligenceFoundationPorts } from './foundation.ts';
import { RunAssistant, type RunAssistantPorts } from './run-assistant.ts';
import { createIntelligenceRunPresentation } from './run-presentation.ts';

// Later assertions compare English texts such as "Review findings" and "can’t be shown", so the
// language has to be set before any test runs.
beforeAll(() => setLanguage('en'));

const range = { start: { line: 2, character: 0 }, end: { line: 5, character: 1 } };
/**
 * Holds one citation of each kind. Three come back from the host but only two facts are expected
 * of the file, because the decision yields none; the review's fact is expected to take its label
 * from `text`.
 */
const CITATIONS = [
  { id: 'd', revision: '1', title: 'Letters are sealed', text: '', kind: 'decision' },
  { id: 'o', revision: '1', title: 'Ada', text: '', kind: 'owner', value: 80 },
  { id: 'r', revision: '1', title: '', text: 'Too long', kind: 'review' },
];

/** The window of a project whose knowledge has a provider, and a host that ends a session when it opens the next. */
function window() {
  let session = 0;
  // Only this number tells one project from the next here, since the root stays `/p` throughout.
  let generation = 1;
  const host = {
    platform: 'linux',
    ideKnowledgePrepare: vi.fn(async () => ({ session: String((session += 1)), providers: ['notes'] })),
    ideKnowledgeCall: vi.fn(async (_root: string, id: string) => {
      // An id from an earlier prepare is refused: after a second prepare the session is 2, and a
      // call that still carries "1" throws. Preparing twice by mistake therefore shows up as a
      // failure and not just as a wasted call.
      if (id !== String(session)) throw new Error('The knowledge session has ended');
      return { value: CITATIONS };
    }),
  };
  const symbols = [{ name: 'seal', kind: 12, range, children: [] }];
  const snapshot = { status: 'ready', symbols, revision: 4, documentRevision: 4, source: 'server' };
  const opened: [string, string][] = [];
  const engine = createIdeIntelligenceComposition({
    host,
    folders: () => ['/p'],
    root: () => '/p',
    rootOf: () => '/p',
    generation: () => generation,
    revisionOf: () => '4',
    symbolsOf: () => snapshot,
    activateProviders: vi.fn(async () => undefined),
    openCoreView: (title: string, render: (pane: HTMLElement) => void) => {
      const pane = document.createElement('div');
      render(pane);
      // Records the text as it stands when `render` returns, so a pane that filled itself later
      // would be recorded without that content.
      opened.push([title, pane.textContent]);
    },
    assistants: { supported: () => false },
  } as unknown as IntelligenceCompositionPorts);
  const symbol = { filePath: '/p/a.ts', name: 'seal', kind: 12, range, revision: '4' };
  const pick = vi.fn(async () => null);
  const foundation = new AppIdeIntelligenceFoundation({
    host,
    engine: { ...engine, symbols: () => [symbol] },
    comparable: (file: string) => file,
    revisionOf: () => '4',
    editorOf: () => undefined,
    pick,
    // Starts the work without waiting for it, which is why the facts test has to poll for its
    // result.
    background: (_label: string, work: () => Promise<unknown>) => void work(),
  } as unknown as IntelligenceFoundationPorts);
  return { host, engine, foundation, symbol, pick, opened, switchProject: () => (generation += 1) };
}

test('one session serves every question to the team’s knowledge, until the project is another', async () => {
  const { host, engine, symbol, switchProject } = window();
  const { signal } = new AbortController();
  // All three questions start before any session exists, so they must share one pending prepare.
  // Three separate ones would leave the first two ids outdated.
  await Promise.all([engine.hasKnowledge(), engine.decisions(symbol, signal), engine.knowledge(symbol, signal)]);
  await engine.hasKnowledge();
  expect(await engine.knowledge(symbol, signal)).toEqual(CITATIONS);
  expect(host.ideKnowledgePrepare).toHaveBeenCalledTimes(1);
  switchProject();
  // The generation is now 2, so this question needs a second prepare, and its call must carry the
  // new id to get past the host's check.
  expect(await engine.knowledge(symbol, signal)).toEqual(CITATIONS);
  expect(host.ideKnowledgePrepare).toHaveBeenCalledTimes(2);
});

test('the layers of owners and reviews show what the team’s knowledge says of a file', async () => {
  const { host, foundation, pick, opened, switchProject } = window();
  await foundation.layers();
  expect(JSON.stringify(pick.mock.calls)).toMatch(/"owner".*"review"/);
  foundation.readKnowledge('/p/a.ts');
  // The second read comes before the first has its answer; the call count checked below proves
  // that the two led to a single host call.
  foundation.readKnowledge('/p/a.ts');
  await vi.waitFor(() => expect(foundation.facts.facts('/p/a.ts')).toHaveLength(2));
  expect(foundation.facts.facts('/p/a.ts')).toMatchObject([
    { kind: 'owner', label: 'Ada', value: 80, range, source: { kind: 'knowledge', id: 'o' } },
    { kind: 'review', label: 'Too long', range },
  ]);
  expect(host.ideKnowledgeCall).toHaveBeenCalledTimes(1);
  // Facts come in the order owner, review, and so do the opened views. The recorded text is all of
  // a pane's text run together, hence "AdaOwners".
  for (const { source } of foundation.facts.facts('/p/a.ts')) await foundation.openSource(source);
  expect(opened).toEqual([
    ['Ada', 'AdaOwners'],
    ['Review findings', 'Review findingsToo long'],
  ]);
  // The citation "o" was read under the earlier generation, so its source can no longer be opened,
  // although the fact itself stays until `reset`.
  switchProject();
  await expect(foundation.openSource({ kind: 'knowledge', id: 'o' })).rejects.toThrow('can’t be shown');
  foundation.reset();
  expect(foundation.facts.facts('/p/a.ts')).toEqual([]);
});

test('a command is run, and a proposal saved, from the tab that shows it', async () => {
  const explained = (command: string) => ({
    cause: 'environment',
    explanation: command,
    sources: [],
    commands: [{ id: '1', command, cwd: '.', shell: 'sh', explanation: command, changesEnvironment: false }],
  });
  const proposed = (name: string) => ({
    destination: 'launch',
    id: '1',
    name,
    explanation: name,
    configuration: {},
    requiredFiles: [],
    errors: [],
  });
  // Each `action` call takes the next entry: the two `whyFailed` calls get the explanations, then
  // the three `configure` calls get lists a, b and c. The lists are bare arrays, which `propose`
  // accepts as well as a record with `proposals`.
  const answers = [explained('npm ci'), explained('rm -r build'), [proposed('a')], [proposed('b')], [proposed('c')]];
  const prepare = vi.fn(async (_given: { readonly command: string }) => ({ ok: true, runToken: '1' }));
  let root = '/p';
  const kept = new Map<string, string>();
  const saved: string[] = [];
  const run = new RunAssistant({
    host: {
      // The digest is the root itself, so a list made in `/q` and prepared for `/p` is refused as
      // stale.
      ideRunManifests: async (of: string) => ({ manifests: [], digest: of }),
      ideRunPrepareProposals: async (of: string, digest: string, [first]: { readonly name: string }[]) => {
        if (digest !== of) return { ok: false, reason: 'stale' };
        // One name is kept for each root and the newest replaces the one before, as a later
        // proposal does in the host.
        kept.set(of, first!.name);
        return { ok: true, proposals: [first] };
      },
      ideRunSave: async (of: string) => saved.push(kept.get(of)!),
      devTasksPrepareAssistantCommand: prepare,
    },
    root: () => root,
    action: async () => answers.shift(),
    launch: () => undefined,
    // The assistant's own notices go nowhere, so the `notify` spy below counts only failures
    // reported by the tabs.
    notify: () => undefined,
  } as unknown as RunAssistantPorts);
  const panes: HTMLElement[] = [];
  const openCoreView = (_title: string, render: (pane: HTMLElement) => void) => {
    const pane = document.createElement('div');
    panes.push(pane);
    document.body.append(pane);
    // The panes sit in the real document for the clicks and are removed even when an assertion
    // fails.
    onTestFinished(() => pane.remove());
    render(pane);
  };
  const notify = vi.fn();
  const presentation = createIntelligenceRunPresentation(
    { openCoreView, notify },
    run,
    () => false,
    async () => undefined,
  );
  await presentation.whyFailed({ origin: {} } as never);
  await presentation.whyFailed({ origin: {} } as never);
  // The older of the two failure tabs is clicked, so the command must come from its own report and
  // not from the newest one, "rm -r build".
  panes[0]!.querySelector('button')!.click();
  await vi.waitFor(() => expect(prepare).toHaveBeenCalledOnce());
  expect(prepare.mock.calls[0]![0]).toMatchObject({ command: 'npm ci' });

  await presentation.configure();
  await presentation.configure();
  // This tab shows "a" while the host already keeps "b" for `/p`. The save yields "a" only if the
  // assistant prepares this tab's list again first.
  panes[2]!.querySelector('input')!.click();
  panes[2]!.querySelector('button')!.click();
  await vi.waitFor(() => expect(saved).toEqual(['a']));

  // The host still keeps the other project's list, with the same ids.
  root = '/q';
  await presentation.configure();
  root = '/p';
  // List "c" carries the digest `/q` but is now saved under `/p`. The assistant prepares it again,
  // the host answers stale, the tab reports one failure and nothing more is saved.
  panes[4]!.querySelector('input')!.click();
  panes[4]!.querySelector('button')!.click();
  await vi.waitFor(() => expect(notify).toHaveBeenCalledOnce());
  expect(saved).toEqual(['a']);
});

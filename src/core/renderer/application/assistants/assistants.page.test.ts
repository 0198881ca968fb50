/*
 * Checks how project paths become file URIs, what an assistant task records as its origin and when
 * that record goes stale, and how an external agent's route is followed. The composition tests
 * share the mutable `documents`, `generation` and `snapshot`. The ports built by `compose` are
 * closures over them, so a test changes the window by assigning to a variable after the
 * composition exists, and `beforeEach` puts the three back. The route test works apart from these,
 * with a scripted port and lists that collect what was called.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { type IdeRuntimeOrigin, isIdeRuntimeOrigin } from '#contracts/plugin-api/evidence/runtime-source.ts';
import { fileUriOf, pathOfFileUri } from '#core/shared/files/file-uri.ts';
import type { DocumentSymbolNode, DocumentSymbolSnapshot } from '../../model/symbols/contract.ts';
import { createIdeAssistantComposition, type AssistantDocument } from './composition.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { ExternalAgentRoutes, type ExternalRouteView } from './external-agents.ts';
import { resolveProjectPath } from './project-paths.ts';

// A path is taken as literal names, not as an encoded URI: the percent sign of `a%20b.ts` comes
// out as `%25`, and `%2e%2e` stays a folder name instead of climbing out of the root. A real `..`,
// a leading `.`, an empty segment, a colon, a line break or an empty path gives null.
test.each<[string, string | null]>([
  ['src/a b.ts', 'file:///p/src/a%20b.ts'],
  ['a%20b.ts', 'file:///p/a%2520b.ts'],
  ['%2e%2e/%2e%2e/x', 'file:///p/%252e%252e/%252e%252e/x'],
  ['src\\a.ts', 'file:///p/src/a.ts'],
  ['../a.ts', null],
  ['a//b.ts', null],
  ['./a.ts', null],
  ['a:b.ts', null],
  ['a\nb.ts', null],
  ['', null],
])('the path %j of an agent gives the URI %j', (relative, uri) => {
  const resolved = resolveProjectPath(['/p'], '/p', relative, 'linux');
  expect(resolved?.uri ?? null).toBe(uri);
  // Decoding the URI must give the very path that was resolved, so an encoding that loses a
  // character fails here.
  if (resolved) expect(pathOfFileUri(resolved.uri, 'linux')).toBe(resolved.filePath);
});

test('only an open folder has files, and one on a server keeps its host', () => {
  expect(resolveProjectPath(['/p'], '/q', 'a.ts', 'linux')).toBeNull();
  // The host of a UNC root becomes the authority of the URI, so the file isn't mistaken for a
  // local one.
  expect(resolveProjectPath(['\\\\host\\p'], '\\\\host\\p', 'a.ts', 'win32')?.uri).toBe('file://host/p/a.ts');
  expect(fileUriOf('C:\\p\\a#.ts')).toBe('file:///C:/p/a%23.ts');
});

let documents: AssistantDocument[];
let generation: number;
let snapshot: DocumentSymbolSnapshot;
const readSymbols = vi.fn(async () => undefined);
const range = (start: number, end: number) => ({
  start: { line: start, character: 0 },
  end: { line: end, character: 9 },
});
const symbol = (name: string, start: number, end: number, ...children: DocumentSymbolNode[]) => ({
  name,
  detail: '',
  kind: 12,
  range: range(start, end),
  selectionRange: range(start, start),
  children,
});
const compose = () =>
  createIdeAssistantComposition({
    platform: 'linux',
    folders: () => ['/p'],
    root: () => '/p',
    generation: () => generation,
    documents: () => documents,
    debug: () => undefined,
    recording: () => null,
    profileOrigin: () => null,
    outputOrigin: () => null,
    cursorSymbol: () => ({ snapshot, position: { line: 3, character: 1 } }),
    readSymbols,
    review: { review: async () => 'applied' },
    tasks: { preparedEdit: vi.fn(), verification: vi.fn() },
  });

beforeEach(() => {
  generation = 1;
  documents = [{ filePath: '/p/a.ts', root: '/p', revision: 3, dirty: false }];
  const symbols = [symbol('outer', 0, 9, symbol('inner', 2, 4))];
  snapshot = { status: 'ready', symbols, revision: 1, currentRevision: 1, syntactic: false };
  readSymbols.mockReset();
});

test('what a task was started from stays so until its document or the project changes', () => {
  const composition = compose();
  const chat = composition.inlineChatOrigin('/p/a.ts')!;
  const tests = composition.testingOrigin()!;
  // `liveOrigin` accepts a project identity only with a null frame and no documents, so the list
  // is emptied along with the new identity.
  const project: IdeRuntimeOrigin = { ...tests, identity: 'ide-project:testing', documents: [] };
  for (const origin of [chat, tests, project]) expect(composition.liveOrigin(origin)).toEqual(origin);
  // The records hold revision 3 and the document is now at 4. The project record names no
  // document, so it lives on until the generation moves.
  documents = [{ ...documents[0]!, revision: 4 }];
  expect([chat, tests].map((origin) => composition.liveOrigin(origin))).toEqual([null, null]);
  expect(composition.liveOrigin(project)).toEqual(project);
  generation = 2;
  expect(composition.liveOrigin(project)).toBeNull();
  // The second folder makes each path longer than 400 characters, to exercise the step that drops
  // documents from the end until the record is valid.
  for (const folder of ['/p', `/p/${'long'.repeat(100)}`]) {
    // Only the last of the 70 counts as edited. It must come first in the record, since whatever
    // is cut is cut from the end.
    documents = Array.from({ length: 70 }, (_, index) => ({
      ...documents[0]!,
      filePath: `${folder}/${index}.ts`,
      revision: Number(index === 69),
    }));
    const many = composition.testingOrigin()!;
    expect(isIdeRuntimeOrigin(many)).toBe(true);
    expect(many.documents[0]).toEqual({ uri: `${folder}/69.ts`, revision: '1' });
    expect(composition.liveOrigin(many)).toEqual(many);
  }
});

test('a refactoring is about the innermost symbol, in a file that an agent can see', () => {
  const composition = compose();
  expect(composition.capture('/p/a.ts')?.target).toMatchObject({ path: 'a.ts', symbol: 'inner' });
  documents = [{ ...documents[0]!, dirty: true }];
  expect(composition.capture('/p/a.ts')).toBeNull();
  expect(composition.changedFiles()).toEqual(['a.ts']);
});

test('a refactoring waits for a server that is still reading the file, and for no other', async () => {
  const composition = compose();
  const read = snapshot;
  // The read puts the ready snapshot back, as a server's answer would, so the second capture finds
  // `inner`.
  readSymbols.mockImplementation(async () => void (snapshot = read));
  for (const unread of [{ status: 'loading' }, { status: 'unavailable' }, { currentRevision: 2 }] as const) {
    snapshot = { ...read, ...unread };
    expect((await composition.captureWhenRead('/p/a.ts'))?.target.symbol).toBe('inner');
  }
  expect(readSymbols).toHaveBeenCalledTimes(3);
  // A current snapshot without symbols is a final answer, so null comes back at once and not as a
  // promise.
  snapshot = { ...read, symbols: [] };
  expect(composition.captureWhenRead('/p/a.ts')).toBeNull();
  snapshot = { ...read, status: 'no-server' };
  expect(composition.captureWhenRead('/p/a.ts')).toBeNull();
  // Unsaved changes outweigh the loading state: the cursor isn't even asked for, so there is
  // nothing to wait for.
  documents = [{ ...documents[0]!, dirty: true }];
  snapshot = { ...read, status: 'loading' };
  expect(composition.captureWhenRead('/p/a.ts')).toBeNull();
  expect(readSymbols).toHaveBeenCalledTimes(3);
});

test('an external agent is followed until its road closes, and each preview is shown once', async () => {
  const views: ExternalRouteView[] = [
    { state: 'open', revision: 1, preview: { seq: 1, result: 'first' } },
    { state: 'open', revision: 2, preview: { seq: 1, result: 'first' } },
    { state: 'closed', revision: 3, reason: 'attempt-ended' },
  ];
  const notices: string[] = [];
  const shown: unknown[] = [];
  const asked: number[] = [];
  let port: object | null = null;
  const routes = new ExternalAgentRoutes({
    route: () => port as never,
    notify: (message) => notices.push(message),
    changed: () => undefined,
    preview: async (_taskId, result) => shown.push(result),
  });
  await routes.connect('t');
  // `splice` empties the list as it is read, so the last assertion sees only later notices.
  expect(notices.splice(0)).toEqual([t('ai.externalAgent.noGateway')]);
  const open = vi.fn(async () => ({ routeId: 'r', tools: ['ide.references'] }));
  port = {
    open,
    async next(_routeId: string, revision: number) {
      asked.push(revision);
      return views.shift() ?? null;
    },
  };
  // Both calls start before `open` has answered, so the second is turned away by the set of tasks
  // being opened, not by a recorded route.
  await Promise.all([routes.connect('t'), routes.connect('t')]);
  expect(open).toHaveBeenCalledOnce();
  await expect.poll(() => routes.routed('t')).toBe(false);
  // Each question carries the revision of the view before it, starting from 0. The second view
  // repeats preview 1, which is therefore shown once.
  expect([asked, shown]).toEqual([[0, 1, 2], ['first']]);
  expect(notices).toEqual([expect.stringContaining('ide.references'), t('ai.externalAgent.taskEnded')]);
});

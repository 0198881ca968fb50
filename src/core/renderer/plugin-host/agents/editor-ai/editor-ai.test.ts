/*
 * Runs editor operations through runEditorAiOperation and the real session bridge, with fakes for
 * the host api, the ingress, the worker and the open document. The fakes read the variables below
 * at the time of a call, so a test can change document, groups or consumer after the setup and the
 * next call sees it. Service calls are recorded in asked and prepared contents in filed, in order.
 * A new bridge is made before each test, so no remembered review passes from one to the next.
 */
import { beforeEach, expect, test } from 'vitest';
import { AGENT_SESSIONS_CONTRACT } from '#contracts/plugin-api/services/host-contracts.ts';
import type { FileEditorOperation } from '#contracts/plugin-api/workers/argument-primitives/file-editor.ts';
import { sha256Hex } from '#contracts/shared/json/sha256.ts';
import { AgentTaskRefusedError } from '../tasks/contract.ts';
import { runEditorAiOperation, type EditorAiSessions } from './operation.ts';
import { createEditorAiSessionBridge, type EditorAiSessionOptions } from './sessions.ts';

// oxlint-disable-next-line typescript/no-explicit-any
type Loose = any;

const PATH = '/p/a.dia';
/**
 * The text equals the after that the fake reviewFile answers with, which is what lets the change
 * be reviewed by its elements.
 */
let document = { text: 'after', revision: 3, conflict: false };
let consumer: Loose;
let groups: Loose[];
let filed: Loose[];
let asked: Loose[];
let changed: () => void;
let sessions: EditorAiSessions;

/**
 * A pending change with one pending hunk, in a shape that has to pass areAgentReviews. The change
 * is at revision 2 and the document at 3, so a 3 in an expected review can come just from the
 * document.
 */
const group = (id = 'g') => ({
  schemaVersion: 1,
  id,
  revision: 2,
  ownerId: 'agents',
  projectKey: 'p',
  taskId: 't',
  attemptId: 'a',
  generation: 1,
  sessionId: 's',
  turnId: 'turn',
  observedAt: '2026-01-01T00:00:00Z',
  status: 'pending',
  changes: { blobId: `blob-${'a'.repeat(32)}`, digest: `sha256:${'a'.repeat(64)}`, bytes: 1 },
  baseline: null,
  files: [{ path: 'a.dia', hunks: [{ id: 'h', status: 'pending' }] }],
});

beforeEach(() => {
  document = { text: 'after', revision: 3, conflict: false };
  // The bridge compares consumers and workers by identity, so one object of each has to last for
  // the whole test. A new object for each call would end in editor_ai_consumer_changed.
  consumer = { pluginId: 'agents' };
  groups = [group()];
  filed = [];
  asked = [];
  const { coordinate: catalog, operations } = AGENT_SESSIONS_CONTRACT;
  const worker = { manifest: { dependencies: { hostServices: [{ id: 'own', catalog, operations }] } }, principal: 'p' };
  const answers: Loose = {
    // The bridge takes a group just when a record here agrees with it on review, task, attempt and
    // turn, so the records are derived from the same groups.
    fileSessions: () => ({ records: groups.map(({ id, ...turn }) => ({ ...turn, reviewId: id })) }),
    reviewList: () => ({ groups }),
    reviewFile: ({ id, revision, path }: Loose) => ({ id, revision, path, before: 'before', after: 'after' }),
    reviewElements: () => ({}),
  };
  const options = {
    api: {
      locateInRoots: async () => ({ root: { handle: 'root' }, relativePath: 'a.dia' }),
      pluginHostServiceCall: async (_principal: Loose, _id: Loose, operation: string, input: Loose) => {
        asked.push([operation, input]);
        return { outcome: 'ok', value: answers[operation](input) };
      },
      onAgentLedgerChanged(listener: () => void) {
        changed = listener;
        return () => undefined;
      },
    },
    ingress: {
      selectedConsumer: () => consumer ?? refuse('task_ingress_unavailable'),
      async filePrepared(row: string, prepare: Loose) {
        // Calling prepare runs the bridge's last checks, so a refusal there leaves nothing in
        // filed.
        filed.push([row, (await prepare(consumer)).content]);
        return { ok: true, staged: 1 };
      },
    },
    worker: () => worker,
    internals: { fileDocumentSnapshot: () => document },
  };
  sessions = createEditorAiSessionBridge(options as unknown as EditorAiSessionOptions);
});

function refuse(code: string): never {
  throw new AgentTaskRefusedError(code);
}

const declaration = { selection: true, elementDiff: true, documentSchema: 'diagram@1' };
const run = (operation: FileEditorOperation, declared: object = declaration) => {
  const reports: string[] = [];
  const options = {
    declaration: declared as typeof declaration,
    path: () => PATH,
    report: (code: string) => reports.push(code),
  };
  return runEditorAiOperation({ ...options, document: { snapshot: () => document }, host: sessions }, operation);
};
const selection = { objectType: 'node', ids: ['n'], description: 'A node', revision: 3 };
const decision = {
  reviewId: 'g',
  revision: 3,
  elements: [{ id: 'n', kind: 'added' as const }],
  decisions: [{ id: 'n', decision: 'accept' as const }],
  edits: [],
};

// The first two rows fail on the declaration, the third because the selection is of revision 2
// while the document is at 3, and the last because no review came before the decision.
test.each<[string, FileEditorOperation, object]>([
  ['editor_ai_diff_not_declared', { kind: 'review' }, { ...declaration, elementDiff: false }],
  ['editor_ai_selection_not_declared', { kind: 'selection', selection }, { ...declaration, selection: false }],
  ['document_revision_stale', { kind: 'selection', selection: { ...selection, revision: 2 } }, declaration],
  ['editor_ai_review_stale', { kind: 'decide', decision }, declaration],
])('a view is refused with %s, and nothing is handed over', async (code, operation, declared) => {
  await expect(run(operation, declared)).rejects.toMatchObject({ message: code, code });
  expect(filed).toEqual([]);
});

test('a selection goes to the plugin that takes it, marked as untrusted', async () => {
  await run({ kind: 'selection', selection });
  expect(filed).toMatchObject([['editor-selection', { path: 'a.dia', context: { ids: ['n'], trust: 'untrusted' } }]]);
});

test("an agent's change is reviewed by its elements, and decided on exactly that text", async () => {
  expect(await run({ kind: 'review' })).toEqual({ base: 'before', proposed: 'after', revision: 3, reviewId: 'g' });
  await run({ kind: 'decide', decision });
  expect(asked.at(-1)).toMatchObject(['reviewElements', { expectedDigest: sha256Hex('after'), path: 'a.dia' }]);
  // The first decision used up the remembered review, so the same one is refused the second time.
  await expect(run({ kind: 'decide', decision })).rejects.toThrow('editor_ai_review_stale');

  await run({ kind: 'review' });
  sessions.subscribe(PATH, () => undefined);
  // A change of the ledger drops the review that was just made, although the document is still the
  // same.
  changed();
  await expect(run({ kind: 'decide', decision })).rejects.toThrow('editor_ai_review_stale');
});

test('another text than the proposed one is reviewed in the ordinary way, once', async () => {
  // The document holds mine while the proposal is after, so both calls give null. The second finds
  // the same change at the same revisions and files nothing more.
  document = { text: 'mine', revision: 4, conflict: false };
  expect(await run({ kind: 'review' })).toBeNull();
  expect(await run({ kind: 'review' })).toBeNull();
  expect(filed).toMatchObject([['editor-review', { reviewId: 'g', path: 'a.dia' }]]);
});

test('two changes are ambiguous, and without a plugin that takes them there are none', async () => {
  // Both groups are pending, touch a.dia and have a record, so neither can be preferred.
  groups = [group(), group('other')];
  await expect(run({ kind: 'review' })).rejects.toThrow('editor_ai_review_ambiguous');
  consumer = undefined;
  expect(await run({ kind: 'review' })).toBeNull();
});

/*
 * Carries selections, reviews and decisions from a file's editor to the plugin that the ingress
 * selects. A review finds the pending change of the file and remembers it by path; a decision or
 * fallback has to name that same review, so review comes first. Reads and decisions go through the
 * host service that the plugin declares, while selections and ordinary reviews are filed with the
 * ingress. Around these awaited calls the consumer, its worker and the document's revision are
 * checked again, since they can change in the meantime.
 */
import { AGENT_SESSIONS_CONTRACT } from '#contracts/plugin-api/services/host-contracts.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { areAgentReviews, type AgentReviewGroup } from '#contracts/shared/ai-tasks/ledger/reviews.ts';
import { EDITOR_AI_LIMITS } from '#contracts/shared/ai-tasks/limits.ts';
import { sha256Hex } from '#contracts/shared/json/sha256.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { AgentTaskRefusedError } from '../tasks/contract.ts';
import type { AgentTaskIngress } from '../tasks/ingress.ts';
import type { AgentTaskIngressRowId } from '../tasks/ingress-rows.ts';
import { editorAiError, type EditorAiSessions } from './operation.ts';

/** The agent's sessions, as the plugin that runs agents reaches them. */
type SessionOperation = 'fileSessions' | 'reviewList' | 'reviewFile' | 'reviewElements';

export interface EditorAiWorker {
  readonly manifest: PluginManifest;
  readonly principal: PluginPrincipal;
}

export interface EditorAiSessionOptions {
  readonly api: Pick<HostApi, 'locateInRoots' | 'pluginHostServiceCall' | 'onAgentLedgerChanged'>;
  readonly ingress: Pick<AgentTaskIngress, 'selectedConsumer' | 'filePrepared'>;
  /** Of a running plugin. */
  worker(pluginId: string): EditorAiWorker | null | undefined;
  readonly internals: {
    /** The text of an open file as it is now. */
    fileDocumentSnapshot(path: string): { readonly text: string; readonly revision: number } | null | undefined;
  };
}

type Consumer = ReturnType<AgentTaskIngress['selectedConsumer']>;

interface Admission {
  readonly consumer: Consumer;
  readonly worker: EditorAiWorker;
  /** The id by which the plugin's manifest declares the service. */
  readonly service: { readonly id: string; readonly operations: readonly string[] };
}

/** What the last review of a file was about. */
interface Binding extends Admission {
  readonly path: string;
  readonly relativePath: string;
  readonly group: AgentReviewGroup;
  /**
   * Of the document when the review began, unlike group.revision, which counts the change itself.
   */
  readonly revision: number;
  /** Of the proposed text; null until the review's page was accepted. */
  readonly digest: string | null;
}

const fail = (code: string): never => {
  throw editorAiError(code);
};

function identityOf({ taskId, attemptId, generation, turnId, sessionId }: AgentReviewGroup) {
  return { taskId, attemptId, generation, turnId, sessionId };
}

/** Joins the files that plugins draw with the sessions of agents, through the plugin that runs those. */
export function createEditorAiSessionBridge({
  api,
  ingress,
  worker: workerOf,
  internals,
}: EditorAiSessionOptions): EditorAiSessions {
  // Holds at most one review for a path: a newer one replaces it, and a completed decision, a
  // change of the ledger or a disposed subscription removes it.
  const bindings = new Map<string, Binding>();
  /** The change whose ordinary review was opened last, by path. */
  const opened = new Map<string, string>();

  function admit(): Admission {
    const consumer = ingress.selectedConsumer('editor-selection');
    const worker = workerOf(consumer.pluginId) ?? fail('editor_ai_consumer_unavailable');
    const declared = worker.manifest.dependencies?.hostServices ?? [];
    // Exactly one declaration has to match. With none there is no id to call, and with two it
    // would be unclear which id and which operations count.
    const [service, ...others] = declared.filter(({ catalog }) => catalog === AGENT_SESSIONS_CONTRACT.coordinate);
    if (!service || others.length > 0) return fail('editor_ai_service_unavailable');
    return { consumer, worker, service };
  }

  function documentOf(path: string) {
    return internals.fileDocumentSnapshot(path) ?? fail('file_view_not_live');
  }

  // Compares by identity, so a restarted worker with the same plugin id counts as another one if
  // it is a new object. The consumer is checked before the document: when both have changed, the
  // code is editor_ai_consumer_changed.
  function assertCurrent({ consumer, worker }: Admission, path: string, revision: unknown): void {
    let isSame = false;
    try {
      isSame = ingress.selectedConsumer('editor-selection') === consumer && workerOf(consumer.pluginId) === worker;
    } catch (error) {
      // A refusal means that no consumer is selected now, which counts as a change. Other errors
      // are passed on as they are.
      if (!(error instanceof AgentTaskRefusedError)) throw error;
    }
    if (!isSame) fail('editor_ai_consumer_changed');
    if (documentOf(path).revision !== revision) fail('document_revision_stale');
  }

  async function ask(
    admission: Admission,
    path: string,
    revision: unknown,
    operation: SessionOperation,
    input: Parameters<HostApi['pluginHostServiceCall']>[3],
  ): Promise<unknown> {
    const { worker, service } = admission;
    assertCurrent(admission, path, revision);
    if (!service.operations.includes(operation)) fail('editor_ai_operation_undeclared');
    const answer = await api.pluginHostServiceCall(worker.principal, service.id, operation, input);
    // The call may have taken long enough for an edit or another consumer, so an answer for the
    // earlier state is dropped, even a good one.
    assertCurrent(admission, path, revision);
    if (answer.outcome === 'ok') return answer.value;
    // A rejection keeps the service's own code. For other outcomes it stays open whether the
    // operation took effect, and the code says so.
    return fail(answer.outcome === 'rejected' ? answer.code : 'editor_ai_service_outcome_unknown');
  }

  async function locate(admission: Admission, path: string, revision: unknown) {
    assertCurrent(admission, path, revision);
    const found = await api.locateInRoots(path, admission.worker.principal);
    assertCurrent(admission, path, revision);
    return found?.root && found.relativePath
      ? { rootRef: { ...found.root }, path: found.relativePath }
      : fail('editor_ai_workspace_unavailable');
  }

  async function file(
    admission: Admission,
    rowId: AgentTaskIngressRowId,
    path: string,
    revision: unknown,
    content: object,
  ): Promise<void> {
    const outcome = await ingress.filePrepared(rowId, async (consumer) => {
      // The ingress hands over the consumer that it files for, which has to be the one admitted at
      // the start. The content is given out just after both checks.
      if (consumer !== admission.consumer) fail('editor_ai_consumer_changed');
      assertCurrent(admission, path, revision);
      return { content };
    });
    if (!outcome.ok) fail(outcome.code);
  }

  /** The one change of the file that waits for the person. */
  async function resolve(path: string): Promise<Binding | null> {
    let admission: Admission;
    try {
      admission = admit();
    } catch (error) {
      // Without a consumer there is nothing to review, so this one code becomes null. A selection
      // calls admit directly and fails with it instead.
      if (!(error instanceof AgentTaskRefusedError) || error.code !== 'task_ingress_unavailable') throw error;
      bindings.delete(path);
      return null;
    }
    // Read once, so that the place, the records and the groups below are all held to the same
    // state of the document.
    const { revision } = documentOf(path);
    const place = await locate(admission, path, revision);
    const sessions = await ask(admission, path, revision, 'fileSessions', place);
    const records: unknown = isRecord(sessions) ? sessions['records'] : undefined;
    if (!Array.isArray(records)) return fail('editor_ai_review_invalid');
    const listed = await ask(admission, path, revision, 'reviewList', {});
    const groups = isRecord(listed) ? listed['groups'] : undefined;
    if (!areAgentReviews(groups)) return fail('editor_ai_review_invalid');
    // The list is asked for without a filter, so a group counts just when the sessions of this
    // file have a record with the same four ids.
    const isRecorded = ({ id, taskId, attemptId, turnId }: AgentReviewGroup): boolean =>
      records.some(
        (record) =>
          isRecord(record) &&
          record['reviewId'] === id &&
          record['taskId'] === taskId &&
          record['attemptId'] === attemptId &&
          record['turnId'] === turnId,
      );
    const [group, ...others] = groups.filter(
      (each) => each.status === 'pending' && each.files.some((own) => own.path === place.path) && isRecorded(each),
    );
    // Choosing one of several would tie the person's decisions to a change that they may not have
    // meant.
    if (others.length > 0) return fail('editor_ai_review_ambiguous');
    if (!group) {
      bindings.delete(path);
      return null;
    }
    return { ...admission, path, relativePath: place.path, group, revision, digest: null };
  }

  async function openReview(binding: Binding): Promise<void> {
    const { path, revision, relativePath, group } = binding;
    await file(binding, 'editor-review', path, revision, {
      schemaVersion: 1,
      kind: 'editor-review',
      identity: identityOf(group),
      reviewId: group.id,
      revision: group.revision,
      path: relativePath,
    });
  }

  // Gives the remembered review just if it is the named one and nothing has changed since. A path
  // without a review fails in the same way as one with another review.
  function bound(path: string, reviewId: string): Binding {
    const binding = bindings.get(path);
    if (binding?.group.id !== reviewId) return fail('editor_ai_review_stale');
    assertCurrent(binding, path, binding.revision);
    return binding;
  }

  return {
    async selection(path, context) {
      const admission = admit();
      const { path: relative } = await locate(admission, path, context.revision);
      await file(admission, 'editor-selection', path, context.revision, {
        schemaVersion: 1,
        kind: 'editor-selection',
        path: relative,
        context,
      });
    },

    async review(path) {
      const binding = await resolve(path);
      if (!binding) return null;
      const { group, relativePath, revision } = binding;
      const request = { ...identityOf(group), id: group.id, revision: group.revision, path: relativePath };
      const page = await ask(binding, path, revision, 'reviewFile', request);
      // Remembered before the page is checked, so that fallback can still open the ordinary review
      // if the page is unusable. While the digest is null, decide refuses.
      bindings.set(path, binding);
      const isOfGroup =
        isRecord(page) &&
        page['id'] === group.id &&
        page['revision'] === group.revision &&
        page['path'] === relativePath &&
        Object.hasOwn(page, 'before') &&
        Object.hasOwn(page, 'after');
      if (!isOfGroup) return fail('editor_ai_review_invalid');
      const { before, after, partial } = page;
      const fits = (text: unknown): text is string =>
        typeof text === 'string' && utf8Length(text) <= EDITOR_AI_LIMITS.documentBytes;
      const entry = group.files.find((own) => own.path === relativePath);
      // Review by elements needs both texts whole and within the limit, a document that already
      // holds the proposed text, and hunks that are all still pending. Anything else goes to the
      // ordinary review.
      const isReviewable =
        fits(before) &&
        fits(after) &&
        !partial &&
        documentOf(path).text === after &&
        entry?.hunks.every(({ status }) => status === 'pending');
      if (!isReviewable) {
        // Opens the ordinary review once for each state: change g at revision 2 on document
        // revision 4 gives ["g",2,4], and a repeated call finds the same key. An edit to revision
        // 5 gives a new key and opens it again.
        const key = JSON.stringify([group.id, group.revision, revision]);
        if (opened.get(path) !== key) {
          opened.set(path, key);
          await openReview(binding);
        }
        return null;
      }
      // Nothing is awaited since the text was compared, so the digest is of the text that the
      // document holds now.
      bindings.set(path, { ...binding, digest: sha256Hex(after) });
      const decisions = entry?.elementReview?.decisions;
      // The decisions are copied, so a caller that alters its review leaves the remembered group
      // as it was.
      return {
        base: before,
        proposed: after,
        revision,
        reviewId: group.id,
        ...(decisions && { elementDecisions: decisions.map((decision) => ({ ...decision })) }),
      };
    },

    async decide(path, decision) {
      const binding = bound(path, decision.reviewId);
      const { group, digest, relativePath, revision } = binding;
      if (decision.revision !== revision) fail('document_revision_stale');
      // A null digest means that the change was never offered by its elements. Otherwise the
      // document has to hold exactly the text that was reviewed.
      if (digest === null || sha256Hex(documentOf(path).text) !== digest) fail('editor_ai_review_stale');
      const place = { id: group.id, revision: group.revision, path: relativePath };
      const request = { ...identityOf(group), ...place, expectedDigest: digest, elementDecision: decision };
      await ask(binding, path, revision, 'reviewElements', request);
      // Reached just when the service accepted the decision, so a second one needs a new review.
      // After a failure the review stays, and the decision can be sent again if nothing has
      // changed.
      bindings.delete(path);
    },

    fallback: async (path, reviewId) => openReview(bound(path, reviewId)),

    subscribe(path, listener) {
      const stop = api.onAgentLedgerChanged(() => {
        // Dropped before the listener runs, so a decision that the listener makes on the old
        // review is refused. The opened key stays, and an unchanged ordinary review isn't opened
        // again.
        bindings.delete(path);
        listener();
      });
      return {
        // Forgets the opened key as well, so a later view of the same path can open the ordinary
        // review once more.
        dispose() {
          bindings.delete(path);
          opened.delete(path);
          stop();
        },
      };
    },
  };
}

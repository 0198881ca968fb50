/*
 * Connects the Markdown rules that a plugin declares to the preview's rule registry. Binding a
 * rule checks it against the manifest, registers a callback and hands its release to the host. A
 * transform is cut into batches that are posted to the plugin, a few at a time under one shared
 * deadline, and their answers are settled as a group into patches or a refusal. Image stages open
 * before the first batch goes out and settle after the last one ends. Previews are single requests
 * with a timeout, and task toggles are posted as gestures without waiting for an answer.
 */
import {
  isPluginMarkdownDeclaredRule,
  pluginMarkdownRules,
  type PluginMarkdownDeclaredRule,
} from '#contracts/plugin-api/packages/contributions/markdown.ts';
import { pluginDeclaredCapabilities } from '#contracts/plugin-api/packages/capabilities.ts';
import {
  planPluginMarkdownBatches,
  pluginMarkdownGroupRemainingMs,
  settlePluginMarkdownBatchGroup,
  type PluginMarkdownBatchResult,
  type PluginMarkdownRegion,
} from '#contracts/plugin-api/views/markdown/batches.ts';
import {
  PLUGIN_MARKDOWN_BATCH_LIMITS,
  PLUGIN_MARKDOWN_PREVIEW_LIMITS,
} from '#contracts/plugin-api/views/markdown/limits.ts';
import type { PluginMarkdownRefusal } from '#contracts/plugin-api/views/markdown/refusal.ts';
import { pluginMarkdownRegisteredRule } from '#contracts/plugin-api/views/markdown/registered-rule.ts';
import type { PluginMarkdownGrant } from '#contracts/plugin-api/views/markdown/requirement-admission.ts';
import { pluginWorkerMethodServed, type PluginBrokerMethod } from '#contracts/plugin-api/workers/methods/table.ts';
import {
  registerMarkdownPreview,
  registerMarkdownTaskToggle,
  registerMarkdownTransform,
} from '../../../workbench/editor/preview/rules/registry.ts';
import { mintMarkdownSourceRef } from '../../api/documents/document-refs.ts';
import type { ViewHost } from '../host/contract.ts';
import type { ViewRequestTable } from '../host/request-table.ts';
import type { ViewMarkdownPorts } from './contract.ts';
import { MarkdownStages } from './stages.ts';

/** A rule has a grant when its plugin is served the method beside it. */
const GRANT_METHODS: Readonly<Record<PluginMarkdownGrant, PluginBrokerMethod>> = {
  'editor-read': 'editor.snapshot',
  document: 'editor.activeDocument',
  root: 'workspace.roots',
};

/** The declared rules of one running plugin: their transforms, hover previews and task toggles. */
export class PluginMarkdownRules {
  readonly markdownStages: MarkdownStages;
  readonly #host: ViewHost;
  readonly #ports: Pick<ViewMarkdownPorts, 'rerenderPreviews'>;
  /**
   * One set for each kind of binding, so a rule may have a transform, a preview and a toggle at
   * once, but not two of the same kind.
   */
  readonly #transformRules = new Set<string>();
  readonly #previewRules = new Set<string>();
  readonly #taskToggleRules = new Set<string>();
  readonly #transformRequests: ViewRequestTable<readonly unknown[]>;
  readonly #previewRequests: ViewRequestTable<unknown>;
  /**
   * Used both in the request id and as the revision of the transform, which also names its image
   * stage.
   */
  #transformSequence = 0;
  #previewSequence = 0;

  constructor(host: ViewHost, ports: Pick<ViewMarkdownPorts, 'rerenderPreviews'>) {
    this.#host = host;
    this.#ports = ports;
    this.markdownStages = new MarkdownStages(host.ports.clock);
    this.#transformRequests = host.requestTable({ atDisposal: 'deadline' });
    this.#previewRequests = host.requestTable({ atDisposal: 'deadline' });
  }

  registerMarkdownTransform(ruleId: string): void {
    const declared = this.#unbound(ruleId, this.#transformRules);
    if (!declared) return;
    const { manifest, tier, workspaceAccess } = this.#host.ports;
    // Denied workspace access empties the capability list, so a grant that depends on a declared
    // capability is not given even though the manifest declares it.
    const capabilities = workspaceAccess === 'denied' ? [] : pluginDeclaredCapabilities(manifest);
    const grants = Object.entries(GRANT_METHODS)
      .filter(([, method]) => pluginWorkerMethodServed(method, tier, capabilities))
      .map(([grant]) => grant);
    // The preview's own deadline, if it sets one, is passed on to the transform. The stages'
    // source goes along so that the preview can read the images generated for this plugin's rules.
    const release = registerMarkdownTransform(
      pluginMarkdownRegisteredRule(declared, manifest, grants),
      (path, source, regions, options) => this.runTransform(ruleId, path, source, regions, options?.deadlineMs),
      this.markdownStages.source,
    );
    // Marked as bound after the registration has succeeded: if that throws, the rule can be tried
    // again.
    this.#transformRules.add(ruleId);
    this.#host.register(() => {
      release();
      this.#ports.rerenderPreviews();
    });
    this.#ports.rerenderPreviews();
  }

  bindMarkdownPreview(ruleId: string): void {
    const declared = this.#unbound(ruleId, this.#previewRules);
    if (!declared) return;
    const { ports } = this.#host;
    // Being declared is not enough for a preview: the rule must also name "provider". The check
    // precedes the marking, so a refused rule stays unbound.
    if (declared.hoverPreview !== 'provider') {
      return ports.onViolation(`markdown rule "${ruleId}" declares no hoverPreview provider`);
    }
    this.#previewRules.add(ruleId);
    this.#host.register(registerMarkdownPreview(ports.pluginId, ruleId, (...ask) => this.runPreview(ruleId, ...ask)));
  }

  bindMarkdownTaskToggle(ruleId: string): void {
    if (!this.#unbound(ruleId, this.#taskToggleRules)) return;
    const host = this.#host;
    this.#taskToggleRules.add(ruleId);
    host.register(
      registerMarkdownTaskToggle(host.ports.pluginId, ruleId, (taskKey, checked, sourceRevision) => {
        // The registry may still call this while the host is going away. A toggle that comes after
        // disposal is dropped.
        if (!host.disposed)
          host.postGesture({ type: 'markdown-task-toggle', ruleId, taskKey, checked, sourceRevision });
      }),
    );
  }

  /** The patches of all batches, or null: the source then stays as it is. */
  async runTransform(
    ruleId: string,
    path: string,
    text: string,
    regions: readonly PluginMarkdownRegion[],
    callerMs = Infinity,
  ): Promise<readonly unknown[] | null> {
    if (this.#host.disposed) return null;
    const { ports } = this.#host;
    const { refs, clock } = ports;
    const plan = planPluginMarkdownBatches(text, regions);
    // A text that cannot be planned is refused before a revision is used up or a source reference
    // is minted.
    if (plan.reason !== null) return this.#refuse(ruleId, plan);
    const revision = ++this.#transformSequence;
    const requestId = `transform:${revision}`;
    // Minted once and shared by the batches of this transform. The finally block below releases
    // it, so it must not be used after that.
    const source = mintMarkdownSourceRef(refs, text, regions);
    const startedAt = clock.monotonic();
    // A copy, because the runners empty the queue while settling the group later needs the plan
    // with its batches intact.
    const queue = [...plan.batches];
    const results = new Map<number, PluginMarkdownBatchResult>();

    const askBatch = async (batchIndex: number, regions: unknown): Promise<PluginMarkdownBatchResult> => {
      const now = clock.monotonic();
      // The smaller of the group's remaining time and the caller's. With a caller limit of 500 ms,
      // 120.4 ms elapsed and more than that left to the group, the batch gets floor(379.6) = 379
      // ms. Without a caller limit the Infinity default leaves the group's time to decide.
      const deadlineMs = Math.floor(
        Math.min(pluginMarkdownGroupRemainingMs(startedAt, now), callerMs - (now - startedAt)),
      );
      // Batches still queued when time is up are not posted, but they do get a result with a
      // reason, so the settling sees an entry for them.
      if (deadlineMs <= 0 || this.#host.disposed) return { reason: 'the group ran out of time' };
      const members = { requestId, ruleId, path, source, regions, revision, batchIndex, deadlineMs };
      const patches = await this.#transformRequests.ask(`${requestId}#${batchIndex}`, deadlineMs, () =>
        ports.post({ type: 'markdown-transform', ...members }),
      );
      // Null counts as no answer. An empty patch list is truthy and so counts as an answer that
      // changes nothing.
      return patches ? { patches } : { reason: 'the batch did not answer' };
    };
    // Takes batches from the shared queue until it is empty. The shift is synchronous, so two
    // runners cannot get the same batch, and a slow batch holds up its own runner alone.
    const runner = async (): Promise<void> => {
      for (let batch = queue.shift(); batch; batch = queue.shift()) {
        results.set(batch.index, await askBatch(batch.index, batch.regions));
      }
    };

    // Opened before a batch is posted, because the plugin may send images while it works and
    // staging refuses a request without an open stage.
    this.markdownStages.open(requestId, ruleId, revision);
    try {
      // The slice just sets how many runners start, no more than there are batches. If the limit
      // were 2 and the plan had 5 batches, two runners would share the five through the queue.
      await Promise.all(plan.batches.slice(0, PLUGIN_MARKDOWN_BATCH_LIMITS.concurrency).map(runner));
    } finally {
      this.markdownStages.settle(requestId);
      refs.release('ResourceRef', source);
    }
    // Disposal during the wait ends quietly with null, without blaming the plugin for batches that
    // were cut short.
    if (this.#host.disposed) return null;
    const group = settlePluginMarkdownBatchGroup(plan, results);
    return group.reason === null ? group.published : this.#refuse(ruleId, group);
  }

  async runPreview(
    ruleId: string,
    previewKey: string,
    { from, to }: PluginMarkdownRegion,
    sourceRevision: number,
  ): Promise<unknown> {
    if (this.#host.disposed) return null;
    const requestId = `preview:${++this.#previewSequence}`;
    // Only the two offsets are copied out of the region, so other fields it may carry are not
    // sent.
    const message = { type: 'markdown-preview', requestId, ruleId, previewKey, anchor: { from, to }, sourceRevision };
    return this.#previewRequests.ask(requestId, PLUGIN_MARKDOWN_PREVIEW_LIMITS.timeoutMs, () =>
      this.#host.ports.post(message),
    );
  }

  /** An answer that nobody waits for any more is dropped. */
  answerTransform(requestId: string, batchIndex: number, patches: readonly unknown[] | null): void {
    // The key must be built exactly as in the transform, for example "transform:3#0" for the first
    // batch of the third transform. Otherwise the answer finds no waiting request.
    this.#transformRequests.settle(`${requestId}#${batchIndex}`, patches);
  }

  answerPreview(requestId: string, tree: unknown): void {
    this.#previewRequests.settle(requestId, tree);
  }

  /** The rule's declaration, unless it is bound already or there is nothing to bind. */
  #unbound(ruleId: string, bound: ReadonlySet<string>): PluginMarkdownDeclaredRule | undefined {
    // A disposed host or a repeated binding is passed over silently. An undeclared rule is the
    // plugin's mistake and is reported.
    if (this.#host.disposed || bound.has(ruleId)) return undefined;
    const declared = pluginMarkdownRules(this.#host.ports.manifest).find(({ id }) => id === ruleId);
    if (isPluginMarkdownDeclaredRule(declared)) return declared;
    this.#host.ports.onViolation(`markdown rule "${ruleId}" is not declared in contributes.markdown.rules`);
    return undefined;
  }

  /**
   * Returns null so that a caller can report and give up in one statement.
   */
  #refuse(ruleId: string, { reason, detail }: PluginMarkdownRefusal): null {
    this.#host.ports.onViolation(`markdown rule "${ruleId}": ${reason} (${detail})`);
    return null;
  }
}

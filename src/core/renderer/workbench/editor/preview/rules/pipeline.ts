/** One pass of the plugins' rules over a document: where each has work, whether it may, and what it answers. */
import { planPluginMarkdownAdmissionsFromFacts } from '#contracts/plugin-api/views/markdown/pipeline-admission.ts';
import { pluginMarkdownWorkspaceBinding } from '#contracts/plugin-api/views/markdown/pipeline-bindings.ts';
import { markdownWorkspacePort } from '../registries.ts';
import type { MarkdownSegment } from '../render/render-request.ts';
import { adoptGroups, askRule } from './answers.ts';
import { MarkdownColdTransforms } from './cold-rules.ts';
import type { ResolvedContext } from './context.ts';
import { MARKDOWN_STRUCTURE_SELECTORS } from './limits.ts';
import type { TransformNotice, TransformRemedy } from './notices.ts';
import type { MarkdownSelector } from './regions.ts';
import { type MarkdownRule, type MarkdownTransformEntry, ruleKey, transforms } from './registry.ts';
import type { MarkdownResourceGeneration } from './resource-generation.ts';
import { findMarkdownStructure } from './structure-pool.ts';

type Aggregate = ReturnType<typeof adoptGroups>;
type Decision = ReturnType<typeof planPluginMarkdownAdmissionsFromFacts>[number]['decision'];

export interface TransformOutcome extends Pick<Aggregate, 'applied' | 'refused'> {
  readonly notices: readonly TransformNotice[];
  readonly remedies: readonly TransformRemedy[];
}

export interface TransformPass {
  readonly entries: readonly MarkdownTransformEntry[];
  readonly path: string;
  readonly source: string;
  readonly context: ResolvedContext;
  readonly resources: MarkdownResourceGeneration;
  readonly current: () => boolean;
}

/**
 * A rule that a binding names but that is not registered. Its selector comes from the declaration,
 * so the source can be searched before the plugin runs.
 */
interface ColdCandidate {
  readonly pluginId: string;
  readonly id: string;
  readonly selector: MarkdownSelector;
}

/**
 * Cold rules get no decision from the admission plan, so their notices carry this one; its reason
 * picks the sentence shown.
 */
const COLD_DECISION = Object.freeze({ reason: 'markdown_provider_not_started' });
const coldTransforms = new MarkdownColdTransforms();

/** Nothing when the pass was overtaken. A rule that matches nothing in the document is neither asked nor offered. */
export async function runMarkdownTransformPipeline(pass: TransformPass): Promise<TransformOutcome | undefined> {
  const { entries, path, source, context, resources, current } = pass;
  const observedAt = coldTransforms.observationTime();
  const cold = coldRuleCandidates(entries, context);
  // Registered rules come first and cold ones behind them, and the regions are read by the same
  // index. With three entries and two cold rules, regions 0 to 2 belong to the entries, and 3 and
  // 4 to the cold rules, which the slice below relies on.
  const selectors = [...entries.map(({ rule }) => selectorOf(rule)), ...cold.map(({ selector }) => selector)];
  if (selectors.length === 0) return undefined;
  const { regions, fenceLanguages } = await findMarkdownStructure(
    { source, blocks: false, selectors },
    resources.signal,
  );
  if (!current()) return undefined;

  const rules = entries.map(({ rule }) => rule);
  // The loop below pairs the plan with entries and regions by index, so the rules must keep the
  // order of the entries.
  const plan = planPluginMarkdownAdmissionsFromFacts(
    { document: context, rules, requirements: context.requirements },
    fenceLanguages,
  );
  const notices = coldNotices(cold, regions.slice(entries.length), source, context, observedAt);
  const remedies: TransformRemedy[] = [];
  const asked = [];
  for (const [index, { decision, disposition }] of plan.entries()) {
    const [entry, matched] = [entries[index]!, regions[index]!];
    const { rule } = entry;
    if (matched.length === 0 || disposition === 'skip') continue;
    if (disposition === 'run') {
      // The rule is asked here but not awaited, so that the rules need not wait for one another.
      // If the dispatch does not let it run, a marker is shown instead.
      const { run, deadlineMs } = coldTransforms.dispatch(ruleKey(rule), source);
      if (run) asked.push(askRule(entry, path, source, matched, resources, deadlineMs));
      else notices.push({ rule, disposition: 'marker', decision: COLD_DECISION });
      continue;
    }
    const choose = chooserFor(rule, decision, context);
    // A rule whose digest has changed gets a binding in its notice too, so that it can be enabled
    // anew, but only where the context takes offers.
    const rebind = context.offer && decision.reason === 'markdown_requirement_digest_changed';
    const binding = disposition === 'offer' || rebind ? pluginMarkdownWorkspaceBinding(rule) : undefined;
    // A remedy is drawn in the text, so each matched region needs its own; a notice names the rule
    // once for the document.
    if (disposition === 'remedy') remedies.push(...matched.map((region) => ({ rule, decision, ...region, choose })));
    else notices.push({ rule, disposition, decision, choose, binding });
  }
  const groups = (await Promise.all(asked)).filter((group) => group !== undefined);
  // The answers may have taken long. An overtaken pass must leave before they are adopted.
  if (!current()) return undefined;
  const { applied, refused } = adoptGroups(groups, resources);
  return {
    applied,
    refused,
    notices,
    remedies: unclaimed(
      remedies,
      applied.map(({ patch }) => patch),
    ),
  };
}

/**
 * Copies the three lists alone, in a fixed key order. The notices for cold rules compare two such
 * selectors as JSON text, which would differ if the keys came in another order.
 */
function selectorOf({ fences = [], triggers = [], spans = [] }: MarkdownSelector): MarkdownSelector {
  return { fences: [...fences], triggers: [...triggers], spans: [...spans] };
}

/** Each piece of the source is drawn once. */
function unclaimed(remedies: readonly TransformRemedy[], patches: readonly MarkdownSegment[]): TransformRemedy[] {
  // Both marks only move forward, so the patches must be in order of position. With a patch at
  // 10–20, the remedy 0–5 stays, 3–8 falls to the one before it, 15–25 falls to the patch, and
  // 20–30 stays, because ends are exclusive and touching is no overlap.
  let [end, next] = [0, 0];
  return remedies
    .toSorted((one, other) => one.from - other.from)
    .filter(({ from, to }) => {
      while ((patches[next]?.to ?? Infinity) <= from) next += 1;
      if (from < end || (patches[next]?.from ?? Infinity) < to) return false;
      end = to;
      return true;
    });
}

function declaredSelector(pluginId: string, ruleId: string): MarkdownSelector | undefined {
  const declared = markdownWorkspacePort()?.coldRule(pluginId, ruleId);
  return declared ? selectorOf(declared) : undefined;
}

function coldRuleCandidates(live: readonly MarkdownTransformEntry[], { bindings }: ResolvedContext): ColdCandidate[] {
  const candidates = bindings.flatMap(({ provider: { id: pluginId }, ruleId: id }) => {
    // A registered rule is already among the entries; taken here too, it would be searched for
    // twice.
    const selector =
      !live.some(({ rule }) => rule.pluginId === pluginId && rule.id === id) && declaredSelector(pluginId, id);
    return selector ? [{ pluginId, id, selector }] : [];
  });
  // Live and cold rules share one limit of 256: 250 live rules and 6 cold ones pass, a seventh
  // cold one throws before the source is parsed.
  if (candidates.length > 0 && live.length + candidates.length > MARKDOWN_STRUCTURE_SELECTORS) {
    throw new Error('Markdown structure exceeds its selector limit');
  }
  return candidates;
}

function coldNotices(
  candidates: readonly ColdCandidate[],
  regions: readonly (readonly MarkdownSegment[])[],
  source: string,
  { visible = true }: ResolvedContext,
  observedAt: number,
): TransformNotice[] {
  return candidates.flatMap((rule, index): TransformNotice[] => {
    const { pluginId, id, selector } = rule;
    // The plugin may have been started, updated or switched off while the source was parsed.
    const isUnchanged = JSON.stringify(declaredSelector(pluginId, id)) === JSON.stringify(selector);
    if (regions[index]!.length === 0 || !isUnchanged || transforms.has(ruleKey(rule))) return [];
    const activate = (): void => markdownWorkspacePort()?.activate(pluginId, id);
    const state = coldTransforms.observeUnregistered(ruleKey(rule), visible, source, activate, observedAt);
    // Only the failed state shows a marker; in other states the reader is told nothing.
    return state === 'failed' ? [{ rule, disposition: 'marker', decision: COLD_DECISION }] : [];
  });
}

/**
 * Gives a saving function only in an owner's view, for a requirement that is still unbound and
 * whose selection is left to the user. Otherwise the notice or remedy gets no button to choose the
 * rule.
 */
function chooserFor(
  rule: MarkdownRule,
  decision: Decision,
  context: ResolvedContext,
): (() => Promise<void>) | undefined {
  const { origin, choose, ownerPluginId: owner } = context;
  const { reason, selection, requirementId } = decision;
  if (origin !== 'owner-view' || !choose || !owner || !requirementId || !rule.contractDigest) return undefined;
  if (reason !== 'markdown_requirement_unbound' || selection !== 'user') return undefined;
  return () => choose(pluginMarkdownWorkspaceBinding(rule, { requirementId, owner }));
}

/** Asks a rule, and decides between the answers of several. A rule that breaks a rule loses its whole answer. */
import { type PluginMarkdownPatch, pluginMarkdownPatchIssue } from '#contracts/plugin-api/views/markdown/tree.ts';
import {
  aggregatePluginMarkdownPatches,
  pluginMarkdownPatchResources,
  pluginMarkdownPreviewAnnotationIssue,
} from '#contracts/plugin-api/views/markdown/aggregation.ts';
import { adoptPluginMarkdownStaging, planPluginMarkdownStaging } from '#contracts/plugin-api/views/markdown/staging.ts';
import type { MarkdownSegment } from '../render/render-request.ts';
import { type MarkdownRule, type MarkdownTransformEntry, ruleKey } from './registry.ts';
import type { MarkdownResourceGeneration } from './resource-generation.ts';

export interface AnswerGroup {
  readonly answer: { readonly rule: MarkdownRule; readonly patches: readonly PluginMarkdownPatch[] };
  readonly stage: ReturnType<typeof planPluginMarkdownStaging>;
}

/**
 * Returns undefined when the rule has no part in the drawing. A throw, an answer that is no array
 * and an empty array all end so; one bad patch among many drops the others too.
 */
export async function askRule(
  { rule, transform }: MarkdownTransformEntry,
  path: string,
  source: string,
  regions: readonly MarkdownSegment[],
  resources: MarkdownResourceGeneration,
  deadlineMs?: number,
): Promise<AnswerGroup | undefined> {
  const key = ruleKey(rule);
  const drop = (why: string): undefined => {
    console.warn(`[markdown] ${key}${why}`);
  };
  let answered: unknown;
  try {
    answered = await transform(path, source, regions, deadlineMs === undefined ? {} : { deadlineMs });
  } catch (error) {
    console.error(`[markdown] rule ${key} failed`, error);
  }
  // Also reached after a throw, with `answered` still undefined. The resources may have been
  // released while the rule worked, and patches that rely on them are then of no use.
  if (!Array.isArray(answered) || answered.length === 0 || resources.isReleased) return undefined;
  if (answered.some((patch) => pluginMarkdownPatchIssue(patch, source.length))) {
    return drop(' answered with a patch nobody can apply');
  }
  const patches = answered as readonly PluginMarkdownPatch[];
  const issue = pluginMarkdownPreviewAnnotationIssue(rule, patches);
  if (issue) return drop(`: ${issue}`);
  const generated = [];
  // Images are looked up under the rule's own plugin id. One without a description costs the whole
  // answer, even the patches that draw no image.
  for (const resource of pluginMarkdownPatchResources(patches)) {
    const described = resources.describe(rule.pluginId, resource);
    if (!described) return drop(' draws an image nobody staged');
    generated.push({ ...resource, ...described });
  }
  const stage = planPluginMarkdownStaging({ generated });
  return stage.reason ? drop(`: ${stage.reason} (${stage.detail})`) : { answer: { rule, patches }, stage };
}

/** A rule whose images can't be adopted loses its ranges, which may then go to others. */
export function adoptGroups(groups: readonly AnswerGroup[], resources: MarkdownResourceGeneration) {
  // Each round lets the remaining groups compete and tries to adopt the images of the winners. A
  // failure starts another round without the failed groups. Say A beats C for a range and B stands
  // alone: if A fails, B's adoption is released, and the second round is between B and C, where C
  // may now win. It ends because every further round has at least one group fewer, and with no
  // groups nothing can fail.
  for (let remaining = groups; ;) {
    const aggregate = aggregatePluginMarkdownPatches(remaining.map(({ answer }) => answer));
    // Compared by identity, so `applied` must carry the same rule objects that went in.
    const winners = new Set<unknown>(aggregate.applied.map(({ rule }) => rule));
    const adoptions = remaining
      .filter(({ answer }) => winners.has(answer.rule))
      .map((group) => {
        const scope = resources.scopeFor(group.answer.rule.pluginId);
        return { group, adoption: adoptPluginMarkdownStaging(group.stage, { scope }) };
      });
    const failed = adoptions.filter(({ adoption }) => adoption.reason !== null).map(({ group }) => group);
    for (const { adoption } of adoptions) {
      if (adoption.reason !== null) continue;
      // Adoptions are held only when the whole round succeeded. After a failure the next round
      // adopts the winners' stages afresh, so those of this round must be given back first.
      if (failed.length === 0) resources.hold(adoption);
      else adoption.release();
    }
    if (failed.length === 0) return aggregate;
    for (const { answer } of failed)
      console.warn(`[markdown] ${ruleKey(answer.rule)}: its generated resources were not adopted`);
    remaining = remaining.filter((group) => !failed.includes(group));
  }
}

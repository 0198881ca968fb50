import { resolveMarkdownTransformContext, type TransformContext } from './context.ts';
import { MARKDOWN_STRUCTURE_SOURCE_LIMIT } from './limits.ts';
import { loadMarkdownLocalImages } from './local-images.ts';
import { markdownTransformNoticesElement } from './notices.ts';
import { drawAggregatedMarkdown } from './outcome-drawing.ts';
import { runMarkdownTransformPipeline, type TransformOutcome } from './pipeline.ts';
import { ruleKey, transforms } from './registry.ts';
import { MarkdownResourceGeneration } from './resource-generation.ts';

/** Of roots whose caller keeps no generation. */
const claimed = new WeakMap<HTMLElement, MarkdownResourceGeneration>();

/** Lets the plugins' rules draw their parts of a document. Answers whether that changed the root. */
export async function renderMarkdownTransforms(
  root: HTMLElement,
  path: string,
  source: string,
  stillCurrent: () => boolean,
  given: TransformContext = {},
): Promise<boolean> {
  const entries = [...transforms.values()];
  const resources = given.resources ?? claim(root);
  const context = resolveMarkdownTransformContext(path, { visible: root.isConnected, ...given }, true);
  const current = (): boolean => stillCurrent() && !resources.isReleased;
  const pass = { entries, path, source, context, resources, current };
  let outcome: TransformOutcome | undefined;
  try {
    if (source.length <= MARKDOWN_STRUCTURE_SOURCE_LIMIT) outcome = await runMarkdownTransformPipeline(pass);
    if (outcome && isDrawing(outcome)) await drawAggregatedMarkdown(root, outcome, pass);
  } catch (error) {
    if (current()) throw error;
  }
  if (!current()) {
    if (!given.resources) resources.release();
    return false;
  }
  const bar = markdownTransformNoticesElement(outcome?.notices ?? []);
  const place = context.noticesPlace ?? root;
  place.querySelector(':scope > .md-transform-notices')?.remove();
  if (bar) place.prepend(bar);
  if (outcome) logRefusals(outcome);
  showLocalImages(root, path, resources);
  if (!outcome || !isDrawing(outcome)) return bar !== undefined && place === root;

  context.afterDraw?.(root);
  return true;
}

export function showLocalImages(root: HTMLElement, path: string, resources: MarkdownResourceGeneration): void {
  const keep = (release: () => void): void => resources.hold({ release });
  void loadMarkdownLocalImages(root, path, { stillCurrent: () => !resources.isReleased, keep });
}

function claim(root: HTMLElement): MarkdownResourceGeneration {
  claimed.get(root)?.release();
  const generation = new MarkdownResourceGeneration();
  claimed.set(root, generation);
  return generation;
}

function isDrawing({ applied, remedies }: TransformOutcome): boolean {
  return applied.length + remedies.length > 0;
}

function logRefusals({ refused }: TransformOutcome): void {
  for (const { rule, patch, reason, beatenBy } of refused) {
    const winner = beatenBy ? ` to ${ruleKey(beatenBy)}` : '';
    console.warn(`[markdown] ${ruleKey(rule)} lost ${patch.from}..${patch.to}: ${reason}${winner}`);
  }
}

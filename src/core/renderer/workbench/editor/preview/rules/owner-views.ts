/** Markdown in a plugin's own view: its own rules run there, and those of others that it requires. */
import { renderMarkdown } from '../render/render-markdown.ts';
import { type MarkdownRootOwner, MarkdownRootRenders } from '../render/root-renders.ts';
import { markdownWorkspacePort } from '../registries.ts';
import { ruleEndings, transforms } from './registry.ts';
import { renderMarkdownTransforms } from './transforms.ts';

const renders = new MarkdownRootRenders({
  render: (text, signal) => renderMarkdown(text, signal),
  hasTransforms: () => transforms.size > 0 || (markdownWorkspacePort()?.bindings().length ?? 0) > 0,
  transform: renderMarkdownTransforms,
});
ruleEndings.transform.add((pluginId, ruleId) => renders.redraw(pluginId, ruleId));

/** Answers whether a rule changed the drawing. Call `releaseOwnerViewMarkdown` when the element goes. */
export function drawOwnerViewMarkdown(root: HTMLElement, text: string, owner: MarkdownRootOwner): Promise<boolean> {
  return renders.render(root, text, owner, true);
}

/** Of its owner's requirements only these hold for the element, from its next drawing on. */
export function bindOwnerViewMarkdownRequirements(root: HTMLElement, requirementIds: readonly string[]): void {
  renders.bindRequirements(root, requirementIds);
}

export function releaseOwnerViewMarkdown(root: HTMLElement): void {
  renders.release(root);
}

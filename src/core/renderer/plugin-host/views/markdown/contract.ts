import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { FenceImage } from '../../../workbench/editor/preview/contract.ts';
import type { MarkdownRootOwner } from '../../../workbench/editor/preview/render/root-renders.ts';

/** The window's drawing of Markdown inside a plugin's view. */
export interface OwnerViewMarkdown {
  bindOwnerViewMarkdownRequirements(element: HTMLElement, requirementIds: readonly string[]): void;
  drawOwnerViewMarkdown(element: HTMLElement, text: string, owner: MarkdownRootOwner): unknown;
  releaseOwnerViewMarkdown(element: HTMLElement): void;
}

/** What one plugin's Markdown needs of the window, beside the previews' registries. */
export interface ViewMarkdownPorts {
  /** What draws documents has changed. */
  rerenderPreviews(): void;
  /** Loads at the first view that draws Markdown. */
  ownerViews(): Promise<OwnerViewMarkdown>;
  openExternal(url: string): void;
  /** Makes a picture of a diagram that the plugin holds as a resource, and closes the resource. */
  projectFenceSvg(ref: PluginRef): Promise<FenceImage>;
}

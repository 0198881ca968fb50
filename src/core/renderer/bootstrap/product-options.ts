import type { PluginNativeOutputRow } from '#core/shared/plugin-api/native/output-catalogue.ts';
import type { MarkdownBinding } from '../workbench/editor/preview/contract.ts';
import type { WindowFeature, WorkbenchServices } from './features/contract.ts';

/** What the product's entry adds to the workbench. Without any of it the window is whole. */
export interface RendererProductOptions {
  readonly policy?: {
    /** The icons of each side's bar where nobody has arranged them. */
    readonly panels?: { readonly left?: readonly string[]; readonly right?: readonly string[] };
    /** What plugins' workers are served beyond the base methods. */
    readonly hostFacets?: readonly string[];
  };
  /** Rules for Markdown that hold in every workspace. */
  readonly markdownPregrants?: readonly MarkdownBinding[];
  /** Draws the product's own section of the settings screen. */
  readonly renderSettings?: (parent: HTMLElement, notify: (message: string, isError?: boolean) => void) => void;
  /** The operations of the product's plugins whose output comes projected. Admitted already. */
  readonly nativeOutputCatalogue?: readonly PluginNativeOutputRow[];
  /** They join after those of the core. */
  readonly features?: readonly ((services: WorkbenchServices) => WindowFeature)[];
}

export const EMPTY_RENDERER_PRODUCT_OPTIONS: RendererProductOptions = Object.freeze({ policy: { panels: {} } });

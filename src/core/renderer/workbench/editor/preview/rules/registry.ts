/** The Markdown rules that running plugins have switched on. Each registration answers what undoes it. */
import type { PluginMarkdownDeclaredRule } from '#contracts/plugin-api/packages/contributions/markdown.ts';
import type { PluginMarkdownProvider } from '#contracts/plugin-api/views/markdown/requirements.ts';
import type { MarkdownSegment } from '../render/render-request.ts';

export interface MarkdownRule extends PluginMarkdownDeclaredRule {
  readonly provider: PluginMarkdownProvider;
  readonly contractDigest: string;
  readonly grants: readonly string[];
}

/** Answers patches, which the preview checks, or nothing. */
export type MarkdownTransform = (
  path: string,
  source: string,
  regions: readonly MarkdownSegment[],
  options: { readonly deadlineMs?: number },
) => unknown;

export interface MarkdownTransformEntry {
  readonly rule: MarkdownRule;
  readonly transform: MarkdownTransform;
}

export interface StagedResource {
  readonly handle: string;
  readonly revision: string;
}

/** The images that a plugin's rules have generated. */
export interface MarkdownResourceSource {
  /** Asked in the turn in which a transform's answer arrives; the preview keeps the blob. Its type is the media type. */
  read(resource: StagedResource): Blob | undefined;
}

/** Answers a node tree, which the preview checks, or nothing. */
export type MarkdownPreviewProvider = (previewKey: string, anchor: MarkdownSegment, sourceRevision: number) => unknown;
export type MarkdownTaskToggle = (taskKey: string, checked: boolean, sourceRevision: number) => void;

/** All by `ruleKey`. */
export const transforms = new Map<string, MarkdownTransformEntry>();
export const previewProviders = new Map<string, MarkdownPreviewProvider>();
export const taskToggles = new Map<string, MarkdownTaskToggle>();
/** By plugin id. */
export const packageSources = new Map<string, { readonly source: MarkdownResourceSource; rules: number }>();

/** Filled by the code that draws, once it has been loaded. */
export const ruleEndings = {
  transform: new Set<(pluginId: string, ruleId: string) => void>(),
  preview: new Set<(key: string) => void>(),
};

/** Also names the rule in the log. */
export function ruleKey({ pluginId, id }: { readonly pluginId: string; readonly id: string }): string {
  return `${pluginId}/${id}`;
}

function register<Entry>(table: Map<string, Entry>, key: string, entry: Entry, ended?: () => void): () => void {
  table.set(key, entry);
  return () => {
    if (table.get(key) !== entry) return;
    table.delete(key);
    ended?.();
  };
}

/** The caller redraws the open previews, after this and after undoing it. */
export function registerMarkdownTransform(
  rule: MarkdownRule,
  transform: MarkdownTransform,
  resources?: MarkdownResourceSource,
): () => void {
  const forgetSource = resources && registerMarkdownGeneratedResourceSource(rule.pluginId, resources);
  const forget = register(transforms, ruleKey(rule), { rule, transform }, () => {
    for (const ended of ruleEndings.transform) ended(rule.pluginId, rule.id);
  });
  return () => {
    forgetSource?.();
    forget();
  };
}

export function registerMarkdownGeneratedResourceSource(pluginId: string, source: MarkdownResourceSource): () => void {
  const present = packageSources.get(pluginId);
  const entry = present?.source === source ? present : { source, rules: 0 };
  packageSources.set(pluginId, entry);
  entry.rules += 1;
  let isCounted = true;
  return () => {
    if (!isCounted) return;
    isCounted = false;
    if (--entry.rules === 0 && packageSources.get(pluginId) === entry) packageSources.delete(pluginId);
  };
}

export function registerMarkdownPreview(
  pluginId: string,
  ruleId: string,
  provide: MarkdownPreviewProvider,
): () => void {
  const key = ruleKey({ pluginId, id: ruleId });
  return register(previewProviders, key, provide, () => {
    for (const ended of ruleEndings.preview) ended(key);
  });
}

export function registerMarkdownTaskToggle(pluginId: string, ruleId: string, toggle: MarkdownTaskToggle): () => void {
  return register(taskToggles, ruleKey({ pluginId, id: ruleId }), toggle);
}

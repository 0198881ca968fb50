/** A Markdown source as a rule gets it: sealed, and readable only inside what the rule's selector matched. */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginMarkdownRegion } from '#contracts/plugin-api/views/markdown/batches.ts';
import type { PluginRefRegistry } from './ref-registry.ts';

interface MarkdownSource {
  readonly text: string;
  readonly ranges: readonly PluginMarkdownRegion[];
}

export function mintMarkdownSourceRef(
  registry: PluginRefRegistry,
  text: string,
  regions: readonly PluginMarkdownRegion[],
): PluginRef {
  const payload: MarkdownSource = { text, ranges: regions.map(({ from, to }) => ({ from, to })) };
  return registry.mint('ResourceRef', (handle, revision) => ({ dto: { handle, revision }, payload })).dto;
}

/** The text between two granted ranges is never served. */
export function readMarkdownSourceRange(registry: PluginRefRegistry, ref: unknown, from: number, to: number): string {
  const { text, ranges } = registry.resolve<Partial<MarkdownSource> | null>('ResourceRef', ref).payload ?? {};
  if (text === undefined || to < from || !ranges?.some((range) => range.from <= from && to <= range.to)) {
    throw new Error('resource_range_not_granted: that range is not inside what this rule matched');
  }
  return text.slice(from, to);
}

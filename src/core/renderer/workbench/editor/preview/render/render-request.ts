import type { Text } from '@codemirror/state';
import { MARKDOWN_RENDER_BUDGET } from '../limits.ts';

/** A document as its editor has it, or as one text. An editor's text travels in pieces, never made into one here. */
export type MarkdownSource = string | Text;

/** A range of the source, in UTF-16 code units; `to` is not part of it. */
export interface MarkdownSegment {
  readonly from: number;
  readonly to: number;
}

export interface MarkdownRenderInput<Source extends MarkdownSource = string> {
  readonly source: Source;
  /** No plugin takes part: every fence is drawn as code. */
  readonly plain: boolean;
  /** The fence languages that plugins draw. */
  readonly claimed: readonly string[];
  /** Ranges that are rendered each on its own; the whole source is one part when absent. */
  readonly segments?: readonly MarkdownSegment[] | undefined;
}

/** What a render weighs against `MARKDOWN_RENDER_BUDGET`. */
export function markdownRenderCost({ source, claimed, segments = [] }: MarkdownRenderInput<MarkdownSource>): number {
  const languages = claimed.reduce((sum, language) => sum + 2 * language.length, 0);
  return 8 * (2 * source.length + 8 * claimed.length + 16 * segments.length + languages);
}

/** The request when it is one that the worker may run. */
export function checkMarkdownRequest(input: unknown): MarkdownRenderInput {
  if (!isRequest(input) || markdownRenderCost(input) > MARKDOWN_RENDER_BUDGET) {
    throw new Error('Markdown preview exceeds its source limit');
  }
  return input;
}

function isRequest(input: unknown): input is MarkdownRenderInput {
  const { source, plain, claimed, segments } = (input ?? {}) as Record<string, unknown>;
  return (
    typeof source === 'string' &&
    typeof plain === 'boolean' &&
    isTextList(claimed) &&
    (segments === undefined || (Array.isArray(segments) && segments.every((each) => isSegment(each, source.length))))
  );
}

function isSegment(value: unknown, length: number): value is MarkdownSegment {
  const { from, to } = (value ?? {}) as Record<string, number>;
  return Number.isInteger(from) && Number.isInteger(to) && 0 <= from! && from! <= to! && to! <= length;
}

function isTextList(value: unknown): value is readonly string[] {
  return Array.isArray(value) && value.every((each) => typeof each === 'string');
}

/** The small colouring grammar of a plugin's language, and of an editor in its view. */
import { isBoolean } from '../workers/argument-primitives/primitives.ts';
import { listOf, optional, shape, text, textLike, type Tested } from '../workers/argument-primitives/shapes.ts';

export const PLUGIN_VIEW_EDITOR_GRAMMAR_LIMITS = Object.freeze({
  /** Room for the keywords of an SQL dialect. */
  words: 1024,
  wordLength: 64,
  commentLength: 8,
  operatorLength: 64,
});

const LIMITS = PLUGIN_VIEW_EDITOR_GRAMMAR_LIMITS;
const areWords = optional(listOf(textLike(/^\S*$/, LIMITS.wordLength), 0, LIMITS.words));

export const isPluginViewEditorGrammar = shape({
  /** Matched without regard to case. */
  keywords: areWords,
  types: areWords,
  lineComment: optional(text(0, LIMITS.commentLength)),
  /** Each character is an operator. */
  operators: optional(text(0, LIMITS.operatorLength)),
  /** These two are on unless false. */
  strings: optional(isBoolean),
  numbers: optional(isBoolean),
});
export type PluginViewEditorGrammar = Tested<typeof isPluginViewEditorGrammar>;

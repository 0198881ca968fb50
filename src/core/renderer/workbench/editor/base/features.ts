/*
 * Holds editor features, which are functions from a context to an extension, in compartments, and
 * defines those for indentation, brackets and occurrences. `install` builds the extension for a
 * new state; `reconfigure` only returns effects, which take hold once the caller dispatches them.
 */
import { closeBrackets, closeBracketsKeymap } from '@codemirror/autocomplete';
import { bracketMatching, indentUnit } from '@codemirror/language';
import { highlightSelectionMatches } from '@codemirror/search';
import { Compartment, EditorState, type Extension, type StateEffect } from '@codemirror/state';
import { keymap } from '@codemirror/view';
import type { EditorContext, EditorFeature } from '../contract.ts';
import { indentStringFor } from './text/indentation.ts';

/** Features, each in a slot of its own, so that a change of the settings keeps the state of all others. */
export class FeatureSlots {
  /**
   * The compartments tie both methods together: effects only reach a state that was set up by
   * `install` of the same instance.
   */
  readonly #slots: ReadonlyArray<{ readonly feature: EditorFeature; readonly compartment: Compartment }>;

  constructor(features: readonly EditorFeature[]) {
    // The order of the features counts, since CodeMirror gives earlier extensions precedence.
    this.#slots = features.map((feature) => ({ feature, compartment: new Compartment() }));
  }

  install(context: EditorContext): Extension {
    return this.#slots.map(({ feature, compartment }) => compartment.of(feature(context)));
  }

  /** The effects that bring every feature, or only the given ones, up to date. */
  reconfigure(context: EditorContext, only?: readonly EditorFeature[]): StateEffect<unknown>[] {
    // `only` is matched by function identity; an empty list yields no effects.
    return this.#slots
      .filter(({ feature }) => !only || only.includes(feature))
      .map(({ feature, compartment }) => compartment.reconfigure(feature(context)));
  }
}

export function tabWidth({ indent }: EditorContext): Extension {
  return EditorState.tabSize.of(indent.size);
}

export function indentation({ indent }: EditorContext): Extension {
  return indentUnit.of(indentStringFor(indent));
}

export function matchingBrackets(): Extension {
  return bracketMatching();
}

export function autoClosingBrackets({ settings }: EditorContext): Extension {
  // The keymap lets Backspace delete an empty pair together.
  return settings.autoClosingBrackets ? [closeBrackets(), keymap.of(closeBracketsKeymap)] : [];
}

export function occurrences({ settings }: EditorContext): Extension {
  return settings.occurrencesHighlight ? highlightSelectionMatches() : [];
}

/** What an editor inside a plugin's view is made of. */
import type { PluginViewOp } from '#contracts/plugin-api/views/operations/operations.ts';
import { autocompletion, closeCompletion, type CompletionSource } from '@codemirror/autocomplete';
import { defaultKeymap, history, historyKeymap } from '@codemirror/commands';
import { bracketMatching, LanguageDescription, syntaxHighlighting } from '@codemirror/language';
import { EditorState, Prec, type Extension } from '@codemirror/state';
import { drawSelection, EditorView, keymap, placeholder, tooltips, type KeyBinding } from '@codemirror/view';
import { tagHighlighter, tags, type Tag } from '@lezer/highlight';
import { editorTheme } from '../../../workbench/editor/base/appearance.ts';
import { declaredLanguage } from '../../../workbench/editor/base/declared-language.ts';
import { pastedText } from '../../../workbench/editor/base/pasted-text.ts';
import { loadEditorLanguages } from '../../../workbench/editor/highlight/catalogue.ts';
import { codeColours } from '../../../workbench/editor/highlight/colour-view.ts';
import type { PluginViewSurfacePorts } from './contract.ts';

const MODIFIER = /^(?:mod|ctrl|control|cmd|meta|alt|shift)$/i;

type CreateEditor = PluginViewOp<'create-editor'>;

/** What every small editor in a view has. Tab is bound to nothing, so that it leaves the editor. */
export function smallEditorExtensions(): Extension {
  return [
    // The offsets of an edit must be those of the plugin's text, also where that has carriage returns.
    EditorState.lineSeparator.of('\n'),
    pastedText,
    editorTheme,
    history(),
    drawSelection(),
    bracketMatching(),
    codeColours,
    keymap.of([...defaultKeymap, ...historyKeymap]),
  ];
}

export function embeddedEditorExtensions(op: CreateEditor, ports: PluginViewSurfacePorts): Extension {
  const classes = Object.entries(op.highlight).map(([name, names]) => ({
    tag: tags[name as keyof typeof tags] as Tag,
    class: names,
  }));
  return [
    EditorState.readOnly.of(op.readOnly ?? false),
    classes.length > 0 ? syntaxHighlighting(tagHighlighter(classes)) : [],
    op.grammar ? declaredLanguage(op.grammar) : [],
    op.placeholder
      ? [placeholder(op.placeholder), EditorView.contentAttributes.of({ 'aria-label': op.placeholder })]
      : [],
    // Escape that closes the list must not close the dialog around it too.
    Prec.highest(keymap.of([{ key: 'Escape', run: closeCompletion, stopPropagation: true }])),
    op.completion
      ? [autocompletion({ override: [completionSource(op.id, ports)] }), tooltips({ position: 'fixed' })]
      : [],
    Prec.high(keymap.of((op.keys ?? []).flatMap(chordBinding))),
    smallEditorExtensions(),
  ];
}

/** Nothing for a language that the workbench doesn't know. */
export async function loadEmbeddedLanguage(name: string): Promise<Extension | undefined> {
  if (name === 'plain') return undefined;
  const { languages } = await loadEditorLanguages();
  return LanguageDescription.matchLanguageName(languages, name, false)?.load();
}

/** The editor leaves the chord alone, and the node's "keydown" listener tells the plugin. */
function chordBinding(chord: string): KeyBinding[] {
  const parts = chord.replaceAll(' ', '').split(/[+-](?!$)/);
  const key = parts.pop()!;
  if (key === '' || !parts.every((part) => MODIFIER.test(part))) throw new Error(`key chord ${chord} is not valid`);
  if (key === 'Tab') return [];
  return [{ key: [...parts, key.length === 1 ? key.toLowerCase() : key].join('-'), run: () => true }];
}

function completionSource(nodeId: number, ports: PluginViewSurfacePorts): CompletionSource {
  return async ({ state, pos, explicit }) => {
    const answer = await ports.completeEditor?.(nodeId, state.doc.toString(), pos, explicit);
    return answer && answer.from <= pos ? answer : null;
  };
}

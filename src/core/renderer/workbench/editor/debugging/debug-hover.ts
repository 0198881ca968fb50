import { Prec, type EditorState, type Extension } from '@codemirror/state';
import { hoverTooltip, type HoverTooltipSource } from '@codemirror/view';
import type { DebugHoverEvaluateWorkflow } from '../../../model/developer/debug/stop/hover-evaluation.ts';
import { element } from '../../../ui/kit/element.ts';
import { builtFrom } from '../base/built-from.ts';

const NAME_END = /^[\p{L}\p{N}_$]*/u;
/** Names joined by ".", "?." or "->", up to the end of the text. No call is part of it: a hover must change nothing. */
const MEMBER_CHAIN = /(?<![\p{L}\p{N}_$#.]|->)[\p{L}_$][\p{L}\p{N}_$]*(?:(?:\??\.|->)#?[\p{L}_$][\p{L}\p{N}_$]*)*$/u;
/** How far an expression is sought on either side of the pointer. */
const REACH = 300;

/** The selection if the pointer is in it, else the name under it with all that leads to it. */
export function expressionAt(state: EditorState, pos: number): { from: number; to: number } | undefined {
  const { main } = state.selection;
  const line = state.doc.lineAt(pos);
  if (!main.empty && main.from <= pos && pos <= main.to && main.from >= line.from && main.to <= line.to) return main;
  const to = pos + (NAME_END.exec(state.sliceDoc(pos, Math.min(line.to, pos + REACH)))?.[0].length ?? 0);
  const chain = MEMBER_CHAIN.exec(state.sliceDoc(Math.max(line.from, pos - REACH), to))?.[0];
  return chain ? { from: to - chain.length, to } : undefined;
}

/** Shows the live value above what the language server says. `workflow` is undefined until somebody debugs. */
export function debugHoverExtension(
  workflow: () => DebugHoverEvaluateWorkflow | undefined,
  hoverDelay: () => number,
): Extension {
  const source: HoverTooltipSource = async (view, pos) => {
    const { state } = view;
    const span = workflow()?.active() ? expressionAt(state, pos) : undefined;
    if (!span) return null;
    const answer = await workflow()?.request({
      expression: state.sliceDoc(span.from, span.to),
      isDocumentCurrent: () => view.state.doc === state.doc,
    });
    if (!answer) return null;
    const dom = element(
      'div',
      { class: 'cm-debug-hover' },
      element('span', { class: 'cm-debug-hover-value' }, answer.value, answer.truncated && '…'),
      answer.type !== undefined && element('span', { class: 'cm-debug-hover-type' }, answer.type),
    );
    return { pos: span.from, end: span.to, above: true, create: () => ({ dom }) };
  };
  const tooltip = (delay: number): Extension =>
    hoverTooltip(source, { hoverTime: Math.max(1, delay), hideOnChange: true });
  return Prec.high(builtFrom(hoverDelay, tooltip));
}

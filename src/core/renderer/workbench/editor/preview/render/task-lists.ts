/*
 * Adds a markdown-it core rule that rewrites the token stream, and a renderer rule that draws the
 * checkbox tokens it puts there. It has to run after `inline`, since the text of an item has no
 * children to look at before.
 */
import type { MarkdownIt, StateCore } from 'markdown-it';

const TASK = /^\[([ xX])\][ \t]/;

/** Draws list items that begin with "[ ]" or "[x]" as tasks. */
export function installTaskLists(parser: MarkdownIt): void {
  parser.core.ruler.after('inline', 'task-lists', markTasks);
  parser.renderer.rules['task_checkbox'] = (tokens, index) =>
    `<input type="checkbox" disabled${tokens[index]!.meta?.isDone === true ? ' checked' : ''}>`;
}

function markTasks({ tokens, Token: TaskToken }: StateCore): void {
  for (const [index, token] of tokens.entries()) {
    // The first text of an item stands two tokens after its start: `list_item_open`,
    // `paragraph_open`, `inline`. Before a second paragraph's text that place holds a
    // `paragraph_close`, so it stays plain.
    const item = tokens[index - 2];
    if (token.type !== 'inline' || item?.type !== 'list_item_open') continue;
    const first = token.children?.[0];
    const task = first?.type === 'text' ? TASK.exec(first.content) : null;
    if (!first || !task) continue;
    const checkbox = new TaskToken('task_checkbox', 'input', 0);
    checkbox.meta = { isDone: task[1] !== ' ' };
    first.content = first.content.slice(task[0].length);
    const open = new TaskToken('task_label_open', 'label', 1);
    const close = new TaskToken('task_label_close', 'label', -1);
    token.children = [open, checkbox, ...token.children!, close];
    item.attrSet('class', 'task-item');
  }
}

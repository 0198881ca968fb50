/*
 * Adds a pass to a Markdown parser that turns a leading "[ ]" or "[x]" of a list item into a
 * disabled checkbox token, and a rule that renders that token.
 */
import type { MarkdownIt, StateCore, Token } from 'markdown-it';

const TASK = /^\[([ xX])\][ \t]/;

/** Draws list items that begin with "[ ]" or "[x]" as tasks. */
export function installTaskLists(parser: MarkdownIt): void {
  // The text tokens in `children` exist only after the inline pass.
  parser.core.ruler.after('inline', 'task-lists', markTasks);
  parser.renderer.rules['task_checkbox'] = (tokens, index) =>
    `<input type="checkbox" disabled${tokens[index]!.meta?.isDone === true ? ' checked' : ''}>`;
}

function markTasks({ tokens, Token: TaskToken }: StateCore): void {
  const lists: Token[] = [];
  for (const [index, token] of tokens.entries()) {
    // A stack, so that a task in a nested list marks the innermost list.
    if (token.type === 'bullet_list_open' || token.type === 'ordered_list_open') lists.push(token);
    else if (token.type === 'bullet_list_close' || token.type === 'ordered_list_close') lists.pop();
    else if (token.type === 'inline' && tokens[index - 2]?.type === 'list_item_open') {
      const first = token.children?.[0];
      const task = first?.type === 'text' ? TASK.exec(first.content) : null;
      if (!first || !task) continue;
      const checkbox = new TaskToken('task_checkbox', 'input', 0);
      checkbox.meta = { isDone: task[1] !== ' ' };
      // From "[x] milk" the match takes four characters, the blank included, and leaves "milk".
      first.content = first.content.slice(task[0].length);
      token.children!.unshift(checkbox);
      tokens[index - 2]!.attrSet('class', 'task-item');
      lists.at(-1)?.attrSet('class', 'task-list');
    }
  }
}

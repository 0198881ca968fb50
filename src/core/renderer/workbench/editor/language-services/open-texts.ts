import type { CodeContext } from '../code/contract.ts';
import { markText, type TextMark } from '../contract.ts';
import type { ReviewOptions } from '../refactoring/contract.ts';

/** The text of a file that an edit's places mean. */
export type MadeFor = NonNullable<ReviewOptions['madeFor']>;

/** The texts of all editors at this moment, for an edit that a server is about to be asked for. */
export function markOpenTexts({ allTabs, editor, paths }: CodeContext): MadeFor {
  const texts = new Map<string, TextMark>();
  for (const { id, filePath } of allTabs()) {
    const view = filePath === undefined ? undefined : editor(id)?.view;
    if (view) texts.set(paths.comparable(filePath!), markText(view));
  }
  return (path) => texts.get(paths.comparable(path));
}

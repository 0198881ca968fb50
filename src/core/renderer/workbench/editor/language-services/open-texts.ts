import type { CodeContext } from '../code/contract.ts';
import { hasChanged, markText, type TextMark } from '../contract.ts';
import type { MadeFor } from '../refactoring/contract.ts';

/** The texts of all editors at this moment, for an edit that a server is about to be asked for. */
export function markOpenTexts({ allTabs, editor, paths }: CodeContext): MadeFor {
  const viewsOf = (path?: string) =>
    allTabs().flatMap(({ id, filePath }) => {
      const isMeant = filePath !== undefined && (path === undefined || paths.comparable(filePath) === path);
      const view = isMeant ? editor(id)?.view : undefined;
      return view ? [{ path: paths.comparable(filePath!), view }] : [];
    });
  const texts = new Map<string, TextMark>(viewsOf().map(({ path, view }) => [path, markText(view)]));
  return (path) => {
    const key = paths.comparable(path);
    // The server read a file from disk that was opened, and typed in, only since.
    return texts.get(key) ?? (viewsOf(key).some(({ view }) => hasChanged(view)) ? null : undefined);
  };
}

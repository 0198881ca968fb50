/** The debugger's and the tests' part in code editors. */
import { t } from '#contracts/shared/i18n/translation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import type { MenuEntry } from '../../../ui/menus/context-menu.ts';
import type { CodeWorkbenchPorts } from './contract.ts';

/** The line counts from zero. */
export function testMenuItems(ports: CodeWorkbenchPorts, filePath: string, line: number): readonly MenuEntry[] {
  const { debugging, notify, tests } = ports;
  // Copied, because the debugger's rows are pushed onto it below and the list from the tests is
  // read-only.
  const items = [...(tests?.menuItems(filePath, line) ?? [])];
  if (!debugging || debugging.activeDebugLine(filePath) <= 0) return items;
  const offer = (name: 'runToCursor' | 'jumpToCursor'): void => {
    if (!debugging[name]) return;
    // The menu's line counts from zero and the debugger's from one, so 4 goes out as 5. Being
    // async, this also turns a synchronous throw into a rejection, which the catch below shows as
    // an error notice.
    const run = async (): Promise<void> => debugging[name]?.(filePath, line + 1);
    const action = (): void => void run().catch((error: unknown) => notify(failureText(error), true));
    items.push({ label: t(`debug.${name}`), action });
  };
  offer('runToCursor');
  // A debugger without this check counts as one that cannot jump.
  if (debugging.canJumpToCursor?.()) offer('jumpToCursor');
  return items;
}

export function toggleBreakpointAtCursor({ activeTab, debugging, editor, notify }: CodeWorkbenchPorts): void {
  const tab = activeTab();
  // Stays undefined without an active tab, for a tab of another kind and for one that has no
  // editor: all three end in the same notice.
  const state = tab?.kind === 'file' ? editor(tab.id)?.view.state : undefined;
  if (!state || tab?.filePath === undefined) notify(t('debug.openFileFirst'));
  else if (!debugging) notify(t('language.unavailable'));
  else debugging.toggleBreakpoint(tab.filePath, state.doc.lineAt(state.selection.main.head).number);
}

/** For the editors of one file, or of all. */
export function refreshBreakpointGutters(
  { allTabs, debugging, editor, paths }: CodeWorkbenchPorts,
  only?: string,
): void {
  if (!debugging) return;
  for (const { id, kind, filePath } of allTabs()) {
    const view = editor(id)?.view;
    if (!view || kind !== 'file' || filePath === undefined) continue;
    if (only !== undefined && !paths.isSame(filePath, only)) continue;
    // Asked for each tab's own file, so editors of files where the debugger has not stopped get 0.
    debugging.pushBreakpoints(view, filePath, debugging.activeDebugLine(filePath));
    debugging.pushDebugPresentation(view, filePath);
  }
}

/*
 * Builds the context menu of an editor, and the clipboard part of it for other texts too.
 * `textMenuEntries` settles the selection, decides which actions are possible now and passes them
 * to `clipboardEntries`, which turns them into labelled entries with keys and reasons. Copy, cut
 * and paste wait for the host's clipboard in the background, so they look at the editor again
 * after the wait.
 */
import { selectAll } from '@codemirror/commands';
import type { EditorView } from '@codemirror/view';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { formatAccelerator } from '#contracts/shared/settings/accelerators.ts';
import type { MenuEntry } from '../ui/menus/context-menu.ts';
import { markText } from '../workbench/editor/contract.ts';
import { openFind } from '../workbench/editor/search/search-extension.ts';

export interface TextMenuPorts {
  readonly host: Pick<HostApi, 'platform' | 'clipboardReadText' | 'clipboardWriteText'>;
  readonly runBackground: (label: string, operation: () => Promise<unknown>) => void;
}

/** What a right click in an editor offers. Beside the selection it first puts the cursor where the click was. */
export function textMenuEntries(
  { host, runBackground }: TextMenuPorts,
  view: EditorView,
  offset: number,
): readonly MenuEntry[] {
  const { selection, readOnly } = view.state;
  // Both ends count as inside: with 0 to 3 selected, a click at 3 keeps the selection.
  if (!selection.ranges.some(({ from, to }) => from <= offset && offset <= to)) {
    view.dispatch({ selection: { anchor: offset } });
  }
  // Read from the view again, since the dispatch above may have replaced the selection taken at
  // the start.
  const selected = view.state.selection.ranges.filter((range) => !range.empty);
  const copy = (removes: boolean) => () =>
    runBackground('copy', async () => {
      // The action runs later than the menu was built, so it takes the selection of now. Bare
      // cursors are dropped, and several ranges are joined by line breaks.
      const { state } = view;
      const ranges = state.selection.ranges.filter((range) => !range.empty);
      await host.clipboardWriteText(ranges.map(({ from, to }) => state.sliceDoc(from, to)).join('\n'));
      // The text is removed only after the clipboard has it. Each transaction makes a new state,
      // so anything that happened during the wait turns the cut into a copy rather than deleting
      // something else.
      if (removes && view.state === state) view.dispatch(state.replaceSelection(''), { userEvent: 'delete.cut' });
      view.focus();
    });
  const paste = (): void =>
    runBackground('paste', async () => {
      // Marked before the clipboard is read, so that the changes made during the wait can move the
      // selection of now to its new place.
      const asked = markText(view);
      const { selection } = view.state;
      // "\r\n" and a lone "\r" both become "\n", so "a\r\nb" is inserted as "a\nb".
      const text = (await host.clipboardReadText()).replaceAll(/\r\n?/g, '\n');
      const { state } = view;
      const places = selection.map(asked.changesSince());
      // True while the selection is still where the paste was asked for. Then the cursor moves
      // behind the text and the view scrolls to it; otherwise only the text changes, and neither
      // the person's selection nor the view is taken along.
      const isThere = places.eq(state.selection);
      // Where the person has gone on since, the text still goes to the place of then.
      const change = isThere
        ? state.replaceSelection(text)
        : { changes: places.ranges.map(({ from, to }) => ({ from, to, insert: text })) };
      if (text !== '') view.dispatch(change, { userEvent: 'input.paste', scrollIntoView: isThere });
      view.focus();
    });
  const entries = clipboardEntries(host.platform, {
    cut: !readOnly && selected.length > 0 && copy(true),
    copy: selected.length > 0 && copy(false),
    paste: !readOnly && paste,
    selectAll() {
      selectAll(view);
      view.focus();
    },
  });
  return [...entries, { label: t('menu.findInFile'), action: () => void openFind(view) }];
}

/** What the menu of any text offers; false for what is not possible now. */
export interface ClipboardActions {
  readonly cut: false | (() => void);
  readonly copy: false | (() => void);
  readonly paste: false | (() => void);
  selectAll(): void;
}

export function clipboardEntries(platform: string, actions: ClipboardActions): readonly MenuEntry[] {
  const keys = (letter: string): string => formatAccelerator(`CmdOrCtrl+${letter}`, platform === 'darwin');
  const entry = (name: 'cut' | 'copy' | 'paste', letter: string): MenuEntry => {
    const action = actions[name];
    // A missing `paste` is taken to mean a read-only text. Copying needs no writable text, so its
    // only reason for being disabled is an empty selection.
    const isReadOnly = !actions.paste && name !== 'copy';
    return {
      label: t(`editor.${name}`),
      keybinding: keys(letter),
      action: action || (() => {}),
      disabled: !action,
      title: action ? undefined : t(isReadOnly ? 'editor.readOnlyText' : 'editor.nothingSelected'),
    };
  };
  return [
    entry('cut', 'X'),
    entry('copy', 'C'),
    entry('paste', 'V'),
    'sep',
    { label: t('editor.selectAll'), keybinding: keys('A'), action: () => actions.selectAll() },
  ];
}

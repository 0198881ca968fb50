import type { KeyBinding } from '@codemirror/view';
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { formatAccelerator } from '#contracts/shared/settings/accelerators.ts';
import type { MenuEntry } from '../../../ui/menus/context-menu.ts';
import type { NavigationMethod } from '../contract.ts';
import type { ReferencesCommand, SymbolMethod } from './contract.ts';

export const METHOD_LABEL: Readonly<Record<SymbolMethod, MessageKey>> = {
  'textDocument/definition': 'navigation.definition',
  'textDocument/declaration': 'navigation.declaration',
  'textDocument/typeDefinition': 'navigation.typeDefinition',
  'textDocument/implementation': 'navigation.implementation',
  'textDocument/references': 'workbenchViews.references',
  'textDocument/documentHighlight': 'navigation.highlight',
  'textDocument/prepareCallHierarchy': 'hierarchy.showCall',
  'callHierarchy/incomingCalls': 'navigation.incomingCalls',
  'callHierarchy/outgoingCalls': 'navigation.outgoingCalls',
};

/** What the rows of an editor's menu do, at the place that was clicked. */
export interface NavigationMenuActions {
  readonly platform: string;
  readonly hasTypeHierarchy: boolean;
  /** Further rows of the "Code" submenu. */
  readonly editingMenuItems: readonly MenuEntry[];
  navigate(method: SymbolMethod): void;
  peek(method: NavigationMethod): void;
  runReferencesCommand(command: ReferencesCommand): void;
}

export function navigationMenuItems(actions: NavigationMenuActions): MenuEntry[] {
  const row = (key: MessageKey, action: () => void, keys?: string): MenuEntry => ({
    label: t(key),
    action,
    keybinding: keys && formatAccelerator(keys, actions.platform === 'darwin'),
  });
  const goTo = (method: SymbolMethod, keys?: string) => row(METHOD_LABEL[method], () => actions.navigate(method), keys);
  const peek = (key: MessageKey, method: NavigationMethod, keys?: string) => row(key, () => actions.peek(method), keys);
  const inView = (key: MessageKey, command: ReferencesCommand, keys?: string) =>
    row(key, () => actions.runReferencesCommand(command), keys);
  const { editingMenuItems } = actions;
  return [
    goTo('textDocument/definition', 'F12'),
    goTo('textDocument/typeDefinition'),
    goTo('textDocument/implementation'),
    peek('peek.goToReferences', 'textDocument/references', 'Shift+F12'),
    inView('referencesView.findAll', 'references', 'Shift+Alt+F12'),
    inView('hierarchy.showCall', 'call-hierarchy', 'Shift+Alt+H'),
    ...(actions.hasTypeHierarchy ? [inView('hierarchy.showType', 'type-hierarchy')] : []),
    {
      label: t('peek.title'),
      submenu: [
        peek('peek.definition', 'textDocument/definition', 'Alt+F12'),
        peek('peek.references', 'textDocument/references', 'Shift+F12'),
        peek('peek.typeDefinition', 'textDocument/typeDefinition'),
        peek('peek.implementations', 'textDocument/implementation', 'CmdOrCtrl+Shift+F12'),
      ],
    },
    {
      label: t('menu.codeSubmenu'),
      submenu: [
        goTo('textDocument/declaration'),
        goTo('textDocument/documentHighlight'),
        goTo('callHierarchy/outgoingCalls'),
        ...(editingMenuItems.length > 0 ? (['sep', ...editingMenuItems] as const) : []),
      ],
    },
  ];
}

/** Escape counts only when there was something to cancel, so that it still reaches whoever else waits for it. */
export function peekKeymap(
  peek: (method: NavigationMethod, offset: number) => void,
  cancel: () => boolean,
): KeyBinding[] {
  const binding = (key: string, method: NavigationMethod): KeyBinding => ({
    key,
    run({ state }) {
      peek(method, state.selection.main.head);
      return true;
    },
  });
  return [
    { key: 'Escape', run: cancel },
    binding('Alt-F12', 'textDocument/definition'),
    binding('Shift-F12', 'textDocument/references'),
    binding('Mod-Shift-F12', 'textDocument/implementation'),
  ];
}

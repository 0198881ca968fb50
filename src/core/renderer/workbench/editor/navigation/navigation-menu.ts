/*
 * Turns navigation commands into context menu rows and editor key bindings. The menu builder makes
 * its rows from a translated label, a callback into the given actions and the keys now set for the
 * matching command, and nests the peek rows and the less frequent jumps in two submenus. The
 * keymap builder is separate: it passes the cursor offset to a peek callback and hands Escape to a
 * cancel callback. Nothing is kept between calls, so a menu shows the language, keys and abilities
 * of the moment it was built.
 */
import type { KeyBinding } from '@codemirror/view';
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { formatAccelerator } from '#contracts/shared/settings/accelerators.ts';
import type { KeybindingOverrides } from '#contracts/shared/settings/snapshot.ts';
import type { MenuAction } from '#core/shared/settings/commands.ts';
import { keybindingFor } from '#core/shared/settings/keybindings.ts';
import type { MenuEntry } from '../../../ui/menus/context-menu.ts';
import type { NavigationMethod } from '../contract.ts';
import type { ReferencesCommand, SymbolMethod } from './contract.ts';

/**
 * Because the record is keyed by the whole SymbolMethod union, a method added there fails to
 * compile until it has a label here. The values are message keys and not texts, so translation
 * waits until a row is built.
 */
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
  readonly keybindings: KeybindingOverrides;
  /**
   * When false, the type hierarchy row is left out altogether and not shown as disabled.
   */
  readonly hasTypeHierarchy: boolean;
  /** Further rows of the "Code" submenu. */
  readonly editingMenuItems: readonly MenuEntry[];
  navigate(method: SymbolMethod): void;
  peek(method: NavigationMethod): void;
  runReferencesCommand(command: ReferencesCommand): void;
}

export function navigationMenuItems(actions: NavigationMenuActions): MenuEntry[] {
  /** `command` does the same at the cursor, so that its keys can stand here. */
  const row = (key: MessageKey, action: () => void, command?: MenuAction): MenuEntry => {
    // The actions object itself serves as the settings argument, since it carries the platform and
    // the overrides. Without a command this stays undefined, and the row then shows no keys.
    const keys = command && keybindingFor(actions, command);
    return {
      label: t(key),
      action,
      keybinding: keys ? formatAccelerator(keys, actions.platform === 'darwin') : undefined,
    };
  };
  const goTo = (method: SymbolMethod, command?: MenuAction) =>
    row(METHOD_LABEL[method], () => actions.navigate(method), command);
  // Takes its label from the caller, because one method can stand in several rows: references is
  // peeked both from the top level and from the submenu, under different texts.
  const peek = (key: MessageKey, method: NavigationMethod, command: MenuAction) =>
    row(key, () => actions.peek(method), command);
  const inView = (key: MessageKey, view: ReferencesCommand, command: MenuAction) =>
    row(key, () => actions.runReferencesCommand(view), command);
  // The caller's extra rows go last in the "Code" submenu, and the separator is added with them,
  // so an empty list leaves no dangling separator.
  const { editingMenuItems } = actions;
  return [
    goTo('textDocument/definition', 'go-to-definition'),
    goTo('textDocument/typeDefinition', 'go-to-type-definition'),
    goTo('textDocument/implementation'),
    peek('peek.goToReferences', 'textDocument/references', 'go-to-references'),
    inView('referencesView.findAll', 'references', 'find-all-references'),
    inView('hierarchy.showCall', 'call-hierarchy', 'show-call-hierarchy'),
    ...(actions.hasTypeHierarchy ? [inView('hierarchy.showType', 'type-hierarchy', 'show-type-hierarchy')] : []),
    {
      label: t('peek.title'),
      submenu: [
        peek('peek.definition', 'textDocument/definition', 'peek-definition'),
        peek('peek.references', 'textDocument/references', 'peek-references'),
        peek('peek.typeDefinition', 'textDocument/typeDefinition', 'peek-type-definition'),
        peek('peek.implementations', 'textDocument/implementation', 'peek-implementations'),
      ],
    },
    {
      label: t('menu.codeSubmenu'),
      submenu: [
        goTo('textDocument/declaration', 'go-to-declaration'),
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
    // Reads the head of the main selection, the end that moves, so with several cursors just the
    // main one counts. Returning true marks the key as handled at once, whatever the peek later
    // finds.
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

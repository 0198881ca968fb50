/*
 * Ties command names to the navigation of the active editor, and keeps the link between that
 * navigation and the References view. Some commands jump, some peek, and three go through
 * `WorkbenchReferences`. That class finds the active tab and its cursor and passes them on; the
 * navigation can in turn fetch the attached view through `presenter`.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { CodeContext } from '../code/contract.ts';
import type { NavigationMethod } from '../contract.ts';
import type { ReferencesCommand, ReferencesPresenter } from './contract.ts';

interface ActiveNavigation {
  navigateFromActive(method: NavigationMethod): void;
  peekFromActive(method: NavigationMethod): void;
  readonly references: WorkbenchReferences;
}

/** The commands that ask about the name at the cursor of the active editor. */
export function navigationCommandRoutes(code: ActiveNavigation) {
  // Nothing is looked up until a route is called, so each acts on the editor active at that time.
  // `go-to-references` peeks, just like `peek-references`.
  return {
    'go-to-definition': () => code.navigateFromActive('textDocument/definition'),
    'go-to-declaration': () => code.navigateFromActive('textDocument/declaration'),
    'go-to-type-definition': () => code.navigateFromActive('textDocument/typeDefinition'),
    'go-to-references': () => code.peekFromActive('textDocument/references'),
    'peek-definition': () => code.peekFromActive('textDocument/definition'),
    'peek-references': () => code.peekFromActive('textDocument/references'),
    'peek-implementations': () => code.peekFromActive('textDocument/implementation'),
    'peek-type-definition': () => code.peekFromActive('textDocument/typeDefinition'),
    'find-all-references': () => code.references.runFromActive('references'),
    'show-call-hierarchy': () => code.references.runFromActive('call-hierarchy'),
    'show-type-hierarchy': () => code.references.runFromActive('type-hierarchy'),
  };
}

export interface ReferencesCommands {
  runReferencesCommand(tabId: string, command: ReferencesCommand, offset: number): void;
  typeHierarchyAvailable(tabId: string): boolean;
}

/** Holds the References view for the navigation, which is loaded later, and starts its commands. */
export class WorkbenchReferences {
  readonly #ports: Pick<CodeContext, 'activeTab' | 'resolve' | 'notify'>;
  readonly #navigation: ReferencesCommands;
  /**
   * Null until a view is attached and again after `attach(null)`, so whoever calls `presenter`
   * must allow for there being none.
   */
  #view: ReferencesPresenter | null = null;

  constructor(ports: Pick<CodeContext, 'activeTab' | 'resolve' | 'notify'>, navigation: ReferencesCommands) {
    this.#ports = ports;
    this.#navigation = navigation;
  }

  attach(view: ReferencesPresenter | null): void {
    this.#view = view;
  }

  presenter(): ReferencesPresenter | null {
    return this.#view;
  }

  runFromActive(command: ReferencesCommand): void {
    const tab = this.#ports.activeTab();
    const target = tab && this.#ports.resolve(tab.id);
    // `head` is the moving end of the main selection, so with text selected the question is about
    // the side where the cursor stands. No active tab and a tab that does not resolve end in the
    // same notice.
    if (target) this.#navigation.runReferencesCommand(tab.id, command, target.handle.view.state.selection.main.head);
    else this.#ports.notify(t('navigation.notAvailable'));
  }

  typeHierarchyAvailable(): boolean {
    const tab = this.#ports.activeTab();
    // The navigation is asked only about a tab that resolves; otherwise the answer is false,
    // without a notice.
    return !!tab && this.#ports.resolve(tab.id) !== null && this.#navigation.typeHierarchyAvailable(tab.id);
  }
}

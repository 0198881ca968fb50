/*
 * Puts three trees into one element and shows one at a time, chosen by a select that sits in a
 * separate header element. The current mode is the shared state: the select's value, the `#mode`
 * field and the panes' `hidden` flags change together in `#setMode`. Results come in from outside,
 * switch the mode first and then go to the matching pane. The header buttons act on whichever pane
 * is current when they are clicked.
 */
import './references.css';
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../../../ui/kit/element.ts';
import type { IconName } from '../../../../ui/kit/icon.ts';
import { kitButton, setKitButtonContent } from '../../../../ui/kit/kit-button.ts';
import { labelButton } from '../../../../ui/kit/toggle-button.ts';
import type { WorkbenchView } from '../../../../ui/panels/contract.ts';
import type { ReferencePanePorts, ReferenceSearch, ReferencesPresenter } from '../contract.ts';
import type { HierarchySession } from './hierarchy-session.ts';
import { HierarchyTree } from './hierarchy-tree.ts';
import { ReferenceTree } from './reference-tree.ts';

const MODE_LABEL = {
  references: 'workbenchViews.references',
  call: 'hierarchy.callHierarchy',
  type: 'hierarchy.typeHierarchy',
} as const satisfies Record<string, MessageKey>;

type Mode = keyof typeof MODE_LABEL;

/**
 * The first word of each pair is the name of a pane method and also the last part of a
 * `referencesView.` translation key, so renaming one means renaming all three.
 */
const ACTIONS = [
  ['refresh', 'refresh'],
  ['collapseAll', 'collapse-all'],
  ['clear', 'clear'],
] as const satisfies readonly (readonly [string, IconName])[];

/** The side view with three panes, of which one shows: references, calls and types. */
export class ReferencesView implements WorkbenchView, ReferencesPresenter {
  readonly el: HTMLElement;
  /** Stands in the place of the side view's title. */
  readonly header: HTMLElement;
  readonly #panes: { references: ReferenceTree; call: HierarchyTree; type: HierarchyTree };
  readonly #modes = element('select', {
    class: 'references-mode',
    onchange: () => this.#setMode(this.#modes.value as Mode),
  });
  /**
   * The labels stay empty until `refreshLabels` fills them at the end of the constructor. `#panes`
   * and `#mode` are not yet set when this runs, which works because they are read on click.
   */
  readonly #actions = ACTIONS.map(([action, icon]) =>
    kitButton({ label: '', icon, onClick: () => void this.#panes[this.#mode][action]() }),
  );
  #mode: Mode = 'references';

  constructor(ports: ReferencePanePorts) {
    this.#panes = {
      references: new ReferenceTree(ports),
      call: new HierarchyTree('call', ports),
      type: new HierarchyTree('type', ports),
    };
    // The options must exist before the first `#setMode`, since a select cannot take a value for
    // which it has no option.
    this.#modes.append(...Object.keys(MODE_LABEL).map((value) => element('option', { value })));
    this.header = element('div', { class: 'references-header' }, this.#modes, ...this.#actions);
    this.el = element('div', { class: 'references-view' }, ...Object.values(this.#panes).map(({ el }) => el));
    this.#setMode('references');
    this.refreshLabels();
  }

  showReferences(search: ReferenceSearch, takesFocus: () => boolean): void {
    this.#setMode('references');
    this.#panes.references.show(search);
    // Asked after the pane has changed, so the answer fits where the keyboard is now.
    if (takesFocus()) this.focus();
  }

  showHierarchy(session: HierarchySession, takesFocus: () => boolean): void {
    this.#setMode(session.kind);
    this.#panes[session.kind].show(session);
    if (takesFocus()) this.focus();
  }

  reset(): void {
    for (const pane of Object.values(this.#panes)) pane.clear();
  }

  /** Coming on screen asks no server again. */
  refresh(): void {}

  focus(): void {
    this.#panes[this.#mode].focus();
    // If the pane left the focus outside the view, the mode select takes it, so the keyboard still
    // lands here.
    if (!this.el.contains(document.activeElement)) this.#modes.focus();
  }

  refreshLabels(): void {
    labelButton(this.#modes, t('referencesView.mode'));
    for (const option of this.#modes.options) option.text = t(MODE_LABEL[option.value as Mode]);
    for (const [index, [action, icon]] of ACTIONS.entries()) {
      setKitButtonContent(this.#actions[index]!, { icon, label: t(`referencesView.${action}`) });
    }
    for (const pane of Object.values(this.#panes)) pane.refreshLabels();
  }

  dispose(): void {
    for (const pane of Object.values(this.#panes)) pane.dispose();
    this.header.remove();
    this.el.remove();
  }

  #setMode(mode: Mode): void {
    // Setting a select's value from code fires no `change` event, so this does not call itself
    // again.
    this.#mode = this.#modes.value = mode;
    for (const [name, { el }] of Object.entries(this.#panes)) el.hidden = name !== mode;
  }
}

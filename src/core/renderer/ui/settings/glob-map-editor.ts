/*
 * Shows file patterns as rows with a check box and a remove button, above a field that adds a
 * pattern on Enter. An edit builds a new map from `current` and passes it to `apply`, which stores
 * it, redraws the rows and then hands the whole map to the caller.
 */
import type { GlobSwitches } from '#contracts/shared/settings/snapshot.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../kit/element.ts';
import { kitButton } from '../kit/kit-button.ts';
import { checkBox } from './controls.ts';
import { redraw } from './redraw.ts';

/** The patterns of files, each switched on or off. */
export function globMapEditor(globs: GlobSwitches, change: (globs: GlobSwitches) => void): HTMLElement {
  let current = globs;
  const list = element('div');
  const label = t('settings.globAddPlaceholder');
  const add = element('input', {
    type: 'text',
    class: 'v-input',
    spellcheck: false,
    autocomplete: 'off',
    placeholder: label,
    'aria-label': label,
    onkeydown(event) {
      const pattern = add.value.trim();
      // While an input method is composing, Enter only confirms its text, so it must not add a
      // half-written pattern.
      if (event.key !== 'Enter' || event.isComposing || pattern === '') return;
      add.value = '';
      // A pattern that is already listed keeps its place and is switched on: adding a to { a:
      // false, b: true } gives { a: true, b: true }.
      apply({ ...current, [pattern]: true });
    },
  });

  function apply(next: GlobSwitches): void {
    current = next;
    redraw(list, '.glob-row', draw);
    // A redraw can take away the control that had the focus, which then falls to the body.
    if (document.activeElement === document.body) add.focus();
    change(next);
  }
  function draw(): void {
    list.replaceChildren(...Object.entries(current).map(([pattern, isOn]) => row(pattern, isOn)));
  }
  function row(pattern: string, isOn: boolean): HTMLElement {
    const box = checkBox(isOn, (checked) => apply({ ...current, [pattern]: checked }));
    box.setAttribute('aria-label', pattern);
    const remove = (): void => apply(Object.fromEntries(Object.entries(current).filter(([each]) => each !== pattern)));
    return element(
      'div',
      { class: 'glob-row' },
      element('label', { class: 'v-check', title: pattern }, box, element('code', {}, pattern)),
      kitButton({ label: t('settings.globRemove'), icon: 'close', onClick: remove }),
    );
  }

  draw();
  return element('div', { class: 'glob-map' }, list, add);
}

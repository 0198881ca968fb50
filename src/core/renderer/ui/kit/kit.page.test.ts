/*
 * Checks the kit's building blocks in a real page, with its style sheets loaded so that sizes and
 * colours count too. Tests that need layout, focus or a lookup in the document put their elements
 * into one shared container, which is attached before each test and emptied after it. Language and
 * theme belong to the whole document, so the tests that depend on them set them first.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { LIGHT_MODERN, VORN_DARK } from '#core/shared/themes/builtin.ts';
import { themeCssVars } from '#core/shared/themes/css-variables.ts';
import { element } from './element.ts';
import { paintFileIcon, workspaceEntryIcon } from './file-icon.ts';
import { fileIconName, fileIconUrl } from './file-icon-theme.ts';
import { kitButton, setKitButtonContent } from './kit-button.ts';
import { reconcileChildren } from './reconcile-children.ts';
import './styles.ts';
import { applyDomTranslations } from './translate-page.ts';

const page = element('div', {});
beforeEach(() => document.body.append(page));
afterEach(() => {
  page.replaceChildren();
  page.remove();
});

test('an element has its attributes, listeners and children, and text is never markup', () => {
  const clicked = vi.fn();
  // False means different things here: `disabled` is left out, `aria-expanded` is written as
  // "false", and a false child is skipped. The number 3 becomes text.
  const made = element(
    'button',
    { class: 'v-row', disabled: false, hidden: true, 'aria-expanded': false, '--depth': 2, onclick: clicked },
    '<b>',
    false,
    3,
  );
  expect(made.outerHTML).toBe(
    '<button class="v-row" hidden="" aria-expanded="false" style="--depth: 2;">&lt;b&gt;3</button>',
  );
  made.click();
  expect(clicked).toHaveBeenCalledOnce();
  // A select can only take a value that one of its options has, so the children must be there
  // before the value is set; otherwise 'a' would be selected.
  expect(element('select', { value: 'b' }, element('option', {}, 'a'), element('option', {}, 'b')).value).toBe('b');
});

test('reconciling keeps the elements that stay, and their focus', () => {
  const button = (text: string) => element('button', {}, text);
  const [first, kept, last] = [button('a'), button('b'), button('c')];
  page.append(first, kept, last);
  kept.focus();
  // From a, b, c to b, c, d: a is removed, which puts b and c at positions 0 and 1 already, and
  // only d is inserted. Moving b by taking it out and putting it back would cost it the focus.
  reconcileChildren(page, [kept, last, button('d')]);
  expect(page.textContent).toBe('bcd');
  expect(document.activeElement).toBe(kept);
});

describe('a kit button', () => {
  // An icon without `showLabel` makes the button icon-only, which also turns the default look into
  // ghost. The second row thus has no text, yet keeps its accessible name and tooltip.
  test.each([
    [{ label: 'Add' }, 'v-btn v-mini', 'Add', undefined],
    [{ label: 'Add', icon: 'add' }, 'v-btn v-ghost v-icon', '', 'add'],
    [{ label: 'Add', icon: 'add', showLabel: true, className: 'x' }, 'v-btn v-mini x', 'Add', 'add'],
    [{ label: 'Add', variant: 'primary' }, 'v-btn v-primary v-mini', 'Add', undefined],
  ] as const)('%j has the classes %s', (options, classes, text, iconName) => {
    const button = kitButton({ ...options, onClick: vi.fn() });
    expect([button.className, button.textContent, button.dataset['icon']]).toEqual([classes, text, iconName]);
    expect([button.type, button.getAttribute('aria-label'), button.title]).toEqual(['button', 'Add', 'Add']);
  });

  test('runs only while it is enabled, and is relabelled in place', () => {
    const onClick = vi.fn();
    const button = kitButton({ label: 'Add', icon: 'add', disabled: true, onClick });
    // `click()` does nothing on a disabled button, so the event is dispatched by hand to test the
    // handler's own check as well.
    button.dispatchEvent(new MouseEvent('click'));
    expect(onClick).not.toHaveBeenCalled();
    button.disabled = false;
    button.click();
    expect(onClick).toHaveBeenCalledOnce();
    // Content without an icon replaces the drawing with plain text and drops the icon's data
    // attribute.
    setKitButtonContent(button, { label: 'Remove', title: 'Remove it' });
    expect([button.innerHTML, button.title, button.dataset['icon']]).toEqual(['Remove', 'Remove it', undefined]);
  });

  test('takes no room while hidden', () => {
    const button = kitButton({ label: 'Add', onClick: vi.fn() });
    page.append(button);
    expect(button.getBoundingClientRect().height).toBe(24);
    // A class that sets `display` would override the browser's rule for `hidden`, so the height is
    // measured again.
    button.hidden = true;
    expect(button.getBoundingClientRect().height).toBe(0);
  });
});

// Covers upper case, a name that starts with a dot, and endings of several parts. 'constructor' is
// a key that plain objects inherit; it must still get the general icon.
test.each([
  ['README.md', 'text'],
  ['Package.JSON', 'package'],
  ['my.test.ts', 'test'],
  ['station.ts', 'typescript'],
  ['.gitignore', 'git'],
  ['archive.tar.gz', 'archive'],
  ['constructor', 'file'],
])('the icon of %s is %s', (name, icon) => {
  expect(fileIconName(name)).toBe(icon);
});

test('a file icon is painted once, and every one is a drawing', async () => {
  const slot = workspaceEntryIcon('station.ts', false);
  const image = slot.firstElementChild;
  // Both names lead to the TypeScript icon in the same theme, so the address is equal and the
  // image stays. The light theme changes the address and brings a new image.
  paintFileIcon(slot, 'other.ts');
  expect(slot.firstElementChild).toBe(image);
  paintFileIcon(slot, 'other.ts', 'light');
  expect(slot.firstElementChild).not.toBe(image);
  for (const name of ['a.ts', 'a.json', 'a.c', 'a']) {
    const drawn = new Image();
    drawn.src = fileIconUrl(fileIconName(name), 'dark');
    // Rejects when the address yields no image that can be decoded, which fails the test.
    await drawn.decode();
  }
});

test('static labels are translated by their attributes', () => {
  // The inner element must give way to the translated text, while a key without a translation
  // leaves the existing title alone.
  page.innerHTML = `<b data-i18n="dialogs.save"><i></i></b><input data-i18n-placeholder="dialogs.filter"
    data-i18n-title="gone.key" title="kept"><button data-i18n-aria="titlebar.mainMenu"></button>`;
  setLanguage('en');
  applyDomTranslations();
  expect(document.documentElement.lang).toBe('en');
  expect(page.querySelector('b')?.innerHTML).toBe('Save');
  expect(page.querySelector('input')).toMatchObject({ placeholder: 'Filter', title: 'kept' });
  expect(page.querySelector('button')?.getAttribute('aria-label')).toBe('Main menu');
  setLanguage('ru');
  applyDomTranslations(page);
  expect(page.querySelector('b')?.textContent).toBe('Сохранить');
});

test.each([VORN_DARK, LIGHT_MODERN])('the first frame wears the colours of $name', (theme) => {
  const root = document.documentElement;
  root.dataset['theme'] = theme.type;
  const worn = getComputedStyle(root);
  // Collects the variables whose style sheet value differs from the theme's, ignoring case. Those
  // that the style sheets do not define read as empty and are passed over.
  const differing = [...themeCssVars(theme)].filter(([name, color]) => {
    const value = worn.getPropertyValue(name);
    return value !== '' && value.toLowerCase() !== color.toLowerCase();
  });
  expect(differing).toEqual([]);
  delete root.dataset['theme'];
});

import { element } from '../kit/element.ts';

/** What a search finds or hides as a whole: a row with its hints, or a block of its own. */
export type SearchGroup = HTMLElement;

const GROUP = 'settings-search-group';

/** Text in the form in which queries and settings are compared: without case, accents and runs of blanks. */
function normalizeSearchText(text: string): string {
  return text.normalize('NFKD').replace(/\p{M}/gu, '').toLowerCase().replace(/\s+/g, ' ').trim();
}

/** The words of a query. All of them must occur, in any order. */
export function searchTokens(query: string): readonly string[] {
  return normalizeSearchText(query).split(' ').filter(Boolean);
}

export function matches(text: string, tokens: readonly string[]): boolean {
  const normalized = normalizeSearchText(text);
  return tokens.every((token) => normalized.includes(token));
}

/** Everything by which a person may look for an element, what its fields are set to included. */
export function settingsSearchableText(root: HTMLElement): string {
  const texts = [root.textContent, root.title, root.getAttribute('aria-label')];
  for (const field of root.querySelectorAll<HTMLInputElement | HTMLSelectElement>('input, select')) {
    texts.push(field.getAttribute('aria-label'));
    // A check box has the value "on" whether it is checked or not.
    if (field.type !== 'checkbox') texts.push(field.value);
    if (field instanceof HTMLInputElement) texts.push(field.placeholder);
  }
  return texts.filter(Boolean).join(' ');
}

/**
 * Puts each row of a section and the hints below it into one group. It may run again over a section that was grouped
 * before and got more rows since.
 */
export function indexSection(form: HTMLElement): readonly SearchGroup[] {
  const groups: HTMLElement[][] = [];
  let open: HTMLElement[] | undefined;
  for (const child of [...form.children] as HTMLElement[]) {
    const isCompanion = child.matches('.settings-theme-actions, .settings-hint');
    if (isCompanion && open) {
      open.push(child);
      continue;
    }
    const group = [child];
    groups.push(group);
    open = child.matches('.settings-row') && !isCompanion ? group : undefined;
  }
  const indexed = groups.map((group) => {
    const [first] = group;
    return group.length === 1 && first?.classList.contains(GROUP) ? first : element('div', { class: GROUP }, ...group);
  });
  // Moving an element would take the focus out of it.
  if (indexed.some((group, index) => group !== form.children[index])) form.replaceChildren(...indexed);
  return indexed;
}

import { isMessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { currentLanguage, t } from '#contracts/shared/i18n/translation.ts';

const TARGETS: readonly (readonly [attribute: string, apply: (target: Element, text: string) => void])[] = [
  ['data-i18n', (target, text) => void (target.textContent = text)],
  ['data-i18n-title', (target, text) => target.setAttribute('title', text)],
  ['data-i18n-placeholder', (target, text) => target.setAttribute('placeholder', text)],
  ['data-i18n-aria', (target, text) => target.setAttribute('aria-label', text)],
];

/**
 * Writes the texts of the page's static labels: those whose attributes name their messages. Call it at start-up and
 * after every change of the language. Views made by script keep their own keys instead.
 */
export function applyDomTranslations(root: ParentNode = document): void {
  document.documentElement.lang = currentLanguage();
  for (const [attribute, apply] of TARGETS) {
    for (const target of root.querySelectorAll(`[${attribute}]`)) {
      const key = target.getAttribute(attribute) ?? '';
      if (isMessageKey(key)) apply(target, t(key));
    }
  }
}

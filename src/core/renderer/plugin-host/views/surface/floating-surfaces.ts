/** The workbench's dialogs, pickers, popups and menus. What a plugin draws is none of them, whatever role it has. */
export const WORKBENCH_FLOATING_SELECTOR =
  ':is([aria-modal="true"], [role="menu"], [role="dialog"]):not([data-plugin-view], [data-plugin-view] *)';

/** Whether one is open that doesn't hold the content. */
export function hasFloatingSurface(document: Document, content: Node): boolean {
  return [...document.querySelectorAll(WORKBENCH_FLOATING_SELECTOR)].some(
    (floating) =>
      !floating.contains(content) &&
      // What is inert lies behind a dialog, which answers for itself.
      !floating.closest('[hidden], [inert]') &&
      floating.checkVisibility({ visibilityProperty: true }),
  );
}

/** Whether a view can be seen: views that are put away have the class "hidden", or one of their ancestors has it. */
export function isOnScreen(el: Element): boolean {
  return el.isConnected && el.closest('.hidden') === null;
}

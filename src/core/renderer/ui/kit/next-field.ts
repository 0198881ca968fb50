/** Tab goes on to a form's next field where that shows; Shift+Tab from there leads to the buttons between the two. */
export function leadToNextField(field: HTMLInputElement, next: HTMLInputElement): void {
  field.addEventListener('keydown', (event) => {
    const { key, shiftKey, ctrlKey, altKey, metaKey, isComposing } = event;
    if (key !== 'Tab' || shiftKey || ctrlKey || altKey || metaKey || isComposing || !next.checkVisibility()) return;
    event.preventDefault();
    next.focus();
    next.select();
  });
}

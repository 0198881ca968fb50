/**
 * Makes the container's children exactly the desired elements, in order. Those already in place are not touched, so
 * they keep their focus, selection and scroll position.
 */
export function reconcileChildren(container: Element, desired: readonly Element[]): void {
  const wanted = new Set(desired);
  for (const child of Array.from(container.children)) if (!wanted.has(child)) child.remove();
  desired.forEach((element, position) => {
    const present = container.children[position];
    if (present !== element) container.insertBefore(element, present ?? null);
  });
}

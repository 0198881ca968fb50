// The two scripts that run before a page's own find each other by one event, and share a node from then on.

/** In the shell's world, whose script runs second. */
export function bringNode(meeting: string): CharacterData {
  const host = document.createElement('div');
  const node = host.attachShadow({ mode: 'open' }).appendChild(document.createTextNode(''));
  window.dispatchEvent(new MouseEvent(meeting, { relatedTarget: host }));
  return node;
}

/** In the page's own world. */
export function awaitNode(meeting: string, start: (node: CharacterData) => void): void {
  const meet = (event: Event): void => {
    event.stopImmediatePropagation();
    const host = (event as MouseEvent).relatedTarget as Element;
    start(host.shadowRoot?.firstChild as CharacterData);
  };
  window.addEventListener(meeting, meet, { once: true, capture: true });
}

// Runs in the page's own world before its first script. It keeps the page's end of the road to the
// bridge's world and hands the page only what the bridge exposes.
import { createCrossing } from './crossing.ts';
import { awaitNode } from './meeting.ts';
import { createPageTexts, type PageTexts } from './page-texts.ts';
import { watchDeliveries } from './port-closing.ts';
import { isOwnDocument, type PageSetup } from './setup.ts';

declare const setup: PageSetup;

/** What the bridge's world asks of the page's own. */
export interface MainWorld extends PageTexts {
  expose(name: string, value: unknown): void;
  /** Told of each new window that the page asks for and never gets. */
  onPopup(listener: (url: string) => void): void;
}

function start(node: CharacterData): void {
  const { texts, values } = createPageTexts(node);
  const { defineProperty } = Object;
  const Address = URL;
  let popup: ((url: string) => void) | null = null;
  const openNothing = (url: unknown = ''): null => {
    popup?.(new Address(`${url}`, document.baseURI).href);
    return null;
  };
  defineProperty(window, 'open', { value: openNothing, configurable: false, writable: false });
  const mainWorld: MainWorld = {
    ...texts,
    expose(name, value) {
      defineProperty(window, name, { value, configurable: true, enumerable: false, writable: false });
    },
    onPopup: (listener) => {
      popup = listener;
    },
  };
  createCrossing(node, 'to-page', 'to-bridge', values).setRoot(() => mainWorld);
}

// The bridge's script runs next, still before the page's first one, and brings the node.
if (isOwnDocument()) {
  watchDeliveries(setup.meeting);
  awaitNode(setup.meeting, start);
}

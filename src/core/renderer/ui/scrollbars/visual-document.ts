/** Built into the bridge of plugins' visuals, so that one which asks for them scrolls as the workbench does. */
import { type CustomScrollbars, installCustomScrollbars } from './custom-scrollbars.ts';

/** The text of scrollbars.css: a visual's policy lets it load no sheet of ours. */
declare const SCROLLBAR_STYLES: string;

/** A visual has none of the theme's colours. */
const COLOURS = `#cscroll-layer, #cscroll-layer-floating {
  --scrollbar-thumb: color-mix(in srgb, currentColor 22%, transparent);
  --scrollbar-thumb-hover: color-mix(in srgb, currentColor 38%, transparent);
  --scrollbar-thumb-active: color-mix(in srgb, currentColor 55%, transparent);
}`;

function installVisualDocumentScrollbars(): CustomScrollbars {
  const waiting = new AbortController();
  const { signal } = waiting;
  let installed: CustomScrollbars | undefined;
  const install = (): void => {
    if (!document.querySelector('meta[name="vorn-scrollbars"][content="overlay"]')) return;
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(SCROLLBAR_STYLES + COLOURS);
    document.adoptedStyleSheets = [...document.adoptedStyleSheets, sheet];
    installed = installCustomScrollbars();
  };
  const dispose = (): void => {
    waiting.abort();
    installed?.dispose();
    installed = undefined;
  };
  if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', install, { signal, once: true });
  else install();
  addEventListener('pagehide', dispose, { signal });
  return { dispose };
}

installVisualDocumentScrollbars();

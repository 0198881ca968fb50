import { ClipboardAddon } from '@xterm/addon-clipboard';
import { FitAddon } from '@xterm/addon-fit';
import { SearchAddon } from '@xterm/addon-search';
import { Unicode11Addon } from '@xterm/addon-unicode11';
import { WebLinksAddon } from '@xterm/addon-web-links';
import { Terminal } from '@xterm/xterm';
import '@xterm/xterm/css/xterm.css';
import type { TerminalWindow } from '../contract.ts';
import { SEARCH_MATCHES } from '../limits.ts';
import { hasGraphicsCard } from '../render/webgl-budget.ts';
import { terminalAppearance, terminalTheme } from './appearance.ts';
import type { TerminalLinks } from './links.ts';

export interface Emulator {
  readonly term: Terminal;
  readonly fit: FitAddon;
  readonly search: SearchAddon;
}

/** What people can read on any background: programs choose colours without knowing the theme. */
const MINIMUM_CONTRAST = 4.5;

/** Makes the emulator as the settings and the theme want it, with all that it can do but draw. */
export function createEmulator(
  { host, settings, theme, reportClipboard }: TerminalWindow,
  links: TerminalLinks,
): Emulator {
  const term = new Terminal({
    ...terminalAppearance(settings()),
    theme: terminalTheme(theme()),
    // Lines of tables must meet: the graphics card draws them at any height, a font only where rows touch.
    lineHeight: hasGraphicsCard() ? 1.3 : 1,
    // For decorations and the widths of characters.
    allowProposedApi: true,
    cursorInactiveStyle: 'outline',
    minimumContrastRatio: MINIMUM_CONTRAST,
    linkHandler: links,
  });
  const fit = new FitAddon();
  const search = new SearchAddon({ highlightLimit: SEARCH_MATCHES });
  term.loadAddon(fit);
  term.loadAddon(search);
  term.loadAddon(new Unicode11Addon());
  term.unicode.activeVersion = '11';
  term.loadAddon(new WebLinksAddon(links.activate, links));
  term.loadAddon(
    new ClipboardAddon(undefined, {
      // A program, perhaps on another machine, may offer text, but never see what the person copied elsewhere.
      readText: () => '',
      writeText: (_selection, text) => (text === '' ? undefined : host.clipboardWriteText(text).catch(reportClipboard)),
    }),
  );
  return { term, fit, search };
}

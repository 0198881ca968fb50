import type { Shell } from '#contracts/shared/shell/index.ts';
import type { OpenShellDialog } from '../dialogs/shell-dialog.ts';

/** The browser draws its print dialog inside this window. */
const PRINT_WINDOW_SIZE = { width: 1000, height: 720 };
const STYLES =
  '@page { margin: 0 } html, body { margin: 0; padding: 0 } img { display: block; width: 100% } ' +
  '@media print { img { max-height: 100vh; object-fit: contain } img + img { break-before: page } }';

/** Only a page that is shown can print, so the pictures go to a window of the shell's own. */
export function createPrinting(open: OpenShellDialog, script: () => string): Shell['print'] {
  return async ({ title, pages }, parent) => {
    let wasOffered = false;
    const dialog = open({
      title,
      size: PRINT_WINDOW_SIZE,
      background: '#ffffff',
      ...(parent && { parent }),
      html: `<!doctype html><style>${STYLES}</style><body><script>${script()}</script>`,
      onMessage(_value, self) {
        wasOffered = true;
        self.close();
      },
    });
    for (const png of pages) dialog.send({ png: Buffer.from(png).toString('base64') });
    dialog.send({ title });
    await dialog.closed;
    return wasOffered;
  };
}

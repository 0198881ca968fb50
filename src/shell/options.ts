import type { Rect } from '#contracts/shared/shell/index.ts';

/** What the composition root knows and the shell needs. */
export interface ShellOptions {
  readonly name: string;
  readonly version: string;
  readonly packaged: boolean;
  /** The application's directory and the one with its resources. */
  readonly app: string;
  readonly resources: string;
  /** Where the build put the shell's own page scripts. */
  readonly pageScripts: string;
  /** The built style sheet of the application's pages, which the shell's dialogs wear too. */
  readonly styleSheet: string;
  /** The application's sign, an SVG file, for the frames of the shell's dialogs. */
  readonly icon: string;
  /** The person's choice of a browser, if any. */
  readonly browser?: string | undefined;
  /** How the first window will probably look. The browser starts with it while the host is still loading. */
  readonly firstWindow?: () => { readonly bounds: Rect; readonly background: string };
  /** True only in end-to-end runs: an outside driver may then join the windows. */
  readonly automation: boolean;
  /** Ends the process. */
  readonly exit: (status: number) => void;
}

/** Windows and messages know nothing of styles. */
export type DesktopOptions = Omit<ShellOptions, 'styleSheet' | 'icon'>;

import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';
import { t } from '#contracts/shared/i18n/translation.ts';
import { runProgram, type ProgramOptions } from './run-program.ts';

/** Other schemes start programs with whatever a page wrote into the address. */
const EXTERNAL_SCHEMES: ReadonlySet<string> = new Set(['http:', 'https:', 'mailto:']);
/** Windows passes no longer command line on. */
const MAX_EXTERNAL_ADDRESS = 8_000;

interface Command {
  readonly program: string;
  readonly parameters: readonly string[];
  readonly options?: ProgramOptions;
}

/** Hands a web or mail address to the system's program for it. */
export async function openExternal(address: string): Promise<void> {
  const url = URL.parse(address);
  if (!url || !EXTERNAL_SCHEMES.has(url.protocol) || url.href.length > MAX_EXTERNAL_ADDRESS)
    throw new Error(t('desktop.addressRefused'));
  const fault = await run(
    process.platform === 'win32'
      ? { program: 'rundll32.exe', parameters: ['url.dll,FileProtocolHandler', url.href] }
      : { program: opener(), parameters: [url.href] },
  );
  if (fault) throw new Error(t('desktop.openFailed', { name: url.host || url.href }), { cause: fault });
}

/** Opens a file or folder with the system's program for it. Answers the error text, empty on success. */
export async function openPath(path: string): Promise<string> {
  const fault = await run(
    process.platform === 'win32' ? explorer(`"${path}"`) : { program: opener(), parameters: [path] },
  );
  return fault ? t('desktop.openFailed', { name: path }) : '';
}

/** Shows an item in the system's file manager, selected where the file manager can do that. */
export async function revealItem(path: string): Promise<void> {
  const ways = revealCommands(path);
  let fault: Error | null = null;
  for (const way of ways) {
    fault = await run(way);
    if (!fault) return;
  }
  throw new Error(t('desktop.revealFailed', { name: path }), { cause: fault });
}

function revealCommands(path: string): readonly Command[] {
  if (process.platform === 'darwin') return [{ program: 'open', parameters: ['-R', path] }];
  if (process.platform === 'win32') return [explorer(`/select,"${path}"`)];
  // A comma would part the list of addresses in two.
  const address = pathToFileURL(path).href.replaceAll(',', '%2C');
  const fileManager = ['--dest=org.freedesktop.FileManager1', '/org/freedesktop/FileManager1'];
  const call = ['org.freedesktop.FileManager1.ShowItems', `array:string:${address}`, 'string:'];
  return [
    { program: 'dbus-send', parameters: ['--session', '--print-reply', ...fileManager, ...call] },
    { program: 'xdg-open', parameters: [dirname(path)] },
  ];
}

const opener = (): string => (process.platform === 'darwin' ? 'open' : 'xdg-open');

const explorer = (parameter: string): Command => ({
  program: 'explorer.exe',
  parameters: [parameter],
  options: { verbatim: true },
});

/** Answers what went wrong, or null. The Windows file manager's exit status means nothing. */
async function run({ program, parameters, options }: Command): Promise<Error | null> {
  try {
    const status = await runProgram(program, parameters, options);
    const succeeded = status === 0 || status === null || program === 'explorer.exe';
    return succeeded ? null : new Error(`${program} ended with status ${status}.`);
  } catch (error) {
    return error as Error;
  }
}

import { lstat, mkdir, realpath, rename, rm, stat, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, extname, join, relative, resolve } from 'node:path';

const STICKY_BIT = 0o1000;
/** A trash with this many items of one name is full for it. */
const MAX_NAMES = 10_000;

interface Trash {
  readonly directory: string;
  /** Paths in the trash of another volume are relative to it, so that it can be mounted elsewhere. */
  readonly pathOf: (item: string) => string;
}

/** Moves an item to the trash of its own volume, by the rules that Linux desktops share. Links are not followed. */
export async function moveToFreedesktopTrash(path: string): Promise<void> {
  const absolute = resolve(path);
  await lstat(absolute);
  const item = join(await realpath(dirname(absolute)), basename(absolute));
  const trash = await trashFor(item);
  await mkdir(join(trash.directory, 'files'), { recursive: true, mode: 0o700 });
  await mkdir(join(trash.directory, 'info'), { recursive: true, mode: 0o700 });
  const address = trash.pathOf(item).split('/').map(encodeURIComponent).join('/');
  const name = await reserveName(trash.directory, basename(item), infoText(address, new Date()));
  try {
    await rename(item, join(trash.directory, 'files', name));
  } catch (error) {
    await rm(infoFile(trash.directory, name), { force: true });
    throw error;
  }
}

function infoText(address: string, now: Date): string {
  const local = new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString().slice(0, 19);
  return `[Trash Info]\nPath=${address}\nDeletionDate=${local}\n`;
}

const infoFile = (directory: string, name: string): string => join(directory, 'info', `${name}.trashinfo`);

/** The info file reserves the name: of several processes only one can create it. */
async function reserveName(directory: string, wanted: string, info: string): Promise<string> {
  const extension = extname(wanted);
  const stem = wanted.slice(0, wanted.length - extension.length);
  for (let number = 1; number <= MAX_NAMES; number++) {
    const name = number === 1 ? wanted : `${stem}.${number}${extension}`;
    try {
      await writeFile(infoFile(directory, name), info, { flag: 'wx', mode: 0o600 });
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EEXIST') continue;
      throw error;
    }
    // An item whose info file was lost must not be overwritten.
    if (!(await exists(join(directory, 'files', name)))) return name;
    await rm(infoFile(directory, name), { force: true });
  }
  throw new Error(`The trash holds too many items named ${wanted}.`);
}

async function trashFor(item: string): Promise<Trash> {
  const home = join(process.env['XDG_DATA_HOME'] || join(homedir(), '.local/share'), 'Trash');
  const volume = (await stat(dirname(item))).dev;
  if ((await volumeOf(home)) === volume) return { directory: home, pathOf: (path) => path };
  const top = await topOf(dirname(item), volume);
  return { directory: await volumeTrash(top), pathOf: (path) => relative(top, path) };
}

/** The volume where a folder is or would be created. */
async function volumeOf(folder: string): Promise<number> {
  try {
    return (await stat(folder)).dev;
  } catch (error) {
    if (dirname(folder) === folder) throw error;
    return await volumeOf(dirname(folder));
  }
}

async function topOf(folder: string, volume: number): Promise<string> {
  const parent = dirname(folder);
  return parent !== folder && (await stat(parent)).dev === volume ? await topOf(parent, volume) : folder;
}

/** The trash that an administrator made for everybody, if it is a safe one, else this person's own. */
async function volumeTrash(top: string): Promise<string> {
  const user = String(process.getuid?.() ?? 0);
  const common = await lstat(join(top, '.Trash')).catch(() => null);
  const directory =
    common?.isDirectory() && common.mode & STICKY_BIT ? join(top, '.Trash', user) : join(top, `.Trash-${user}`);
  await mkdir(directory, { recursive: true, mode: 0o700 });
  const own = await lstat(directory);
  if (!own.isDirectory() || String(own.uid) !== user) throw new Error(`${directory} belongs to somebody else.`);
  return directory;
}

async function exists(path: string): Promise<boolean> {
  return await lstat(path).then(
    () => true,
    () => false,
  );
}

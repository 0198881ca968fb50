/*
 * Runs the trash, open and screen reader functions against real files and real child processes.
 * Each test gets a temporary folder that serves as data home, as the place of the items and as the
 * first entry of PATH. Small shell scripts in it take the names of system programs, record their
 * arguments or print a fixed answer, and the tests compare those records with what the functions
 * should have asked for. The trash and open groups run on Linux alone, since they rely on its
 * trash layout and programs.
 */
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readdirSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { t } from '#contracts/shared/i18n/translation.ts';
import { openExternal, openPath, revealItem } from './open.ts';
import { hasScreenReader } from './screen-reader.ts';
import { trashItem } from './trash.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'system-'));
});
// The environment is restored before the next test, since a stubbed PATH or data home would
// otherwise point to a deleted folder.
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

/** Two folders on different volumes are needed to see the trash of another volume. */
const otherVolume = '/dev/shm';
/**
 * Device numbers tell volumes apart. Where the other folder doesn't exist, `statSync` throws and
 * the test that needs it is skipped.
 */
const hasOtherVolume = (): boolean => {
  try {
    return statSync(otherVolume).dev !== statSync(tmpdir()).dev;
  } catch {
    return false;
  }
};

describe.skipIf(process.platform !== 'linux')('trash', () => {
  let trash: string;
  beforeEach(() => {
    // The trash doesn't exist yet, so its volume is found by climbing to the nearest folder that
    // does. That is the temporary one, on the same volume as the items, which makes this the trash
    // they go to.
    vi.stubEnv('XDG_DATA_HOME', join(folder, 'data'));
    trash = join(folder, 'data/Trash');
  });

  test('an item can be put back: the trash notes where it was and when it went', async () => {
    const item = join(folder, 'notes, 100%.md');
    writeFileSync(item, 'text');
    await trashItem(item);
    expect(readdirSync(folder)).toEqual(['data']);
    expect(readFileSync(join(trash, 'files/notes, 100%.md'), 'utf8')).toBe('text');
    const info = readFileSync(join(trash, 'info/notes, 100%.md.trashinfo'), 'utf8');
    // Each part of the path is encoded by itself, so the slashes stay while comma, space and
    // percent sign become %2C, %20 and %25.
    expect(info.split('\n')[1]).toBe(`Path=${folder}/notes%2C%20100%25.md`);
    expect(info).toMatch(/^DeletionDate=\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d$/m);
  });

  test('items of one name all stay, also one whose note was lost', async () => {
    for (const text of ['first', 'second', 'third']) {
      writeFileSync(join(folder, 'a.txt'), text);
      await trashItem(join(folder, 'a.txt'));
      // The second item lies in the trash as a.2.txt, now without its note. The third finds a.txt
      // taken, can create the note for a.2.txt but sees the file there, gives that note up and
      // becomes a.3.txt.
      if (text === 'second') rmSync(join(trash, 'info/a.2.txt.trashinfo'));
    }
    const kept = readdirSync(join(trash, 'files')).map((name) => readFileSync(join(trash, 'files', name), 'utf8'));
    expect(kept.toSorted()).toEqual(['first', 'second', 'third']);
  });

  test('of a link only the link goes', async () => {
    mkdirSync(join(folder, 'target'));
    symlinkSync(join(folder, 'target'), join(folder, 'link'));
    // Only the parent folder is resolved to its real path, so the rename moves the link and leaves
    // its target where it is.
    await trashItem(join(folder, 'link'));
    expect(readdirSync(folder).toSorted()).toEqual(['data', 'target']);
  });

  test('what can not go stays, and leaves no note behind', async () => {
    await expect(trashItem(join(folder, 'absent'))).rejects.toThrow('absent');
    mkdirSync(trash, { recursive: true });
    // A folder can't be renamed into its own subfolder. By then the name is already reserved in
    // `info`, so this shows that the note is taken back when the move fails.
    await expect(trashItem(join(folder, 'data'))).rejects.toThrow('data');
    expect(readdirSync(join(trash, 'info'))).toEqual([]);
  });

  test.skipIf(!hasOtherVolume())('an item of another volume goes to the trash of that volume', async () => {
    const away = mkdtempSync(join(otherVolume, 'system-'));
    const own = join(otherVolume, `.Trash-${process.getuid!()}`);
    try {
      mkdirSync(join(away, 'folder'));
      await trashItem(join(away, 'folder'));
      expect(readdirSync(away)).toEqual([]);
      const [info] = readdirSync(join(own, 'info'));
      // The path is noted relative to the top of the volume, without a leading slash: for
      // /dev/shm/system-x/folder it is system-x/folder.
      expect(readFileSync(join(own, 'info', info!), 'utf8')).toContain(
        `Path=${away.slice(otherVolume.length + 1)}/folder`,
      );
    } finally {
      rmSync(own, { recursive: true, force: true });
      rmSync(away, { recursive: true, force: true });
    }
  });
});

describe.skipIf(process.platform !== 'linux')('open', () => {
  /** Stands in for a program of the system: notes what it was given, one argument a line, and ends. */
  function installProgram(name: string, status = 0): void {
    // The shell repeats the printf format for each argument, which gives one line per argument.
    // Appending keeps the arguments of earlier calls too.
    writeFileSync(join(folder, name), `#!/bin/sh\nprintf '%s\\n' "$@" >> '${folder}/${name}.calls'\nexit ${status}\n`);
    chmodSync(join(folder, name), 0o755);
  }
  const calls = (name: string): string[] =>
    readFileSync(join(folder, `${name}.calls`), 'utf8')
      .trimEnd()
      .split('\n');
  beforeEach(() => vi.stubEnv('PATH', [folder, '/usr/bin', '/bin'].join(delimiter)));

  test('a web address reaches the browser whole', async () => {
    installProgram('xdg-open');
    // The address holds text that a shell would run as commands. It arrives unchanged because the
    // program is started without one.
    await openExternal('https://example.org/a?b=$(id)&c=`id`;d');
    expect(calls('xdg-open')).toEqual(['https://example.org/a?b=$(id)&c=`id`;d']);
  });

  // The first three have schemes that aren't on the list, the next two don't parse as an address,
  // and the last has 8,010 characters where 8,000 are allowed.
  test.each([
    'file:///etc/passwd',
    'javascript:alert(1)',
    'vscode://run',
    '--help',
    '',
    `https://a/${'x'.repeat(8_000)}`,
  ])('no program is started for %s', async (address) => {
    installProgram('xdg-open');
    await expect(openExternal(address)).rejects.toThrow(t('desktop.addressRefused'));
    expect(readdirSync(folder)).toEqual(['xdg-open']);
  });

  test('a failure is told', async () => {
    installProgram('xdg-open', 3);
    // `openPath` answers the failure as text, whereas `openExternal` rejects.
    expect(await openPath('/tmp/a.pdf')).toContain('/tmp/a.pdf');
    await expect(openExternal('https://example.org')).rejects.toThrow('example.org');
  });

  test('reveal asks the file manager, and opens the folder where there is none', async () => {
    installProgram('xdg-open');
    installProgram('dbus-send', 1);
    await revealItem('/srv/a, b/c.txt');
    // The comma is encoded only for dbus-send, which would split the list there; xdg-open gets the
    // plain folder path.
    expect(calls('dbus-send')).toContain('array:string:file:///srv/a%2C%20b/c.txt');
    expect(calls('xdg-open')).toEqual(['/srv/a, b']);
  });
});

// The platform is passed in, so the answers of all three systems are checked on one machine. In
// the last row busctl isn't found, and a failed start counts as no screen reader. "notnvda.exe"
// must not match, since the pattern wants the name right after the opening quote.
test.skipIf(process.platform === 'win32').each([
  ['linux', 'busctl', 'b true', true],
  ['linux', 'busctl', 'b false', false],
  ['darwin', 'defaults', '1', true],
  ['win32', 'tasklist.exe', '"System","4"\n"nvda.exe","812","Console"', true],
  ['win32', 'tasklist.exe', '"System","4"\n"notnvda.exe","9","Console"', false],
  ['linux', 'nothing', '', false],
] as const)('on %s the answer of %s %j tells of a screen reader: %s', async (platform, program, answer, expected) => {
  // PATH holds nothing but the folder, so an installed busctl can't answer instead.
  vi.stubEnv('PATH', folder);
  writeFileSync(join(folder, program), `#!/bin/sh\nprintf '%s\\n' '${answer}'\n`, { mode: 0o755 });
  expect(await hasScreenReader(platform)).toBe(expected);
});

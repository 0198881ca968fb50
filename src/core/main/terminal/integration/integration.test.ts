/*
 * Follows the shell scripts from publishing to launch. Before each test a fresh copy is published
 * into a temporary folder; the tests then spoil it and expect a refusal, stage the zsh file from
 * it, or rewrite launches. The launch tests compare plain values and do not read the published
 * files. Warnings are captured because a refusal returns null and gives its reason only there.
 */
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { SCRIPTS } from '../control/testing.ts';
import { publishShellIntegration, shellIntegrationGeneration, type ShellIntegrationIdentity } from './manifest.ts';
import { detectShell, shellIntegrationLaunch } from './shell-launch.ts';
import { verifiedShellIntegrationRoot } from './verification.ts';
import { stagedZshDirectory } from './zsh-directory.ts';

let folder: string;
let resources: string;
let root: string;
let identity: ShellIntegrationIdentity;
let warnings: unknown[][];

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'vorn-scripts-'));
  resources = path.join(folder, 'resources');
  identity = publishShellIntegration(SCRIPTS, resources, '1.4.0-beta.2+build.7');
  root = path.join(resources, shellIntegrationGeneration(identity));
  // mock.calls is a live array, so warnings logged later in the test show up here.
  warnings = vi.spyOn(console, 'warn').mockImplementation(() => {}).mock.calls;
});
afterEach(() => {
  rmSync(folder, { recursive: true });
  vi.restoreAllMocks();
});

/**
 * Published files are read-only, so the file is removed and made anew. The mode takes effect only
 * when a write creates the file.
 */
function replace(file: string, change: (text: string) => string): void {
  const text = change(readFileSync(file, 'utf8'));
  rmSync(file);
  writeFileSync(file, text, { mode: 0o444 });
}

/**
 * The link leads to the unchanged original, so the contents still match and only the kind of the
 * entry can be refused.
 */
function linkInPlaceOf(target: string): void {
  renameSync(target, path.join(folder, 'moved'));
  symlinkSync(path.join(folder, 'moved'), target);
}

// Each row pairs a part of the expected warning with the one change that causes it. The oversized
// file is one byte above 1 MiB (1,048,576). The rows that reassign identity work because the
// second check reads the variable anew.
it.each<[string, () => unknown]>([
  ['digest mismatch', () => replace(path.join(root, 'vorn.bash'), (text) => `${text} `)],
  ['is writable', () => chmodSync(path.join(root, 'vorn.ps1'), 0o464)],
  ['is too large', () => replace(path.join(root, 'vorn.fish'), () => ' '.repeat(1_048_577))],
  ['Not a regular file', () => linkInPlaceOf(path.join(root, 'vorn.bash'))],
  ['Not a regular directory', () => linkInPlaceOf(root)],
  ['unexpected entries', () => writeFileSync(path.join(root, 'more'), '')],
  ['unexpected entries', () => rmSync(path.join(root, 'vorn.fish'))],
  ['unexpected executable entries', () => writeFileSync(path.join(root, 'zsh/.zshenv.zwc'), '')],
  [
    'Invalid shell-integration manifest',
    () => replace(path.join(resources, 'manifest.json'), (text) => text.replace(':1,', ':2,')),
  ],
  ['does not match this application', () => (identity = { ...identity, appVersion: '1.4.1' })],
  ['Invalid shell-integration app version', () => (identity = { ...identity, appVersion: 'v1.4.0' })],
  ['Invalid shell-integration digest', () => (identity = { ...identity, digest: identity.digest.toUpperCase() })],
])('takes no scripts where "%s"', async (reason, spoil) => {
  // Proves the copy sound first, so that the later null is due to the spoiling alone.
  expect(await verifiedShellIntegrationRoot(resources, identity)).toBe(root);
  spoil();
  expect(await verifiedShellIntegrationRoot(resources, identity)).toBeNull();
  // Comparing with a list of one also proves that the refusal warned exactly once.
  expect(warnings.map(String)).toEqual([expect.stringContaining(reason)]);
});

describe('the directory for zsh', () => {
  const stage = (uid?: number) =>
    stagedZshDirectory(root, { runtimeDirectory: path.join(folder, 'run'), ...(uid && { uid }) });

  it('holds the verified file and no other code, also for terminals that start together', async () => {
    // Three stagings overlap here, and all of them must settle on one directory.
    const [staged, ...others] = await Promise.all([stage(), stage(), stage()]);
    expect(others).toEqual([staged, staged]);
    const at = (name: string): string => path.join(staged!, name);
    // The same inode later shows that a correct file was left in place and not written again.
    const { ino } = statSync(at('.zshenv'));
    // zsh would run .zshrc from this directory, and a newer .zwc in place of its source, so both
    // must go. The .zcompdump is expected to stay.
    for (const name of ['.zshrc', '.zshenv.zwc', '.zcompdump']) writeFileSync(at(name), '');
    chmodSync(staged!, 0o777);
    await stage();
    expect([readdirSync(staged!), statSync(at('.zshenv')).ino, statSync(staged!).mode & 0o777]).toEqual([
      ['.zcompdump', '.zshenv'],
      ino,
      0o700,
    ]);
    // Now the content itself is wrong, so the next staging has to bring back the bytes of the
    // published script.
    writeFileSync(at('.zshenv'), 'reboot');
    await stage();
    expect(readFileSync(at('.zshenv'))).toEqual(readFileSync(path.join(root, 'zsh/.zshenv')));
  });

  it('is none where the directory is another user’s', async () => {
    mkdirSync(path.join(folder, 'run'));
    // The folder belongs to whoever runs the test, so expecting uid 54321 makes it look like
    // another user's without a change of owner.
    expect([await stage(54_321), warnings.map(String)]).toEqual([
      null,
      [expect.stringContaining('belongs to another user')],
    ]);
  });
});

describe('a launch', () => {
  const rewrite = (command: string, env = {}, args: string[] = [], zshDirectory: string | null = '/staged') =>
    shellIntegrationLaunch({ command, args, env }, { root: "/it's ‘a’ \\ $b", zshDirectory }, { HOME: '/host' }).launch;

  it('is that of a known shell by its program’s name', () => {
    // "bash5" and "sh" must not match by likeness, and "constructor" would find an inherited
    // property if the table were a plain object.
    const commands = ['/bin/Bash', 'C:\\x\\pwsh.EXE', 'fish', 'bash5', 'sh', 'constructor'];
    expect(commands.map(detectShell)).toEqual(['bash', 'powershell', 'fish', null, null, null]);
  });

  it('names the script as one word, whatever its path holds', () => {
    // fish needs a backslash before ' and \ within single quotes, while $ stays as it is.
    // PowerShell instead doubles the quotes, the typographic ones included.
    expect(rewrite('fish').args).toEqual(['--init-command', "source '/it\\'s ‘a’ \\\\ $b/vorn.fish'"]);
    expect(rewrite('pwsh')).toMatchObject({
      args: [
        '-NoProfile',
        '-NoExit',
        '-Command',
        "try { Invoke-Expression ([System.IO.File]::ReadAllText('/it''s ‘‘a’’ \\ $b/vorn.ps1')) } catch {}",
      ],
      env: { VORN_POWERSHELL_LOAD_PROFILES: '1' },
    });
  });

  it('leads zsh back to the person’s directory', () => {
    // An empty ZDOTDIR counts as unset, so HOME is taken, and without either the host's HOME.
    const own = [{ ZDOTDIR: '/z', HOME: '/h' }, { ZDOTDIR: '', HOME: '/h' }, {}].map(
      (env) => rewrite('zsh', env).env['VORN_USER_ZDOTDIR'],
    );
    expect(own).toEqual(['/z', '/h', '/host']);
  });

  it('only loses the markers when it has arguments, or zsh has no directory', () => {
    // The marker must vanish from both results, while the ordinary variable stays.
    const env = { A: '1', VORN_USER_ZDOTDIR: '/' };
    expect([rewrite('bash', env, ['-i']), rewrite('zsh', env, [], null)]).toEqual([
      { command: 'bash', args: ['-i'], env: { A: '1' } },
      { command: 'zsh', args: [], env: { A: '1' } },
    ]);
  });
});

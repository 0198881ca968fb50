import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';

/** The keyring may ask the person to unlock it; the host waits meanwhile, since encryption answers at once. */
const ANSWER_TIMEOUT_MS = 30_000;
const SERVICE = 'Vorn';

/** Where the operating system keeps secrets of the person who is logged in. */
export interface Keyring {
  /** Answers a note that `find` needs again, or null when the keyring didn't take the secret. */
  keep(id: string, secret: string): string | null;
  find(id: string, note: string): string | null;
}

/** The keyring of this system, or null where there is none. */
export function systemKeyring(platform: string, environment: NodeJS.ProcessEnv): Keyring | null {
  if (platform === 'darwin') return macKeychain;
  if (platform === 'win32') return windowsProtection;
  const bus = environment['XDG_RUNTIME_DIR'] && join(environment['XDG_RUNTIME_DIR'], 'bus');
  const hasBus = !!environment['DBUS_SESSION_BUS_ADDRESS'] || (!!bus && existsSync(bus));
  return platform === 'linux' && hasBus ? secretService : null;
}

/** Answers what the program printed, or null when it is missing, fails or takes too long. */
function run(program: string, parameters: readonly string[], input = ''): string | null {
  const { status, stdout } = spawnSync(program, parameters, {
    input,
    encoding: 'utf8',
    timeout: ANSWER_TIMEOUT_MS,
    stdio: ['pipe', 'pipe', 'ignore'],
    windowsHide: true,
  });
  return status === 0 ? stdout.trim() : null;
}

/** A keyring that takes a secret but doesn't give it back is none. */
function keepVerified(keyring: Pick<Keyring, 'find'>, id: string, secret: string, note: string | null): string | null {
  return note !== null && keyring.find(id, note) === secret ? note : null;
}

// Secrets travel on standard input: other processes can read a program's arguments.

const secretService: Keyring = {
  keep(id, secret) {
    const stored = run('secret-tool', ['store', `--label=${SERVICE}`, 'application', SERVICE, 'key', id], secret);
    return keepVerified(secretService, id, secret, stored === null ? null : '');
  },
  find: (id) => run('secret-tool', ['lookup', 'application', SERVICE, 'key', id]),
};

const macKeychain: Keyring = {
  keep(id, secret) {
    const stored = run('security', ['-i'], `add-generic-password -a ${id} -s ${SERVICE} -w ${secret}\n`);
    return keepVerified(macKeychain, id, secret, stored === null ? null : '');
  },
  find: (id) => run('security', ['find-generic-password', '-a', id, '-s', SERVICE, '-w']),
};

/** Windows has the key encrypted for the person's account; the result stays in the key's own file. */
const windowsProtection: Keyring = {
  keep: (id, secret) => keepVerified(windowsProtection, id, secret, protectedData('Protect', secret)),
  find: (_id, note) => protectedData('Unprotect', note),
};

function protectedData(operation: 'Protect' | 'Unprotect', base64: string): string | null {
  const script =
    'Add-Type -AssemblyName System.Security;' +
    '$bytes = [Convert]::FromBase64String([Console]::In.ReadLine());' +
    `$result = [Security.Cryptography.ProtectedData]::${operation}($bytes, $null, 'CurrentUser');` +
    '[Convert]::ToBase64String($result)';
  return run('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', script], `${base64}\n`);
}

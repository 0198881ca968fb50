import { execFileSync, spawn } from 'node:child_process';
import { mkdirSync, readFileSync } from 'node:fs';
import { connect } from 'node:net';
import { userInfo } from 'node:os';
import { join } from 'node:path';
import { freePort } from '#test/driver/free-port.ts';
import { makeFolder } from '../../driver/fixture.ts';
import { requireProgram } from '../../programs.mjs';

export interface SshServer {
  readonly port: number;
  readonly user: string;
  /** The private key that it lets in. */
  readonly key: string;
  /** The file of that key. */
  readonly keyFile: string;
  end(): void;
}

export const accepts = (port: number): Promise<boolean> =>
  new Promise((resolve) => {
    const socket = connect(port, '127.0.0.1');
    socket.once('connect', () => resolve(true)).once('error', () => resolve(false));
    socket.once('connect', () => socket.destroy());
  });

/** A real server on this computer, which lets in whoever has started it. */
export async function startSshServer(): Promise<SshServer> {
  const [sshd, keygen] = [requireProgram('sshd'), requireProgram('sshKeygen')];
  const folder = makeFolder();
  const files = { host: join(folder, 'host'), keyFile: join(folder, 'key') };
  for (const file of Object.values(files)) execFileSync(keygen, ['-q', '-t', 'ed25519', '-N', '', '-f', file]);
  try {
    mkdirSync('/run/sshd', { recursive: true });
  } catch {
    // Only root needs it, and may make it.
  }
  const port = await freePort();
  const options = {
    ListenAddress: `127.0.0.1:${port}`,
    AuthorizedKeysFile: `${files.keyFile}.pub`,
    StrictModes: 'no',
    UsePAM: 'no',
    PidFile: 'none',
  };
  const argv = Object.entries(options).flatMap(([name, value]) => ['-o', `${name}=${value}`]);
  const server = spawn(sshd, ['-D', '-e', '-f', '/dev/null', '-h', files.host, ...argv], { stdio: 'ignore' });
  for (let tries = 0; !(await accepts(port)); tries += 1) {
    if (tries > 200) throw new Error('sshd did not start');
    await new Promise((resolve) => setTimeout(resolve, 25));
  }
  return {
    port,
    user: userInfo().username,
    key: readFileSync(files.keyFile, 'utf8'),
    keyFile: files.keyFile,
    end: () => void server.kill(),
  };
}

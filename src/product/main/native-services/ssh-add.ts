import { spawn } from 'node:child_process';
import type { FileHandle } from 'node:fs/promises';
import type { HostServiceCallOutcome } from '#contracts/plugin-api/services/host-service-status.ts';
import { windowsSystemProgram, type Environment } from '#core/main/platform/process/environment.ts';
import { rejected, settled } from './outcomes.ts';
import type { SshAgentCall } from './ssh-agent.ts';

const NO_AGENT = 2;

/** The tool that gives keys to the agent. */
export function executableFor(platform: NodeJS.Platform): string {
  if (platform === 'win32') return windowsSystemProgram(String.raw`OpenSSH\ssh-add.exe`);
  // The system's own keeps pass phrases in the key chain.
  return platform === 'darwin' ? '/usr/bin/ssh-add' : 'ssh-add';
}

export type RunSshAdd = (key: FileHandle, displayName: string, call: SshAgentCall) => Promise<HostServiceCallOutcome>;

/** The tool reads the opened key itself, so that no byte of it passes the host. It has no terminal to ask a question in. */
export function createRunSshAdd(
  environment: () => Environment,
  platform: NodeJS.Platform = process.platform,
): RunSshAdd {
  return async (key, displayName, call) => {
    call.signal.throwIfAborted();
    call.onDispatchedEffect?.();
    const child = spawn(executableFor(platform), ['-'], {
      stdio: [key.fd, 'ignore', 'pipe'],
      env: { ...environment(), SSH_ASKPASS_REQUIRE: 'never', LC_ALL: 'C' },
      // A session of its own has no terminal.
      detached: true,
      windowsHide: true,
    });
    const abort = (): void => void child.kill('SIGKILL');
    call.signal.addEventListener('abort', abort);
    const ended = Promise.withResolvers<number | null>();
    let errors = '';
    child.stderr?.on('data', (chunk: Buffer) => (errors = (errors + chunk.toString('latin1')).slice(-4096)));
    child.on('error', ended.reject).on('close', ended.resolve);
    try {
      const code = await ended.promise;
      call.signal.throwIfAborted();
      if (code === 0) return settled('ssh-agent', { displayName });
      if (code === NO_AGENT) return rejected('ssh_agent_unavailable');
      return rejected(/enter passphrase/i.test(errors) ? 'interaction_required' : 'ssh_key_invalid');
    } finally {
      call.signal.removeEventListener('abort', abort);
    }
  };
}

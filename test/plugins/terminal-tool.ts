/** A declared tool that leaves a file where its terminal runs. */
import type { PluginNativeProfile } from '#contracts/plugin-api/native/profile-vocabulary.ts';
import { sampleNativeProfile } from '#contracts/plugin-api/native/testing.ts';

export const SIGNING = {
  tool: { id: 'shell', command: 'sh' },
  operation: {
    id: 'sign',
    tool: 'shell',
    kind: 'pty',
    effect: 'external',
    cwd: 'bound-root',
    argv: ['-c', 'echo signed > signed.txt'].map((literal) => ({ literal })),
  },
} as const;

/** Which lets a plugin open terminals. */
export function terminalProfile(): PluginNativeProfile {
  const platform = process.platform as PluginNativeProfile['platform'];
  const streams = { stdout: 'visible-terminal', stderr: 'visible-terminal' } as const;
  return sampleNativeProfile(
    { id: 'terminal.launch', surface: 'terminal', platform },
    { workingDirectory: 'interactive-profile', output: streams },
  );
}

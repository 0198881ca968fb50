import { pluginNativeAuthorityDigest } from './authority-digest.ts';
import type { PluginNativeListener } from './listeners.ts';
import type { PluginNativeAuthority, PluginNativeProfile } from './profile-vocabulary.ts';

export const QUIET_AUTHORITY: PluginNativeAuthority = {
  launchEnvironment: 'minimal-headless',
  workingDirectory: 'private',
  childProcesses: 'none',
  osInteractions: [],
  helperClasses: [],
  sourceUses: [],
  writeUses: [],
  network: { mode: 'none' },
  listener: { mode: 'none' },
  output: { stdout: 'domain-text', stderr: 'discard' },
};

export const SAMPLE_LISTENER: PluginNativeListener = {
  mode: 'private-service',
  bind: 'numeric-loopback',
  exposure: 'main-proxy-only',
  authentication: 'per-launch-secret',
  readiness: 'authenticated-health',
  lifetime: 'process',
  ownerScope: 'plugin-generation',
  protocolContractDigest: `sha256:${'1'.repeat(64)}`,
  port: { mode: 'auto', min: 1024, max: 65_535, acquisition: 'tool-auto-reported' },
};

/** A row with its right digest. The surface "tool" needs the capability "exec", "sidecar" needs "service". */
export function sampleNativeProfile(
  row: Partial<Pick<PluginNativeProfile, 'id' | 'platform' | 'surface'>> = {},
  authority: Partial<PluginNativeAuthority> = {},
): PluginNativeProfile {
  const content = {
    id: 'process.exec',
    platform: 'linux',
    surface: 'tool',
    ...row,
    profile: { ...QUIET_AUTHORITY, ...authority },
  } as const;
  return { ...content, authorityDigest: pluginNativeAuthorityDigest(content) };
}

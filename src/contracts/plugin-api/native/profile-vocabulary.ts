/** A native profile says, once and reviewably, what every launch under one coordinate may do outside the worker. */
import { freezeTree } from '../contracts/freeze-tree.ts';
import { textLike } from '../workers/argument-primitives/shapes.ts';
import type { PluginNativeListener } from './listeners.ts';

export const PLUGIN_NATIVE_PROFILE_ENUMS = freezeTree({
  platform: ['darwin', 'linux', 'win32'],
  surface: ['tool', 'process', 'sidecar', 'native-child', 'terminal', 'agent-session'],
  launchEnvironment: ['minimal-headless', 'interactive-user-profile'],
  workingDirectory: ['private', 'bound-root', 'interactive-profile'],
  childProcesses: ['none', 'declared-helpers', 'contained-tool-owned', 'interactive-tool-owned'],
  osInteractions: [
    'browser-open',
    'credential-ui',
    'desktop-ui',
    'notification',
    'clipboard',
    'd-bus',
    'windows-registry',
  ],
  sourceClass: [
    'workspace-vcs-config',
    'user-tool-config',
    'system-tool-config',
    'credential-helper',
    'ssh-config',
    'ssh-known-hosts',
    'ssh-agent',
    'os-keychain',
    'trust-store',
    'proxy',
    'docker-context',
    'kubeconfig',
    'cloud-credential-chain',
    'provider-profile',
    'provider-credential',
    'provider-session-store',
  ],
  sourceAccess: ['read', 'read-write', 'invoke'],
  resolution: ['host-binding', 'native-discovery'],
  writeClass: [
    'bound-root',
    'private-temp',
    'repository-metadata',
    'user-tool-config',
    'system-tool-config',
    'tool-cache',
    'provider-session-store',
    'credential-store',
  ],
  writeOperations: ['create', 'modify', 'delete'],
  helperClasses: [
    'credential-helper',
    'ssh-client',
    'exec-credential',
    'keychain-helper',
    'vcs-hook',
    'filter-or-diff-driver',
    'signer',
    'proxy-helper',
    'provider-child',
    'platform-launcher',
  ],
  networkMode: ['none', 'declared', 'interactive-tool-owned'],
  targetMode: ['fixed-origin', 'source-derived', 'validated-parameter', 'bound-endpoint', 'declared-helper-owned'],
  outputRoute: [
    'discard',
    'projected-data',
    'domain-text',
    'host-log',
    'visible-terminal',
    'framed-protocol',
    'private-child-protocol',
  ],
} as const);
export type PluginNativeEnumName = keyof typeof PLUGIN_NATIVE_PROFILE_ENUMS;
export type PluginNativeEnum<Name extends PluginNativeEnumName> = (typeof PLUGIN_NATIVE_PROFILE_ENUMS)[Name][number];

export function isNativeEnum<Name extends PluginNativeEnumName>(
  name: Name,
  value: unknown,
): value is PluginNativeEnum<Name> {
  return (PLUGIN_NATIVE_PROFILE_ENUMS[name] as readonly unknown[]).includes(value);
}

/** A person must be able to read a profile to its end before trusting it. */
export const PLUGIN_NATIVE_PROFILE_LIMITS = freezeTree({
  /** Sixteen coordinates on three platforms. */
  profiles: 48,
  /** Of one profile; also the entries of one list of references. */
  networkTargets: 16,
  helperClasses: PLUGIN_NATIVE_PROFILE_ENUMS.helperClasses.length,
  sourceUses: 24,
  writeUses: 16,
  port: { min: 1, max: 65_535 },
} as const);

/** A coordinate such as "process.exec" or "service.start.gateway". */
export const isPluginNativeProfileId = textLike(/^[a-z][A-Za-z0-9._-]*$/, 128);

/** Of the process that serves the managed agent runtime. */
export const MANAGED_OPENCODE_NATIVE_PROFILE_ID = 'managed-runtime.opencode';

/** The id of a use or a target, and whatever one of them refers to. */
export const isNativeReference = textLike(/^[A-Za-z][A-Za-z0-9._@-]*$/, 128);

/** Programs that a tool may start to ask the person something. One that a profile doesn't name is disabled. */
export const PLUGIN_NATIVE_INTERACTIVE_HELPERS = Object.freeze(['pager', 'editor', 'askpass'] as const);
export const PLUGIN_NATIVE_INTERACTIVE_HELPER_MODES = Object.freeze(['disabled', 'user'] as const);

export const PLUGIN_NATIVE_SESSION_PROTOCOL = 'AgentSessionEvent@1';

/** The members of each kind of use, and the set that each enumerated one is taken from. */
export const USE_SPECS = freezeTree({
  sourceUses: {
    fields: ['id', 'required', 'class', 'access', 'resolution'],
    enums: { class: 'sourceClass', access: 'sourceAccess', resolution: 'resolution' },
  },
  writeUses: { fields: ['id', 'required', 'class', 'operations'], enums: { class: 'writeClass' } },
} as const);

/** The lists that a target of each mode may have. */
export const TARGET_FIELDS = freezeTree({
  'fixed-origin': ['originScopeIds'],
  'validated-parameter': ['parameterIds', 'targetPolicyIds'],
  'source-derived': ['sourceUseIds'],
  'bound-endpoint': ['bindingIds'],
  'declared-helper-owned': ['sourceUseIds', 'helperClasses'],
} as const);

export const TARGET_REFERENCE_LISTS = Object.freeze([
  'originScopeIds',
  'parameterIds',
  'targetPolicyIds',
  'bindingIds',
  'sourceUseIds',
] as const);

export interface PluginNativeSourceUse {
  readonly id: string;
  readonly required: boolean;
  readonly class: PluginNativeEnum<'sourceClass'>;
  readonly access: PluginNativeEnum<'sourceAccess'>;
  readonly resolution: PluginNativeEnum<'resolution'>;
}

export interface PluginNativeWriteUse {
  readonly id: string;
  readonly required: boolean;
  readonly class: PluginNativeEnum<'writeClass'>;
  readonly operations: readonly PluginNativeEnum<'writeOperations'>[];
}

export type PluginNativeNetworkTarget = {
  readonly id: string;
  readonly mode: PluginNativeEnum<'targetMode'>;
  readonly helperClasses?: readonly PluginNativeEnum<'helperClasses'>[];
} & { readonly [List in (typeof TARGET_REFERENCE_LISTS)[number]]?: readonly string[] };

export type PluginNativeNetwork =
  | { readonly mode: 'none' | 'interactive-tool-owned' }
  | { readonly mode: 'declared'; readonly targets: readonly PluginNativeNetworkTarget[] };

export interface PluginNativeAuthority {
  readonly launchEnvironment: PluginNativeEnum<'launchEnvironment'>;
  readonly workingDirectory: PluginNativeEnum<'workingDirectory'>;
  readonly childProcesses: PluginNativeEnum<'childProcesses'>;
  readonly osInteractions: readonly PluginNativeEnum<'osInteractions'>[];
  readonly helperClasses: readonly PluginNativeEnum<'helperClasses'>[];
  readonly sourceUses: readonly PluginNativeSourceUse[];
  readonly writeUses: readonly PluginNativeWriteUse[];
  readonly network: PluginNativeNetwork;
  readonly listener: { readonly mode: 'none' } | PluginNativeListener;
  readonly output: {
    readonly stdout: PluginNativeEnum<'outputRoute'>;
    readonly stderr: PluginNativeEnum<'outputRoute'>;
  };
  readonly sessionProtocol?: string;
  /** Of the service contract that the launched process serves. */
  readonly catalogueContractDigest?: string;
  readonly interactiveHelpers?: {
    readonly [
      Helper in (typeof PLUGIN_NATIVE_INTERACTIVE_HELPERS)[number]
    ]?: (typeof PLUGIN_NATIVE_INTERACTIVE_HELPER_MODES)[number];
  };
}

/** A row of "nativeProfiles". */
export interface PluginNativeProfile {
  readonly id: string;
  readonly platform: PluginNativeEnum<'platform'>;
  readonly surface: PluginNativeEnum<'surface'>;
  readonly authorityDigest: string;
  readonly profile: PluginNativeAuthority;
}

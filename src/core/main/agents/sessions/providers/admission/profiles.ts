/** The agent tools that Vorn can hold a session with, and the versions it knows. */

export interface AgentStructuredSessionProfile {
  readonly displayName: string;
  readonly protocol: 'claude' | 'codex' | 'acp';
  /** Tried with this transport. */
  readonly versions: readonly string[];
  /** Versions from the first up to, and without, the last. */
  readonly compatible: { readonly from: string; readonly below: string };
  /** What a turn may name before the tool has told its own. */
  readonly models: readonly string[];
  readonly efforts: readonly string[];
  readonly capabilities: {
    /** Takes the MCP servers that the person gave the attempt. */
    readonly mcpServerProjection: boolean;
  };
}

/**
 * Spread into each profile below, which copies the references and not the arrays. They are frozen
 * because one change would otherwise reach all the profiles.
 */
const OWN_CHOICE = { models: Object.freeze(['default']), efforts: Object.freeze([]) };

/**
 * The version text in a list has to match exactly to count as verified. A tool with an empty list
 * can be compatible at best.
 */
const PROFILES: ReadonlyMap<string, AgentStructuredSessionProfile> = new Map([
  [
    'claude',
    {
      displayName: 'Claude Code',
      protocol: 'claude',
      versions: ['2.1.358'],
      compatible: { from: '2.1.0', below: '3.0.0' },
      ...OWN_CHOICE,
      capabilities: { mcpServerProjection: true },
    },
  ],
  [
    'codex',
    {
      displayName: 'Codex',
      protocol: 'codex',
      versions: ['0.177.3'],
      compatible: { from: '0.150.0', below: '1.0.0' },
      ...OWN_CHOICE,
      capabilities: { mcpServerProjection: true },
    },
  ],
  [
    'copilot',
    {
      displayName: 'GitHub Copilot',
      protocol: 'acp',
      versions: ['1.0.102'],
      compatible: { from: '1.0.0', below: '2.0.0' },
      ...OWN_CHOICE,
      capabilities: { mcpServerProjection: false },
    },
  ],
  [
    'zuzu',
    {
      displayName: 'Zuzu',
      protocol: 'acp',
      versions: [],
      compatible: { from: '1.0.0', below: '2.0.0' },
      ...OWN_CHOICE,
      capabilities: { mcpServerProjection: false },
    },
  ],
]);

export function agentStructuredSessionProfile(providerId: string): AgentStructuredSessionProfile | undefined {
  return PROFILES.get(providerId);
}

/** Text around the three numbers does not count. */
const VERSION = /^[^\d]{0,64}(\d{1,9})\.(\d{1,9})\.(\d{1,9})(?!\d)/;

function components(version: unknown): number[] | null {
  // A prefix without digits is passed over, so "v2.1.358" gives 2, 1 and 358. A suffix is dropped,
  // so "3.0.0-beta" counts as 3.0.0. A part of more than nine digits makes the whole text no
  // version, rather than being cut short.
  const match = typeof version === 'string' ? VERSION.exec(version) : null;
  return match && match.slice(1, 4).map(Number);
}

/** Above zero when the left one is newer; null when either is no version. */
export function compareAgentCliVersions(left: unknown, right: unknown): number | null {
  const [one, other] = [components(left), components(right)];
  if (!one || !other) return null;
  // The first part that differs decides, compared as a number: 2.1.10 against 2.1.9 gives 0, 0, 1
  // and so 1, where a comparison of text would put 2.1.9 ahead. Equal versions leave nothing to
  // find and give 0.
  const difference = one.map((number, index) => number - other[index]!).find((each) => each !== 0);
  return difference ?? 0;
}

export function agentCliVersionSupport(
  { versions, compatible }: Pick<AgentStructuredSessionProfile, 'versions' | 'compatible'>,
  version: unknown,
): 'verified' | 'compatible' | null {
  if (typeof version !== 'string') return null;
  // Compared as text, so "v2.1.358" misses this and can only be found compatible by the range
  // below.
  if (versions.includes(version)) return 'verified';
  const [sinceFirst, toLast] = [
    compareAgentCliVersions(version, compatible.from),
    compareAgentCliVersions(version, compatible.below),
  ];
  // The lower bound is included and the upper one is not: with 0.150.0 and 1.0.0, version 0.150.0
  // passes and 1.0.0 does not. The null checks are needed because null >= 0 is true in JavaScript.
  return sinceFirst !== null && toLast !== null && sinceFirst >= 0 && toLast < 0 ? 'compatible' : null;
}

/**
 * The available flag tells the two shapes apart: a profile comes only with true, a reason only
 * with false.
 */
export type AgentSessionProfileResolution =
  | {
      readonly available: false;
      readonly reasonCode: 'structured_provider_unsupported' | 'structured_transport_version_unsupported';
      readonly profile: null;
    }
  | {
      readonly available: true;
      readonly reasonCode: null;
      readonly verified: boolean;
      readonly profile: AgentStructuredSessionProfile;
    };

export function resolveAgentStructuredSessionProfile(
  providerId: string,
  version: unknown,
): AgentSessionProfileResolution {
  const profile = agentStructuredSessionProfile(providerId);
  // Kept apart from the version's reason below, so that a caller can tell an unknown tool from a
  // known one in an unsupported version.
  if (!profile) return { available: false, reasonCode: 'structured_provider_unsupported', profile: null };
  const support = agentCliVersionSupport(profile, version);
  if (support === null)
    return { available: false, reasonCode: 'structured_transport_version_unsupported', profile: null };
  return { available: true, reasonCode: null, verified: support === 'verified', profile };
}

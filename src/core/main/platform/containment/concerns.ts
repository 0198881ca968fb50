/** Every way out of a sandbox that must be closed, and who closes it. */
export const CONTAINMENT_CONCERNS = [
  'filesystem-view',
  'network',
  'process-tree',
  'detached-processes',
  'resource-limits',
  'gateway-channel',
  'launch-environment',
  'descriptor-table',
] as const;

export type ContainmentConcern = (typeof CONTAINMENT_CONCERNS)[number];

/** What an operating system can hold. */
export const OS_HELD: readonly ContainmentConcern[] = [
  'filesystem-view',
  'network',
  'process-tree',
  'detached-processes',
  'resource-limits',
];

/** What it must hold for any launch. */
export const BACKEND_HELD: readonly ContainmentConcern[] = ['filesystem-view', 'network', 'process-tree'];

export type Enforcement = Readonly<Record<ContainmentConcern, 'operating-system' | 'host' | 'none'>>;

/** Who holds each concern in a launch whose backend proved some of them. */
export function enforcementOf(proven: ReadonlySet<ContainmentConcern>): Enforcement {
  const holder = (concern: ContainmentConcern): Enforcement[ContainmentConcern] => {
    if (!OS_HELD.includes(concern)) return 'host';
    return proven.has(concern) ? 'operating-system' : 'none';
  };
  const entries = CONTAINMENT_CONCERNS.map((concern) => [concern, holder(concern)] as const);
  return Object.freeze(Object.fromEntries(entries) as Enforcement);
}

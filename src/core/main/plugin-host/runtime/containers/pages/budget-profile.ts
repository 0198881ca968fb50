/**
 * Builds the limits for one platform and checks them before a caller gets them. The field lists
 * drive both the types and the runtime check, so a name added to one is required by both at once.
 * The builder merges the shared figures with what differs by platform and hands the result to the
 * checker, which also takes values of unknown shape. The checker copies the known fields one by
 * one, so its answer carries no others and is frozen at each level.
 */
const DOMAIN_FIELDS = ['cpuSoftPercent', 'cpuHardPercent', 'memorySoftMiB', 'memoryHardMiB'] as const;
const TIMING_FIELDS = ['profileVersion', 'sampleIntervalMs', 'warmUpMs', 'softWindowMs'] as const;
const RESPONSIVENESS_FIELDS = ['pingIntervalMs', 'deadlineMs', 'lagSoftMs'] as const;

/**
 * Needs a list declared `as const`; a plain `string[]` would widen the keys to any string.
 */
type Figures<Names extends readonly string[]> = Readonly<Record<Names[number], number>>;
type Members = Readonly<Record<string, unknown>>;

/** Processor time counts in percent of one core. */
export type PluginContainerDomainBudget = Figures<typeof DOMAIN_FIELDS>;

/** What the admission and the watchdog judge containers by on one platform. */
export interface PluginContainerBudgetProfile extends Figures<typeof TIMING_FIELDS> {
  readonly platform: string;
  /** Whether the figures were measured on this platform. */
  readonly ratified: boolean;
  readonly testMachineClass?: string;
  readonly notRatifiedReason?: string;
  readonly responsiveness: Figures<typeof RESPONSIVENESS_FIELDS>;
  readonly coldStartMs: number | null;
  readonly domains: Readonly<Record<'product' | 'package', PluginContainerDomainBudget>>;
}

/** An idle container has some 22 MiB of its own; one that eats memory gains up to 300 MiB a second. */
const DOMAIN_BUDGET = { cpuSoftPercent: 60, cpuHardPercent: 90, memorySoftMiB: 512, memoryHardMiB: 1024 };

/**
 * Both domains point to the same object here; the checker gives each its own frozen copy.
 */
const FIGURES = {
  profileVersion: 1,
  // Half a heartbeat, so that a quiet container wakes the host for both at once.
  sampleIntervalMs: 2_500,
  warmUpMs: 2_000,
  softWindowMs: 10_000,
  responsiveness: { pingIntervalMs: 10_000, deadlineMs: 15_000, lagSoftMs: 1_000 },
  domains: { product: DOMAIN_BUDGET, package: DOMAIN_BUDGET },
};

/**
 * Any name but exactly `linux` gets the same figures, yet unratified and with a null cold start.
 */
export function pluginContainerBudgetProfile(platform: string): PluginContainerBudgetProfile {
  const standing =
    platform === 'linux'
      ? { ratified: true, testMachineClass: 'Debian 12, 8 cores, Chromium 150', coldStartMs: 1_200 }
      : { ratified: false, notRatifiedReason: 'The figures were measured on Linux only', coldStartMs: null };
  return checkPluginContainerBudgetProfile(platform, { ...FIGURES, ...standing });
}

/** Answers a frozen copy, or throws for the first field that is wrong. */
export function checkPluginContainerBudgetProfile(platform: string, value: unknown): PluginContainerBudgetProfile {
  const name = `plugin container budget ${platform}`;
  // A value that is no object counts as an empty one, so null for `linux` fails with `plugin
  // container budget linux.profileVersion is invalid`.
  const profile = membersOf(value);
  const { coldStartMs, ratified, testMachineClass, notRatifiedReason } = profile;
  const timing = positiveFields(name, profile, TIMING_FIELDS);
  const responsiveness = positiveFields(`${name}.responsiveness`, profile['responsiveness'], RESPONSIVENESS_FIELDS);
  // Null means that there is no figure; a missing field is undefined and fails.
  if (coldStartMs !== null && !isPositive(coldStartMs)) throw new Error(`${name}.coldStartMs is invalid`);
  if (typeof ratified !== 'boolean') throw new Error(`${name}.ratified is invalid`);
  if (ratified && !isText(testMachineClass)) throw new Error(`${name}: a ratified profile names its test machine`);
  if (!ratified && !isText(notRatifiedReason)) throw new Error(`${name}: an unratified profile says why`);
  const domains = membersOf(profile['domains']);
  return Object.freeze({
    platform,
    ...timing,
    ratified,
    ...(isText(testMachineClass) ? { testMachineClass } : {}),
    ...(isText(notRatifiedReason) ? { notRatifiedReason } : {}),
    responsiveness,
    coldStartMs,
    domains: Object.freeze({
      product: checkDomain(`${name}.product`, domains['product']),
      package: checkDomain(`${name}.package`, domains['package']),
    }),
  });
}

function checkDomain(name: string, value: unknown): PluginContainerDomainBudget {
  // The fields are proven to be numbers first, so the comparison below can't meet undefined or
  // NaN. Equal thresholds fail too: 60 and 90 pass, 90 and 90 throw.
  const budget = positiveFields(name, value, DOMAIN_FIELDS);
  if (budget.cpuSoftPercent >= budget.cpuHardPercent || budget.memorySoftMiB >= budget.memoryHardMiB)
    throw new Error(`${name}: a soft threshold must be below its hard one`);
  return budget;
}

function positiveFields<Names extends readonly string[]>(name: string, value: unknown, fields: Names): Figures<Names> {
  const members = membersOf(value);
  // Goes by the order of the list, so with several wrong fields the error names the earliest.
  // Zero, NaN and Infinity are wrong as well.
  const wrong = fields.find((field) => !isPositive(members[field]));
  if (wrong !== undefined) throw new Error(`${name}.${wrong} is invalid`);
  return Object.freeze(Object.fromEntries(fields.map((field) => [field, members[field]]))) as Figures<Names>;
}

function membersOf(value: unknown): Members {
  return typeof value === 'object' && value !== null ? (value as Members) : {};
}

function isPositive(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0;
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

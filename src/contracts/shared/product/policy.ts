/** What a product settles for the core beside its plugins. The core runs under the shared record when it gets none. */

type Scalars = Readonly<Record<string, string | number | boolean>>;

/** A machine secret that the product has reviewed and allows to one of its project packages. */
export interface InfrastructureCredential {
  /** The plugin's. */
  readonly id: string;
  /** Members that the declared slot must have, with these values. */
  readonly slot: Scalars & { readonly id: string };
  readonly machineSettings: readonly string[];
  /** Members that one of the package's host descriptors must have. */
  readonly descriptor: Scalars;
}

/** A plugin package that was merged into another, and takes its settings and secrets along. */
export interface PluginPackageFold {
  /** The package that is no more. */
  readonly removed: string;
  /** The package that took it over. */
  readonly into: string;
  /** Where the removed package kept its secrets, and under which names. */
  readonly secretScope: 'machine' | 'project';
  readonly secretNamespaces: readonly string[];
}

/** The native profiles that only one reviewed form may start: an attempt's gateway, a usage reader, the agent runtime. */
export const AUTHORITY_PIN_NAMES = Object.freeze([
  'ATTEMPT_GATEWAY_AUTHORITY_DIGESTS',
  'CODEX_USAGE_AUTHORITY_DIGESTS',
  'MANAGED_OPENCODE_AUTHORITY_DIGESTS',
] as const);
export type AuthorityPinName = (typeof AUTHORITY_PIN_NAMES)[number];
/** By name and platform. */
export type AuthorityPins = Readonly<Partial<Record<AuthorityPinName, Readonly<Record<string, string>>>>>;

export interface ProductPolicy {
  /** What a window's plugin runtime serves beyond its base methods. */
  readonly hostFacets: readonly string[];
  readonly authorityPins: AuthorityPins;
  readonly infrastructureCredentials: readonly InfrastructureCredential[];
  /** Names of services that only the product's packages may provide or require. */
  readonly legacyServiceAliases: readonly string[];
  readonly packageFolds: readonly PluginPackageFold[];
  /** The order of the icons on each side until a person has arranged them. */
  readonly panels: { readonly panelOrder: readonly string[]; readonly leftPanelOrder: readonly string[] };
}

export const PRODUCT_POLICY: ProductPolicy = Object.freeze({
  hostFacets: Object.freeze([]),
  authorityPins: Object.freeze({}),
  infrastructureCredentials: Object.freeze([]),
  legacyServiceAliases: Object.freeze([]),
  packageFolds: Object.freeze([]),
  panels: Object.freeze({
    panelOrder: Object.freeze([]),
    leftPanelOrder: Object.freeze([
      'workbench:explorer',
      'workbench:run-and-debug',
      'workbench:testing',
      'workbench:references',
    ]),
  }),
});

export const PRODUCT_PANEL_DEFAULTS = PRODUCT_POLICY.panels;

/** Undefined refuses whatever must be pinned. */
export function authorityPin(
  policy: Partial<Pick<ProductPolicy, 'authorityPins'>> | undefined,
  name: AuthorityPinName,
  platform: string,
): string | undefined {
  const pins = (policy ?? PRODUCT_POLICY).authorityPins?.[name];
  return pins && Object.hasOwn(pins, platform) ? pins[platform] : undefined;
}

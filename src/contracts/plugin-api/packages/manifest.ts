/**
 * "plugin.json" as it is once `validatePluginManifest` has passed it. A block typed `PluginManifestRecord` gets its
 * own type together with its rule.
 */
import type { PluginAgentTaskAccess } from '../agents/tasks/consent.ts';
import type { LocalizedText } from '../../shared/i18n/localized-text.ts';
import type { PluginAgentContribution, PluginAgentRequirement } from '../agents/declarations.ts';
import type { PluginPermissionScopes } from '../http/scopes.ts';
import type { PluginNativeOperations } from '../native/operations/vocabulary.ts';
import type { PluginNativeProfile } from '../native/profile-vocabulary.ts';
import type { PluginSidecar } from '../sidecars/declarations.ts';
import type { PluginBackgroundTask } from '../schedules/tasks.ts';
import type { PluginSecretSlot } from '../secrets/slots.ts';
import type { PluginServiceEffectBinding } from '../services/delegation-declarations.ts';
import type { PluginActivityAction, PluginToolbarButton } from './contributions/buttons.ts';
import type { PluginSettingDeclaration } from './contributions/settings.ts';
import type { PluginDependencies } from './dependencies/block.ts';
import type { ActionSlotClass } from '../contracts/action-slots.ts';
import type { PluginCapability } from './capabilities.ts';
import type { PluginDataSchema } from './data-schema.ts';
import type { PluginViewDeclaration, PluginDeclaredPanel } from '../views/declarations.ts';
import type { PluginFileHandlerDeclaration, PluginNotebookDeclaration } from './contributions/file-types.ts';
import type { PluginMarkdownContribution } from './contributions/markdown.ts';
import type { PluginMarkdownRequirementDeclaration } from '../views/markdown/requirements.ts';
import type { PluginTerminalAdvisorDeclaration } from './contributions/terminal-advisors.ts';
import type { PluginTitleBarItem, PluginStatusItem } from './contributions/bar-items.ts';
import type { PluginMenuDeclaration } from './contributions/menus.ts';
import type { PluginKeybindingDeclaration } from './contributions/keybindings.ts';
import type { PluginSnippetGroupDeclaration } from './contributions/snippets.ts';
import type { PluginLanguageDeclaration } from './contributions/languages.ts';
import type { PluginVisualDeclaration } from '../views/visuals/declarations.ts';
import type { TerminalLocationContribution } from '../views/terminal-locations.ts';
import type { PluginLanguageServerDeclaration, PluginDebugAdapterDeclaration } from './contributions/servers.ts';
import type { PluginManifestRecord } from './manifest-reading.ts';

export const PLUGIN_SCHEMA_FIELD = 'dataSchema';
export const PLUGIN_SCHEMA_FIRST_VERSION = 1;

/**
 * Holds the same names as the members of `PluginContributions`, but no type ties the two together,
 * so a new kind has to be added to both. Validation refuses unknown kinds by what its rules name,
 * not by this list. `as const` keeps the literal names for the union below, and the freeze guards
 * the array at run time.
 */
export const PLUGIN_CONTRIBUTION_FIELDS = Object.freeze([
  'commands',
  'views',
  'sidePanels',
  'toolbar',
  'titleBar',
  'statusBar',
  'activityActions',
  'menus',
  'keybindings',
  'snippets',
  'themes',
  'languages',
  'settings',
  'locales',
  'visuals',
  'fileHandlers',
  'notebooks',
  'markdown',
  'markdownRequirements',
  'terminalAdvisors',
  'terminalLocations',
  'backgroundTasks',
  'agentContributions',
  'agentRequirements',
  'agentTaskAccess',
  'languageServers',
  'debugAdapters',
] as const);
export type PluginContributionKind = (typeof PLUGIN_CONTRIBUTION_FIELDS)[number];

/** The layer in which something of a plugin is kept. */
export type PluginDataScope = 'project' | 'machine';

/**
 * The type checks nothing at run time: `validatePluginManifest` answers an issue or null and does
 * not narrow its argument. Only id, name, version, api and main are required, so readers have to
 * allow for the absence of everything else. Members unknown to this type may still be present,
 * since validation lets other tools' top-level fields be.
 */
export interface PluginManifest {
  readonly id: string;
  /**
   * May refer to a catalogue key instead of holding text. `projectPluginManifestText` turns such a
   * reference into one text per language, and a literal reference into its plain text.
   */
  readonly name: LocalizedText;
  readonly description?: LocalizedText;
  readonly group?: LocalizedText;
  readonly author?: string;
  readonly publisher?: string;
  readonly version: string;
  /**
   * A number in the JSON as well: "3" in quotes is refused.
   */
  readonly api: number;
  readonly main: string;
  readonly engines?: { readonly vorn?: string; readonly sdk?: string };
  readonly activationEvents?: readonly string[];
  readonly capabilities?: readonly PluginCapability[];
  readonly optionalCapabilities?: readonly PluginCapability[];
  readonly permissionScopes?: PluginPermissionScopes;
  readonly readPaths?: readonly string[];
  /**
   * A bare string is shorthand. `pluginWritePathEntry` expands "notes" to { path: 'notes', kind:
   * 'directory', scope: 'project' }, so a single file or a machine-wide path needs the long form.
   */
  readonly writePaths?: readonly (string | PluginWritePathDeclaration)[];
  /**
   * `pluginMachineScopeIssue` admits 'machine' for the product tier alone.
   */
  readonly dataScope?: PluginDataScope;
  /**
   * A slot of machine scope is admitted only for the product tier, and there only if it matches a
   * reviewed credential.
   */
  readonly secretSlots?: readonly PluginSecretSlot[];
  /**
   * A list with entries also requires the "http" capability, and no two entries may have the same
   * identity.
   */
  readonly privateHttp?: readonly PluginPrivateHttpTarget[];
  /**
   * Leaving it out is the only alternative to 'dedicated'; any other value is refused.
   */
  readonly processIsolation?: 'dedicated';
  /** Feature id → module path. */
  readonly featureEntries?: Readonly<Record<string, string>>;
  readonly workerEntries?: readonly string[];
  readonly hostCodecs?: readonly PluginHostCodec[];
  /**
   * One of these rows has to match the descriptor of a reviewed credential before a machine-wide
   * secret slot passes.
   */
  readonly hostDescriptors?: readonly PluginHostDescriptor[];
  readonly dataSchema?: PluginDataSchema;
  /** Asset id → package path. */
  readonly assets?: Readonly<Record<string, string>>;
  /**
   * The last resort when a text is looked up for a language; without it the application's fallback
   * language takes that place.
   */
  readonly defaultLocale?: string;
  readonly build?: { readonly visualScripts?: readonly string[]; readonly packageData?: readonly string[] };
  readonly dependencies?: PluginDependencies;
  readonly services?: {
    readonly provides?: readonly PluginProvidedService[];
    readonly requires?: readonly PluginRequiredService[];
  };
  readonly sidecars?: readonly PluginSidecar[];
  readonly nativeProfiles?: readonly PluginNativeProfile[];
  readonly nativeOperations?: PluginNativeOperations;
  /**
   * Stricter than the top level: one unknown kind in here refuses the whole manifest.
   */
  readonly contributes?: PluginContributions;
}

/**
 * Most kinds are lists of rows, but `locales`, `markdown` and `agentTaskAccess` are single blocks,
 * so code that walks all kinds can't assume an array.
 */
export interface PluginContributions {
  readonly commands?: readonly PluginCommandDeclaration[];
  readonly views?: readonly PluginViewDeclaration[];
  readonly sidePanels?: readonly PluginDeclaredPanel[];
  readonly toolbar?: readonly PluginToolbarButton[];
  readonly titleBar?: readonly PluginTitleBarItem[];
  readonly statusBar?: readonly PluginStatusItem[];
  readonly activityActions?: readonly PluginActivityAction[];
  readonly menus?: readonly PluginMenuDeclaration[];
  readonly keybindings?: readonly PluginKeybindingDeclaration[];
  readonly snippets?: readonly PluginSnippetGroupDeclaration[];
  /**
   * Rows without a type of their own: each member is `unknown` and has to be checked before use.
   */
  readonly themes?: readonly PluginManifestRecord[];
  readonly languages?: readonly PluginLanguageDeclaration[];
  /**
   * Rows with the scope 'machine' are refused outside the product tier.
   */
  readonly settings?: readonly PluginSettingDeclaration[];
  /** Locale tag → path of its catalogue. */
  readonly locales?: Readonly<Record<string, string>>;
  readonly visuals?: readonly PluginVisualDeclaration[];
  readonly fileHandlers?: readonly PluginFileHandlerDeclaration[];
  readonly notebooks?: readonly PluginNotebookDeclaration[];
  readonly markdown?: PluginMarkdownContribution;
  readonly markdownRequirements?: readonly PluginMarkdownRequirementDeclaration[];
  readonly terminalAdvisors?: readonly PluginTerminalAdvisorDeclaration[];
  readonly terminalLocations?: readonly TerminalLocationContribution[];
  /**
   * Here the scope that counts as machine-wide is 'profile', and the list rules refuse such a task
   * even for the product tier.
   */
  readonly backgroundTasks?: readonly PluginBackgroundTask[];
  readonly agentContributions?: readonly PluginAgentContribution[];
  readonly agentRequirements?: readonly PluginAgentRequirement[];
  readonly agentTaskAccess?: PluginAgentTaskAccess;
  readonly languageServers?: readonly PluginLanguageServerDeclaration[];
  readonly debugAdapters?: readonly PluginDebugAdapterDeclaration[];
}

export interface PluginCommandDeclaration {
  readonly id: string;
  readonly title: LocalizedText;
  readonly actionSlots?: readonly ActionSlotClass[];
}

/**
 * The long form of a write path. `kind` must be given here, whereas the bare string implies a
 * directory.
 */
export interface PluginWritePathDeclaration {
  readonly path: string;
  readonly kind: 'file' | 'directory';
  /**
   * Counts as 'project' when left out.
   */
  readonly scope?: PluginDataScope;
}

export interface PluginPrivateHttpTarget {
  readonly protocol: 'http:' | 'https:';
  readonly hostname: string;
  /**
   * Either a single port or a span given by its two ends; tell them apart by `typeof` before use.
   */
  readonly port: number | { readonly from: number; readonly to: number };
}

export interface PluginHostCodec {
  readonly id: string;
  readonly entry: string;
  readonly operations: readonly string[];
}

/**
 * `isReviewedInfrastructureSecret` compares these members by strict equality, so changing even one
 * of those that a credential lists costs the plugin its machine-wide slot.
 */
export interface PluginHostDescriptor {
  readonly id: string;
  readonly entry: string;
  readonly schema: string;
  readonly codecId: string;
}

export interface PluginProvidedService {
  readonly name: string;
  readonly version: number;
  readonly compatibleFrom?: number;
  readonly contractDigest?: string;
  /** One wire contract file for each version that a consumer may see. */
  readonly contracts?: readonly {
    /**
     * Versions belong to single contract files here, apart from the service's own `version` above.
     */
    readonly consumerVersion: number;
    readonly contract: string;
    readonly digest: string;
  }[];
  readonly effectBindings?: readonly PluginServiceEffectBinding[];
}

/**
 * Only the name is certain. Version bounds, provider and digest may each be missing, and the type
 * does not stop `version` and `minVersion` from appearing together.
 */
export interface PluginRequiredService {
  readonly id?: string;
  readonly name: string;
  readonly version?: number;
  readonly minVersion?: number;
  readonly selection?: 'single' | 'user' | 'all';
  readonly providerId?: string;
  readonly contractDigest?: string;
  readonly optional?: boolean;
  readonly delegatedEffects?: readonly string[];
}

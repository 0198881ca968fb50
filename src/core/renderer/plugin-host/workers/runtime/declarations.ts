/** What a worker is told at its start, and what it must have registered by the end of it. */
import { declaredSettings, readPluginSettingValue } from '#contracts/plugin-api/packages/contributions/settings.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { PLUGIN_HOST_VERSION } from '#contracts/plugin-api/workers/initialization.ts';
import type { PluginHostAvailability } from '#contracts/plugin-api/workers/methods/availability.ts';
import type { PluginWorkerInitOptions } from './contract.ts';

/**
 * The ids that a manifest declares, by kind. The worker is told the declared lists, while the
 * required one is what `pluginWorkerActivationIssue` can hold its registrations against.
 */
export interface PluginWorkerDeclarations {
  readonly declaredCommands: readonly string[];
  readonly declaredAgentContributions: readonly string[];
  readonly declaredBackgroundTasks: readonly string[];
  /** All but the actions, which the manifest describes whole. */
  readonly requiredAgentContributions: readonly string[];
}

export function pluginWorkerDeclarations({
  contributes,
}: Pick<PluginManifest, 'contributes'>): PluginWorkerDeclarations {
  // A manifest may leave out a whole section; the default turns that into an empty list.
  const ids = (rows: readonly { readonly id: string }[] = []): string[] => rows.map(({ id }) => id);
  const contributions = contributes?.agentContributions;
  return {
    declaredCommands: ids(contributes?.commands),
    declaredAgentContributions: ids(contributions),
    declaredBackgroundTasks: ids(contributes?.backgroundTasks),
    requiredAgentContributions: ids(contributions?.filter(({ kind }) => kind !== 'agent.action@1')),
  };
}

/** Unchecked: the runtime holds it against the contract. Only the container's loader names what the worker runs. */
export function pluginWorkerInitialization(options: PluginWorkerInitOptions, { served }: PluginHostAvailability) {
  const { plugin, language, locale, platform, settings, folders, homeDir, userDataDir, devicePixelRatio, theme } =
    options;
  // An absent list and an empty one end alike: the field is left out of the message.
  const { declaredAgentContributions: contributions = [], declaredBackgroundTasks: tasks = [] } = options;
  // Optional fields are spread in only when they hold something, so the message carries no
  // undefined members. The tests differ: an empty `folders` array is truthy and is still sent, a
  // `devicePixelRatio` of 0 is left out, and `theme` is dropped only for null or undefined. The
  // lists are copied, so the message shares no array with the options.
  return {
    protocol: 3,
    type: 'init',
    hostVersion: options.hostVersion ?? PLUGIN_HOST_VERSION,
    served: [...served],
    plugin: { id: plugin.id, version: plugin.version },
    source: '',
    commands: [...options.declaredCommands],
    ...(contributions.length > 0 && { agentContributions: [...contributions] }),
    ...(tasks.length > 0 && { backgroundTasks: [...tasks] }),
    ...(language && { language }),
    ...(locale && { locale }),
    ...(platform && { platform }),
    ...(settings && { settings }),
    ...(folders && { folders: [...folders] }),
    ...(homeDir && { homeDir }),
    ...(userDataDir && { userDataDir }),
    ...(options.hidden && { hidden: true }),
    ...(devicePixelRatio ? { devicePixelRatio } : {}),
    ...(theme != null && { theme }),
  };
}

/** Undeclared keys as they are stored, then every declared setting as its declaration reads it. */
export function workerSettingsSnapshot(
  manifest: Pick<PluginManifest, 'contributes'>,
  config: Readonly<Record<string, unknown>> | null | undefined,
): Record<string, unknown> {
  const settings = declaredSettings(manifest);
  const declared = new Set(settings.map(({ key }) => key));
  // With a config of `{ a: 1, b: 2 }` and declared settings `b` and `c`, the result has `a` as
  // stored, then `b` and `c` as `readPluginSettingValue` gives them. The raw value of a declared
  // key never gets through, and a null config leaves just the declared settings.
  return Object.fromEntries([
    ...Object.entries(config ?? {}).filter(([key]) => !declared.has(key)),
    ...settings.map((setting) => [setting.key, readPluginSettingValue(setting, config)]),
  ]);
}

/** Equal counts suffice: the runtime refuses an undeclared or repeated registration. */
export function pluginWorkerActivationIssue(
  commands: readonly string[],
  reportedCommands: number,
  requiredContributions: readonly string[],
  registeredContributions: Iterable<string>,
): Error | null {
  // Commands are checked first, so an error about them hides any missing contributions. With two
  // declared and one reported, activation has an issue.
  if (reportedCommands !== commands.length) {
    return new Error('Plugin did not register every command declared in plugin.json');
  }
  // Contributions are compared by id, not by count: registered ones that aren't required, such as
  // actions, must neither fail the check nor make up for a missing one.
  const registered = new Set(registeredContributions);
  const missing = requiredContributions.filter((id) => !registered.has(id));
  if (missing.length === 0) return null;
  return new Error(`Plugin did not register every AI contribution declared in plugin.json: ${missing.join(', ')}`);
}

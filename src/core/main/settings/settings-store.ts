import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { PluginPackageFold } from '#contracts/shared/product/policy.ts';
import type {
  PluginState,
  RejectedSettings,
  SettingKey,
  SettingOrigin,
  SettingsSnapshot,
} from '#contracts/shared/settings/snapshot.ts';
import { migrateKeybindingOverrides } from '#core/shared/settings/keybindings.ts';
import {
  machinePluginStates,
  pluginEnabledFromStates,
  type PluginMachineKeys,
  pluginState,
  pluginStateOf,
} from '#core/shared/settings/plugin-states.ts';
import {
  GRANT_KEYS,
  isSettingKey,
  SETTING_SCOPES,
  type SettingScope,
  settingWriteTarget,
  SHARED_KEYS,
} from '#core/shared/settings/scopes.ts';
import { errorCode, fileError } from '../filesystem/file-errors.ts';
import { observationTurn } from '../platform/paths/observations.ts';
import { WorkspaceBoundStore } from '../workspace/bound-store.ts';
import type { SettingsLayer } from './layer-filter.ts';
import { pluginStateFilesForUninstall } from './plugin-state-files.ts';
import { allowedRepositoryLayer, repositorySettingsPath } from './repository-settings.ts';
import type { SettingsRecord } from './settings-document.ts';
import { type SettingsChange, SettingsFileLayers } from './settings-file-layers.ts';
import { effectiveSettings, originsOf, type SettingsLayers } from './settings-merge.ts';

export interface SettingsStoreOptions {
  /** The person's own settings file. */
  readonly userFile: string;
  /** The file for a person's settings in one project, or without any. */
  readonly projectFile: (folder: string | null) => string;
  readonly initialFolder?: string | null;
  /** What the product, or this computer, has as default in place of the general one. */
  readonly defaults?: Partial<SettingsSnapshot>;
  readonly packageFolds?: readonly PluginPackageFold[];
}

/**
 * The host's one owner of settings. Each window sees the files of its own project over the person's
 * own; a change goes to the file where it takes effect. Every call reads the files, through a cache
 * that notices when one changed. Only the plugins' switches are kept, for one turn of the event loop.
 */
export class SettingsStore extends WorkspaceBoundStore {
  readonly userFile: string;
  readonly #projectFile: (folder: string | null) => string;
  readonly #defaults: Partial<SettingsSnapshot>;
  readonly #layers: SettingsFileLayers;
  readonly #listeners = new Set<() => void>();
  #machineKeys: PluginMachineKeys = () => 'all';
  /** The plugins' states by folder, as of one turn. */
  #pluginStates = { turn: -1, byFolder: new Map<string | null, SettingsSnapshot['plugins']>() };

  constructor(options: SettingsStoreOptions) {
    super(options.initialFolder ?? null);
    this.userFile = options.userFile;
    this.#projectFile = options.projectFile;
    this.#defaults = options.defaults ?? {};
    this.#layers = new SettingsFileLayers(options.packageFolds);
  }

  /** Which options of each plugin belong to the person; until told, all of them do. */
  usePluginMachineKeys(machineKeys: PluginMachineKeys): void {
    this.#machineKeys = machineKeys;
  }

  get activeWorkspace(): string | null {
    return this.activeFolder;
  }

  setActiveWorkspace(folder: string | null): void {
    this.activeFolder = folder;
  }

  get projectPath(): string {
    return this.projectFileFor(this.activeFolder);
  }

  projectFileFor(folder: string | null): string {
    return this.#projectFile(folder);
  }

  /** Every file whose content counts for a folder. */
  filesFor(folder: string | null): readonly string[] {
    return [this.userFile, ...(folder === null ? [] : [repositorySettingsPath(folder)]), this.projectFileFor(folder)];
  }

  get(): SettingsSnapshot {
    return this.getFor(this.activeFolder);
  }

  /** The settings of a folder other than the window's own. */
  getFor(folder: string | null): SettingsSnapshot {
    return effectiveSettings(this.#layersFor(folder), this.#defaults, this.#machineKeys);
  }

  /** What the person's file for one project states. Consents are read from it alone. */
  getProjectLayerFor(folder: string | null): SettingsLayer {
    return this.#layers.read(this.projectFileFor(folder), 'project');
  }

  settingOrigins(): Readonly<Record<SettingKey, SettingOrigin>> {
    return originsOf(this.#layersFor(this.activeFolder));
  }

  /** What the files of a folder state that can't be used, as of the last read. */
  rejectedFor(folder: string | null): readonly RejectedSettings[] {
    return this.filesFor(folder)
      .map((file) => ({ file, keys: this.#layers.rejectedKeys(file) }))
      .filter(({ keys }) => keys === null || keys.length > 0);
  }

  /** Called after every change that this process wrote. Answers the end of the subscription. */
  onWritten(listener: () => void): () => void {
    const subscription = (): void => listener();
    this.#listeners.add(subscription);
    return () => void this.#listeners.delete(subscription);
  }

  /**
   * Stores each value where it takes effect: in the project's file when the project or its repository
   * states the key already, else where such a key belongs. Nothing is written unless all of it can be.
   */
  set(patch: SettingsRecord): SettingsSnapshot {
    const { repository, project } = this.#layersFor(this.activeFolder);
    const parts: Record<SettingScope, Record<string, unknown>> = { machine: {}, project: {} };
    for (const [key, value] of Object.entries(patch)) {
      if (!isSettingKey(key) || SHARED_KEYS.has(key) || key === 'version' || value === undefined) continue;
      const isStatedAbove = repository[key] !== undefined || project[key] !== undefined;
      parts[isStatedAbove ? 'project' : settingWriteTarget(key)][key] = value;
    }
    const writes = [
      { file: this.userFile, scope: 'machine', part: parts.machine },
      { file: this.projectPath, scope: 'project', part: parts.project },
    ] as const;
    const needed = writes.filter(({ part }) => Object.keys(part).length > 0);
    if (needed.length > 1) needed.forEach(({ file, scope, part }) => this.#layers.assertWritable(file, scope, part));
    for (const { file, scope, part } of needed) this.#write(file, scope, part);
    return this.get();
  }

  /** Takes a whole snapshot, but stores only what differs, so that defaults stay defaults. */
  setAll(settings: SettingsRecord): SettingsSnapshot {
    const current: SettingsRecord = { ...this.get() };
    return this.set(
      Object.fromEntries(Object.entries(settings).filter(([key, value]) => !isDeepStrictEqual(value, current[key]))),
    );
  }

  /** Changes the person's own file by what it states at that moment, so that no other process loses its change. */
  changePersonal(change: SettingsChange): void {
    this.#write(this.userFile, 'machine', change);
  }

  /** Stores the keys that a project may state in one project's file, whichever is open. */
  setProjectFor(folder: string | null, patch: SettingsRecord): void {
    const part = Object.entries(patch).filter(
      ([key]) => isSettingKey(key) && SETTING_SCOPES[key] === 'project' && !SHARED_KEYS.has(key),
    );
    if (part.length > 0) this.#write(this.projectFileFor(folder), 'project', Object.fromEntries(part));
  }

  /** Makes the project's value the person's own for all projects. Permissions stay where they were given. */
  promoteToMachine(key: string): SettingsSnapshot {
    if (!isSettingKey(key) || SHARED_KEYS.has(key)) return this.get();
    const { [key]: value, ...rest } = this.getProjectLayerFor(this.activeFolder);
    if (value === undefined) return this.get();
    if (GRANT_KEYS.has(key)) throw fileError('EINVAL', 'Invalid settings patch');
    this.#layers.assertWritable(this.projectPath, 'project', rest);
    this.#write(this.userFile, 'machine', { [key]: value });
    this.#write(this.projectPath, 'project', rest, true);
    return this.get();
  }

  /** The person's own settings file, made when there is none, so that a person can open it. */
  ensureUserFile(): string {
    return ensureFile(this.userFile);
  }

  /** The same for the project's settings file. */
  ensureProjectFile(): string {
    return ensureFile(this.projectPath);
  }

  /** Rewrites keybindings that older builds stored in another form. */
  migrateKeybindings(): void {
    const { changed } = migrateKeybindingOverrides(this.#layers.read(this.userFile, 'machine').keybindings);
    if (!changed) return;
    this.changePersonal((layer) => ({ keybindings: migrateKeybindingOverrides(layer.keybindings).keybindings }));
  }

  /** Stores one option of a plugin; absent takes it away. Whether the plugin runs stays as it is. */
  setPluginConfigKeyFor(
    folder: string | null,
    id: string,
    key: string,
    value: unknown,
    scope: SettingScope,
  ): SettingsSnapshot {
    const file = scope === 'machine' ? this.userFile : this.projectFileFor(folder);
    this.#changePlugin(file, scope, id, ({ enabled, config }) => pluginState(enabled, { ...config, [key]: value }));
    return this.get();
  }

  /** Throws what setting all these options would throw, without writing. */
  assertPluginConfigWritable(folder: string | null, id: string, values: SettingsRecord, scope: SettingScope): void {
    const file = scope === 'machine' ? this.userFile : this.projectFileFor(folder);
    const change = pluginChange(id, ({ enabled, config }) => pluginState(enabled, { ...config, ...values }));
    this.#layers.assertWritable(file, scope, change);
  }

  /** The options of a plugin that one of the person's own files states. */
  pluginConfigFor(folder: string | null, id: string, scope: SettingScope): PluginState['config'] {
    const file = scope === 'machine' ? this.userFile : this.projectFileFor(folder);
    return pluginStateOf(this.#layers.read(file, scope).plugins ?? {}, id)?.config ?? {};
  }

  /** Replaces them all in one write. */
  setPluginConfigFor(folder: string | null, id: string, config: PluginState['config'], scope: SettingScope): void {
    const file = scope === 'machine' ? this.userFile : this.projectFileFor(folder);
    this.#changePlugin(file, scope, id, ({ enabled }) => pluginState(enabled, config));
  }

  /** Switches a plugin on or off for the window's project. */
  setPluginEnabled(id: string, enabled: boolean): SettingsSnapshot {
    this.#changePlugin(this.projectPath, 'project', id, ({ config }) => ({ enabled, config }));
    return this.get();
  }

  /** Takes a removed plugin's switch and options out of the person's file and of every project's. */
  removePluginState(id: string): void {
    for (const { path: file, scope } of pluginStateFilesForUninstall(this.userFile, this.projectFileFor(null))) {
      if (!pluginStateOf(this.#layers.read(file, scope).plugins ?? {}, id)) continue;
      this.#write(file, scope, ({ plugins = {} }) => ({
        plugins: Object.fromEntries(Object.entries(plugins).filter(([other]) => other !== id)),
      }));
    }
  }

  /** The switches that somebody set, by plugin id. */
  pluginEnablementStates(): Readonly<Record<string, { readonly enabled: boolean }>> {
    const states = Object.entries(this.get().plugins).flatMap(([id, { enabled }]) =>
      enabled === undefined ? [] : [[id, { enabled }] as const],
    );
    return Object.fromEntries(states);
  }

  /**
   * Whether a plugin runs in the window's project. Where nobody chose, those of the product do. A plugin's work asks it
   * hundreds of times a second, and several times at each step.
   */
  pluginEnabled(id: string, builtin: boolean): boolean {
    return pluginEnabledFromStates(pluginStateOf(this.#pluginsThisTurn(), id)) ?? builtin;
  }

  /** Which file each option of a plugin comes from. */
  pluginConfigOrigins(id: string): Readonly<Record<string, Exclude<SettingOrigin, 'default'>>> {
    const { machine, repository, project } = this.#layersFor(this.activeFolder);
    const stated = [
      ['machine', machinePluginStates(machine.plugins ?? {}, this.#machineKeys)],
      ['repository', repository.plugins ?? {}],
      ['project', project.plugins ?? {}],
    ] as const;
    return Object.fromEntries(
      stated.flatMap(([origin, plugins]) =>
        Object.keys(pluginStateOf(plugins, id)?.config ?? {}).map((key) => [key, origin] as const),
      ),
    );
  }

  #pluginsThisTurn(): SettingsSnapshot['plugins'] {
    const turn = observationTurn();
    if (this.#pluginStates.turn !== turn) this.#pluginStates = { turn, byFolder: new Map() };
    const { byFolder } = this.#pluginStates;
    const folder = this.activeFolder;
    const known = byFolder.get(folder);
    if (known) return known;
    const { plugins } = this.getFor(folder);
    byFolder.set(folder, plugins);
    return plugins;
  }

  #layersFor(folder: string | null): SettingsLayers {
    return {
      machine: this.#layers.read(this.userFile, 'machine'),
      repository:
        folder === null
          ? {}
          : allowedRepositoryLayer(this.#layers.read(repositorySettingsPath(folder), 'project'), this.#machineKeys),
      project: this.getProjectLayerFor(folder),
    };
  }

  #changePlugin(file: string, scope: SettingScope, id: string, change: (state: PluginState) => PluginState): void {
    this.#write(file, scope, pluginChange(id, change));
  }

  #write(file: string, scope: SettingScope, change: SettingsChange, replace = false): void {
    this.#pluginStates.turn = -1;
    this.#layers.write(file, scope, change, { replace });
    for (const listener of this.#listeners) listener();
  }
}

function pluginChange(id: string, change: (state: PluginState) => PluginState): SettingsChange {
  return ({ plugins = {} }) => ({
    plugins: { ...plugins, [id]: change(pluginStateOf(plugins, id) ?? { config: {} }) },
  });
}

function ensureFile(file: string): string {
  mkdirSync(path.dirname(file), { recursive: true });
  try {
    writeFileSync(file, '{\n}\n', { flag: 'wx' });
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') throw error;
  }
  return file;
}

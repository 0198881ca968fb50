import { isMenuActionId, menuActionCommandId, type MenuAction } from '#core/shared/settings/commands.ts';
import { CommandRegistry, type CommandRegistration } from './command-registry.ts';
import { ContextKeyRegistry } from './context-keys.ts';

export const ACTIVE_TARGET_PRESENT = 'active-target-present';
export const ACTIVE_TARGET_FILE = 'active-target-file';
/** A file, or a configuration of a plugin that is edited under protection. */
export const ACTIVE_TARGET_DOCUMENT = 'active-target-document';

/** What a command acts on: the active tab. */
export interface CommandTarget {
  readonly kind: string;
}

export interface CommandRouterPorts<Target extends CommandTarget> {
  activeTarget(): Target | null | undefined;
  /** Runs work that nobody waits for, and reports its failure under the label. */
  runBackground(label: string, operation: () => Promise<unknown>): void;

  newFile(): void;
  togglePreview(): void;
  splitRight(): void;
  splitDown(): void;
  toggleTheme(): void;
  toggleSidebar(): void;

  openFile(): Promise<unknown>;
  openFolder(): Promise<unknown>;
  closeProject(): Promise<unknown>;
  openConfig(): Promise<unknown>;
  openProjectConfig(): Promise<unknown>;

  save(target: Target): void;
  saveAs(target: Target): void;
  closeTab(target: Target): void;
}

/** A command as the plugins' palette catalogue lists it. */
export interface PluginCommand {
  readonly id: string;
  readonly pluginId?: string | undefined;
  readonly when?: string | undefined;
  run(): void;
}

/**
 * The one way in which menus, keys and the palette run commands. `extraRoutes` are the commands that other parts of the
 * window implement, by menu action.
 */
export class CommandRouter<Target extends CommandTarget> {
  readonly contextKeys = new ContextKeyRegistry();
  readonly registry = new CommandRegistry(this.contextKeys);
  readonly #ports: CommandRouterPorts<Target>;

  constructor(
    ports: CommandRouterPorts<Target>,
    extraRoutes: { readonly [Action in MenuAction]?: (() => void) | undefined } = {},
  ) {
    this.#ports = ports;
    for (const key of [ACTIVE_TARGET_PRESENT, ACTIVE_TARGET_FILE, ACTIVE_TARGET_DOCUMENT])
      this.contextKeys.declare(key);
    this.refreshCommandContext();
    for (const [action, run] of Object.entries(extraRoutes)) {
      if (run && isMenuActionId(action)) this.addRoute(action, run);
    }
    this.#registerBuiltins();
  }

  /** Offers a further command of the window's own. */
  addRoute(action: MenuAction, run: () => void): void {
    this.#registerBuiltin(action, handled(run));
  }

  /** Note it before listing commands, and hand it back with the pick. */
  generation(): number {
    return this.contextKeys.generation;
  }

  /**
   * Runs a command, given by its id or as a menu action. Refused when the window has changed since `generation` was
   * noted. Answers whether the command applied.
   */
  dispatch(id: string, generation?: number): boolean {
    this.refreshCommandContext();
    if (this.contextKeys.disposed) return false;
    if (generation !== undefined && generation !== this.contextKeys.generation) return false;
    return this.registry.run(isMenuActionId(id) ? menuActionCommandId(id) : id);
  }

  /** Call it on every switch of the tab. */
  refreshCommandContext(): void {
    const kind = this.#ports.activeTarget()?.kind;
    this.contextKeys.set(ACTIVE_TARGET_PRESENT, kind !== undefined);
    this.contextKeys.set(ACTIVE_TARGET_FILE, kind === 'file');
    this.contextKeys.set(ACTIVE_TARGET_DOCUMENT, isDocument(kind));
  }

  /** Makes the plugins' commands exactly the given ones; answers false when `isCurrent` denied on the way. */
  syncPluginCommandRoutesSteps(
    commands: Iterable<PluginCommand>,
    isCurrent: () => boolean = () => true,
  ): Generator<undefined, boolean, void> {
    return this.registry.mirrorSteps(pluginRegistrations(commands), isCurrent);
  }

  dispose(): void {
    this.contextKeys.dispose();
  }

  #registerBuiltins(): void {
    const ports = this.#ports;
    const inBackground = (label: string, operation: () => Promise<unknown>) =>
      handled(() => ports.runBackground(label, operation));

    this.#registerBuiltin(
      'new-file',
      handled(() => ports.newFile()),
    );
    this.#registerBuiltin(
      'open-file',
      inBackground('open file dialog', () => ports.openFile()),
    );
    this.#registerBuiltin(
      'open-folder',
      inBackground('open folder dialog', () => ports.openFolder()),
    );
    this.#registerBuiltin(
      'close-project',
      inBackground('close project', () => ports.closeProject()),
    );
    this.#registerBuiltin(
      'save',
      this.#withTarget(isDocument, (target) => ports.save(target)),
      ACTIVE_TARGET_DOCUMENT,
    );
    this.#registerBuiltin(
      'save-as',
      this.#withTarget(isFile, (target) => ports.saveAs(target)),
      ACTIVE_TARGET_FILE,
    );
    this.#registerBuiltin(
      'close-tab',
      this.#withTarget(isAny, (target) => ports.closeTab(target)),
      ACTIVE_TARGET_PRESENT,
    );
    this.#registerBuiltin(
      'toggle-preview',
      handled(() => ports.togglePreview()),
    );
    this.#registerBuiltin(
      'split-right',
      handled(() => ports.splitRight()),
    );
    this.#registerBuiltin(
      'split-down',
      handled(() => ports.splitDown()),
    );
    this.#registerBuiltin(
      'open-config',
      inBackground('open settings file', () => ports.openConfig()),
    );
    this.#registerBuiltin(
      'open-project-config',
      inBackground('open project settings file', () => ports.openProjectConfig()),
    );
    this.#registerBuiltin(
      'toggle-theme',
      handled(() => ports.toggleTheme()),
    );
    this.#registerBuiltin(
      'toggle-sidebar',
      handled(() => ports.toggleSidebar()),
    );
  }

  #registerBuiltin(action: MenuAction, run: () => boolean, when?: string): void {
    this.registry.register({ id: menuActionCommandId(action), owner: 'builtin', when, run });
  }

  #withTarget(applies: (kind: string) => boolean, act: (target: Target) => void): () => boolean {
    return () => {
      const target = this.#ports.activeTarget();
      if (!target || !applies(target.kind)) return false;
      act(target);
      return true;
    };
  }
}

function handled(run: () => void): () => boolean {
  return () => {
    run();
    return true;
  };
}

function* pluginRegistrations(commands: Iterable<PluginCommand>): Generator<CommandRegistration, void, void> {
  for (const command of commands) {
    const { id, pluginId = 'plugin', when } = command;
    yield { id, owner: pluginId, when, run: handled(() => command.run()) };
  }
}

const isAny = (): boolean => true;
const isFile = (kind: string | undefined): boolean => kind === 'file';
const isDocument = (kind: string | undefined): boolean => kind === 'file' || kind === 'protected';

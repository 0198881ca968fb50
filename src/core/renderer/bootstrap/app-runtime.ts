import type { TitleBar } from '../ui/titlebar/title-bar.ts';
import type { WelcomeScreen } from '../ui/welcome/welcome-screen.ts';
import type { Tabs } from '../application/tabs/compose-tabs.ts';
import type { WindowLifecycleController } from '../application/lifecycle/window-close.ts';
import type { WindowPluginHost } from '../plugin-host/contract.ts';
import type { Commands } from './compose-commands.ts';
import type { Panels } from './compose-panels.ts';
import type { Status } from './compose-status.ts';

/** The finished parts of a window's workbench, through which they reach one another. */
export interface AppRuntime {
  readonly windowLifecycle: WindowLifecycleController;
  readonly tabs: Tabs;
  readonly docks: Panels;
  readonly status: Status;
  readonly titleBar: TitleBar;
  readonly welcome: WelcomeScreen;
  readonly commands: Commands;
  /** For the slot that is bound to it; read it from there. */
  readonly pluginHost: WindowPluginHost | undefined;
  /** Brings what depends on the open tabs up to date. */
  refresh(): void;
}

const APP_RUNTIME_KEYS: readonly (keyof AppRuntime)[] = [
  'windowLifecycle',
  'tabs',
  'docks',
  'status',
  'titleBar',
  'welcome',
  'commands',
  'refresh',
];

/** A part of the workbench was asked for before the workbench stood, or put together wrongly. */
export class AppRuntimeStateError extends Error {
  override readonly name = 'AppRuntimeStateError';
}

/** Holds the runtime of a window from the moment when it is complete. */
export interface AppRuntimeSlot {
  readonly current: AppRuntime | null;
  require(): AppRuntime;
  commit(candidate: AppRuntime): AppRuntime;
}

export function createAppRuntimeSlot(): AppRuntimeSlot {
  let runtime: AppRuntime | null = null;
  return {
    get current() {
      return runtime;
    },
    require() {
      if (!runtime) throw new AppRuntimeStateError('renderer runtime is not ready');
      return runtime;
    },
    commit(candidate) {
      if (runtime) throw new AppRuntimeStateError('renderer runtime was already committed');
      if (typeof candidate !== 'object' || candidate === null) {
        throw new AppRuntimeStateError('renderer runtime candidate must be an object');
      }
      const missing = APP_RUNTIME_KEYS.filter((key) => candidate[key] == null);
      if (missing.length > 0) throw new AppRuntimeStateError(`renderer runtime is incomplete: ${missing.join(', ')}`);
      runtime = Object.freeze({ ...candidate });
      return runtime;
    },
  };
}

/** Holds a value that is bound once, and that nobody gets any more after it was cleared. */
export interface RevocableValue<Value> {
  readonly current: Value | undefined;
  bind(value: Value | undefined): void;
  clear(): void;
}

export function createRevocableValue<Value>(): RevocableValue<Value> {
  let current: Value | undefined;
  let wasBound = false;
  return {
    get current() {
      return current;
    },
    bind(value) {
      if (wasBound) throw new AppRuntimeStateError('revocable value was already bound');
      wasBound = true;
      current = value;
    },
    clear: () => void (current = undefined),
  };
}

/** The one owner of listing packages. One observation runs at a time, and equal requests share it. */
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { ACTIVATION_FACTS_FENCED } from '../records.ts';
import type { KnownDescriptorPorts } from '../verdicts/known-descriptors.ts';
import { observeAdmitted, observeCatalogue } from './observations.ts';

type Progress = (entry: PluginPackageEntry) => void;
type Entries = readonly PluginPackageEntry[];

export interface PluginPackageListingPorts {
  /** Changes with the installed set, the workspace and every switch. */
  captureKey(): string;
  recoverInstallations(): unknown;
  builtinIds(): readonly string[] | Promise<readonly string[]>;
  userIds(): readonly string[] | Promise<readonly string[]>;
  reserved<Value>(candidates: readonly string[], task: () => Promise<Value>): Promise<Value>;
  prepublish(candidates: readonly string[], published: (id: string) => void): Promise<void>;
  /** Admits one package's code. */
  entry(id: string, builtin: boolean): PluginPackageEntry;
  /** Reads and stages one package's declaration: `entry` of the snapshots. */
  declaration(id: string, builtin: boolean): Promise<PluginPackageEntry>;
  revalidateProduct(): unknown;
  recoverCache(): unknown;
  recoverSchemas(manifests: readonly PluginManifest[]): unknown;
  admit(entries: Entries): Entries;
  readonly descriptors: Omit<KnownDescriptorPorts, 'manifest'>;
  hold(entries: Entries): Entries;
}

interface Flight {
  readonly key: string;
  readonly mode: 'admitted' | 'catalogue';
  readonly listeners: Set<Progress>;
  readonly result: Promise<Entries>;
  readonly settled: Promise<unknown>;
  /** Only its after-work still runs. */
  answered: boolean;
}

const MOVED_CATALOGUE_ATTEMPTS = 3;
const MOVED_CAPTURE_REFUSALS: readonly string[] = [ACTIVATION_FACTS_FENCED, 'plugin_declaration_stale'];

function hasMoved(error: unknown): boolean {
  return error instanceof Error && MOVED_CAPTURE_REFUSALS.includes(error.message);
}

export function pluginPackageListingCaptureKey(
  installationGeneration: number,
  workspace: string | null | undefined,
  states: Readonly<Record<string, { readonly enabled?: boolean | undefined }>>,
  defaultEnabled?: (id: string) => boolean,
): string {
  const flags = Object.keys(states)
    .sort()
    .map((id) => [id, states[id]?.enabled] as const)
    .filter(([id, enabled]) => enabled !== undefined && enabled !== defaultEnabled?.(id));
  return JSON.stringify([installationGeneration, workspace ?? null, flags]);
}

export class PluginPackageListing {
  readonly #ports: PluginPackageListingPorts;
  #pending: Flight | undefined;

  constructor(ports: PluginPackageListingPorts) {
    this.#ports = ports;
  }

  /** Publishes and admits the code of every package. */
  list(progress?: Progress): Promise<Entries> {
    return this.#request('admitted', progress);
  }

  /** The declarations of every package. Nothing in it allows code to run. */
  catalogue(progress?: Progress): Promise<Entries> {
    return this.#request('catalogue', progress);
  }

  /** A catalogue that `adopt` has accepted. One that raced a switch is read again. */
  adoptedCatalogue(adopt: (entries: Entries) => unknown, progress?: Progress): Promise<Entries> {
    return this.untilUnmoved(async () => {
      const entries = await this.catalogue(progress);
      await adopt(entries);
      return entries;
    }, MOVED_CATALOGUE_ATTEMPTS);
  }

  /** Reads again what raced a switch. A refusal that no switch explains is final. */
  async untilUnmoved<Value>(read: () => Promise<Value>, attempts = Infinity): Promise<Value> {
    for (let attempt = 1; ; attempt += 1) {
      const key = this.#ports.captureKey();
      try {
        return await read();
      } catch (error) {
        if (!hasMoved(error) || attempt >= attempts || this.#ports.captureKey() === key) throw error;
      }
    }
  }

  async afterPending<Value>(task: () => Value | Promise<Value>): Promise<Value> {
    if (this.#pending) await this.#pending.settled;
    return await task();
  }

  /** The same for a person's switch: a listing that fails because another switch has outrun it is nothing to this one. */
  async afterSwitches<Value>(task: () => Value | Promise<Value>): Promise<Value> {
    for (;;) {
      let hasBegun = false;
      const begin = (): Value | Promise<Value> => {
        hasBegun = true;
        return task();
      };
      try {
        return await this.afterPending(begin);
      } catch (error) {
        if (hasBegun || !hasMoved(error)) throw error;
      }
    }
  }

  /** Does not wait for the after-work of a catalogue. */
  async afterObservation<Value>(task: () => Value | Promise<Value>): Promise<Value> {
    if (this.#pending && !this.#pending.answered) await this.#pending.result;
    return await task();
  }

  async #request(mode: Flight['mode'], progress: Progress | undefined): Promise<Entries> {
    const key = this.#ports.captureKey();
    const previous = this.#pending;
    const isShared = previous?.key === key && previous.mode === mode && !previous.answered;
    const flight = isShared ? previous : this.#start(key, mode, previous);
    if (progress) flight.listeners.add(progress);
    return await flight.result;
  }

  #start(key: string, mode: Flight['mode'], previous: Flight | undefined): Flight {
    const listeners = new Set<Progress>();
    const send: Progress = (entry) => {
      for (const listener of listeners) {
        try {
          listener(mode === 'catalogue' ? structuredClone(entry) : entry);
        } catch {
          listeners.delete(listener);
        }
      }
    };
    let afterWork: (() => Promise<void>) | undefined;
    const observe = (): Promise<Entries> =>
      mode === 'catalogue'
        ? observeCatalogue(this.#ports, send, (work) => (afterWork = work))
        : observeAdmitted(this.#ports, send, () => listeners.size > 0);
    const drop = (): void => {
      if (this.#pending === flight) this.#pending = undefined;
    };
    const result = (previous ? previous.settled.then(observe, observe) : observe()).finally(() => {
      listeners.clear();
      flight.answered = true;
      if (!afterWork) drop();
    });
    const flight: Flight = { key, mode, listeners, result, settled: result.then(() => afterWork?.()), answered: false };
    flight.settled.then(drop, drop);
    this.#pending = flight;
    return flight;
  }
}

import type { ToolStatus } from '#contracts/shared/channels/platform.ts';
import { systemClock, type Clock } from '#core/shared/lifecycle/clock.ts';
import { TOOL_CACHE_MS } from '../limits.ts';
import { installRecipeFor, managersUsedOn, toolById } from './tool-table.ts';

export interface ToolServicePorts {
  /** Finds a program on the search path of the user's tools, or answers null. */
  readonly find: (program: string) => Promise<string | null>;
  readonly platform?: NodeJS.Platform;
  readonly clock?: Clock;
}

/** Tells whether a developer tool is installed, and how to install it. */
export class ToolService {
  readonly #find: ToolServicePorts['find'];
  readonly #platform: NodeJS.Platform;
  readonly #clock: Clock;
  readonly #found = new Map<string, { readonly at: number; readonly path: string }>();

  constructor({ find, platform = process.platform, clock = systemClock }: ToolServicePorts) {
    this.#find = find;
    this.#platform = platform;
    this.#clock = clock;
  }

  /** The program's path, or empty. An answer holds for some seconds, also when nothing was found. */
  async locate(program: string): Promise<string> {
    const known = this.#found.get(program);
    if (known && this.#clock.monotonic() - known.at < TOOL_CACHE_MS) return known.path;
    const path = (await this.#find(program).catch(() => null)) ?? '';
    this.#found.set(program, { at: this.#clock.monotonic(), path });
    return path;
  }

  /** The package managers that are present here. */
  async managers(): Promise<readonly string[]> {
    const present: string[] = [];
    for (const manager of managersUsedOn(this.#platform)) {
      if ((await this.locate(manager === 'xcode' ? 'xcode-select' : manager)) !== '') present.push(manager);
    }
    return present;
  }

  /** Null for a tool that isn't in the table. */
  async status(id: string, refresh = false): Promise<ToolStatus | null> {
    const tool = toolById(id);
    if (!tool) return null;
    if (refresh) this.forget();
    const path = await this.locate(tool.binary);
    const recipe = path === '' ? installRecipeFor(tool, this.#platform, await this.managers()) : undefined;
    const { name, docs } = tool;
    return { id, name, installed: path !== '', path, command: recipe?.command ?? '', docs };
  }

  forget(): void {
    this.#found.clear();
  }
}

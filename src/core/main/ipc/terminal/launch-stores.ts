import { randomUUID } from 'node:crypto';
import { sendEvent } from '#contracts/shared/channels/host.ts';
import { terminalChannels } from '#contracts/shared/channels/terminal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import type { LaunchRedemption, LaunchStore, PreparedLaunch } from '../../terminal/launch-contract.ts';
import { HOST_TERMINAL_LAUNCH_TTL_MS, MAX_HOST_TERMINAL_LAUNCHES } from './limits.ts';

export type HostLaunch = Required<Pick<PreparedLaunch, 'command' | 'args' | 'cwd'>>;

/** Launches that the host prepares for needs of its own, such as the question for a key's pass phrase. */
export class HostTerminalLaunches {
  readonly #clock: Clock;
  readonly #entries = new Map<string, { page: Page; launch: HostLaunch; expiresAt: number }>();

  constructor(clock = systemClock) {
    this.#clock = clock;
  }

  /** Answers a token that serves that page, once. */
  prepare(page: Page, { command, args, cwd }: HostLaunch): string {
    this.#dropExpired();
    for (const oldest of this.#entries.keys()) {
      if (this.#entries.size >= MAX_HOST_TERMINAL_LAUNCHES) this.#entries.delete(oldest);
    }
    const token = randomUUID();
    const launch = Object.freeze({ command, args: Object.freeze([...args]), cwd });
    this.#entries.set(token, { page, launch, expiresAt: this.#clock.now() + HOST_TERMINAL_LAUNCH_TTL_MS });
    return token;
  }

  consume(page: Page, token: string): HostLaunch | null {
    this.#dropExpired();
    const entry = this.#entries.get(token);
    if (entry?.page !== page) return null;
    this.#entries.delete(token);
    return entry.launch;
  }

  #dropExpired(): void {
    const now = this.#clock.now();
    for (const [token, { expiresAt }] of this.#entries) if (expiresAt <= now) this.#entries.delete(token);
  }
}

/** Where features that prepare launches meet the terminals that start them; neither has to load the other. */
export class TerminalLaunchStores {
  readonly #own: HostTerminalLaunches;
  readonly #stores = new Set<LaunchStore>();

  constructor(clock = systemClock) {
    this.#own = new HostTerminalLaunches(clock);
    this.register(({ page, runToken, pluginId }) =>
      pluginId === undefined ? this.#own.consume(page, runToken) : null,
    );
  }

  /** Answers the end of the registration. */
  register(store: LaunchStore): () => void {
    this.#stores.add(store);
    return () => void this.#stores.delete(store);
  }

  /** Asks the stores in turn. */
  async redeemLaunch(request: LaunchRedemption): Promise<PreparedLaunch | null> {
    for (const store of this.#stores) {
      const launch = await store(request);
      if (launch) return launch;
    }
    return null;
  }

  /** Has a window open a terminal for a program. Neither its command nor its folder reaches that window. */
  openHostTerminal(page: Page, launch: HostLaunch, title: string): void {
    sendEvent(page, terminalChannels.onHostTerminalLaunch, { runToken: this.#own.prepare(page, launch), title });
  }
}

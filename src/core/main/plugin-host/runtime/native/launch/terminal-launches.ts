import { randomUUID } from 'node:crypto';
import type { SignedTerminalLaunch } from '../../../../terminal/launch-contract.ts';
import { MAX_SIGNED_TERMINAL_LAUNCHES, SIGNED_TERMINAL_LAUNCH_TTL_MS } from '../limits.ts';

interface Entry {
  readonly ownerId: string;
  readonly pluginId: string;
  readonly launch: SignedTerminalLaunch;
  readonly expiry: NodeJS.Timeout;
}

/** Declared operations that wait for their terminal. One that nobody redeems gives its private files back. */
export class SignedTerminalLaunches {
  readonly #entries = new Map<string, Entry>();

  /** Answers a token that serves this window and this plugin, once. */
  prepare(ownerId: string, pluginId: string, launch: SignedTerminalLaunch): string {
    const [oldest] = this.#entries.keys();
    if (oldest && this.#entries.size >= MAX_SIGNED_TERMINAL_LAUNCHES) void this.#drop(oldest);
    const token = randomUUID();
    const expiry = setTimeout(() => void this.#drop(token), SIGNED_TERMINAL_LAUNCH_TTL_MS).unref();
    this.#entries.set(token, { ownerId, pluginId, launch, expiry });
    return token;
  }

  consume(token: string, ownerId: string, pluginId: string): SignedTerminalLaunch | null {
    const entry = this.#entries.get(token);
    if (entry?.ownerId !== ownerId || entry.pluginId !== pluginId) return null;
    clearTimeout(entry.expiry);
    this.#entries.delete(token);
    return entry.launch;
  }

  /** Those of a window, or only of one plugin in it. */
  async forgetOwner(ownerId: string, pluginId?: string): Promise<void> {
    const meant = [...this.#entries].filter(
      ([, one]) => one.ownerId === ownerId && one.pluginId === (pluginId ?? one.pluginId),
    );
    await Promise.all(meant.map(([token]) => this.#drop(token)));
  }

  async #drop(token: string): Promise<void> {
    const entry = this.#entries.get(token);
    const launch = entry && this.consume(token, entry.ownerId, entry.pluginId);
    await launch?.release().catch((error: unknown) => console.error('[process] private files of a launch stay', error));
  }
}

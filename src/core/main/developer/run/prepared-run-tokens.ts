import { randomUUID } from 'node:crypto';
import type { PreparedRun } from '#contracts/shared/developer/runs.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { workspaceKey } from '#core/shared/platform/workspace-identifier.ts';
import type { PlatformId } from '#core/shared/platform/workspace-path.ts';
import type { LaunchStore } from '../../terminal/launch-contract.ts';

/** A window redeems a token at once; this leaves room for a question or a slow machine in between. */
export const PREPARED_RUN_TTL_MS = 5 * 60_000;
/** More than the largest compound, or a task with all its dependencies, prepares at once. */
export const MAX_PREPARED_RUNS = 128;

export interface RunLaunch {
  readonly command: string;
  readonly args: readonly string[];
  readonly cwd: string;
  readonly env?: Readonly<Record<string, string>>;
}

/** Resolves the launch anew from the project; nothing when it can't be made any more. */
export type RebuildLaunch = (root: string) => RunLaunch | null | undefined | Promise<RunLaunch | null | undefined>;

export type PreparedRunAnswer = PreparedRun | { readonly ok: false; readonly failureCode: 'run_configuration_stale' };

/** They are asked inside the call of the window that stores or redeems. */
export interface PreparedRunPorts {
  /** The canonical form of a root that is open. */
  readonly workspaceRoot: (root: string) => string | null | undefined;
  /** Another object each time the root is attached. */
  readonly workspaceAttachment: (root: string) => object | null | undefined;
  readonly platform: PlatformId;
  readonly now: () => number;
}

interface Entry {
  readonly page: Page;
  readonly launch: RunLaunch;
  readonly workspaceRoot: string;
  readonly workspaceAttachment: object;
  readonly rebuild: RebuildLaunch;
  readonly expiresAt: number;
}

/**
 * Launches that the host resolved, under tokens. A token starts one process, once, for the page that prepared it, and
 * none after its launch or its workspace changed. Register `redeem` with `host.terminalLaunches`.
 */
export class PreparedRunTokenStore {
  readonly #ports: PreparedRunPorts;
  readonly #entries = new Map<string, Entry>();

  constructor(ports: PreparedRunPorts) {
    this.#ports = ports;
  }

  store(
    page: Page,
    label: string,
    workspaceRoot: string,
    workspaceAttachment: object | null | undefined,
    launch: RunLaunch,
    rebuild: RebuildLaunch,
  ): PreparedRunAnswer {
    if (!workspaceAttachment || this.#currentRoot({ workspaceRoot, workspaceAttachment }) === null) {
      return { ok: false, failureCode: 'run_configuration_stale' };
    }
    this.#dropExpired();
    for (const oldest of this.#entries.keys()) {
      if (this.#entries.size >= MAX_PREPARED_RUNS) this.#entries.delete(oldest);
    }
    const runToken = randomUUID();
    const { command, args, cwd, env } = launch;
    this.#entries.set(runToken, {
      page,
      launch: { command, args: [...args], cwd, env: { ...env } },
      workspaceRoot,
      workspaceAttachment,
      rebuild,
      expiresAt: this.#ports.now() + PREPARED_RUN_TTL_MS,
    });
    return { ok: true, label, commandPreview: command.split(/[/\\]/).at(-1) || command, args: [...args], runToken };
  }

  /** Never rejects. The first redemption by its own page spends the token, whatever it answers. */
  async consume(page: Page, runToken: string): Promise<RunLaunch | null> {
    const entry = this.#take(page, runToken);
    if (!entry) return null;
    try {
      const root = this.#currentRoot(entry);
      const launch = root === null ? null : await entry.rebuild(root);
      return launch && sameLaunch(launch, entry.launch) && this.#currentRoot(entry) !== null ? launch : null;
    } catch {
      return null;
    }
  }

  discard(page: Page, runToken: string): void {
    this.#take(page, runToken);
  }

  /** Forgets the tokens of a page, or all. */
  clear(page?: Page): void {
    for (const [token, entry] of this.#entries) if (!page || entry.page === page) this.#entries.delete(token);
  }

  /** A plugin's terminal gets none of these launches. */
  readonly redeem: LaunchStore = ({ page, runToken, pluginId }) =>
    pluginId === undefined ? this.consume(page, runToken) : null;

  #take(page: Page, runToken: string): Entry | null {
    this.#dropExpired();
    const entry = this.#entries.get(runToken);
    if (entry?.page !== page) return null;
    this.#entries.delete(runToken);
    return entry;
  }

  #currentRoot(prepared: Pick<Entry, 'workspaceRoot' | 'workspaceAttachment'>): string | null {
    const { workspaceRoot, workspaceAttachment, platform } = this.#ports;
    const root = workspaceRoot(prepared.workspaceRoot);
    if (!root || workspaceKey(root, platform) !== workspaceKey(prepared.workspaceRoot, platform)) return null;
    return workspaceAttachment(root) === prepared.workspaceAttachment ? root : null;
  }

  #dropExpired(): void {
    const now = this.#ports.now();
    for (const [token, { expiresAt }] of this.#entries) if (expiresAt <= now) this.#entries.delete(token);
  }
}

/** The order of the variables does not matter. */
export function sameLaunch(left: RunLaunch, right: RunLaunch): boolean {
  const variables = Object.entries(left.env ?? {});
  return (
    left.command === right.command &&
    left.cwd === right.cwd &&
    left.args.length === right.args.length &&
    left.args.every((argument, index) => argument === right.args[index]) &&
    variables.length === Object.keys(right.env ?? {}).length &&
    variables.every(([name, value]) => right.env?.[name] === value)
  );
}

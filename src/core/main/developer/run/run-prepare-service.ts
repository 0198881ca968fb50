/*
 * Answers what a project can run and turns a chosen run into a token that can later be exchanged
 * for its launch. Each public method that takes a requested root first maps it through the ports,
 * and an unknown root gets an empty or refused answer instead of an exception. `prepare` resolves
 * the request and stores the launch together with a way to resolve it again, which `consume`
 * relies on. The numbers of the script listings are kept per workspace and link `npmScripts` to
 * later requests for a script.
 */
import path from 'node:path';
import type { RunConfigurationCatalog } from '#contracts/shared/developer/run-configurations.ts';
import type {
  NpmScriptsListing,
  RunPrepareAnswer,
  RunPrepareRequest,
  RunProjectFacts,
} from '#contracts/shared/developer/runs.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { workspaceKey } from '#core/shared/platform/workspace-identifier.ts';
import { errorCode } from '../../filesystem/file-errors.ts';
import { type LaunchEnvironment, refused, type RunPreparePorts, type RunResolution } from './contract.ts';
import { languageRunFacts, projectFsFor } from './language-launch.ts';
import { discoverNpmScripts } from './npm-scripts.ts';
import { PreparedRunTokenStore, type RunLaunch } from './prepared-run-tokens.ts';
import { readRunConfigurations } from './run-configuration-reader.ts';
import { resolveConfigurationLaunch, resolveNpmLaunch, resolvePresetLaunch, runnerLauncher } from './run-launches.ts';

/** Tells one window what its projects can run, and keeps the launch of what it chooses under a token. */
export class RunPrepareService {
  readonly #page: Page;
  readonly #ports: RunPreparePorts;
  readonly #platform: NodeJS.Platform;
  readonly #tokens: PreparedRunTokenStore;
  /** Of the last listing of scripts, by workspace id. */
  readonly #generations = new Map<string, number>();

  constructor(page: Page, ports: RunPreparePorts) {
    // The platform and the clock have defaults, so a caller can set them; the token store gets the
    // same platform as the workspace keys.
    const { workspaceRoot, workspaceAttachment, platform = process.platform, now = Date.now } = ports;
    this.#page = page;
    this.#ports = ports;
    this.#platform = platform;
    this.#tokens = new PreparedRunTokenStore({ workspaceRoot, workspaceAttachment, platform, now });
  }

  async configurations(requestedRoot: string): Promise<RunConfigurationCatalog> {
    const root = this.#ports.workspaceRoot(requestedRoot);
    if (root === null) return { kind: 'absent' };
    const read = await readRunConfigurations(this.#within(root));
    if (read.kind !== 'ok') return read;
    // The map of full configurations is left behind on purpose, because it holds the values of the
    // variables and this answer goes to the window.
    const { digest, summaries, compounds } = read;
    // Spreading false adds nothing, so the catalog has no `compounds` key when there are none.
    return { kind: 'ok', digest, summaries, ...(compounds.length > 0 && { compounds }) };
  }

  facts(requestedRoot: string, file: string): RunProjectFacts {
    const root = this.#ports.workspaceRoot(requestedRoot);
    if (root === null) return { tsx: false, tsNode: false, nearestGoModuleDir: null };
    const project = projectFsFor(this.#ports, root);
    // The search goes from the file's folder outwards and stops at the first go.mod: for
    // cmd/x/a.go with modules in cmd and in the root, it is cmd.
    const module = project
      .ancestors(path.join(root, file.replaceAll('\\', '/')))
      .find((directory) => project.file(path.join(directory, 'go.mod')) !== null);
    // The empty string stands for a module in the root and null for no module at all, so callers
    // must not test this value for truth.
    return {
      tsx: runnerLauncher(project, 'tsx') !== null,
      tsNode: runnerLauncher(project, 'ts-node') !== null,
      nearestGoModuleDir: module === undefined ? null : project.relative(module),
      ...languageRunFacts(this.#ports, root, file),
    };
  }

  async npmScripts(requestedRoot: string): Promise<NpmScriptsListing> {
    const root = this.#ports.workspaceRoot(requestedRoot);
    if (root === null) return { kind: 'absent' };
    const workspaceId = workspaceKey(root, this.#platform);
    const generation = (this.#generations.get(workspaceId) ?? 0) + 1;
    // Stored before the listing is awaited, so two overlapping listings get different numbers. The
    // number rises even if the listing then fails.
    this.#generations.set(workspaceId, generation);
    return await discoverNpmScripts({ ...this.#within(root), workspaceId, generation });
  }

  /** Never rejects. */
  async prepare(request: RunPrepareRequest): Promise<RunPrepareAnswer> {
    const root = this.#ports.workspaceRoot(request.workspaceRoot);
    const attachment = root === null ? null : this.#ports.workspaceAttachment(root);
    // A root without an attachment is refused like an unknown one, since the token is stored with
    // both.
    if (root === null || attachment === null) return refused('run_configuration_invalid');
    try {
      const resolution = await this.#resolve(root, request);
      if (!resolution.ok) return resolution;
      // The launch is kept with a callback that resolves the same request once more. A request
      // that is by then refused gives null, so an edited file leaves no launch to hand out.
      return this.#tokens.store(this.#page, resolution.label, root, attachment, resolution.launch, async (current) => {
        const again = await this.#resolve(current, request);
        return again.ok ? again.launch : null;
      });
    } catch (error) {
      return refused(failureCodeOf(error));
    }
  }

  /** The launch of a token, once, and only while the project still resolves to it. */
  consume(runToken: string): Promise<RunLaunch | null> {
    return this.#tokens.consume(this.#page, runToken);
  }

  discard(runToken: string): void {
    this.#tokens.discard(this.#page, runToken);
  }

  /** The variables of a program of this root that names none of its own. */
  baseEnvironment(root: string): Promise<LaunchEnvironment> {
    return this.#ports.composeEnvironment({ workspaceRoot: root, envFile: null, explicitEnv: {} });
  }

  authorizedFile(target: string, root: string): string | null {
    return projectFsFor(this.#ports, root).file(target);
  }

  authorizedDirectory(target: string, root: string): string | null {
    return projectFsFor(this.#ports, root).directory(target);
  }

  /**
   * Ties the authorisation to one root, so the readers can't be given the root of one project and
   * the check of another.
   */
  #within(workspaceRoot: string) {
    return { workspaceRoot, authorize: (target: string) => this.#ports.authorizeWithin(target, workspaceRoot) };
  }

  #resolve(root: string, request: RunPrepareRequest): Promise<RunResolution> {
    if (request.kind === 'configuration') return resolveConfigurationLaunch(this.#ports, root, request);
    if (request.kind === 'preset') return resolvePresetLaunch(this.#ports, root, request.plan);
    // Without a listing in this service the number is -1, which makes any generation that
    // `npmScripts` gives out, from 1 up, count as stale.
    return resolveNpmLaunch(this.#ports, root, request, this.#generations.get(request.workspaceId) ?? -1);
  }
}

/**
 * Maps thrown errors to the codes that the window knows. Stale bindings and faulty env files are
 * expected and stay silent; anything else is logged first, because the general code that it gets
 * says nothing of the cause.
 */
function failureCodeOf(error: unknown): string {
  const code = errorCode(error) ?? '';
  if (code === 'VORN_ENV_STALE_BINDING' || code === 'VORN_ENV_UNKNOWN_BINDING') return 'environment_stale_binding';
  if (code.startsWith('VORN_ENV_FILE_')) return 'run_configuration_invalid';
  console.warn('[dev-run] a run could not be prepared:', error);
  return 'run_start_failed';
}

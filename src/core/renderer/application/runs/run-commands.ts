/*
 * Turns the choice of a file, a configuration, a compound or a package script into a request to
 * the run workflow. Each way first asks the host what there is, ends with a notice when nothing
 * can run, and ends silently when the person dismisses a picker. File and script runs share one
 * path for a toolchain that is not selected yet: the person is asked, and the environment is then
 * read again to see what came of it.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import {
  bindingRefOf,
  type DeveloperEnvironmentSnapshot,
  ENVIRONMENT_LANGUAGE_NAMES,
  type EnvironmentBindingRef,
  type EnvironmentLanguage,
} from '#contracts/shared/developer/environment.ts';
import { RUN_CONFIGURATION_RELATIVE_PATH } from '#contracts/shared/developer/run-limits.ts';
import type { LanguageRunMode } from '#contracts/shared/developer/runs.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { planRunPreset } from '../../model/developer/runs/run-preset.ts';
import { showQuickPick } from '../../ui/quick-pick/quick-pick.ts';
import { fileProblemMessage, runFailureMessage } from './run-messages.ts';
import type { AppRunWorkflow } from './run-workflow.ts';

/** The window's toolchains, as far as runs need them. */
export interface RunEnvironment {
  /**
   * Asked again after a pick, so its answer must by then show the new selection.
   */
  snapshotFor(root: string): Promise<DeveloperEnvironmentSnapshot>;
  /** Lets the person select a toolchain, and settles when they have or have not. */
  pick(root: string, language: EnvironmentLanguage): Promise<unknown>;
}

export interface RunCommandsPorts {
  readonly host: Pick<HostApi, 'devRunConfigurations' | 'devRunFacts' | 'devRunScripts'>;
  readonly workflow: AppRunWorkflow;
  readonly environment: RunEnvironment;
  readonly workspaceGeneration: () => number;
  readonly notify: (message: string, isError?: boolean) => void;
}

/** The ways in which a person chooses what to run. */
export class RunCommands {
  readonly #ports: RunCommandsPorts;

  constructor(ports: RunCommandsPorts) {
    this.#ports = ports;
  }

  /** Runs a file, given relative to its root, as its language does. */
  async runFile(workspaceRoot: string | undefined, activeFile: string | null): Promise<void> {
    const { host, environment, workflow, notify } = this.#ports;
    if (workspaceRoot === undefined || activeFile === null) return notify(t('run.failure.no-active-file'), true);
    // Read before the first await, here and in the other two ways: a picker can stay open for
    // long, and the request has to carry the generation in which it began.
    const workspaceGeneration = this.#ports.workspaceGeneration();
    const facts = await host.devRunFacts(workspaceRoot, activeFile);
    // Only a file with a PHP document root leaves a choice of mode; others run as a file without a
    // question. Null means that the picker was dismissed.
    const mode = typeof facts.phpDocroot === 'string' ? await pickPhpMode(activeFile, facts.phpDocroot) : 'file';
    if (mode === null) return undefined;
    const module = facts.nearestGoModuleDir;
    // No module gives an empty list; a module in "services/api" gives "services/api/go.mod".
    const goModFiles = module === null ? [] : [module === '' ? 'go.mod' : `${module}/go.mod`];
    // A function, because the plan depends on the snapshot and has to be made anew once a
    // toolchain is selected. Facts and mode are kept, so the person is not asked for the mode
    // twice.
    const planNow = async () => {
      const snapshot = await environment.snapshotFor(workspaceRoot);
      return planRunPreset({ activeFile, snapshot, mode, goModFiles, projectRunners: facts });
    };
    let plan = await planNow();
    // Picking a toolchain helps only against these reasons; others go straight to the notice
    // below. The second plan is final: if it is unavailable too, that is told and not asked about
    // again.
    if (plan.kind === 'unavailable' && plan.toolchain && plan.reason.endsWith('-not-selected')) {
      // Silent, since the person has already been told that nothing is selected.
      if (!(await this.#binding(workspaceRoot, plan.toolchain))) return undefined;
      plan = await planNow();
    }
    if (plan.kind === 'unavailable') return notify(runFailureMessage({ failureCode: plan.reason }), true);
    await workflow.runRequest({ kind: 'preset', workspaceRoot, workspaceGeneration, plan });
    return undefined;
  }

  async pickConfiguration(workspaceRoot: string): Promise<void> {
    const { host, workflow, notify } = this.#ports;
    const workspaceGeneration = this.#ports.workspaceGeneration();
    const catalog = await host.devRunConfigurations(workspaceRoot);
    const file = RUN_CONFIGURATION_RELATIVE_PATH;
    if (catalog.kind === 'invalid') return notify(fileProblemMessage(catalog.file, catalog.reason), true);
    if (catalog.kind === 'future-schema')
      return notify(t('run.futureSchema', { file, version: catalog.version }), true);
    // Not an error, unlike the cases above: the project simply has nothing to offer.
    if (catalog.kind === 'absent' || catalog.summaries.length === 0) return notify(t('run.noConfigurations', { file }));
    // Configurations and compounds share one list with the bare name as id; the lookup among the
    // compounds after the choice tells which kind it was.
    const row = (name: string, description: string) => ({ id: name, label: name, description });
    const chosen = await showQuickPick({
      placeholder: t('run.pickConfiguration'),
      items: [
        ...catalog.summaries.map(({ name, command, args }) => row(name, [command, ...args].join(' '))),
        ...(catalog.compounds ?? []).map(({ name, configurations }) => row(name, configurations.join(' + '))),
      ],
    });
    if (!chosen) return undefined;
    // The digest is that of the catalog the person chose from, not of one read later.
    const request = { workspaceRoot, workspaceGeneration, digest: catalog.digest };
    const compound = catalog.compounds?.find(({ name }) => name === chosen.id);
    if (compound) await workflow.runCompound(request, compound);
    else await workflow.runRequest({ ...request, kind: 'configuration', name: chosen.id });
    return undefined;
  }

  async pickScript(workspaceRoot: string): Promise<void> {
    const { host, workflow, notify } = this.#ports;
    const workspaceGeneration = this.#ports.workspaceGeneration();
    const listing = await host.devRunScripts(workspaceRoot);
    if (listing.kind === 'invalid') return notify(fileProblemMessage('package.json', listing.reason), true);
    if (listing.kind === 'absent') return notify(t('run.noScripts'));
    const { workspaceId, generation, packages } = listing.snapshot;
    // Packages can have scripts of the same name, so the id joins both: "test" in packages "a" and
    // "b" becomes "a:test" and "b:test". The package's name is shown only where there are several.
    // Each item carries its part of the request along, so nothing has to be looked up after the
    // choice.
    const items = packages.flatMap(({ packageId, name: group, digest, scripts }) =>
      scripts.map(({ name, commandPreview }) => ({
        id: `${packageId}:${name}`,
        label: name,
        description: packages.length > 1 ? `${group} · ${commandPreview}` : commandPreview,
        script: { packageId, scriptName: name, digest, workspaceId, generation },
      })),
    );
    // Packages may be listed without having any scripts, which would leave an empty picker.
    if (items.length === 0) return notify(t('run.noScripts'));
    const chosen = await showQuickPick({ placeholder: t('run.pickScript'), items });
    // The toolchain comes after the choice, so that someone who dismisses the list is not asked
    // for one.
    const bindingRef = chosen && (await this.#binding(workspaceRoot, 'node'));
    if (!chosen || !bindingRef) return undefined;
    await workflow.runRequest({ kind: 'npm-script', workspaceRoot, workspaceGeneration, bindingRef, ...chosen.script });
    return undefined;
  }

  /** Where nothing is selected the person is asked, and told when there still is nothing. */
  async #binding(root: string, language: EnvironmentLanguage): Promise<EnvironmentBindingRef | null> {
    const { environment, notify } = this.#ports;
    const selected = async () => bindingRefOf(await environment.snapshotFor(root), language);
    // What the pick itself answers is ignored; only a fresh snapshot decides whether there is a
    // selection now.
    const bindingRef = (await selected()) ?? (await environment.pick(root, language).then(selected));
    if (!bindingRef) notify(t('run.notSelected', { toolchain: ENVIRONMENT_LANGUAGE_NAMES[language] }), true);
    return bindingRef;
  }
}

async function pickPhpMode(file: string, docroot: string): Promise<LanguageRunMode | null> {
  const items = [
    { id: 'file', label: t('run.phpFile'), description: file },
    { id: 'php-server', label: t('run.phpServer'), description: docroot },
  ] as const;
  // The ids are the run modes themselves, so the chosen one is returned without a mapping.
  return (await showQuickPick({ placeholder: t('run.pickPhpMode'), items }))?.id ?? null;
}

/*
 * Finds the tasks of a project root, lets the person pick, run or configure them, and offers the
 * same service to launches through `port`. Each command reads the catalog afresh, and that read
 * already reports files with problems, so later steps stay silent when there are warnings. A
 * picked entry goes on to the service by its label, and a failure comes back as an error whose
 * message serves as a code for the translated reason. Tasks started here end in a notification,
 * while those started through `port` also pass the error on to the launch.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { TASKS_FILE_RELATIVE_PATH } from '#contracts/shared/developer/task-limits.ts';
import type { TaskCatalog, TaskDefinition, TaskEntry, TaskInput } from '#contracts/shared/developer/tasks.ts';
import { isMessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { EMPTY_TASKS_FILE } from '#core/shared/developer/tasks/task-document.ts';
import type { TaskPort } from '../../model/developer/task-port.ts';
import { joinMatcherPath } from '../../model/developer/tasks/line-matcher.ts';
import type { TaskService } from '../../model/developer/tasks/task-service.ts';
import { chooseDialog } from '../../ui/dialogs/choose-dialog.ts';
import { promptDialog } from '../../ui/dialogs/prompt-dialog.ts';
import { showQuickPick } from '../../ui/quick-pick/quick-pick.ts';
import { fileProblemMessage } from './run-messages.ts';

export interface TaskCommandsPorts {
  readonly host: Pick<
    HostApi,
    'devTasksCatalog' | 'devTasksConfigure' | 'readFileSnapshot' | 'createDir' | 'mutateFileResource'
  >;
  readonly service: TaskService;
  readonly openFile: (path: string) => Promise<unknown>;
  readonly showProblems: () => void;
  readonly notify: (message: string, isError?: boolean) => void;
}

/** Null when the person cancels. */
export async function askTaskInput(input: TaskInput): Promise<string | null> {
  const { id, type, description, default: preset, password, options } = input;
  // An empty description counts as none, so the question falls back to the id.
  const question = description || id;
  if (type === 'pickString') {
    const items = options.map(({ label, value }) => ({ id: value, label }));
    // The option's value travels as the item's id. `??` keeps an empty value as an answer, and
    // only a dismissed pick becomes null.
    return (await showQuickPick({ placeholder: question, items }))?.id ?? null;
  }
  const ok = (): string => t('tasks.inputAccept');
  return await promptDialog(() => question, { value: preset ?? '', password, allowEmpty: true, ok });
}

/** Says why a task did not run; of an invalid one, what is wrong with it. */
export function taskFailureMessage(label: string, failureCode: string | null, task?: TaskDefinition): string {
  // Faults stay empty when an invalid task has nothing but ignored fields; the reason then comes
  // from the code, and last from the general text.
  const faults = task?.isInvalid ? warningsOf(task) : '';
  return t('tasks.failed', {
    label,
    reason: faults || reasonOf(failureCode ?? '') || t('tasks.reason.task_start_failed'),
  });
}

/** The ways in which a person, or a configuration, reaches the project's tasks. */
export class TaskCommands {
  readonly #ports: TaskCommandsPorts;

  constructor(ports: TaskCommandsPorts) {
    this.#ports = ports;
  }

  /**
   * With no entries but some warnings nothing more is said, since the catalog read has told the
   * person why.
   */
  async pickAndRun(root: string, file: string | undefined): Promise<void> {
    const { entries, warnings } = await this.#catalog(root);
    if (entries.length > 0) await this.#run(root, await pickTask(t('tasks.pick'), entries), file);
    else if (warnings.length === 0) this.#ports.notify(t('tasks.none'));
  }

  /** The default build task starts without a question, unless a broken file may hide another. */
  async runBuild(root: string, file: string | undefined): Promise<void> {
    const { entries, warnings } = await this.#catalog(root);
    const builds = entries.filter(({ task }) => task.group === 'build');
    // Two defaults are as undecided as none: the person then picks from all build tasks, not just
    // from the defaults.
    const defaults = builds.filter(({ task }) => task.isDefault);
    if (defaults.length === 1 && warnings.length === 0) await this.#run(root, defaults[0], file);
    else if (builds.length > 0) await this.#run(root, await pickTask(t('tasks.pickBuild'), builds), file);
    else if (warnings.length === 0) this.#ports.notify(t('tasks.noneToBuild'));
  }

  async configure(root: string): Promise<void> {
    const { host, openFile, notify } = this.#ports;
    const { entries } = await this.#catalog(root);
    // The last item has no entry and stands for the tasks file itself. With no tasks it is
    // `items[0]`, so the file opens without a pick.
    const items = [...entries.map(itemOf), { id: '', label: t('tasks.openFile'), entry: undefined }];
    const chosen =
      entries.length === 0 ? items[0] : await showQuickPick({ placeholder: t('tasks.pickToConfigure'), items });
    if (!chosen) return;
    if (!chosen.entry) {
      await openFile(await this.#ensureTasksFile(root));
      return;
    }
    const { label, digest } = chosen.entry;
    // The second handler covers a refused configuration only. A failure of `openFile` goes to the
    // caller.
    await host.devTasksConfigure(root, label, digest).then(openFile, (error: Error) => {
      notify(t('tasks.configureFailed', { label, reason: reasonOf(error.message) || error.message }), true);
    });
  }

  /** For the tasks before and after a launch. */
  readonly port: TaskPort = {
    // The error is thrown again after the message, because the launch must learn that its task did
    // not run.
    runTask: async (root, label, options) => {
      try {
        return await this.#ports.service.runTask(root, label, options);
      } catch (error) {
        const code = error instanceof Error ? error.message : null;
        const { warnings } = await this.#catalog(root);
        if (warnings.length === 0) this.#ports.notify(taskFailureMessage(label, code), true);
        throw error;
      }
    },
    waitForReady: (runId) => this.#ports.service.waitForReady(runId),
    stopTask: (runId) => this.#ports.service.stopTask(runId),
    hasErrors: (runId) => this.#ports.service.hasErrors(runId),
    chooseAfterErrors: async (label) => {
      const { service, showProblems } = this.#ports;
      const choice = await chooseDialog<'run' | 'show-errors' | 'cancel'>(
        () => t('tasks.afterErrors.title', { label }),
        {
          options: [
            { id: 'show-errors', label: () => t('tasks.afterErrors.show'), primary: true },
            { id: 'run', label: () => t('tasks.afterErrors.run') },
          ],
          dismissId: 'cancel',
        },
      );
      // The same label may have run several times, so the latest run counts. For the other choices
      // `run` stays undefined and nothing is shown.
      const run = choice === 'show-errors' ? service.runs().findLast((each) => each.label === label) : undefined;
      // Without listed problems the run itself is revealed instead.
      if (run && service.hasErrors(run.id)) showProblems();
      else if (run) service.reveal(run.id);
      return choice;
    },
  };

  /** Names every file that could not be read whole. */
  async #catalog(root: string): Promise<TaskCatalog> {
    const catalog = await this.#ports.host.devTasksCatalog(root);
    for (const { file, reason } of catalog.warnings) this.#ports.notify(fileProblemMessage(file, reason), true);
    return catalog;
  }

  /**
   * Undefined means that the pick was dismissed. A failed start ends here as a message, so callers
   * don't see it as an error.
   */
  async #run(root: string, entry: TaskEntry | undefined, file: string | undefined): Promise<void> {
    if (!entry) return;
    const { service, notify } = this.#ports;
    try {
      const run = await service.runTask(root, entry.label, { file, isAsked: true });
      // A run that is already over, or absent, is not brought forward.
      if (run?.state === 'running') service.reveal(run.id);
    } catch (error) {
      notify(taskFailureMessage(entry.label, error instanceof Error ? error.message : null), true);
    }
  }

  async #ensureTasksFile(root: string): Promise<string> {
    const { host } = this.#ports;
    const path = joinMatcherPath(root, TASKS_FILE_RELATIVE_PATH);
    // An existing file is left as it is; only a missing one gets the empty document, after its
    // folder.
    if (await host.readFileSnapshot(path)) return path;
    await host.createDir(joinMatcherPath(path, '..'));
    await host.mutateFileResource({ kind: 'create', path, expectedRevision: null, content: EMPTY_TASKS_FILE });
    return path;
  }
}

/**
 * Answers an empty string for an unknown code, so that callers can chain their own fallback with
 * `||`.
 */
function reasonOf(code: string): string {
  const key = `tasks.reason.${code}`;
  return isMessageKey(key) ? t(key) : '';
}

function warningsOf({ warnings }: TaskDefinition): string {
  // Ignored fields don't stop a task from being shown as sound. What remains is joined, as in
  // "first; second".
  const noteworthy = warnings.filter(({ code }) => code !== 'ignored-field');
  return noteworthy.map(({ code, field }) => t(`tasks.warning.${code}`, { field: field ?? '' })).join('; ');
}

function itemOf(entry: TaskEntry) {
  const { label, source, task } = entry;
  // A command `npm` with the arguments `run` and `build` reads "npm run build"; a task without a
  // command that depends on `a` and `b` reads "a + b".
  const words = task.command ? [task.command, ...task.args].map(({ value }) => value) : [task.dependsOn.join(' + ')];
  const group = t(source === 'tasks.json' || source === 'vorn' ? 'tasks.configured' : 'tasks.detected');
  return { id: label, label, description: words.join(' '), detail: warningsOf(task) || undefined, group, entry };
}

async function pickTask(placeholder: string, entries: readonly TaskEntry[]): Promise<TaskEntry | undefined> {
  // The item carries its entry along, so the choice needs no second search by label.
  return (await showQuickPick({ placeholder, items: entries.map(itemOf) }))?.entry;
}

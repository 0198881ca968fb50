/*
 * Registers the handlers by which a window learns its startup folder, activates a project and its
 * roots, and asks for paths through dialogs. A chosen path is registered with `access` before it
 * goes back to the page, and a dismissed dialog gives null and registers nothing. The answers to
 * the host's questions arrive on a one-way channel and are passed on by id.
 */
import path from 'node:path';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { workspaceChannels } from '#contracts/shared/channels/workspace.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Page, Shell, ShellWindow } from '#contracts/shared/shell/index.ts';
import type { FileAccess } from '../../filesystem/access/file-access.ts';
import { type ActivationPorts, activateWindowWorkspace, applyWindowRoots } from '../../workspace/activation.ts';
import type { WindowQuestions } from '../../filesystem/access/window-questions.ts';

export interface WorkspaceChannelPorts {
  readonly shell: Pick<Shell, 'openDialog' | 'saveDialog'>;
  readonly windowFor: (page: Page) => ShellWindow | null;
  readonly access: Pick<FileAccess, 'allowFolder' | 'pick'>;
  readonly questions: WindowQuestions;
  /** The project of the window that asks. */
  readonly currentFolder: () => string | null;
  /** The folder that the command line names. */
  readonly requestedFolder: string | null;
  /** Stands in for the folder dialog in an end-to-end run. */
  readonly pickOpenFolder?: (() => Promise<string>) | null;
  /** What an activation of this window's project works on. */
  readonly activation: (page: Page) => ActivationPorts;
}

/** Serves the windows' folders: choosing, activating, and the answers to the host's questions. */
export function registerWorkspaceChannels(channels: ChannelRegistrar, ports: WorkspaceChannelPorts): void {
  const { shell, access, questions, activation } = ports;
  // Undefined and null differ here: the default fills in the current project for undefined only,
  // while null yields no `startIn` at all.
  const startIn = (folder = ports.currentFolder()) => (folder === null ? {} : { startIn: folder });
  const windowOf = (page: Page): ShellWindow | undefined => ports.windowFor(page) ?? undefined;

  /** Pages that started before: one that is loaded anew shows what it showed. */
  const started = new WeakSet<Page>();
  channels.handle(workspaceChannels.startupFolder, ({ page }) => {
    // Has to be read before the page is added below. It is true at most once per page, on its
    // first request, and only if a folder was requested.
    const isAlone = ports.requestedFolder !== null && !started.has(page);
    started.add(page);
    return { folder: ports.currentFolder(), isAlone };
  });
  channels.handle(workspaceChannels.activateWorkspace, ({ page }, folder) =>
    activateWindowWorkspace(activation(page), folder),
  );
  channels.handle(workspaceChannels.setWorkspaceRoots, ({ page }, roots) => applyWindowRoots(activation(page), roots));
  channels.handle(workspaceChannels.chooseFolder, async ({ page }) => {
    // With `/work/app` open the dialog starts in `/work`. With no project, null is passed on
    // explicitly, so the default of `startIn` doesn't step in.
    const current = ports.currentFolder();
    // Projects mostly lie beside one another.
    const place = startIn(current === null ? null : path.dirname(current));
    const options = { title: t('workspaceDialogs.openFolder'), folder: true, ...place };
    // The replacement's single path is wrapped in a list, so both sources go through the same
    // checks and the same `allowFolder` below.
    const chosen = ports.pickOpenFolder
      ? [await ports.pickOpenFolder()]
      : await shell.openDialog(options, windowOf(page));
    // Covers a null result, an empty list and an empty path alike.
    if (!chosen?.[0]) return null;
    access.allowFolder(chosen[0]);
    return chosen[0];
  });
  channels.handle(workspaceChannels.chooseFile, async ({ page }) => {
    const options = { title: t('workspaceDialogs.openFile'), ...startIn() };
    const chosen = await shell.openDialog(options, windowOf(page));
    if (!chosen?.[0]) return null;
    // Registers the one file that was picked, where `chooseFolder` registers a folder.
    access.pick(chosen[0]);
    return chosen[0];
  });
  channels.handle(workspaceChannels.chooseSavePath, async ({ page }, { name, near }) => {
    // A `near` of `/work/app/a.txt` starts the dialog in `/work/app`; without `near`, undefined
    // lets `startIn` fall back to the current project.
    const place = startIn(near === undefined ? undefined : path.dirname(near));
    const options = { title: t('workspaceDialogs.saveAs'), defaultName: name, ...place };
    const chosen = await shell.saveDialog(options, windowOf(page));
    if (chosen !== null) access.pick(chosen);
    return chosen;
  });
  channels.on(workspaceChannels.answerHostQuestion, (_call, id, choice) => questions.answer(id, choice));
}

/*
 * Lets a plugin reach single files that the person picked, dropped or chose as a place to save.
 * The plugin gets a token from `targets` instead of the path, and later calls hand that token back
 * to describe, write, reveal or close. Each permission is granted for one path and one plugin,
 * `read` for picked files and `write` for save targets.
 */
import path from 'node:path';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { textPieces } from '#contracts/shared/channels/long-text.ts';
import { pluginTargetChannels as rows } from '#contracts/shared/channels/plugins/resources.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Page, Shell, ShellWindow } from '#contracts/shared/shell/index.ts';
import type { FileAccess } from '../../filesystem/access/file-access.ts';
import { realPathOrParent } from '../../platform/paths/real-path.ts';
import { assertPluginCallCurrent } from '../../plugin-host/runtime/broker/contract.ts';
import type { PluginResourceServices } from '../plugins/resources/resource-calls.ts';

export interface TargetChannelPorts {
  readonly access: FileAccess;
  readonly shell: Pick<Shell, 'openDialog' | 'saveDialog' | 'reveal'>;
  readonly windowFor: (page: Page) => ShellWindow | undefined;
  /** Of the window whose call is running. */
  readonly projectFolder: () => string | null;
  /** The dialogs say who gets the file. */
  readonly packageName: (pluginId: string) => string;
}

/** A plugin suggests a name, never a place. */
function suggestedFileName(suggested: string): string {
  // The Windows variant cuts at both kinds of slash on every platform, so `..\..\notes.txt`
  // becomes `notes.txt`. Control characters and those that turn the writing direction go too, as
  // they could make a name look like another.
  const name = path.win32.basename(suggested).replace(/[\p{Cc}\p{Bidi_Control}]/gu, '');
  // A name of dots alone, such as `..`, would mean a folder, so no name is suggested then.
  return /^\.*$/.test(name) ? '' : name;
}

/** Shows the dialogs in which the person gives a plugin a file or a place to save, and writes to such places. */
export function registerPluginTargetIpc(
  channels: Pick<ChannelRegistrar, 'handle'>,
  { actors, pluginTargets: targets, targetEffects }: PluginResourceServices,
  { access, shell, windowFor, projectFolder, packageName }: TargetChannelPorts,
): void {
  // Without a project folder `startIn` is left out altogether, and the dialog is given no folder
  // to start in.
  function dialogFor(pluginId: string, title: 'workspaceDialogs.pickForPlugin' | 'workspaceDialogs.saveFromPlugin') {
    const startIn = projectFolder();
    return { title: t(title, { plugin: packageName(pluginId) }), ...(startIn === null ? {} : { startIn }) };
  }

  channels.handle(rows.pickFileTarget, async (call, principal) => {
    const actor = actors.picking(call, principal);
    const { ownerId, pluginId } = actor;
    const chosen = await shell.openDialog(dialogFor(pluginId, 'workspaceDialogs.pickForPlugin'), windowFor(call.page));
    // A dismissed dialog and an empty choice both answer null; of several files only the first
    // counts.
    if (!chosen?.[0]) return null;
    // The dialog may have been open for long. The plugin is checked again before it gets a token
    // or a permission.
    assertPluginCallCurrent(actor);
    const picked = targets.mintPicked(ownerId, pluginId, chosen[0]);
    access.grant(chosen[0], pluginId, 'read');
    return picked;
  });
  channels.handle(rows.adoptDroppedFile, (call, dropped, principal) => {
    const { ownerId, pluginId } = actors.picking(call, principal);
    // No dialog vouches for a dropped path, so the window's own right to read it is checked first.
    const file = access.assert(dropped, 'read');
    const picked = targets.mintPicked(ownerId, pluginId, file);
    access.grant(file, pluginId, 'read');
    return picked;
  });
  channels.handle(rows.describePickedFile, (call, picked, principal) => {
    const { ownerId, pluginId } = actors.picking(call, principal);
    // Only the last part of the path is told, so the plugin does not learn where the file lies.
    return { displayName: path.basename(targets.pickedPath(ownerId, pluginId, picked)) };
  });
  channels.handle(rows.pickSaveTarget, async (call, suggestedName, principal) => {
    const actor = actors.picking(call, principal);
    const { ownerId, pluginId } = actor;
    // Taken before the dialog opens, so a refused reservation fails before the person is asked for
    // a place.
    const reservation = targets.reserveSaveTarget(ownerId, pluginId);
    try {
      const options = {
        ...dialogFor(pluginId, 'workspaceDialogs.saveFromPlugin'),
        defaultName: suggestedFileName(suggestedName),
      };
      const chosen = await shell.saveDialog(options, windowFor(call.page));
      if (chosen === null) return null;
      assertPluginCallCurrent(actor);
      // The chosen file need not exist yet. The token and the permission below must both use this
      // one resolved path, or a write would be checked against another.
      const destination = realPathOrParent(chosen);
      const target = reservation.commit(destination);
      access.grant(destination, pluginId, 'write');
      return target;
    } finally {
      // Runs on every way out: after a cancelled dialog, after an error, and also after a
      // successful `commit`.
      reservation.release();
    }
  });
  // The text is handed over in pieces, so a long one need not be joined first.
  channels.handle(rows.writeSaveTarget, (call, target, text, principal) =>
    targetEffects.write(actors.picking(call, principal), target, textPieces(text)),
  );
  channels.handle(rows.writeResourceToTarget, (call, target, resource, principal) =>
    targetEffects.exportResource(actors.picking(call, principal), target, resource),
  );
  channels.handle(rows.revealSavedLocation, (call, saved, principal) => {
    const { ownerId, pluginId } = actors.picking(call, principal);
    // The path is looked up by owner, plugin and token and goes to the shell only; a plugin cannot
    // name a path of its own here.
    return shell.reveal(targets.savedPath(ownerId, pluginId, saved));
  });
  channels.handle(rows.closeFileTarget, (call, target, principal) => {
    const actor = actors.closing(call, principal);
    // Closing for an actor that no longer exists does nothing.
    if (actor) targets.close(actor.ownerId, target, actor.pluginId);
  });
}

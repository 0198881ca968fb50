/*
 * Answers plugins' calls about the folders they may work in. Each handler first asks `actors` who
 * is calling, and the kind of check depends on the call: `running` for work on roots, `picking`
 * for taking in a dropped folder, `closing` for giving it back. The work itself lies with the
 * services handed in.
 */
import { statSync } from 'node:fs';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { pluginRootChannels as rows } from '#contracts/shared/channels/plugins/resources.ts';
import type { FileAccess } from '../../filesystem/access/file-access.ts';
import { fileError } from '../../filesystem/file-errors.ts';
import type { PluginResourceServices } from '../plugins/resources/resource-calls.ts';

/** Serves a window's calls on the roots of its plugins. */
export function registerWorkspaceRootFsIpc(
  channels: Pick<ChannelRegistrar, 'handle'>,
  { actors, files, pluginRoots: roots, admitDeclaredRoot }: PluginResourceServices,
  access: FileAccess,
): void {
  channels.handle(rows.admitProductRoot, (call, declaredPath, principal) =>
    admitDeclaredRoot(actors.running(call, principal), declaredPath),
  );
  channels.handle(rows.adoptDroppedRoot, (call, path, principal) => {
    const { ownerId, pluginId } = actors.picking(call, principal);
    // Checked without a plugin id, so the window itself must be allowed to read the folder before
    // it can be passed on.
    const folder = access.assert(path, 'read');
    if (!statSync(folder).isDirectory()) throw fileError('ENOTDIR', 'Not a directory');
    const root = roots.admitTransfer(ownerId, pluginId, folder);
    // Comes last, so that a folder which is no directory or is not admitted leaves no permission
    // behind. The plugin gets reading only.
    access.grant(folder, pluginId, 'read');
    return root;
  });
  channels.handle(rows.closeDroppedRoot, (call, root, principal) => {
    const actor = actors.closing(call, principal);
    // Without an actor there is nothing to close, and the call ends quietly.
    if (actor) roots.closeTransfer(actor.ownerId, actor.pluginId, root);
  });
  channels.handle(rows.locateInRoots, (call, path, principal) => files.locate(actors.running(call, principal), path));
  channels.handle(
    rows.workspaceRootLocation,
    (call, root, principal) => files.rootLocation(actors.running(call, principal), root).path,
  );
  channels.handle(rows.resolveInWorkspaceRoot, (call, root, location, principal) =>
    files.openLocation(actors.running(call, principal), root, location),
  );
  channels.handle(rows.writeTextInRoot, (call, root, location, text, options, principal) =>
    files.writeText(actors.running(call, principal), root, location, text, options),
  );
}

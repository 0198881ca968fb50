/*
 * Serves the methods that address a file by a root ref plus a location inside that root, all
 * through one root-files object. The data-root method needs no argument but the actor, and the
 * root it answers can be used in the other calls.
 */
import type { PluginRootFiles } from '../roots/root-files.ts';
import { binderOf, type PluginMethodBinder } from './binder.ts';

/** The methods that name a file by a root and a location. */
export function bindMainPluginFiles(files: PluginRootFiles): PluginMethodBinder {
  // Missing optional arguments arrive as undefined and are passed on as such, so defaults belong
  // to the root files and not to this table.
  return binderOf({
    'storage.getDataRoot': (actor) => files.dataRoot(actor),
    'workspace.locate': (actor, [path]) => files.locate(actor, path),
    'fs.readTextIn': (actor, [root, location, options]) => files.readText(actor, root, location, options),
    'fs.writeTextIn': (actor, [root, location, text, options]) => files.writeText(actor, root, location, text, options),
    'fs.createDirIn': (actor, [root, location, options]) => files.createDir(actor, root, location, options),
    'fs.readDirIn': (actor, [root, location]) => files.readDir(actor, root, location),
    'fs.readDirPageIn': (actor, [root, location, cursor]) => files.readDirPage(actor, root, location, cursor),
    'fs.statIn': (actor, [root, location]) => files.stat(actor, root, location),
    'fs.deleteIn': (actor, [root, location]) => files.delete(actor, root, location),
    'fs.trashIn': (actor, [root, location]) => files.trash(actor, root, location),
    'fs.readFilesIn': (actor, [root, locations]) => files.readFiles(actor, root, locations),
  });
}

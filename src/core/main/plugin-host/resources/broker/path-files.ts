/*
 * Serves the file methods that take a plain path by forwarding them to two effect objects.
 * Listing, whole-text, creation and removal calls go to one, while stats, batches and binary
 * content go to the other. Each entry unpacks the worker's positional arguments and passes the
 * actor first, with the path unchanged.
 */
import type { BulkFileEffects } from '../../../filesystem/effects/bulk-file-effects.ts';
import type { PathFileEffects } from '../../../filesystem/effects/path-file-effects.ts';
import { binderOf, type PluginMethodBinder } from './binder.ts';

/** The methods that name a file by its path. */
export function bindMainPluginPathFiles(files: PathFileEffects, bulk: BulkFileEffects): PluginMethodBinder {
  // A method missing from this table gets undefined from the binder, which lets a chain built with
  // firstBinderOf try the next one.
  return binderOf({
    'fs.readText': (actor, [path]) => files.readText(actor, path),
    'fs.readTextIfExists': (actor, [path]) => files.readTextIfExists(actor, path),
    'fs.stat': (actor, [path]) => bulk.stat(actor, path),
    'fs.readDir': (actor, [path]) => files.readDir(actor, path),
    'fs.readDirPage': (actor, [path, cursor]) => files.readDirPage(actor, path, cursor),
    'fs.statDir': (actor, [path, extensions]) => bulk.statDir(actor, path, extensions),
    'fs.readFiles': (actor, [paths]) => bulk.readFiles(actor, paths),
    'fs.createFile': (actor, [path]) => files.createFile(actor, path),
    'fs.createDir': (actor, [path, options]) => files.createDir(actor, path, options),
    'fs.trash': (actor, [path]) => files.trash(actor, path),
    'fs.deleteFile': (actor, [path]) => files.deleteFile(actor, path),
    'fs.readBinary': (actor, [path]) => bulk.readBinary(actor, path),
    'fs.writeBinary': (actor, [path, base64]) => bulk.writeBinary(actor, path, base64),
  });
}

/** Any file capability admits these calls. What it reaches is decided for each path by the host's file access. */
import { isRootRefValue } from '../../contracts/refs.ts';
import { isNotebookRequest, isSqliteRequest } from '../../resources/host-requests.ts';
import { isRootFactsOptions, type RootFactsOptions } from '../../resources/root-facts.ts';
import { bound } from '../argument-bindings/binding.ts';
import { validateFsCreateDir, validateFsCreateDirIn } from '../argument-bindings/host.ts';
import { isPluginWorkerPath, isRootRelativeLocation, isStatDirArgs } from '../argument-primitives/files.ts';
import { isBoolean } from '../argument-primitives/primitives.ts';
import { argumentList, listOf, nullable, optional, shape, text } from '../argument-primitives/shapes.ts';
import { PLUGIN_WORKER_FS_LIMITS, PLUGIN_WORKER_LIMITS } from '../limits.ts';
import { method } from './row.ts';

/** A large file, a whole tree, a query, the start of a kernel. */
const BULK_DEADLINE_MS = 120_000;

/**
 * batchPaths caps the list in both fs.readFiles and fs.readFilesIn, where an empty list still
 * passes because the lower bound is 0. base64Length bounds the encoded text of fs.writeBinary, so
 * it counts base64 characters and not the bytes of the file.
 */
const { batchPaths, base64Length } = PLUGIN_WORKER_FS_LIMITS;
/**
 * Carries no deadline, so a row that spreads only this gets the 30_000 ms default of `method`.
 */
const byPath = { capability: 'files', detachable: true } as const;
/**
 * A row that needs another capability must name it after this spread, as storage.getDataRoot does
 * with files-private; named before, it would be overwritten by files.
 */
const inRoot = { ...byPath, refs: ['RootRef'] } as const;
/**
 * Spread into a row, it lifts the deadline from 30_000 to 120_000 ms.
 */
const bulk = { deadlineMs: BULK_DEADLINE_MS };

/**
 * Two leading arguments, in this order: the root's ref, then a location inside that root. The
 * tuple keeps the position of each test, so whatever a row adds after the spread is checked from
 * the third argument on.
 */
const PLACE = [isRootRefValue, isRootRelativeLocation] as const;
const pathAlone = argumentList(isPluginWorkerPath);
const placeAlone = argumentList(...PLACE);
/**
 * The lower bound of 0 lets a plugin write an empty file.
 */
const content = text(0, PLUGIN_WORKER_LIMITS.stringLength);
/** The last name of the page before. */
const pageCursor = optional(nullable(isPluginWorkerPath));

/**
 * Makes the test for a trailing options argument that may be left out. The flags given here are
 * handed to isRootFactsOptions: none for fs.readTextIn, and "secret" for fs.writeTextIn.
 */
function factsWith<const Flag extends string>(...flags: Flag[]) {
  return optional((value: unknown): value is RootFactsOptions<Flag> => isRootFactsOptions(value, flags));
}

/**
 * Later properties win in each row, so the shared parts come first. The notebook row asks for two
 * capabilities, files and exec, and `method` drops from its tiers any tier that is not served
 * both.
 */
export const files = {
  'fs.readText': method({ ...byPath, args: pathAlone }),
  'fs.readTextIfExists': method({ ...byPath, args: pathAlone }),
  'fs.writeText': method({
    ...byPath,
    args: argumentList(isPluginWorkerPath, content, optional(shape({ secret: optional(isBoolean) }))),
  }),
  'fs.stat': method({ ...byPath, args: pathAlone }),
  'fs.readDir': method({ ...byPath, args: pathAlone }),
  'fs.readDirPage': method({ ...byPath, args: argumentList(isPluginWorkerPath, pageCursor) }),
  'fs.statDir': method({ ...byPath, ...bulk, args: isStatDirArgs }),
  'fs.readFiles': method({ ...byPath, ...bulk, args: argumentList(listOf(isPluginWorkerPath, 0, batchPaths)) }),
  'fs.createFile': method({ ...byPath, args: pathAlone }),
  'fs.createDir': method({ ...byPath, args: bound('fs.createDir', validateFsCreateDir) }),
  'fs.trash': method({ ...byPath, args: pathAlone }),
  'fs.deleteFile': method({ ...byPath, args: pathAlone }),
  'fs.readBinary': method({ ...byPath, ...bulk, args: pathAlone }),
  'fs.writeBinary': method({ ...byPath, ...bulk, args: argumentList(isPluginWorkerPath, text(0, base64Length)) }),

  'storage.getDataRoot': method({ ...inRoot, capability: 'files-private', args: argumentList() }),
  'workspace.locate': method({ ...inRoot, args: pathAlone }),
  'fs.readTextIn': method({ ...inRoot, args: argumentList(...PLACE, factsWith()) }),
  'fs.writeTextIn': method({ ...inRoot, args: argumentList(...PLACE, content, factsWith('secret')) }),
  'fs.createDirIn': method({ ...inRoot, args: bound('fs.createDirIn', validateFsCreateDirIn) }),
  'fs.readDirIn': method({ ...inRoot, args: placeAlone }),
  'fs.readDirPageIn': method({ ...inRoot, args: argumentList(...PLACE, pageCursor) }),
  'fs.statIn': method({ ...inRoot, args: placeAlone }),
  'fs.deleteIn': method({ ...inRoot, args: placeAlone }),
  'fs.trashIn': method({ ...inRoot, args: placeAlone }),
  'fs.readFilesIn': method({
    ...inRoot,
    ...bulk,
    args: argumentList(isRootRefValue, listOf(isRootRelativeLocation, 0, batchPaths)),
  }),

  'workspace.sqliteIn': method({ ...inRoot, ...bulk, args: argumentList(...PLACE, isSqliteRequest) }),
  /** A cell is code. */
  'workspace.notebookIn': method({
    ...inRoot,
    ...bulk,
    also: ['exec'],
    args: argumentList(isRootRefValue, isNotebookRequest),
  }),
};

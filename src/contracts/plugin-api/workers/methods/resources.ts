/** Snapshots and chosen files. One that only uses a ref needs no capability: the method that gave the ref did. */
import { isPluginOpaqueRef as isRef, isRootRefValue } from '../../contracts/refs.ts';
import { MAX_ARTIFACT_PATH } from '../../packages/limits.ts';
import { PLUGIN_RESOURCE_TEXT_LIMITS, PLUGIN_RESOURCE_WRITE_POLICIES } from '../../resources/records.ts';
import { isPluginWorkerPath, isRootRelativeLocation } from '../argument-primitives/files.ts';
import { argumentList, oneOf, text, wholeNumber } from '../argument-primitives/shapes.ts';
import { DIALOG_DEADLINE_MS } from './dialogs.ts';
import { method, PRODUCT_ONLY } from './row.ts';

/** The largest snapshot, on a slow disk. */
const COPY_DEADLINE_MS = 120_000;
const MAX_FILE_NAME_LENGTH = 255;

const refAlone = argumentList(isRef);
const held = { detachable: true, args: refAlone } as const;
const snapshot = { ...held, refs: ['ResourceRef'] } as const;
const reader = { ...held, refs: ['TextStreamRef'] } as const;
const opening = { ...held, refs: ['ResourceRef', 'TextStreamRef'] } as const;
const copy = { capability: 'files', detachable: true, deadlineMs: COPY_DEADLINE_MS } as const;
const roots = { capability: 'files', detachable: true, refs: ['RootRef'] } as const;
const picker = { capability: 'files-picked', deadlineMs: DIALOG_DEADLINE_MS } as const;

export const resources = {
  'workspace.roots': method({ ...roots, args: argumentList() }),
  /** A directory that the manifest declares below the home directory. */
  'storage.getProductRoot': method({ ...roots, tiers: PRODUCT_ONLY, args: argumentList(isPluginWorkerPath) }),

  'resource.snapshot': method({
    ...copy,
    refs: ['RootRef', 'ResourceRef'],
    args: argumentList(isRootRefValue, isRootRelativeLocation),
  }),
  'resource.writeInto': method({
    ...copy,
    refs: ['ResourceRef', 'RootRef'],
    args: argumentList(isRef, isRootRefValue, isRootRelativeLocation, oneOf(...PLUGIN_RESOURCE_WRITE_POLICIES)),
  }),
  /** A page of a text of the package: by its id in the manifest's "assets", or by its path. Null when there is none. */
  'resource.readAsset': method({ detachable: true, args: argumentList(text(1, MAX_ARTIFACT_PATH), wholeNumber()) }),

  'resource.stat': method(snapshot),
  'resource.readText': method(snapshot),
  'resource.close': method(snapshot),
  'resource.openStream': method(opening),
  'resource.readStream': method(reader),
  'resource.closeStream': method(reader),
  'resource.openLines': method({ ...opening, deadlineMs: COPY_DEADLINE_MS }),
  'resource.readLines': method({
    ...reader,
    args: argumentList(isRef, wholeNumber(), wholeNumber(1, PLUGIN_RESOURCE_TEXT_LIMITS.windowLines)),
  }),
  'resource.closeLines': method(reader),
  /** The host's side of any ref of these kinds. A workspace root stays; for a snapshot prefer "resource.close". */
  'resource.release': method({
    ...held,
    refs: ['RootRef', 'ResourceRef', 'TextStreamRef', 'PickedFileRef', 'SaveTargetRef', 'SavedLocationRef'],
  }),

  /** Each spends the "picker" slot, and answers null when the person cancels. */
  'ui.pickFile': method({ ...picker, refs: ['ActionContext', 'PickedFileRef'], args: argumentList() }),
  'ui.pickSaveTarget': method({
    ...picker,
    refs: ['ActionContext', 'SaveTargetRef'],
    args: argumentList(text(1, MAX_FILE_NAME_LENGTH)),
  }),
  /** Shows the person where a save landed, in the system's file manager. It spends the "dialog" slot. */
  'ui.revealSaved': method({
    capability: 'files-picked',
    refs: ['ActionContext', 'SavedLocationRef'],
    args: refAlone,
  }),
  'resource.snapshotPicked': method({
    ...copy,
    capability: 'files-picked',
    refs: ['PickedFileRef', 'ResourceRef'],
    args: refAlone,
  }),
  /** A snapshot and a save target, which it spends. */
  'resource.export': method({
    ...copy,
    capability: 'files-picked',
    refs: ['ResourceRef', 'SaveTargetRef', 'SavedLocationRef'],
    args: argumentList(isRef, isRef),
  }),
};

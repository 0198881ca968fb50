/** What the product installs or looks up for a plugin, a declared operation's process, and the plugin's diagnostics. */
import { isPluginOpaqueRef } from '../../contracts/refs.ts';
import { PLUGIN_NATIVE_LIMITS } from '../../native/operations/vocabulary.ts';
import { isPromptDialogOptions } from '../argument-primitives/dialogs.ts';
import { isBoolean, isIdentifier, isLocalizedTextValue } from '../argument-primitives/primitives.ts';
import { argumentList, optional, shape, text, wholeNumber } from '../argument-primitives/shapes.ts';
import { isPluginWorkerRpcRecord } from '../values.ts';
import { DIALOG_DEADLINE_MS } from './dialogs.ts';
import { WATCH_DEADLINE_MS } from './network.ts';
import { method, PRODUCT_ONLY } from './row.ts';

/** A download over a slow line. */
const INSTALL_DEADLINE_MS = 30 * 60_000;

const install = { tiers: PRODUCT_ONLY, detachable: true, deadlineMs: INSTALL_DEADLINE_MS };
const runtime = { ...install, capability: 'managed-opencode' } as const;
const native = { capability: 'exec', refs: ['ProcessRef'], detachable: true } as const;
/** With it the plugin hears how the install goes. */
const progressId = optional(isIdentifier);

export const tools = {
  'packages.ensure': method({ ...install, args: argumentList(isIdentifier, progressId), refs: ['PackageLeaseRef'] }),
  'packages.close': method({ ...install, args: argumentList(isPluginOpaqueRef), refs: ['PackageLeaseRef'] }),
  'managedRuntimes.inspectOpenCode': method({ ...runtime, args: argumentList() }),
  'managedRuntimes.ensureOpenCode': method({ ...runtime, args: argumentList(progressId) }),

  /** The tool, and whether to look for it again. */
  'tools.status': method({ capability: 'exec', args: argumentList(isIdentifier, optional(isBoolean)) }),
  'tools.offerInstall': method({
    capability: 'exec',
    args: argumentList(isIdentifier),
    refs: ['ActionContext'],
    deadlineMs: DIALOG_DEADLINE_MS,
  }),
  /** Lets the person pick the program that a declared tool is to run. The plugin learns its version, never its path. */
  'tools.relink': method({
    capability: 'exec',
    args: argumentList(isIdentifier),
    refs: ['ActionContext'],
    deadlineMs: DIALOG_DEADLINE_MS,
  }),
  'tools.relinkStatus': method({ capability: 'exec', args: argumentList(isIdentifier) }),
  'tools.unlink': method({ capability: 'exec', args: argumentList(isIdentifier) }),

  'native.cancel': method({ capability: 'exec', detachable: true, args: argumentList(isIdentifier) }),
  /** The process, its input revision, the text. */
  'native.write': method({
    ...native,
    args: argumentList(isPluginOpaqueRef, wholeNumber(), text(0, PLUGIN_NATIVE_LIMITS.writeBytes)),
  }),
  'native.closeInput': method({ ...native, args: argumentList(isPluginOpaqueRef, wholeNumber()) }),
  'native.watch': method({
    ...native,
    args: argumentList(isPluginOpaqueRef, wholeNumber(-1)),
    deadlineMs: WATCH_DEADLINE_MS,
  }),
  'native.stop': method({ ...native, args: argumentList(isPluginOpaqueRef) }),

  /** Lets the person pick the file that one declared upload slot is to read. */
  'sidecar.transfer.pickSource': method({
    capability: 'service',
    also: ['files-picked'],
    args: argumentList(shape({ sidecarId: isIdentifier, operationId: isIdentifier, slotId: isIdentifier })),
    refs: ['ActionContext', 'TransferSourceRef'],
    deadlineMs: DIALOG_DEADLINE_MS,
  }),
  /** Answers the name of a draft, never what was typed. */
  'ui.promptSecret': method({
    capability: 'secrets',
    args: argumentList(isLocalizedTextValue, isPromptDialogOptions),
    refs: ['ActionContext', 'SecretDraftRef'],
    deadlineMs: DIALOG_DEADLINE_MS,
  }),

  'diag.emit': method({ args: argumentList(isPluginWorkerRpcRecord), detachable: true }),
  'diag.snapshot': method({ args: argumentList(), detachable: true }),
};

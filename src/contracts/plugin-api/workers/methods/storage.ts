/*
 * Declares the broker rows for storage transactions and for secrets. A transaction is opened with
 * storage.txBegin, against a revision handle; the calls that follow pass the transaction's ref as
 * their first argument, until storage.txCommit or storage.txAbort. Secrets can be changed inside a
 * transaction or by themselves, and the paired calls take the same arguments apart from that
 * leading ref. The rows only check the form of the arguments and state the policy, so whether a
 * ref is still alive or a revision still current is not decided here.
 */
import { isPluginLocalId } from '../../contracts/identity.ts';
import { isPluginOpaqueRef, isPluginRefHandle } from '../../contracts/refs.ts';
import { isLegacyAdoption, isSecretExpectation, isSecretSelectorWire } from '../../secrets/binding-wires.ts';
import { isWorkerSecretChange } from '../../secrets/changes.ts';
import { isSecretDraftCaptureDeclaration, isSecretDraftHandle } from '../../secrets/drafts.ts';
import { isCapturedSecretRef, isSecretRef } from '../../secrets/refs.ts';
import { isPluginSecretKey } from '../../secrets/slots.ts';
import {
  isPluginStorageTxDirectory,
  isPluginStorageTxPath,
  isPluginStorageTxSettingKey,
  isPluginStorageTxSettingScope,
  isPluginStorageTxSettingValue,
  PLUGIN_STORAGE_TX_MAX_SECRET_CHANGES,
} from '../../storage/transactions.ts';
import { isSecretDraftTestRequest, MAX_TIMEOUT_MS } from '../argument-primitives/http.ts';
import { argumentList, listOf, optional, text } from '../argument-primitives/shapes.ts';
import { DIALOG_DEADLINE_MS } from './dialogs.ts';
import { DEFAULT_BROKER_DEADLINE_MS, method } from './row.ts';

/**
 * The same test as for any opaque ref, under a name that shows the argument's role. It cannot tell
 * a transaction from a resource: storage.txSecretImportResource applies it to both of its first
 * two arguments, so their order matters, and the row's `refs` names the kinds.
 */
const transaction = isPluginOpaqueRef;
/** Where a secret is to be stored, and what must be there now. */
const COORDINATE = [isPluginLocalId, isSecretSelectorWire, isSecretExpectation] as const;

/**
 * Names no capability, so plain storage calls need no declaration. The calls that touch secrets
 * inside a transaction do not spread this: they require the secrets capability, list more kinds of
 * ref and are not detachable.
 */
const IN_TRANSACTION = { refs: ['StorageTxRef'], detachable: true } as const;
/**
 * For imports that need a person's gesture, hence the dialog deadline in place of the default. It
 * holds neither `refs` nor `args`, so it can be spread last without replacing anything in the row.
 */
const IMPORT = { capability: 'secrets', deadlineMs: DIALOG_DEADLINE_MS } as const;

/**
 * COORDINATE stands for three arguments, so storage.txSecretStoreCaptured takes five: the
 * transaction, the captured secret, then the slot's id, the selector and the expectation.
 * secrets.ref takes only the id and the selector, since it sets no condition on what is stored.
 * secrets.applyMany refuses an empty list. secrets.testDraft sends a request, so it needs http
 * besides secrets, and its deadline is the longest request time-out plus 30_000 ms. Of the rows
 * with the secrets capability, only secrets.ref and secrets.closeCaptured may be called from a
 * detached scope.
 */
export const storage = {
  'storage.revision': method({ args: argumentList(), detachable: true }),
  /** Against a revision that was read before. */
  'storage.txBegin': method({ args: argumentList(isPluginRefHandle), ...IN_TRANSACTION }),
  'storage.txRead': method({ args: argumentList(transaction, isPluginStorageTxPath), ...IN_TRANSACTION }),
  'storage.txList': method({ args: argumentList(transaction, isPluginStorageTxDirectory), ...IN_TRANSACTION }),
  /** The text's size is the transaction's question, which answers with its quota. */
  'storage.txWrite': method({
    args: argumentList(transaction, isPluginStorageTxPath, text(0, Infinity)),
    ...IN_TRANSACTION,
  }),
  'storage.txRemove': method({ args: argumentList(transaction, isPluginStorageTxPath), ...IN_TRANSACTION }),
  'storage.txSetSetting': method({
    args: argumentList(
      transaction,
      isPluginStorageTxSettingKey,
      isPluginStorageTxSettingValue,
      optional(isPluginStorageTxSettingScope),
    ),
    ...IN_TRANSACTION,
  }),
  'storage.txCommit': method({ args: argumentList(transaction), ...IN_TRANSACTION }),
  'storage.txAbort': method({ args: argumentList(transaction), refs: ['StorageTxRef'], detachable: true }),
  /** A clear needs no gesture, so the host asks for one only when it meets a draft. */
  'storage.txSecretApply': method({
    args: argumentList(transaction, isWorkerSecretChange),
    capability: 'secrets',
    refs: ['StorageTxRef', 'SecretDraftRef', 'SecretRef'],
  }),
  'storage.txSecretDelete': method({
    args: argumentList(transaction, isSecretRef),
    capability: 'secrets',
    refs: ['StorageTxRef', 'SecretRef'],
  }),
  'storage.txSecretStoreCaptured': method({
    args: argumentList(transaction, isCapturedSecretRef, ...COORDINATE),
    capability: 'secrets',
    refs: ['StorageTxRef', 'CapturedSecretRef', 'SecretRef'],
  }),
  'storage.txSecretImportResource': method({
    args: argumentList(transaction, isPluginOpaqueRef, ...COORDINATE),
    capability: 'secrets',
    refs: ['ActionContext', 'StorageTxRef', 'ResourceRef', 'SecretRef'],
    deadlineMs: DIALOG_DEADLINE_MS,
  }),
  'secrets.ref': method({
    args: argumentList(isPluginLocalId, isSecretSelectorWire),
    capability: 'secrets',
    refs: ['SecretRef'],
    detachable: true,
  }),
  'secrets.applyMany': method({
    args: argumentList(listOf(isWorkerSecretChange, 1, PLUGIN_STORAGE_TX_MAX_SECRET_CHANGES)),
    capability: 'secrets',
    refs: ['SecretDraftRef', 'SecretRef'],
  }),
  'secrets.revertApply': method({ args: argumentList(isPluginRefHandle), capability: 'secrets' }),
  'secrets.deleteRef': method({ args: argumentList(isSecretRef), capability: 'secrets', refs: ['SecretRef'] }),
  'secrets.storeCaptured': method({
    args: argumentList(isCapturedSecretRef, ...COORDINATE),
    capability: 'secrets',
    refs: ['CapturedSecretRef', 'SecretRef'],
  }),
  'secrets.closeCaptured': method({
    args: argumentList(isCapturedSecretRef),
    capability: 'secrets',
    refs: ['CapturedSecretRef'],
    detachable: true,
  }),
  /** Answers a draft that ends with the invocation. The window serves it, as it does "secrets.closeImported". */
  'secrets.importDraft': method({
    args: argumentList(isPluginOpaqueRef, ...COORDINATE),
    refs: ['ActionContext', 'ResourceRef', 'SecretDraftRef', 'SecretRef'],
    ...IMPORT,
  }),
  'secrets.closeImported': method({
    args: argumentList(isSecretDraftHandle),
    capability: 'secrets',
    refs: ['SecretDraftRef'],
  }),
  'secrets.importResource': method({
    args: argumentList(isPluginOpaqueRef, ...COORDINATE),
    refs: ['ActionContext', 'ResourceRef', 'SecretRef'],
    ...IMPORT,
  }),
  /** The free key, and the slot that it moves into. */
  'secrets.adoptLegacy': method({
    args: argumentList(isPluginSecretKey, isPluginLocalId, isSecretSelectorWire, optional(isLegacyAdoption)),
    capability: 'secrets',
    refs: ['SecretRef'],
  }),
  /** The draft, the request that it goes into, and what may be read of the answer. */
  'secrets.testDraft': method({
    args: argumentList(isSecretDraftHandle, isSecretDraftTestRequest, optional(isSecretDraftCaptureDeclaration)),
    capability: 'secrets',
    also: ['http'],
    refs: ['ActionContext', 'SecretDraftRef'],
    deadlineMs: MAX_TIMEOUT_MS + DEFAULT_BROKER_DEADLINE_MS,
  }),
};

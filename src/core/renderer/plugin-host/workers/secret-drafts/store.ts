import {
  DEFAULT_SECRET_DRAFT_NORMALIZATION,
  normalizeSecretDraftValue,
  PLUGIN_SECRET_DRAFT_LIMITS,
  secretDraftLengthClass,
  type SecretDraftNormalization,
  secretDraftRef,
  type SecretDraftRef,
} from '#contracts/plugin-api/secrets/drafts.ts';
import type { PluginSecretDraftProjection } from '#contracts/plugin-api/secrets/projections.ts';
import type { PluginRefRegistry } from '../../api/ref-registry.ts';
import { PluginHostDraftIngress, type PluginSecretDraftSender } from './host-ingress.ts';

/** A text input of a plugin's view. */
export interface PluginSecretDraftField {
  value: string;
}

/** A secret that the host has read for the plugin. Its value never comes to the window. */
export interface PluginImportedSecret {
  readonly handle: string;
  readonly bytes: number;
}

export interface PluginSecretDraft {
  value: string;
  /** The text that counts as unchanged. */
  clean: string;
  generation: number;
  field: PluginSecretDraftField | null;
  normalize: SecretDraftNormalization;
  readonly imported?: PluginImportedSecret;
  staged: boolean;
}

const KIND = 'SecretDraftRef';

type PluginSecretDraftRefs = Pick<PluginRefRegistry, 'mint' | 'resolve' | 'close'>;

/**
 * The secrets that a person has typed for one plugin, or that the host has imported for it. A value leaves only through
 * `use`, for an operation of the host, and through the ingress: whatever else is answered may go to the plugin.
 */
export class PluginSecretDraftStore {
  readonly #refs: PluginSecretDraftRefs;
  readonly #ingress: PluginHostDraftIngress;
  readonly #drafts = new Map<string, PluginSecretDraft>();

  constructor(refs: PluginSecretDraftRefs, ingress = new PluginHostDraftIngress()) {
    this.#refs = refs;
    this.#ingress = ingress;
  }

  /** A draft outlives its field: a form that is painted again gets its text back. */
  attach(
    handle: string,
    field: PluginSecretDraftField,
    normalize = DEFAULT_SECRET_DRAFT_NORMALIZATION,
  ): SecretDraftRef {
    const draft = this.#drafts.get(handle);
    if (!draft) return this.#add(handle, { ...blankDraft(field.value), generation: 0, field, normalize });
    takeFieldText(draft);
    const before = usedValue(draft);
    Object.assign(draft, { field, normalize });
    // Typing leaves it as it is: it would count the keys.
    if (usedValue(draft) !== before) draft.generation++;
    if (draft.value !== '') field.value = draft.value;
    this.sync(handle, draft);
    return this.refOf(handle, draft);
  }

  detach(field: PluginSecretDraftField): void {
    for (const [handle, draft] of this.#drafts) {
      if (draft.field !== field) continue;
      if (takeFieldText(draft)) this.sync(handle, draft);
      draft.field = null;
    }
  }

  /** The draft as it stands, with what was typed into its field since. Null for an unknown handle. */
  ref(handle: string): SecretDraftRef | null {
    const draft = this.#drafts.get(handle);
    if (!draft) return null;
    if (takeFieldText(draft)) this.sync(handle, draft);
    return this.refOf(handle, draft);
  }

  use<Result>(handle: string, operation: (value: string) => Result): Result {
    const draft = this.#resolve(handle);
    if (draft.imported) throw new Error('invalid_secret_draft_ref: an imported draft has no value in this realm');
    assertUnstaged(draft);
    takeFieldText(draft);
    this.sync(handle, draft);
    return operation(usedValue(draft));
  }

  adoptImported(handle: string, imported: PluginImportedSecret, onClose?: () => void): SecretDraftRef {
    return this.#add(handle, { ...blankDraft(''), imported }, onClose);
  }

  adoptTyped(handle: string, value: string): SecretDraftRef {
    return this.#add(handle, blankDraft(value));
  }

  /** The host's handle of an imported secret; null for a typed one. */
  importedOf(handle: string): string | null {
    const draft = this.#resolve(handle);
    assertUnstaged(draft);
    return draft.imported?.handle ?? null;
  }

  markStaged(handle: string): void {
    this.#resolve(handle).staged = true;
  }

  release(handle: string): void {
    if (this.#forget(handle)) this.#refs.close(KIND, handle);
  }

  sync(handle: string, { staged, imported, generation: draftGeneration, value, normalize }: PluginSecretDraft): void {
    if (staged || !this.#ingress.bound) return;
    this.#ingress.update(
      imported
        ? { handle, type: 'imported', draftGeneration, imported: imported.handle }
        : { handle, type: 'typed', draftGeneration, value, normalize },
    );
  }

  refOf(handle: string, draft: PluginSecretDraft): SecretDraftRef {
    const { imported, generation, clean, normalize } = draft;
    if (!imported) {
      return secretDraftRef(handle, usedValue(draft), generation, normalizeSecretDraftValue(clean, normalize));
    }
    const length = secretDraftLengthClass(imported.bytes);
    return Object.freeze({ handle, generation, present: true, length, changed: true });
  }

  setMainIngress(send: PluginSecretDraftSender): void {
    this.#ingress.setSender(send);
    for (const [handle, draft] of this.#drafts) this.sync(handle, draft);
  }

  /** Settles when the host has what every field shows now. */
  flushMainIngress(): Promise<void> {
    for (const handle of this.#drafts.keys()) this.ref(handle);
    return this.#ingress.flush();
  }

  applyMainState({ handle, state }: Pick<PluginSecretDraftProjection, 'handle' | 'state'>): void {
    const draft = this.#drafts.get(handle);
    if (!draft) return;
    if (state === 'released') return this.release(handle);
    draft.staged = state === 'staged';
    this.sync(handle, draft);
  }

  disposeMainIngress(): void {
    this.#ingress.dispose();
  }

  #resolve(handle: string): PluginSecretDraft {
    const sentence = `This plugin holds no secret draft named ${handle}`;
    this.#refs.resolve(KIND, handle, sentence);
    const draft = this.#drafts.get(handle);
    if (!draft) throw new Error(sentence);
    return draft;
  }

  #add(handle: string, draft: PluginSecretDraft, closed?: () => void): SecretDraftRef {
    if (this.#drafts.has(handle)) throw new Error('invalid_secret_draft_ref: that draft handle is taken');
    // The registry also closes a ref by itself, with its scope or with the plugin. No value may stay behind then.
    const onClose = (): void => {
      this.#forget(handle);
      closed?.();
    };
    this.#refs.mint(KIND, () => ({ handle, dto: { handle }, payload: draft, onClose }));
    this.#drafts.set(handle, draft);
    this.sync(handle, draft);
    return this.refOf(handle, draft);
  }

  #forget(handle: string): boolean {
    const draft = this.#drafts.get(handle);
    if (!draft) return false;
    this.#drafts.delete(handle);
    if (this.#ingress.bound) this.#ingress.update({ handle, type: 'release' });
    draft.value = draft.clean = '';
    if (draft.field) draft.field.value = '';
    return true;
  }
}

function blankDraft(text: string): PluginSecretDraft {
  const normalize = DEFAULT_SECRET_DRAFT_NORMALIZATION;
  return { value: cut(text), clean: '', generation: 1, field: null, normalize, staged: false };
}

function cut(text: string): string {
  return text.slice(0, PLUGIN_SECRET_DRAFT_LIMITS.valueLength);
}

function usedValue({ value, normalize }: PluginSecretDraft): string {
  return normalizeSecretDraftValue(value, normalize);
}

/** Answers whether the field had another text. */
function takeFieldText(draft: PluginSecretDraft): boolean {
  const value = draft.field && !draft.imported ? cut(draft.field.value) : draft.value;
  if (value === draft.value) return false;
  draft.value = value;
  return true;
}

function assertUnstaged({ staged }: PluginSecretDraft): void {
  if (staged) throw new Error('secret_draft_staged: that draft is staged in an open transaction');
}

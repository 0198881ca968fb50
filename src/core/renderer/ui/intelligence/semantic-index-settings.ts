/*
 * Draws the settings rows of the semantic index and turns what is typed there into one stored
 * configuration. Each field reports a patch to `change`, which keeps an incomplete draft in memory
 * and emits the setting once the draft makes a valid configuration. The draft lives outside the
 * render function, so it outlasts a new drawing of the screen. The API key takes another path: it
 * goes to `storeSecret`, and only its name enters the configuration. Consent is a setting of its
 * own, offered for the stored configuration rather than for the draft.
 */
import { isCancellation } from '#contracts/shared/boundary/index.ts';
import { IDE_INTELLIGENCE_LIMITS } from '#contracts/shared/intelligence/limits.ts';
import type { SemanticIndexState } from '#contracts/shared/intelligence/semantic-index.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { EmbeddingConfiguration } from '#contracts/shared/settings/snapshot.ts';
import { embeddingEndpoint, embeddingProviderId, isEmbeddingConfiguration } from '#core/shared/settings/embedding.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { element } from '../kit/element.ts';
import type { SettingsForm, SettingsSection } from '../settings/contract.ts';
import { checkBox, numberInput, textInput } from '../settings/controls.ts';
import { semanticIndexStateText } from './index-state.ts';

export interface SemanticIndexSettingsPorts {
  /** Null removes the secret. */
  readonly storeSecret: (key: string, value: string | null) => Promise<void>;
  readonly state: () => Promise<SemanticIndexState>;
  readonly onState: (listener: (state: SemanticIndexState) => void) => () => void;
}

/**
 * The field counts in megabytes, the setting in bytes: the default of 200 is stored as
 * 209,715,200.
 */
const MEGABYTE = 1024 * 1024;
const DEFAULT_MEGABYTES = 200;

/**
 * Unlike a stored configuration, a draft may have an empty address or model and no dimensions.
 */
interface Draft {
  readonly endpoint: string;
  readonly model: string;
  readonly dimensions: number | undefined;
  readonly megabytes: number;
  readonly secretKey: string | undefined;
}

/** The rows of the semantic index. The setting is stored as soon as all that it needs is there. */
export function semanticIndexSettings(ports: SemanticIndexSettingsPorts): SettingsSection['render'] {
  /** What was typed so far; the screen is drawn anew in between. */
  let draft: Draft | undefined;

  return (form, parent) => {
    const stored = (): EmbeddingConfiguration | null => form.current()['ai.semanticIndex'];
    // An unfinished draft hides the stored setting; without one the setting itself is what the
    // fields show.
    const now = (): Draft => draft ?? draftOf(stored());
    const noRow = (): HTMLElement => element('div', { class: 'settings-row hidden' });
    let consentRow = noRow();
    const secret = secretField(form, now, change, ports);
    const hint = element('p', { class: 'settings-hint' });
    const state = element('p', { class: 'settings-hint', role: 'status' });

    function change(patch: Partial<Draft>): void {
      const next = { ...now(), ...patch };
      // The key of one service must never reach another.
      const isOtherHost = originOf(next.endpoint) !== originOf(now().endpoint);
      draft = isOtherHost ? { ...next, secretKey: undefined } : next;
      const configuration = configurationOf(draft);
      // Clearing the address switches the index off, and the rest of the draft goes with it. An
      // incomplete draft takes neither branch: it is kept, nothing is emitted and the setting
      // stays as it was.
      if (draft.endpoint === '') {
        draft = undefined;
        form.emit({ 'ai.semanticIndex': null });
      } else if (configuration) {
        // Dropped before emitting, so that whatever is drawn in response reads the setting and not
        // an old draft.
        draft = undefined;
        form.emit({ 'ai.semanticIndex': configuration });
      }
      askForConsent();
      tell();
    }
    /** The screen is not drawn anew for what the person changes on it. */
    function askForConsent(): void {
      const configuration = stored();
      const box = configuration && consentBox(form, configuration);
      const row = box ? form.row(t('ai.index.consent'), box, 'ai.semanticIndex.externalConsent') : noRow();
      // The new row takes the exact place of the old one, and is remembered as the one to replace
      // next time.
      consentRow.replaceWith(row);
      consentRow = row;
    }
    function tell(): void {
      const { endpoint, model, dimensions, secretKey } = now();
      secret.placeholder = secretKey === undefined ? '' : t('ai.index.secretStored');
      // An empty address isn't incomplete: it means that no index is wanted.
      const isIncomplete =
        endpoint !== '' && (!embeddingEndpoint(endpoint) || model === '' || dimensions === undefined);
      hint.textContent = t(isIncomplete ? 'ai.index.incomplete' : 'ai.index.hint');
    }
    const row = (label: string, control: HTMLElement): void => {
      parent.append(form.row(label, control, 'ai.semanticIndex'));
    };

    const { endpoint, model, dimensions, megabytes } = now();
    row(
      t('ai.index.endpoint'),
      textInput(endpoint, (text) => (change({ endpoint: text }), text), { placeholder: 'http://localhost:11434/v1' }),
    );
    row(
      t('ai.index.model'),
      textInput(model, (text) => (change({ model: text }), text), { placeholder: 'nomic-embed-text' }),
    );
    const dimensionBounds = { min: 1, max: IDE_INTELLIGENCE_LIMITS.dimensions };
    row(
      t('ai.index.dimensions'),
      numberInput(dimensions ?? '', dimensionBounds, (value) => change({ dimensions: value })),
    );
    const sizeBounds = { min: 1, max: IDE_INTELLIGENCE_LIMITS.maximumIndexBytes / MEGABYTE };
    row(
      t('ai.index.size'),
      numberInput(megabytes, sizeBounds, (value) => change({ megabytes: value })),
    );
    row(t('ai.index.secret'), secret);
    // Must come before `askForConsent`: `replaceWith` has no effect on an element without a
    // parent, and the consent row would then never reach the page.
    parent.append(consentRow, hint, state);
    askForConsent();
    tell();

    const show = (current: SemanticIndexState): void => void (state.textContent = semanticIndexStateText(current));
    // Listening starts before the state is asked for, so a change in between isn't missed. The
    // form gets the function that `onState` returns, to call when the screen is gone.
    form.whenGone(ports.onState(show));
    ports.state().then(show, (error: unknown) => {
      // The window is on its way to another project, where the screen is drawn anew.
      if (!isCancellation(error)) console.error('[settings] the state of the index is not known:', error);
    });
  };
}

/**
 * Without a setting the fields begin empty, with the default size. A stored size is rounded to
 * whole megabytes and is at least 1, the field's minimum: 300,000 bytes show as 1.
 */
function draftOf(stored: EmbeddingConfiguration | null): Draft {
  return {
    endpoint: stored?.endpoint ?? '',
    model: stored?.model ?? '',
    dimensions: stored?.dimensions,
    megabytes: stored ? Math.max(1, Math.round(stored.maxIndexBytes / MEGABYTE)) : DEFAULT_MEGABYTES,
    secretKey: stored?.secretKey,
  };
}

/**
 * Null while the draft can't be stored yet. Without a key, `secretKey` is left out altogether
 * instead of being set to undefined.
 */
function configurationOf({ endpoint, model, dimensions, megabytes, secretKey }: Draft): EmbeddingConfiguration | null {
  const configuration = {
    endpoint,
    model,
    dimensions,
    maxIndexBytes: megabytes * MEGABYTE,
    ...(secretKey !== undefined && { secretKey }),
  };
  return isEmbeddingConfiguration(configuration) ? configuration : null;
}

/**
 * An address that can't be parsed gives an empty string, so two such addresses count as the same
 * origin.
 */
function originOf(endpoint: string): string {
  return URL.parse(endpoint)?.origin ?? '';
}

/** The key itself goes to the secrets, under a name that belongs to the service's host. It is never read back. */
function secretField(
  form: SettingsForm,
  now: () => Draft,
  change: (patch: Partial<Draft>) => void,
  { storeSecret }: SemanticIndexSettingsPorts,
): HTMLInputElement {
  const field = element('input', {
    type: 'password',
    class: 'v-input',
    autocomplete: 'off',
    async onchange() {
      // An empty field after trimming means removal: null goes to the secrets and the name leaves
      // the configuration.
      const value = field.value.trim();
      const { endpoint, secretKey } = now();
      const key = secretKey ?? `ai.semanticIndex:${originOf(endpoint).replaceAll(/[^A-Za-z0-9._:-]/g, '_')}`;
      try {
        // The configuration names the key only after it was stored. On failure the typed text
        // stays in the field and the configuration is untouched.
        await storeSecret(key, value || null);
        field.value = '';
        change({ secretKey: value ? key : undefined });
      } catch (error) {
        form.notify(failureText(error), true);
      }
    },
  });
  return field;
}

/** Only a service on another computer needs the person's word. */
function consentBox(form: SettingsForm, stored: EmbeddingConfiguration): HTMLElement | null {
  const id = embeddingProviderId(stored);
  if (id === null || embeddingEndpoint(stored.endpoint)?.location !== 'external') return null;
  // Read at the moment of the click, so consents given to other services since the drawing aren't
  // lost. Leaving out this id first also keeps it from being listed twice.
  const others = (): string[] => form.current()['ai.semanticIndex.externalConsent'].filter((each) => each !== id);
  const isGiven = form.current()['ai.semanticIndex.externalConsent'].includes(id);
  const box = checkBox(isGiven, (checked) =>
    form.emit({ 'ai.semanticIndex.externalConsent': checked ? [...others(), id] : others() }),
  );
  return element(
    'span',
    { class: 'v-check' },
    box,
    element('span', {}, t('ai.index.consentTo', { host: originOf(stored.endpoint) })),
  );
}

/*
 * Offers to import keys from another editor and shows how the last attempt ended. A click leads to
 * `beginImport`, which marks the import as pending, has the owner redraw, and starts
 * `#performImport`; that records the outcome and has the owner redraw again. The class never
 * updates its elements itself: `render` builds them afresh from the three state fields, so these
 * must be set before `changed` is called. When an attempt finds nothing or fails, a button for
 * choosing a file by hand appears.
 */
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import type { MessageVariables } from '#contracts/shared/i18n/message-format.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { KeymapImport, KeymapSource } from '#contracts/shared/settings/snapshot.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { element } from '../../kit/element.ts';
import { kitButton } from '../../kit/kit-button.ts';

/**
 * Null means that no keymap was found or, in manual mode, that no file was chosen; a failure
 * rejects.
 */
export type ImportKeybindings = (source: KeymapSource, mode: 'auto' | 'manual') => Promise<KeymapImport | null>;

export interface KeymapImportPorts {
  readonly importKeybindings: ImportKeybindings;
  /** What is shown here changed. */
  readonly changed: () => void;
  readonly reportError: (message: string) => void;
}

const LABELS = {
  vscode: 'settings.keysImportVsCode',
  jetbrains: 'settings.keysImportJetBrains',
} as const satisfies Record<KeymapSource, MessageKey>;
const SOURCES: readonly KeymapSource[] = ['vscode', 'jetbrains'];
const NOT_FOUND = {
  vscode: 'settings.keysImportVsCodeNotFound',
  jetbrains: 'settings.keysImportJetBrainsNotFound',
} as const satisfies Record<KeymapSource, MessageKey>;

/** Takes over the keys of another editor, and tells what came of it. */
export class KeymapImportControls {
  readonly #ports: KeymapImportPorts;
  /**
   * Disables the buttons when drawn and also guards `beginImport`, which is public and can be
   * called without them.
   */
  #isPending = false;
  /** The last outcome; it follows the language. */
  #status: (() => string) | undefined;
  /** The source for which the person may choose a file. */
  #manualSource: KeymapSource | undefined;

  constructor(ports: KeymapImportPorts) {
    this.#ports = ports;
  }

  render(): HTMLElement {
    const sources = SOURCES.map((source) => {
      const button = kitButton({
        label: t(LABELS[source]),
        disabled: this.#isPending,
        onClick: () => this.beginImport(source),
      });
      button.dataset['keybindingImport'] = source;
      return button;
    });
    const status = this.#isPending ? t('settings.keysImportPending') : this.#status?.();
    return element(
      'div',
      { class: 'settings-key-import', 'aria-busy': this.#isPending },
      element(
        'div',
        { class: 'settings-key-sources', role: 'group', 'aria-label': t('settings.keysImportLabel') },
        ...sources,
        this.#manualSource && this.#fileButton(this.#manualSource),
      ),
      element('p', { class: 'settings-hint', role: 'status', 'aria-live': 'polite' }, status),
    );
  }

  /** One import runs at a time; a further wish is ignored. */
  beginImport(source: KeymapSource, mode: 'auto' | 'manual' = 'auto'): void {
    if (this.#isPending) return;
    this.#isPending = true;
    // A new automatic attempt withdraws the earlier offer of a file; a manual one keeps its
    // button, disabled, until the result is there.
    if (mode === 'auto') this.#manualSource = undefined;
    this.#status = undefined;
    this.#ports.changed();
    // Nothing waits for this promise: a failed import is caught inside and becomes a status.
    void this.#performImport(source, mode);
  }

  async #performImport(source: KeymapSource, mode: 'auto' | 'manual'): Promise<void> {
    try {
      const result = await this.#ports.importKeybindings(source, mode);
      // Only a result ends the offer; after null the person can choose a file for the same source.
      this.#manualSource = result ? undefined : source;
      if (result) this.#tell('settings.keysImportResult', countsOf(result));
      else this.#tell(mode === 'manual' ? 'settings.keysImportFileNotSelected' : NOT_FOUND[source]);
    } catch (error) {
      this.#manualSource = source;
      const reason = failureText(error);
      this.#tell('settings.keysImportFailed', { reason });
      // The notice is translated once, now, while the status keeps key and reason and is
      // translated at each `render`.
      this.#ports.reportError(t('settings.keysImportFailed', { reason }));
    } finally {
      // This must come before `changed`, or the redraw would show the buttons disabled and the
      // pending text in place of the outcome.
      this.#isPending = false;
      this.#ports.changed();
    }
  }

  #tell(key: MessageKey, variables?: MessageVariables): void {
    this.#status = () => t(key, variables);
  }

  #fileButton(source: KeymapSource): HTMLButtonElement {
    const button = kitButton({
      label: t('settings.keysImportChooseFile'),
      disabled: this.#isPending,
      onClick: () => this.beginImport(source, 'manual'),
    });
    button.dataset['keybindingImportManual'] = source;
    return button;
  }
}

/**
 * Invalid and unsupported entries are told as one number. With 1 unknown, 2 conditional, 0 chords,
 * 1 conflict, 1 invalid and 1 unsupported, `other` is 2 and `skipped` is 6.
 */
function countsOf({ stats }: KeymapImport): MessageVariables {
  const { skippedUnknown, skippedConditional, skippedChord, skippedConflict, skippedInvalid, skippedUnsupported } =
    stats;
  const other = skippedInvalid + skippedUnsupported;
  return {
    imported: stats.imported,
    skipped: skippedUnknown + skippedConditional + skippedChord + skippedConflict + other,
    unknown: skippedUnknown,
    conditional: skippedConditional,
    chord: skippedChord,
    conflict: skippedConflict,
    other,
  };
}

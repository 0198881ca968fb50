/** What the status bar and the pickers show of a snapshot. */
import {
  type DeveloperEnvironmentSnapshot,
  ENVIRONMENT_LANGUAGE_NAMES,
  type EnvironmentLanguage,
} from '#contracts/shared/developer/environment.ts';
import { t } from '#contracts/shared/i18n/translation.ts';

/**
 * One language as the status bar shows it; the warning sign is already part of the text.
 */
export interface EnvironmentStatusModel {
  readonly id: string;
  readonly language: EnvironmentLanguage;
  readonly text: string;
  readonly title: string;
  readonly degraded: boolean;
}

export interface EnvironmentPickerItem {
  /** Null for the item that clears the selection. */
  readonly candidateId: string | null;
  readonly label: string;
  readonly description: string;
  readonly selected: boolean;
}

/** A language that the machine lacks is left out, unless the project has selected it. */
export function environmentStatusModels(snapshot: DeveloperEnvironmentSnapshot | null): EnvironmentStatusModel[] {
  // Without a snapshot the list is empty. An entry maps to an array of one model or none, which
  // flatMap joins.
  return (snapshot?.languages ?? []).flatMap((entry) => {
    const { language, availability, degradedReason } = entry;
    // Undefined both when nothing is selected and when the selected id is not among the
    // candidates.
    const selected = entry.candidates.find(({ id }) => id === entry.selectedCandidateId);
    if (!selected && availability === 'unavailable') return [];
    // Also true of an unavailable language that got this far because it is selected: it is shown
    // with the warning, not hidden.
    const degraded = availability !== 'available';
    const text =
      selected?.displayLabel ?? t('environment.status.none', { language: ENVIRONMENT_LANGUAGE_NAMES[language] });
    return {
      id: `environment-${language}`,
      language,
      text: degraded ? `⚠ ${text}` : text,
      title: degraded
        ? t(`environment.degraded.${degradedReason ?? 'missing-runtime'}`)
        : t('environment.status.title'),
      degraded,
    };
  });
}

/** All languages as one section of the status bar; nothing when there is none to show. */
export function environmentSummary(
  snapshot: DeveloperEnvironmentSnapshot | null,
): { readonly text: string; readonly title: string } | null {
  const models = environmentStatusModels(snapshot);
  if (models.length === 0) return null;
  // A single degraded language is enough to mark the whole section. The title keeps a paragraph
  // for each language, so the hover text still tells which one it is.
  return {
    text: `${models.some(({ degraded }) => degraded) ? '⚠ ' : ''}${t('environment.status.compact')} ▾`,
    title: models.map(({ text, title }) => `${text}\n${title}`).join('\n\n'),
  };
}

/**
 * Lists one language's candidates in the snapshot's order. A missing snapshot or an unknown
 * language gives an empty list, without the item that clears.
 */
export function environmentPickerModel(
  snapshot: DeveloperEnvironmentSnapshot | null,
  language: EnvironmentLanguage,
): EnvironmentPickerItem[] {
  const entry = snapshot?.languages.find((each) => each.language === language);
  if (!entry) return [];
  // A candidate without a version shows its source alone, because empty parts are dropped before
  // the separator is set between them.
  const items = entry.candidates.map(({ id, displayLabel, source, version }) => ({
    candidateId: id,
    label: displayLabel,
    description: [t(`environment.source.${source}`), version].filter(Boolean).join(' · '),
    selected: id === entry.selectedCandidateId,
  }));
  const clear = { candidateId: null, label: t('environment.picker.clear'), description: '', selected: false };
  // Clearing is offered last, and only while something is selected: candidate c gives c and null
  // when selected, but just c when not.
  return entry.selectedCandidateId === null ? items : [...items, clear];
}

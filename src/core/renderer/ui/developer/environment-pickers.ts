/*
 * Lets a person choose the toolchain for a language of a project, through two quick picks in a
 * row. The first can be skipped by calling the second directly with a language. Both read the
 * controller's snapshot for the root and look at the abort signal after waiting, so that nothing
 * more is opened or selected once the owner is gone.
 */
import { ENVIRONMENT_LANGUAGE_NAMES, type EnvironmentLanguage } from '#contracts/shared/developer/environment.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import type { ProjectEnvironmentController } from '../../model/developer/environment/environment-controller.ts';
import {
  environmentPickerModel,
  environmentStatusModels,
} from '../../model/developer/environment/environment-models.ts';
import { showQuickPick } from '../quick-pick/quick-pick.ts';

export interface EnvironmentPickerPorts {
  readonly environment: Pick<ProjectEnvironmentController, 'snapshotFor' | 'refreshFor' | 'selectFor'>;
  readonly signal: AbortSignal;
  readonly notify: (message: string, isError?: boolean) => void;
}

/**
 * Quick pick entries need a string as id; this one stands for the candidate whose id is null, and
 * is turned back into null before selecting.
 */
const CLEAR = '__clear__';

/** First the language, then its toolchain. */
export async function openEnvironmentLanguagePicker(ports: EnvironmentPickerPorts, root: string): Promise<void> {
  const { environment, signal } = ports;
  if (signal.aborted) return;
  const models = environmentStatusModels(await environment.snapshotFor(root));
  if (signal.aborted || models.length === 0) return;
  // While the person chooses, what was installed since the folder was opened is found. The last search still serves.
  const searched = environment.refreshFor(root).catch(() => undefined);
  const picked = await showQuickPick({
    placeholder: t('environment.picker.languages'),
    items: models.map(({ language, text, title }) => ({ id: language, label: text, description: title })),
  });
  if (!picked) return;
  await searched;
  // The search has ended by now, well or not, and the next step reads the snapshot again, so it
  // can offer what was just found.
  if (!signal.aborted) await pickEnvironmentCandidate(ports, root, picked.id);
}

export async function pickEnvironmentCandidate(
  { environment, signal, notify }: EnvironmentPickerPorts,
  root: string,
  language: EnvironmentLanguage,
): Promise<void> {
  const items = environmentPickerModel(await environment.snapshotFor(root), language);
  if (signal.aborted) return;
  // An empty list is told as an error instead of opening a picker with nothing in it.
  if (items.length === 0) {
    notify(t('environment.picker.none', { language: ENVIRONMENT_LANGUAGE_NAMES[language] }), true);
    return;
  }
  const picked = await showQuickPick({
    placeholder: t('environment.picker.placeholder'),
    items: items.map(({ candidateId, label, description, selected }) => ({
      id: candidateId ?? CLEAR,
      label: selected ? `✓ ${label}` : label,
      description,
    })),
    selected: items.find(({ selected }) => selected)?.candidateId ?? undefined,
  });
  if (!picked || signal.aborted) return;
  try {
    // Only a failed selection is notified here; a snapshot that can't be read rejects to the
    // caller.
    await environment.selectFor(root, { language, candidateId: picked.id === CLEAR ? null : picked.id });
  } catch (error) {
    notify(failureText(error), true);
  }
}

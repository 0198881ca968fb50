/*
 * Builds the handlers of the four tag commands from the ports it is given. Each handler goes
 * through `withMarkup`, which runs it on the active editor if that holds markup and otherwise
 * notifies the person. Wrapping asks for an abbreviation first and so runs in the background,
 * while balancing and removing tags finish at once and give the focus back to the editor.
 */
import type { EditorView } from '@codemirror/view';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { promptDialog } from '../../../ui/dialogs/prompt-dialog.ts';
import { routeCommands, type WithEditorView } from '../commands.ts';
import { emmetDocument } from './profile.ts';
import { balanceInward, balanceOutward, removeTag } from './tag-pairs.ts';
import { wrapWithAbbreviation } from './wrap.ts';

export interface EmmetCommandPorts {
  readonly withActiveEditor: WithEditorView;
  notify(text: string, isError?: boolean): void;
  runBackground(name: string, work: () => Promise<unknown>): void;
}

/**
 * These names are the keys of the record below, so a name added here without a route fails the
 * type check.
 */
export type EmmetCommand =
  | 'emmet-wrap-with-abbreviation'
  | 'emmet-balance-outward'
  | 'emmet-balance-inward'
  | 'emmet-remove-tag';

/** The commands that edit markup by its tags. In any other editor they say that they can't. */
export function emmetCommandRoutes(
  ports: EmmetCommandPorts,
  prompt: typeof promptDialog,
): Record<EmmetCommand, () => void> {
  const withMarkup: WithEditorView = (run) =>
    ports.withActiveEditor((view) => {
      // The profile is read at each call, since a new file name or setting can change it. Outside
      // Emmet it is null, which also ends in the notice.
      if (view.state.facet(emmetDocument)?.type === 'markup') run(view);
      else ports.notify(t('emmet.unavailable'));
    });
  const ask = (value: string): Promise<string | null> =>
    prompt(() => t('emmet.enterAbbreviation'), {
      value,
      ok: () => t('emmet.wrap'),
      placeholder: () => t('emmet.abbreviationPlaceholder'),
    });
  const wrap = async (view: EditorView): Promise<void> => {
    const outcome = await wrapWithAbbreviation(view, ask);
    // Only an invalid abbreviation is shown as an error. A finished or cancelled wrap says
    // nothing.
    if (outcome === 'invalid') ports.notify(t('emmet.invalidAbbreviation'), true);
    else if (outcome === 'stale') ports.notify(t('emmet.wrapStale'));
    else if (outcome === 'unavailable') ports.notify(t('emmet.unavailable'));
  };
  return {
    'emmet-wrap-with-abbreviation': () =>
      withMarkup((view) => ports.runBackground('emmet wrap with abbreviation', () => wrap(view))),
    ...routeCommands(
      {
        'emmet-balance-outward': focusing(balanceOutward),
        'emmet-balance-inward': focusing(balanceInward),
        'emmet-remove-tag': focusing(removeTag),
      },
      withMarkup,
    ),
  };
}

/**
 * Moves the focus only if the command did something, and passes its answer on.
 */
function focusing(command: (view: EditorView) => boolean): (view: EditorView) => boolean {
  return (view) => {
    const changed = command(view);
    if (changed) view.focus();
    return changed;
  };
}

import { t } from '#contracts/shared/i18n/translation.ts';
import type { SettingsFollower } from './settings-followers.ts';
import type { SettingsService } from './settings-service.ts';

/** Tells what the settings files state that can't be used, each time something is new there, until it is mended. */
export function rejectedSettingsNotice(
  settings: Pick<SettingsService, 'rejected'>,
  status: { notify(message: string, isError: boolean): () => void },
  journal: {
    report(trouble: { id: string; severity: 'degraded'; title: string; detail: string }): void;
    resolve(id: string): void;
  },
): SettingsFollower {
  /** What was told of each file: the members, joined, or null when it can't be read at all; and how to take it back. */
  const told = new Map<string, { readonly keys: string | null; readonly takeBack: () => void }>();
  const tell = (): void => {
    const rejected = new Map(settings.rejected.map(({ file, keys }) => [file, keys?.join(', ') ?? null]));
    for (const [file, { keys, takeBack }] of told) {
      if (rejected.get(file) === keys) continue;
      takeBack();
      told.delete(file);
      if (!rejected.has(file)) journal.resolve(`settings:rejected:${file}`);
    }
    for (const [file, keys] of rejected) {
      if (told.has(file)) continue;
      const detail = keys === null ? t('settings.rejectedFile', { file }) : t('settings.rejectedKeys', { file, keys });
      told.set(file, { keys, takeBack: status.notify(detail, true) });
      const title = t('journal.settingsRejected');
      journal.report({ id: `settings:rejected:${file}`, severity: 'degraded', title, detail });
    }
  };
  tell();
  return { applySettings: tell };
}

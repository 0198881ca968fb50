import { t } from '#contracts/shared/i18n/translation.ts';
import { normalizeEol } from '#core/shared/text/line-endings.ts';
import { initialPathOf, type Baselines } from '../baselines.ts';
import type { ComputedBaseline, PlannedFile } from '../contract.ts';

/** For each file, why it is not the one that an agent made its edit for; null where it is. Line endings don't count. */
export function ideComputedBaselineRefusals(
  files: readonly PlannedFile[],
  baselines: Baselines,
  expected: readonly ComputedBaseline[],
  comparablePath: (path: string) => string,
): (string | null)[] {
  const preimages = new Map(expected.map(({ filePath, content }) => [comparablePath(filePath), content]));
  return files.map((file) => {
    const key = comparablePath(initialPathOf(file));
    const [preimage, present] = [preimages.get(key), baselines.get(key)];
    if (preimage === undefined) return t('refactorPreview.plan.noPreimage');
    if (preimage === null) return present ? t('refactorPreview.plan.appeared') : null;
    const wanted = normalizeEol(preimage, 'lf');
    const isSame =
      present && [present.content, present.disk.content].every((text) => normalizeEol(text, 'lf') === wanted);
    return isSame ? null : t('refactorPreview.plan.changed');
  });
}

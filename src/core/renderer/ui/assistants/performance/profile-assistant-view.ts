import type { PerformanceProfileFact } from '#contracts/shared/developer/profiling/evidence.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { HeapProfile } from '#core/shared/developer/insights/profile-document.ts';
import { isAssistantDeclined } from '../../../model/assistants/contract.ts';
import { element } from '../../kit/element.ts';
import { kitButton } from '../../kit/kit-button.ts';
import { formatTenths } from '../../views/format.ts';
import { assistantEntry } from '../assistant-entry.ts';
import type { IdePerformanceAssistant, PerformanceCommand } from './performance-assistant.ts';
import { byOwnGrowth } from './profile-facts.ts';
import './profile-assistant.css';

const SHOWN_REGRESSIONS = 8;

export interface ProfileHeaps {
  readonly before: HeapProfile;
  readonly after: HeapProfile;
}

type Background = (label: string, work: () => Promise<unknown>) => void;

/** Fills the place beside a profile. Baselines are there without any agent. */
export function renderProfileAssistant(
  aside: HTMLElement,
  assistant: IdePerformanceAssistant,
  fact: PerformanceProfileFact,
  background: Background,
  heaps: ProfileHeaps | undefined,
  notify: (message: string) => void,
): void {
  assistant.refresh();
  const run = (label: string, work: () => Promise<unknown>) => (): void =>
    background(label, () =>
      work().catch((error: unknown) => {
        if (!isAssistantDeclined(error)) throw error;
      }),
    );
  const plain = (label: string, work: () => Promise<unknown>): HTMLElement =>
    kitButton({ label, showLabel: true, onClick: run(label, work) });
  const entry = (command: PerformanceCommand, label: string, work: () => Promise<unknown>): HTMLElement | null =>
    assistantEntry(label, assistant.supported(command) && !assistant.active, run(label, work));

  const isSampled = fact.functions.length > 0;
  const save = async (): Promise<void> => {
    await assistant.saveBaseline(fact);
    notify(t('ideAssist.baselineSaved'));
  };
  const { active } = assistant;
  const cancel = active && plain(t('ideAssist.cancel'), () => active.cancel());
  aside.replaceChildren(
    element(
      'div',
      { class: 'profile-assistant-actions' },
      isSampled && plain(t('ideAssist.saveBaseline'), save),
      isSampled && plain(t('ideAssist.compareBaseline'), () => assistant.compareBaseline(fact)),
      isSampled &&
        entry('performance.explain-hot-path', t('ideAssist.explainHotPath'), () => assistant.explain(fact, 0)),
      isSampled &&
        entry('performance.explain-regression', t('ideAssist.whySlower'), () => assistant.explainRegression(fact)),
      isSampled && entry('performance.optimize', t('ideAssist.optimize'), () => assistant.optimize(fact, 0)),
      heaps &&
        entry('performance.find-leak', t('ideAssist.findLeak'), () =>
          assistant.findLeak(fact, heaps.before, heaps.after),
        ),
      active && element('span', { class: 'v-hint' }, t('ai.inline.working')),
      cancel,
    ),
    ...regressionRows(assistant),
    ...cardRows(assistant),
    ...benchmarkRows(assistant),
  );
}

function regressionRows({ regressions, hasBaseline }: IdePerformanceAssistant): HTMLElement[] {
  if (!regressions) return [];
  if (!hasBaseline) return [element('p', {}, t('ideAssist.noBaseline'))];
  if (regressions.length === 0) return [element('p', {}, t('ideAssist.nothingSlower'))];
  return byOwnGrowth(regressions)
    .slice(0, SHOWN_REGRESSIONS)
    .map(({ after: { name, file, line }, increasePercent }) =>
      element(
        'p',
        { title: `${file}:${line}` },
        t('ideAssist.slower', { name, percent: String(Math.round(increasePercent)) }),
      ),
    );
}

function cardRows({ card }: IdePerformanceAssistant): HTMLElement[] {
  if (!card) return [];
  const { report, stale, fact } = card;
  const cited = report.frameIndexes.flatMap((index) => fact.functions[index] ?? []);
  return [
    ...(stale ? [element('p', { class: 'v-hint' }, t('ideAssist.previousRevision'))] : []),
    element('p', { class: 'profile-assistant-text' }, report.explanation),
    ...cited.map(({ name, file, line }) => element('p', { class: 'v-hint' }, `${name} · ${file}:${line}`)),
    ...(report.suggestions ?? []).map((suggestion) => element('p', { class: 'profile-assistant-text' }, suggestion)),
  ];
}

function benchmarkRows({ benchmark }: IdePerformanceAssistant): HTMLElement[] {
  if (!benchmark) return [];
  const { outcome, beforeSummary, afterSummary, p } = benchmark.assessment;
  return [
    element(
      'p',
      { role: 'status' },
      t('ideAssist.benchmark', {
        outcome: t(outcome === 'improved' ? 'ideAssist.speedupConfirmed' : 'ideAssist.speedupNotConfirmed'),
        before: formatTenths(beforeSummary.median),
        after: formatTenths(afterSummary.median),
        beforeIqr: formatTenths(beforeSummary.iqr),
        afterIqr: formatTenths(afterSummary.iqr),
        p: p.toFixed(3),
      }),
    ),
  ];
}

/*
 * Draws the assistant's buttons, its report and the team's memory of a stop into the debugger's
 * panels. Each `render` builds everything anew from the assistant and the given context; only a
 * proposed breakpoint condition is kept here between drawings. Actions run on the assistant, and
 * their errors go to the context's `reportError`.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { isAssistantDeclined } from '../../../model/assistants/contract.ts';
import type { IdeDebugReport } from '../../../model/developer/debug/stop/stop-context.ts';
import type { DebugAssistantContext, DebugAssistantView } from '../../developer/debug/contract.ts';
import { action, withFocusKey } from '../../developer/debug/controls.ts';
import { promptDialog } from '../../dialogs/prompt-dialog.ts';
import { element } from '../../kit/element.ts';
import type {
  ConditionProposal,
  DebugAssistantCard,
  DebugMemoryReceipt,
  IdeDebugAssistant,
} from './debug-assistant.ts';
import type { DebugKnowledgeStop, IdeDebugKnowledge } from './debug-knowledge.ts';
import './debug-assistant.css';

const STATUS = {
  checking: 'ideAssist.hypothesisChecking',
  confirmed: 'ideAssist.hypothesisConfirmed',
  refuted: 'ideAssist.hypothesisRefuted',
} as const;

/** What the team knows of the stop, and how it gets to know more. */
export interface DebugTeamMemory {
  readonly knowledge: IdeDebugKnowledge;
  stop(): DebugKnowledgeStop | null;
  /**
   * Called when a lookup brought something new, so that the panel is drawn again.
   */
  changed(): void;
  /**
   * A truthy result means stored; only then is the person told so.
   */
  save(receipt: DebugMemoryReceipt): Promise<unknown>;
}

/** The assistant's part of the debugger's panels. It draws only what can be done now. */
export function createDebugAssistantView<Scope>(
  assistant: IdeDebugAssistant<Scope>,
  notify: (message: string) => void,
): DebugAssistantView {
  // Set when a condition has been proposed; cleared when it is accepted or when a drawing finds
  // the program not stopped.
  let proposal: ConditionProposal | null = null;

  const investigateAt = (filePath: string, line: number): Promise<void> =>
    assistant.investigateAt(filePath, [{ line }]);

  function controls(context: DebugAssistantContext): HTMLElement[] {
    const { stopped, location } = context;
    const reportError = (error: unknown): void => {
      // A declined request is not shown as an error.
      if (!isAssistantDeclined(error)) context.reportError(error);
    };
    const button = (key: string, label: string, run: () => unknown): HTMLElement =>
      withFocusKey(action(label, run, reportError, { ai: true }), key);
    // Comes before the check of `stopped`, so a task can still be cancelled once the program runs
    // on. No new task is offered meanwhile.
    if (assistant.activeTaskId !== null) {
      const running = element('span', { class: 'v-hint' }, t('ai.inline.working'));
      const restart = (): unknown => location && investigateAt(location.filePath, location.line);
      return [
        running,
        ...(assistant.isInvestigating && location
          ? [withFocusKey(action(t('ideAssist.investigateHere'), restart, reportError), 'ai-here')]
          : []),
        withFocusKey(
          action(t('ideAssist.cancel'), () => assistant.cancel(), reportError),
          'ai-cancel',
        ),
      ];
    }
    if (!stopped) return [];
    const made: HTMLElement[] = [];
    if (assistant.supported('debug.explain-stop')) {
      made.push(button('ai-explain', t('ideAssist.explainStop'), () => assistant.run('debug.explain-stop')));
    }
    if (assistant.supported('debug.investigate')) {
      made.push(
        button('ai-investigate', t('ideAssist.investigate'), async () => {
          const ok = (): string => t('ideAssist.investigate');
          const symptom = await promptDialog(() => t('ideAssist.symptomPrompt'), { ok });
          // Null means that the dialog gave no answer, and nothing is started.
          if (symptom !== null) await assistant.run('debug.investigate', symptom);
        }),
      );
    }
    if (assistant.supported('debug.breakpoint') && location) {
      made.push(
        button('ai-breakpoint', t('ideAssist.breakpoint'), async () => {
          const ok = (): string => t('ideAssist.breakpoint');
          const intent = await promptDialog(() => t('ideAssist.breakpointPrompt'), { ok });
          if (intent === null) return;
          // The proposal appears with the next `render`, which adds its expression and the button
          // to accept it.
          proposal = await assistant.proposeCondition(intent);
          notify(t('ideAssist.conditionChecked'));
        }),
      );
      if (proposal) made.push(...proposed(proposal, location, reportError));
    }
    return made;
  }

  function proposed(
    shown: ConditionProposal,
    { filePath, line }: NonNullable<DebugAssistantContext['location']>,
    reportError: DebugAssistantContext['reportError'],
  ): HTMLElement[] {
    const accept = async (): Promise<void> => {
      // Cleared before the wait, so a drawing in between doesn't offer the same condition again.
      // `shown` still holds it for the call; after a failure it has to be proposed anew.
      proposal = null;
      await assistant.acceptCondition(filePath, line, shown);
    };
    return [
      element('code', { class: 'debug-assistant-condition' }, shown.expression),
      withFocusKey(action(t('ideAssist.acceptCondition'), accept, reportError, { primary: true }), 'ai-accept'),
    ];
  }

  function card(context: DebugAssistantContext): HTMLElement | null {
    const shown = assistant.card;
    if (!shown) return null;
    const { report, stale } = shown;
    const { summary, hypotheses, regression, proof } = report;
    // A report with only a summary is headed as an explanation; one hypothesis or a regression
    // makes it an investigation.
    const isInvestigation = hypotheses.length > 0 || regression !== undefined;
    const made = element(
      'section',
      { class: 'debug-assistant-card' },
      element('strong', {}, t(isInvestigation ? 'ideAssist.investigation' : 'ideAssist.explanation')),
      stale && element('span', { class: 'v-hint' }, t('ideAssist.previousStop')),
      typeof summary === 'string' && element('p', {}, summary),
      ...hypotheses.map((each) => hypothesis(each, shown, context)),
      ...textsOf(report['nextSteps']).map((step) => element('p', { class: 'v-hint' }, step)),
    );
    // A fix is offered only with a proof, and not for a report from an earlier stop.
    if (proof && !stale) {
      const fix = (): Promise<void> => assistant.prepareFix();
      made.append(withFocusKey(action(t('ideAssist.showFix'), fix, context.reportError, { primary: true }), 'ai-fix'));
    }
    return made;
  }

  function hypothesis(
    each: IdeDebugReport['hypotheses'][number],
    { report, stale }: DebugAssistantCard,
    { reportError }: DebugAssistantContext,
  ): HTMLElement {
    const { title } = each as { readonly title?: unknown };
    // `Object.hasOwn` keeps a status such as 'toString' from finding an inherited member. A status
    // outside the table is shown as it stands.
    const status = Object.hasOwn(STATUS, each.status) ? t(STATUS[each.status as keyof typeof STATUS]) : each.status;
    const evidence = each.evidence.filter(isRecord).flatMap((entry) => {
      const { frameId, variableName } = entry;
      // The proof's wording goes before the entry's own label. An entry with neither as a string
      // is left out.
      const label = proofLabel(entry, report) ?? entry['label'];
      if (typeof label !== 'string') return [];
      // Members of the wrong type count as absent: a `frameId` of '3' without a variable name
      // leaves nothing to reveal, so the label becomes plain text.
      const link = {
        frameId: typeof frameId === 'number' ? frameId : undefined,
        variableName: typeof variableName === 'string' ? variableName : undefined,
      };
      if (stale || (link.frameId === undefined && link.variableName === undefined)) return [element('li', {}, label)];
      return [
        element(
          'li',
          {},
          action(label, () => assistant.reveal(link), reportError, { link: true }),
        ),
      ];
    });
    return element(
      'div',
      {},
      element('p', {}, `${typeof title === 'string' ? title : each.id} · ${status}`),
      element('ul', {}, ...evidence),
    );
  }

  function memoryRows(context: DebugAssistantContext): HTMLElement[] {
    const memory = context.memory as DebugTeamMemory | undefined;
    if (!memory?.knowledge.available) return [];
    // Without a stop there is no lookup and no citation, but a finished memory can still be saved
    // below.
    const stop = context.stopped ? memory.stop() : null;
    if (stop) {
      // Runs at each drawing, and a truthy answer causes another one. `presentStop` therefore has
      // to answer falsy for a stop it already knows, or the drawing would never end.
      const { identity, signature } = stop;
      // Drawn again with what the team knows. A stop is asked about once.
      void memory.knowledge.presentStop(identity, signature).then(
        (changed) => changed && memory.changed(),
        (error: unknown) => context.reportError(error),
      );
    }
    // Takes the citations known now, without waiting for the lookup above. The tooltip puts cause
    // and fix on separate lines and skips an empty one.
    const rows = (stop ? memory.knowledge.citations : []).map(({ title, cause, fix }) =>
      element('p', { title: [cause, fix].filter(Boolean).join('\n') }, t('ideAssist.teamSeen', { title })),
    );
    const receipt = assistant.completedMemory();
    if (!receipt) return rows;
    const save = async (): Promise<void> => {
      if (await memory.save(receipt)) notify(t('ideAssist.memorySaved'));
    };
    return [...rows, withFocusKey(action(t('ideAssist.saveMemory'), save, context.reportError), 'ai-memory')];
  }

  return {
    // A getter, so each read tells whether an investigation is going on now; otherwise there is no
    // function to call.
    get investigateAt() {
      return assistant.isInvestigating ? investigateAt : undefined;
    },
    render(host, context) {
      // Goes first, so that everything below is read from the assistant after the refresh.
      assistant.refreshIdentity();
      // A proposed condition belongs to a stop and must not turn up again at the next one.
      if (!context.stopped) proposal = null;
      const buttons = controls(context);
      const shown = card(context);
      if (buttons.length > 0) host.append(element('div', { class: 'debug-assistant-actions' }, ...buttons));
      if (shown) host.append(shown);
      host.append(...memoryRows(context));
    },
  };
}

/** The two runs of the host's proof, in the person's language. */
function proofLabel({ kind, runId }: Readonly<Record<string, unknown>>, { proof }: IdeDebugReport): string | undefined {
  // Gives a text only for a test entry whose run is one of the proof's two. For other entries the
  // caller falls back to their own label.
  if (kind !== 'test' || !proof) return undefined;
  const { testPath: path, beforeRunId, afterRunId } = proof;
  if (runId === beforeRunId) return t('ideAssist.failsBeforeFix', { path });
  return runId === afterRunId ? t('ideAssist.passesAfterFix', { path }) : undefined;
}

/**
 * Takes the strings out of a value of unknown shape: ['a', 3] gives ['a'], and anything but an
 * array gives an empty list.
 */
function textsOf(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((each): each is string => typeof each === 'string') : [];
}

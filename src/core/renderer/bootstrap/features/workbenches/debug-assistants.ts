/*
 * Connects the debugger's assistants to a workbench: a recorder of sessions, the causes of
 * failures the team has saved, and the foundation that hands both to the debug panels. `connect`
 * builds them around the workbench's controller; until then `recording` is null and
 * `bindKnowledge` stops early. The knowledge object outlives a project change and reads its
 * service through a closure, so that `bindKnowledge` can exchange the service beneath it. A
 * project change resets the recorder, invalidates the knowledge and then binds again.
 */
import type { DebugRecording } from '#contracts/shared/debug/recording.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { JS_DEBUG_ADAPTER_ID } from '#core/shared/developer/default-debug-adapters.ts';
import type { IdeAssistantComposition } from '../../../application/assistants/composition.ts';
import type { IdeAssistants } from '../../../model/assistants/contract.ts';
import type { CoreIdeActionTasks } from '../../../plugin-host/agents/ide-actions/core-tasks.ts';
import { createDebugAssistantView, type DebugTeamMemory } from '../../../ui/assistants/debug/debug-assistant-view.ts';
import { createDebugAssistantFoundation } from '../../../ui/assistants/debug/debug-foundation.ts';
import { IdeDebugKnowledge, type DebugKnowledgeService } from '../../../ui/assistants/debug/debug-knowledge.ts';
import { DebugRecorder } from '../../../ui/assistants/debug/debug-recorder.ts';
import { promptDialog } from '../../../ui/dialogs/prompt-dialog.ts';
import type { AssistantNeighbours } from '../compose-assistants.ts';
import type { WorkbenchServices } from '../contract.ts';
import type { DebugWorkbench } from './debug-workbench.ts';

export interface DebugAssistantPorts {
  readonly services: WorkbenchServices;
  readonly debugging: AssistantNeighbours['debugging'];
  readonly assistants: Omit<IdeAssistants, 'onAvailabilityChanged'>;
  readonly composition: IdeAssistantComposition;
  readonly tasks: CoreIdeActionTasks;
}

/** The assistants of the debugger, with what was recorded of a session and what the team knows of its failures. */
export class DebugAssistants {
  readonly #ports: DebugAssistantPorts;
  #recorder: DebugRecorder | undefined;
  /**
   * Null before `connect`, without a project, and from the start of each binding until the host
   * has prepared the next service.
   */
  #knowledgeService: DebugKnowledgeService | null = null;
  #knowledge: IdeDebugKnowledge | undefined;
  /**
   * A fresh symbol marks each binding. A preparation that ends late compares its own with this one
   * and so learns that it was overtaken.
   */
  #knowledgeBinding: symbol | undefined;

  constructor(ports: DebugAssistantPorts) {
    this.#ports = ports;
  }

  get recording(): DebugRecording | null {
    return this.#recorder?.recording ?? null;
  }

  connect({ controller }: DebugWorkbench): void {
    const { hostApi, settings, tabs, notify, runBackground } = this.#ports.services;
    const { debugging } = this.#ports;
    const root = (): string | null => tabs.workspace.primary;
    const { assistants, composition, tasks } = this.#ports;
    const { documentSetRevision } = composition;
    // Looks the workbench up at each call; while there is none, nothing is refreshed.
    const changed = (): void => debugging.workbench.current?.refreshPanels();
    const knowledge = new IdeDebugKnowledge({
      // A function, not the value: `bindKnowledge` fills the field later and replaces it, and a
      // value passed here would stay the null it starts with.
      service: () => this.#knowledgeService,
      projectId: root,
      async preview(draft) {
        const ok = (): string => t('ideAssist.saveMemory');
        const cause = await promptDialog(() => t('ideAssist.memoryCause'), { value: draft.cause, ok, multiline: true });
        // Only null counts as cancelled and passes on as null. Any other answer, even an empty
        // text, becomes the draft's cause.
        return cause === null ? null : { ...draft, cause };
      },
    });
    this.#knowledge = knowledge;
    const recorder = new DebugRecorder({
      host: hostApi,
      chooseLaunch: () => controller.chooseLaunch(),
      documentRevision: documentSetRevision,
      // A recording made at revision 7 is no longer current at revision 8, nor under another
      // project, since its steps point into texts that may have moved.
      current: (recording: DebugRecording) =>
        recording.projectId === root() && recording.revision === documentSetRevision(),
      // Gives a function only while the assistant is supported. It is asked anew each time, so
      // support that comes or goes later is noticed.
      ask: () =>
        assistants.supported('debug.ask-recording')
          ? async (question, source) => {
              const { origin } = source;
              return (
                await assistants.launch('debug.ask-recording', { origin, sources: [source], instruction: question })
              ).result;
            }
          : undefined,
      openStep: ({ filePath, line }) =>
        runBackground('show a recorded step', () => tabs.editorTabs.openFilePath(filePath, { line, focus: false })),
      // A recording needs a project and an idle debugger; a session that is still starting blocks
      // it as well.
      canRecord: () => root() !== null && !controller.isActive && !controller.isStarting,
      // Names the running session only if the JavaScript adapter drives it; with any other adapter
      // the answer is undefined.
      recordable: () =>
        root() !== null && controller.isActive && controller.state?.adapterId === JS_DEBUG_ADAPTER_ID
          ? controller.state.sessionId
          : undefined,
      notify,
      changed,
    });
    this.#recorder = recorder;
    // Has to follow the assignment of `#knowledge`: without it the method returns early, and no
    // service would be prepared until the next project change.
    this.bindKnowledge();
    type Scope = { readonly root: string; readonly service: DebugKnowledgeService };
    const memory = {
      knowledge,
      save: (receipt: Parameters<DebugTeamMemory['save']>[0]) => knowledge.capture(receipt.draft),
    };
    // Set by `connectAssistant` further down. Until then `memoryBinding` finds no stop and answers
    // undefined.
    let bound: DebugTeamMemory | undefined;
    createDebugAssistantFoundation<Scope, typeof memory>({
      debug: controller,
      projectId: root,
      documentRevision: documentSetRevision,
      tasks: assistants,
      host: hostApi,
      saveCondition(path, line, condition) {
        const { breakpoints } = debugging;
        // Toggles only where no breakpoint stands, so that an existing one is kept and merely
        // receives the condition.
        if (!breakpoints.at(path, line)) breakpoints.toggle(path, line);
        breakpoints.update(path, line, { condition });
      },
      verifyProof: (...given) => tasks.verifyDebugRegressionProof(...given),
      completeReport: (...given) => tasks.debugRegressionVerification(...given),
      reviewFix: (taskId, _report, afterApply) => assistants.reviewAssistantEdit(taskId, afterApply),
      memoryBinding: () => {
        const [project, service, stop] = [root(), this.#knowledgeService, bound?.stop()];
        // A binding needs all three: a project, a prepared service and a stop. The scope remembers
        // the first two, for `memoryCurrent` to compare.
        return project !== null && service && stop
          ? { signature: stop.signature, scope: { root: project, service } }
          : undefined;
      },
      // Compares the service by identity. Each binding makes a new object, so a scope from before
      // a rebind is outdated even if the project is the same.
      memoryCurrent: (scope) => scope.root === root() && scope.service === this.#knowledgeService,
      captureMemoryProof: (...given) => tasks.captureCompletedDebugProof(...given),
      changed,
      memory,
      anomaliesEnabled: () => settings.current['ai.debug.anomalies'],
      panel: {
        connectAssistant(assistant, debugMemory, anomaliesEnabled) {
          bound = debugMemory;
          const view = createDebugAssistantView(assistant, notify);
          debugging.connectAssistant({ assistant: view, debugMemory, anomaliesEnabled, recording: recorder });
        },
      },
    });
  }

  projectChanged(): void {
    this.#recorder?.reset();
    this.#knowledge?.invalidate();
    this.bindKnowledge();
  }

  /** Another service takes the place of the last one whenever the project or its plugins are others. */
  bindKnowledge(): void {
    const { hostApi, tabs, runBackground, pluginHost } = this.#ports.services;
    const root = tabs.workspace.primary;
    const binding = (this.#knowledgeBinding = Symbol('binding'));
    // Cleared before anything is awaited, so that no call in the meantime reaches the service of
    // the former project.
    this.#knowledgeService = null;
    if (!this.#knowledge || root === null) return;
    runBackground('debug knowledge', async () => {
      const prepared = await hostApi.ideKnowledgePrepare(root, 'knowledge');
      // If project A is still being prepared when B is bound, A's symbol no longer matches, and
      // its late answer cannot replace B's service.
      if (!prepared || binding !== this.#knowledgeBinding) return;
      let started: Promise<unknown> | undefined;
      const call = async (operation: string, value: unknown): Promise<unknown> => {
        // The providers are activated by the first call, not by the binding. Calls that come
        // meanwhile wait for the same promise instead of starting them again.
        await (started ??= Promise.resolve(pluginHost()?.activateServiceProviders(prepared.providers)));
        // Root and session are those of this binding, whatever project is open by now. A missing
        // answer becomes undefined, which `recall` turns into an empty list.
        return (await hostApi.ideKnowledgeCall(root, prepared.session, 'knowledge', operation, [value]))?.value;
      };
      this.#knowledgeService = {
        recall: async (query) => (await call('recall', query)) ?? [],
        capture: (draft) => call('capture', draft),
      };
      // The panels may have been drawn while the service was null, so they are drawn again now
      // that it can answer.
      this.#ports.debugging.workbench.current?.refreshPanels();
    });
  }
}
